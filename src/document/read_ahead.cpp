#include "document/read_ahead.h"

#include <cstdio>
#include <cstdlib>
#include <optional>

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

/* Adds a line to the log that the client has named, if any. A log that cannot be written is given up
 * silently. */
void trace(std::string_view line) {
  const auto* const name = static_cast<const char*>(preferences().readAheadLog);
  if (!name || !*name || std::string_view(name).find('/') != std::string_view::npos) return;
  const char *data = secure_getenv("XDG_DATA_HOME"), *home = secure_getenv("HOME");
  if ((!data || *data != '/') && !home) return;
  const String folder = data && *data == '/' ? String(data) : String(home) + "/.local/share";
  if (FILE* log = fopen((folder + "/" + name).c_str(), "ae")) {
    fprintf(log, "%.*s\r\n", static_cast<int>(line.size()), line.data());
    fclose(log);
  }
}

/* Logs the beginning and the end of a request, whether or not it fails. */
class TraceScope : NotCopied {
 public:
  explicit TraceScope(std::string_view request) { trace(request); }
  ~TraceScope() { trace("Done"); }
};

/* Calls `request` with the reader of a document that arrives in pieces; does nothing for any other. */
template <class F>
void readAhead(PDDoc doc, std::string_view name, F request) {
  const auto reader = readerOf(doc);
  if (!reader) return;
  const TraceScope scope(name);
  request(*reader);
}

}  // namespace

void setLinearizedReader(MakeLinFileRec make) { makeReader = make; }

uint64_t startReadingAhead(PDDocRec& doc) {
  if (!makeReader) return 0;
  std::optional<TraceScope> scope;
  if (arrivesInPieces(doc)) scope.emplace("PDDocReadAheadSpecialPage");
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
  int32_t index = -1;
  readAhead(doc, "PDDocGetPageNumFromKelObj",
            [&](PDLinFileRec& reader) { index = reader.GetPageNumOfObj(page); });
  return index;
}

void PDDocReadAheadBookmarks(PDDoc doc) {
  readAhead(doc, "PDDocReadAheadBookmarks", [](PDLinFileRec& reader) { reader.ReadAheadOutlines(); });
}

void PDDocReadAheadDests(PDDoc doc) {
  readAhead(doc, "PDDocReadAheadDests", [](PDLinFileRec& reader) { reader.ReadAheadNamedDests(); });
}

void PDDocReadAheadInfoDict(PDDoc doc) {
  readAhead(doc, "PDDocReadAheadInfoDict", [](PDLinFileRec& reader) { reader.ReadAheadInfoDict(); });
}

void PDDocReadAheadObject(KelObj obj) {
  readAhead(PDDocFromKelDoc(KelObjGetDoc(obj)), "PDDocReadAheadObject",
            [&](PDLinFileRec& reader) { reader.ReadAheadPageOfObj(obj); });
}

}  // namespace tovk

using namespace tovk;

void PDDocReadAhead(PDDoc doc, uint32_t flags) {
  edge([&] { readAhead(doc, "PDDocReadAhead", [&](PDLinFileRec& reader) { reader.ReadAhead(flags); }); });
}

void PDDocReadAheadPages(PDDoc doc, int32_t first, int32_t count) {
  edge([&] {
    readAhead(doc, "PDDocReadAheadPages", [&](PDLinFileRec& reader) { reader.ReadAheadPages(first, count); });
  });
}

void PDDocReadAheadEmbeddedFile(PDDoc doc, KelObj stream) {
  edge([&] {
    readAhead(doc, "PDDocReadAheadEmbeddedFile",
              [&](PDLinFileRec& reader) { reader.ReadAheadEmbeddedFile(stream); });
  });
}

void PDDocRequestEntireFile(PDDoc doc) {
  edge([&] {
    if (BXFile file = checked(doc).file) BXFileReadAheadAll(file);
  });
}

void PDDocRequestPages(PDDoc doc, int32_t, int32_t) { PDDocRequestEntireFile(doc); }
