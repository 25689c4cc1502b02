/* Creates new documents and opens existing files. */
#include <algorithm>
#include <utility>

#include "document/document.h"
#include "document/globals.h"
#include "document/pages/page_tree.h"
#include "document/read_ahead.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/error_codes.h"
#include "objects/streams/crypt_filters.h"
#include "objects/strings.h"
#include "objects/type_tests.h"
#include "objects/xref/header.h"
#include "objects/xref/lost_pages.h"
#include "objects/xref/open.h"
#include "objects/xref/revisions.h"
#include "support/files/file.h"
#include "support/notifications.h"
#include "support/records.h"
#include "support/streams/kinds.h"
#include "support/strings.h"
#include "tovk/library.h"
#include "tovk/pd/documents.h"

namespace tovk {

void readCatalog(PDDocRec& doc) {
  doc.catalog = KelDocGetRoot(doc.kel);
  require(isDict(doc.catalog), err::noPages);
  doc.pagesRoot = KelDictGet(doc.catalog, atoms::Pages);
  /* In a partly downloaded linearized file, the first page can be shown before the page tree has arrived. */
  if (doc.kel->firstPageSection)
    require(doc.pagesRoot.indirect, err::noPages);
  else
    require(doc.kel->repaired ? isDict(doc.pagesRoot) : isPageTree(doc.pagesRoot), err::noPages);
  /* The catalog's Version entry may have been unreadable until the decryption key was set. */
  if (KelDocIsEncrypted(doc.kel)) KelDocTakeCatalogVersion(doc.kel);
  uint16_t major, minor;
  KelDocGetVersion(doc.kel, &major, &minor);
  if (major > 1) doc.flags |= kPDDocNewerMajorVersion;
  doc.pageCount = -1;
}

namespace {

/* Deleter for a document that fails while being created or opened. */
struct Teardown {
  void operator()(PDDoc doc) const { tearDown(doc); }
};
using NewDocument = std::unique_ptr<PDDocRec, Teardown>;

/* Tells the listeners that the document is open, and finds its permission handlers. Raises if a listener
 * closed it. */
PDDoc announce(NewDocument fresh) {
  const PDDoc doc = fresh.release();
  const DocHold hold(doc);
  const auto undo = onFailure([&] { PDDocClose(doc); });
  doc->announced = true;
  BXNotifyDocDidOpen(doc);
  applyPermHandlers(*doc);
  constexpr int32_t onlyTheHold = 1;
  require(doc->references > onlyTheHold, err::noSuchDocument);
  return doc;
}

PDDoc findOpenDocument(BXFileSys fileSys, BXPathName path) {
  for (PDDoc doc : globals().documents) {
    if (doc->file && doc->announced && !doc->closing && BXFileIsSame(doc->file, path, fileSys)) return doc;
  }
  return nullptr;
}

void mergeUpdateFile(PDDocRec& doc) {
  BXFile file = nullptr;
  BXErrorCode code = BXFileSysOpenFile64(doc.updateFileSys, doc.updatePath, kBXFileRead, &file);
  if (code == err::fileNotFound) return; /* no update file exists yet */
  raiseIf(code);
  const auto close = onExit([&] { BXFileClose(file); });
  if (BXFileGetEOF64(file) == 0) return;
  /* Without this error, the changes in a broken update file would be lost at the next save into it. */
  require(KelDocReadUpdateFile(doc.kel, BXFileReadStmNew(file, 0).get()), err::damaged);
  doc.updateMark = FileMark(file);
}

/* Some producers put the information dictionary into the trailer itself, where strings are never encrypted.
 * As an object of its own it can be protected. That is done before a client holds the dictionary. */
void takeInfoOutOfTrailer(KelDoc doc) {
  const KelObj info = KelDocGetInfoDict(doc);
  if (!isDict(info) || info.indirect) return;
  const KelObj object = KelNewDict(doc, true, 0);
  for (const DictEntry& entry : dictEntries(info)) KelDictPutKey(object, entry.key, storable(entry.value));
  KelDocSetInfoDict(doc, object);
}

/* Raises `code`, but turns needsRepair and cannotRepair (broken cross-reference data) into err::damaged. */
[[noreturn]] void raiseOpenError(BXErrorCode code) {
  BXRaise(code == err::needsRepair || code == err::cannotRepair ? err::damaged : code);
}

/* Reads the objects of doc.file, and its catalog. `unlock` sets the key of an encrypted file. */
template <class F>
void readFile(PDDocRec& doc, bool repair, F unlock) {
  uint64_t firstSection = startReadingAhead(doc);
  KelDocOpen(doc.kel, nullptr, repair, firstSection);
  unlock();
  KelDocFinishRepair(doc.kel);
  bool updated = false;
  if (doc.updatePath) {
    KelDocSetDirty(doc.kel, false);
    mergeUpdateFile(doc);
    updated = KelDocIsDirty(doc.kel);
  }
  readCatalog(doc);
  unlessDamaged([&] { takeInfoOutOfTrailer(doc.kel); }); /* fails if the file uses all object numbers */
  KelDocSetDirty(doc.kel, updated);
  doc.savedChanges = doc.kel->changeCount;
}

/* Returns a new KelDoc for the file. Nothing is read yet. */
KelDoc objectsOfFile(BXFile file) {
  BXMDFile handle;
  BXFileSys fileSys;
  bool inPieces = BXFileGetMDFile(file, &handle, &fileSys) &&
                  (BXFileGetFlags(file) & (kBXFileSlow | kBXFileServedInPieces));
  KelDoc kel = KelDocNew(inPieces);
  const auto undo = onFailure([&] { KelDocClose(kel); });
  KelDocSetFile(kel, file);
  return kel;
}

PDDoc openDocument(const PDDocOpenParams& params) {
  require(params.path || params.file);
  closeUnreferenced();
  if (!params.file) {
    if (PDDoc open = findOpenDocument(params.fileSys, params.path)) {
      ++open->references;
      return open;
    }
  }
  BXFile file = params.file;
  if (!file) raiseIf(BXFileSysOpenFile64(params.fileSys, params.path, kBXFileRead, &file));
  NewDocument doc;
  BXErrorCode code = attempt([&] {
    doc.reset(newDocument());
    doc->file = file;
    doc->ownsFile = !params.file;
    doc->kel = objectsOfFile(file);
    KelDocSetPDDoc(doc->kel, doc.get());
    doc->kel->readsOtherFiles = params.flags & kPDDocOpenExternalStreams;
    doc->isTemporary = BXFileGetOpenMode(file) & kBXFileTemporary;
    if (params.updatePath) {
      doc->updateFileSys = params.updateFileSys;
      doc->updatePath = BXFileSysCopyPathName(params.updateFileSys, params.updatePath);
    }
    readFile(*doc, params.flags & kPDDocOpenRepair,
             [&] { PDDocSetupSecurityOnOpen(doc.get(), params.authorize, params.clientData); });
  });
  if (code) {
    if (!doc && !params.file) BXFileClose(file);
    doc.reset();
    raiseOpenError(code);
  }
  return announce(std::move(doc));
}

/* The library's product name and version, for the Producer entry of a new document. */
String producer() {
  uint32_t version = TOVKGetVersion();
  String text(reinterpret_cast<const char*>(BXGetConfiguration(atoms::Product)));
  text += " " + toString(version >> 16) + "." + toString(version >> 8 & 0xFF);
  if (version & 0xFF) text += "." + toString(version & 0xFF);
  return text;
}

PDDoc createDocument(uint32_t flags) {
  closeUnreferenced();
  NewDocument doc(newDocument());
  doc->creationFlags = flags;
  doc->kel = KelDocCreate(KelDocCreateInfo);
  KelDocSetPDDoc(doc->kel, doc.get());
  doc->catalog = KelDocGetRoot(doc->kel);
  putName(doc->catalog, atoms::Type, atoms::Catalog);

  doc->pagesRoot = KelNewDict(doc->kel, true, 0);
  putName(doc->pagesRoot, atoms::Type, atoms::Pages);
  KelDictPut(doc->pagesRoot, atoms::Kids, KelNewArray(doc->kel, false, 0));
  putInteger(doc->pagesRoot, atoms::Count, 0);
  KelDictPut(doc->catalog, atoms::Pages, doc->pagesRoot);
  doc->pageCount = 0;

  String name = producer();
  KelDictPutKeyString(KelDocGetInfoDict(doc->kel), "Producer",
                      KelNewString(doc->kel, false, name.data(), static_cast<int32_t>(name.size())));
  KelDocSetDirty(doc->kel, false);
  return announce(std::move(doc));
}

/* Whether two objects of different documents have the same value. */
bool sameValue(KelObj a, KelObj b, int32_t depth = 0);

/* Whether each entry of dictionary `a` has the same value in `b`. */
bool covers(KelObj a, KelObj b, int32_t depth) {
  return std::ranges::all_of(dictEntries(a), [&](const DictEntry& entry) {
    return sameValue(entry.value, KelDictGet(b, KelNameValue(entry.key)), depth + 1);
  });
}

bool sameValue(KelObj a, KelObj b, int32_t depth) {
  constexpr int32_t deepest = 8; /* an encryption dictionary nests three levels deep */
  KelType type = KelObjGetType(a);
  if (type != KelObjGetType(b) || depth > deepest) return false;
  if (type == KelTypeString) return KelStringValueAsView(a) == KelStringValueAsView(b);
  if (type == KelTypeDict) return covers(a, b, depth) && covers(b, a, depth);
  return KelObjEqual(a, b);
}

/* Swaps the newly read state of `fresh` into `doc`; the old state is freed with `fresh`. */
void exchange(PDDocRec& doc, PDDocRec& fresh, bool newSecurity) {
  constexpr uint32_t ofTheFile = kPDDocLinearized | kPDDocNewerMajorVersion;
  dropParts(doc);
  std::swap(doc.file, fresh.file);
  std::swap(doc.kel, fresh.kel);
  std::swap(doc.linearized, fresh.linearized);
  std::swap(doc.catalog, fresh.catalog);
  std::swap(doc.pagesRoot, fresh.pagesRoot);
  std::swap(doc.pageCount, fresh.pageCount);
  std::swap(doc.savedChanges, fresh.savedChanges);
  std::swap(doc.updateMark, fresh.updateMark);
  if (newSecurity) std::swap(doc.security, fresh.security);
  doc.flags = (doc.flags & ~ofTheFile) | fresh.flags;
  KelDocSetPDDoc(doc.kel, &doc);
  KelDocSetPDDoc(fresh.kel, &fresh);
  PDDocReloadPageRecords(&doc);
}

/* Sets `fresh.file` to the document's file. A file that the library opened is reopened by path, since
 * another program may have replaced it. */
void openAgain(const PDDocRec& doc, PDDocRec& fresh) {
  if (!doc.ownsFile) {
    fresh.file = doc.file;
    return;
  }
  BXFileSys fileSys = BXFileGetFileSys(doc.file);
  BXPathName path = BXFileAcquirePathName(doc.file);
  BXErrorCode code = BXFileSysOpenFile64(fileSys, path, kBXFileRead, &fresh.file);
  BXFileSysReleasePathName(fileSys, path);
  raiseIf(code);
  fresh.ownsFile = true;
}

/* Reads the pages of `fresh` that clients hold in `doc`, so that no read can fail once the state is
 * exchanged. */
void loadHeldPages(const PDDocRec& doc, const PDDocRec& fresh) {
  for (const auto& record : doc.pages.records) {
    if (record->holders == 0) continue;
    unlessDamaged([&] {
      pageBox(PDPageTreeFindPageObj(fresh.pagesRoot, checked(record.get()).index), atoms::CropBox);
    });
  }
}

/* Reads the file into a second document record, and takes over its state only if that succeeds. */
void syncDocument(PDDocRec& doc) {
  const bool isChanged = KelDocIsDirty(doc.kel) && doc.kel->changeCount != doc.savedChanges;
  require(doc.file && !isChanged && !doc.saving);
  NewDocument fresh(newDocument());
  openAgain(doc, *fresh);
  fresh->kel = objectsOfFile(fresh->file);
  KelDocSetPDDoc(fresh->kel, fresh.get());
  fresh->kel->readsOtherFiles = doc.kel->readsOtherFiles;
  if (doc.updatePath) {
    fresh->updateFileSys = doc.updateFileSys;
    fresh->updatePath = BXFileSysCopyPathName(doc.updateFileSys, doc.updatePath);
  }
  bool newSecurity = false;
  BXErrorCode code = attempt([&] {
    readFile(*fresh, doc.kel->mayRepair, [&] {
      newSecurity = !sameValue(KelDocGetEncryptDict(doc.kel), KelDocGetEncryptDict(fresh->kel));
      if (newSecurity) {
        PDDocSetupSecurityOnOpen(fresh.get(), nullptr, nullptr);
      } else if (KelDocIsEncrypted(doc.kel)) {
        const KelDocCryptKey& key = doc.kel->crypt.current.key;
        fresh->kel->crypt = doc.kel->crypt;
        KelDocSetNewCryptKey(fresh->kel, key.version, key.key().data(),
                             static_cast<uint32_t>(key.key().size()));
      }
    });
    loadHeldPages(doc, *fresh);
  });
  if (code) raiseOpenError(code);
  exchange(doc, *fresh, newSecurity);
  fresh.reset();
  const DocHold hold(&doc); /* a listener may close it */
  BXNotifyDocDidOpen(&doc);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDDoc PDDocCreate() { return PDDocCreateWithParams(nullptr); }

PDDoc PDDocCreateWithParams(const PDDocCreateParams* params) {
  return edge([&] {
    require(!params || TOVK_HAS_FIELD(params, flags));
    return createDocument(params ? params->flags : 0);
  });
}

PDDoc PDDocOpenWithParams(const PDDocOpenParams* params) {
  return edge([&] {
    require(params && TOVK_HAS_FIELD(params, path));
    return openDocument(takeSizedRecord(params));
  });
}

PDDoc PDDocOpenEx(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, void* clientData, BXBool repair) {
  return edge([&] {
    PDDocOpenParams params = {};
    params.flags = repair ? kPDDocOpenRepair : 0;
    params.fileSys = fileSys;
    params.path = path;
    params.authorize = authorize;
    params.clientData = clientData;
    return openDocument(params);
  });
}

PDDoc PDDocOpen(BXPathName path, BXFileSys fileSys, PDAuthProc authorize, BXBool repair) {
  return PDDocOpenEx(path, fileSys, authorize, nullptr, repair);
}

PDDoc PDDocOpenFromBXFileEx(BXFile file, PDAuthProc authorize, void* clientData, BXBool repair) {
  return edge([&] {
    PDDocOpenParams params = {};
    params.flags = repair ? kPDDocOpenRepair : 0;
    params.file = file;
    params.authorize = authorize;
    params.clientData = clientData;
    return openDocument(params);
  });
}

PDDoc PDDocOpenFromBXFile(BXFile file, PDAuthProc authorize, BXBool repair) {
  return PDDocOpenFromBXFileEx(file, authorize, nullptr, repair);
}

PDDoc tovk::PDDocOpenFromBXFileSimply(BXFile file) { return PDDocOpenFromBXFile(file, nullptr, false); }

void PDDocSync(PDDoc doc) {
  edge([&] { syncDocument(checked(doc)); });
}
