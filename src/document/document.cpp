#include "document/document.h"

#include <algorithm>

#include "document/globals.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/type_tests.h"
#include "support/files/file.h"
#include "support/notifications.h"

PDDocRec::PDDocRec() = default;
PDDocRec::~PDDocRec() = default;

namespace tovk {
namespace {

bool isOpen(PDDoc doc) {
  PDGlobals* state = PDGetGlobals();
  return doc && state &&
         std::find(state->documents.begin(), state->documents.end(), doc) != state->documents.end();
}

}  // namespace

void PDDocCheckValid(PDDoc doc) { require(isOpen(doc)); }

PDDocRec& checked(PDDoc doc) {
  PDDocCheckValid(doc);
  return *doc;
}

void PDDocAddRef(PDDoc doc) { ++checked(doc).references; }

void PDDocDropRef(PDDoc doc) {
  require(checked(doc).references > 0, err::notLocked);
  --doc->references;
}

DocHold::~DocHold() {
  ignoreErrors([&] { PDDocClose(doc_); });
}

PDDoc newDocument() {
  auto doc = std::make_unique<PDDocRec>();
  doc->serial = ++globals().lastSerial;
  globals().documents.push_back(doc.get());
  return doc.release();
}

/* Each part is removed from the map before it is destroyed, since its destructor may look up another part. */
void dropParts(PDDocRec& doc) {
  while (!doc.parts.empty()) {
    const auto first = std::find_if(doc.parts.begin(), doc.parts.end(), [](const auto& entry) {
      return entry.second && entry.second->goesFirst();
    });
    doc.parts.extract(first != doc.parts.end() ? first : doc.parts.begin());
  }
}

/* Closing must not fail: the errors of each step are ignored, and the next step runs anyway. */
void tearDown(PDDoc doc) {
  doc->closing = true;
  auto step = [](auto&& body) { ignoreErrors(body); };
  if (doc->announced) {
    step([&] { BXNotifyDocWillClose(doc); });
    step([&] { BXNotifyDocDidClose(doc); });
  }
  doc->saving = true; /* its listeners could still save the document; from here on nobody can */
  step([&] { dropParts(*doc); });
  step([&] { PDDocFreePageRecords(doc); });
  step([&] { doc->linearized.reset(); });
  step([&] { releasePermissions(*doc); });
  step([&] { releaseSecurity(*doc); });
  if (doc->updatePath) step([&] { BXFileSysReleasePathName(doc->updateFileSys, doc->updatePath); });
  auto& all = globals().documents;
  all.erase(std::remove(all.begin(), all.end(), doc), all.end());
  if (doc->kel) step([&] { KelDocClose(doc->kel); });
  if (doc->ownsFile) (doc->isTemporary ? BXFileCloseAndRemove : BXFileClose)(doc->file);
  delete doc;
}

void closeUnreferenced() {
  auto& all = globals().documents;
  const auto isUnreferenced = [](PDDoc doc) { return doc->references == 0 && !doc->closing && !doc->saving; };
  for (auto doc = all.end(); (doc = std::ranges::find_if(all, isUnreferenced)) != all.end();) tearDown(*doc);
}

void PDDocCloseAll() {
  PDGlobals* state = PDGetGlobals();
  if (!state) return;
  while (!state->documents.empty()) {
    PDDoc doc = state->documents.back();
    doc->references = 1;
    doc->saving = false;
    tearDown(doc);
  }
}

uint32_t PDDocGetSerial(PDDoc doc) { return checked(doc).serial; }

void PDDocGetFileNameText(PDDoc doc, BXText text) {
  BXTextMakeEmpty(text);
  BXFile file = checked(doc).file;
  if (!file) return;
  BXFileSys fileSys = BXFileGetFileSys(file);
  BXPathName path = BXFileAcquirePathName(file);
  BXFileSysGetNameFromPathForDisplay(fileSys, path, text);
  BXFileSysReleasePathName(fileSys, path);
}

KelObj PDDocOutlineRoot(PDDoc doc) {
  KelObj outlines = KelDictGet(checked(doc).catalog, atoms::Outlines);
  return isDict(outlines) ? outlines : KelNewNull();
}

void PDDocNoteError(PDDoc doc, BXErrorCode code, BXText text) {
  auto& noted = checked(doc).notedErrors;
  constexpr size_t mostNotedErrors = 3;
  if (noted.size() < mostNotedErrors) noted.push_back({code, TextHolder(text ? BXTextDup(text) : nullptr)});
}

void PDDocNoteErrorString(PDDoc doc, BXErrorCode code, const char* text) {
  TextHolder copy(text ? BXTextFromEncoded(text, PDGetHostEncoding()) : nullptr);
  PDDocNoteError(doc, code, copy.get());
}

void PDDocSetNotedOnce(PDDoc doc, uint32_t bits) {
  edge([&] { checked(doc).notedOnce |= bits; });
}

uint32_t PDDocGetNotedOnce(PDDoc doc) {
  return edge([&] { return checked(doc).notedOnce; });
}

void PDDocClearNotedOnce(PDDoc doc, uint32_t bits) {
  edge([&] { checked(doc).notedOnce &= ~bits; });
}

BXBool PDDocGetGuardFlag(PDDoc doc) {
  return edge([&] { return BXBool{checked(doc).guardFlag}; });
}

void PDDocSetGuardFlag(PDDoc doc, BXBool on) {
  edge([&] { checked(doc).guardFlag = on != 0; });
}

}  // namespace tovk

using namespace tovk;

void PDDocAcquire(PDDoc doc) {
  edge([&] { PDDocAddRef(doc); });
}

void PDDocClose(PDDoc doc) {
  edge([&] {
    if (!doc) return;
    PDDocRec& it = checked(doc);
    if (it.references > 1 || it.closing || it.saving) {
      if (it.references > 0) --it.references;
      return;
    }
    tearDown(doc);
    closeUnreferenced();
  });
}

void PDDocRelease(PDDoc doc) { PDDocClose(doc); }

void PDEnumDocs(PDDocEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    const Vector<PDDoc> all = globals().documents;
    for (PDDoc doc : all) {
      if (isOpen(doc) && !procedure(doc, clientData)) return;
    }
  });
}

uint32_t PDDocGetFlags(PDDoc doc) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    return it.flags | (KelDocIsDirty(it.kel) ? uint32_t{kPDDocModified} : 0u);
  });
}

void PDDocSetFlags(PDDoc doc, uint32_t flags) {
  edge([&] {
    PDDocRec& it = checked(doc);
    if (flags & kPDDocModified) KelDocSetDirty(it.kel, true);
    it.flags |= flags & ~kPDDocModified;
  });
}

void PDDocClearFlags(PDDoc doc, uint32_t flags) {
  edge([&] {
    PDDocRec& it = checked(doc);
    if (flags & kPDDocModified) KelDocSetDirty(it.kel, false);
    it.flags &= ~flags;
  });
}

KelDoc PDDocGetKelDoc(PDDoc doc) {
  return edge([&] { return doc ? checked(doc).kel : nullptr; });
}

PDDoc PDDocFromKelDoc(KelDoc kel) {
  return edge([&] {
    require(kel);
    for (PDDoc doc : globals().documents) {
      if (doc->kel == kel) return doc;
    }
    BXRaise(err::noSuchDocument);
  });
}

BXFile PDDocGetFile(PDDoc doc) {
  return edge([&] { return checked(doc).file; });
}
