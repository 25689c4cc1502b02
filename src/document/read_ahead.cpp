#include "document/read_ahead.h"

#include "document/document.h"
#include "document/globals.h"
#include "support/files/file.h"

namespace tovk {
namespace {

constinit MakeLinFileRec makeReader = nullptr;

/* Returns the reader of the linearized file; null unless the file is delivered in pieces, as in a
 * download. The result is a shared pointer because a client may change the pages while a read waits, and
 * that resets `doc->linearized`. */
std::shared_ptr<PDLinFileRec> readerOf(PDDoc doc) {
  return PDDocCanReadAhead(doc) ? doc->linearized : nullptr;
}

}  // namespace

void setLinearizedReader(MakeLinFileRec make) { makeReader = make; }

uint64_t startReadingAhead(PDDocRec& doc) {
  if (!makeReader) return 0;
  doc.linearized = makeReader(&doc);
  if (!doc.linearized) return 0;
  if (doc.linearized->IsLinearized()) doc.flags |= kPDDocLinearized;
  return doc.linearized->GetFirstXrefOffset();
}

bool arrivesInPieces(const PDDocRec& doc) {
  return doc.file && ((BXFileGetFlags(doc.file) & (kBXFileSlow | kBXFileServedInPieces)) ||
                      (BXFileSetMode(doc.file, 0, 0) & kBXFileReadWhenStopped));
}

bool PDDocCanReadAhead(PDDoc doc) {
  PDDocRec& it = checked(doc);
  return it.linearized && it.linearized->IsActive() && arrivesInPieces(it);
}

void PDDocReleaseLinFileRec(PDDoc doc) { checked(doc).linearized.reset(); }

int32_t readAheadPageCount(PDDoc doc) {
  auto reader = readerOf(doc);
  return reader ? reader->GetNumPages() : -1;
}

KelObj readAheadPageObj(PDDoc doc, int32_t index) {
  auto reader = readerOf(doc);
  return reader ? reader->GetPageObj(index) : KelNewNull();
}

int32_t readAheadPageIndex(PDDoc doc, KelObj page) {
  auto reader = readerOf(doc);
  return reader ? reader->GetPageNumOfObj(page) : -1;
}

void PDDocReadAheadBookmarks(PDDoc doc) {
  if (auto reader = readerOf(doc)) reader->ReadAheadOutlines();
}

void PDDocReadAheadDests(PDDoc doc) {
  if (auto reader = readerOf(doc)) reader->ReadAheadNamedDests();
}

void PDDocReadAheadInfoDict(PDDoc doc) {
  if (auto reader = readerOf(doc)) reader->ReadAheadInfoDict();
}

void PDDocReadAheadObject(KelObj obj) {
  if (auto reader = readerOf(PDDocFromKelDoc(KelObjGetDoc(obj)))) reader->ReadAheadPageOfObj(obj);
}

}  // namespace tovk

using namespace tovk;

void PDDocReadAhead(PDDoc doc, uint32_t flags) {
  edge([&] {
    if (auto reader = readerOf(doc)) reader->ReadAhead(flags);
  });
}

void PDDocReadAheadPages(PDDoc doc, int32_t first, int32_t count) {
  edge([&] {
    if (auto reader = readerOf(doc)) reader->ReadAheadPages(first, count);
  });
}

void PDDocReadAheadEmbeddedFile(PDDoc doc, KelObj stream) {
  edge([&] {
    if (auto reader = readerOf(doc)) reader->ReadAheadEmbeddedFile(stream);
  });
}

void PDDocRequestEntireFile(PDDoc doc) {
  edge([&] {
    if (BXFile file = checked(doc).file) BXFileReadAheadAll(file);
  });
}

void PDDocRequestPages(PDDoc doc, int32_t, int32_t) { PDDocRequestEntireFile(doc); }
