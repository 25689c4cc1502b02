#include "save/document_save.h"

#include <algorithm>
#include <chrono>

#include "document/document.h"
#include "document/host_text.h"
#include "document/jbig2_dictionaries.h"
#include "document/metadata/info_and_xmp.h"
#include "document/read_ahead.h"
#include "document/security/filter_settings.h"
#include "frame/built_in_tables.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/entries.h"
#include "objects/error_codes.h"
#include "objects/lifetime.h"
#include "objects/type_tests.h"
#include "objects/xref/revisions.h"
#include "save/change_watch.h"
#include "save/compressor.h"
#include "save/error_codes.h"
#include "save/linearized/ordering.h"
#include "save/optimizers.h"
#include "save/save.h"
#include "support/files/file.h"
#include "support/files/new_file.h"
#include "support/md5.h"
#include "support/notifications.h"
#include "support/records.h"
#include "support/streams/kinds.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

constexpr KelVersion oldest = {1, 3}, newest = {1, 6}, withObjectStreams = {1, 5};

thread_local const SaveOptimizers* optimizers = nullptr;

/* The V of an encryption dictionary. */
int32_t versionOf(KelObj encrypt) { return KelDictGetIntOrDefault(encrypt, atoms::V, 0); }

/* While the scope lasts, the document can be neither closed nor saved again. */
class SavingScope : NotCopied {
 public:
  explicit SavingScope(PDDocRec& doc) : doc_(doc) {
    require(!doc.saving);
    doc.saving = true;
  }
  ~SavingScope() { doc_.saving = false; }

 private:
  PDDocRec& doc_;
};

class DocumentSave {
 public:
  DocumentSave(PDDocRec& doc, const PDDocSaveParamsRec& params)
      : doc_(doc),
        kel_(doc.kel),
        params_(params),
        monitor_(params.monitor, params.monitorData, params.cancel, params.cancelData, err::saveCancelled) {
    request_.monitor = &monitor_;
    request_.notifier.proc32 = params.written;
    request_.notifier.clientData = params.writtenData;
  }

  void run();

 private:
  enum Kind { whole, update, updateFile };

  void findTarget();
  void checkOwnFile();
  Kind chooseKind();
  void optimize();
  void updateMetadata();
  void renewIdentifiers(Kind kind);
  void makeEncryptDict();
  void write(Kind kind);
  void writeWhole();
  void writeUpdateWithoutRevisions();
  void writeUpdateFile();
  bool knowsUpdates(BXFile file) const;
  template <class F>
  void replaceUpdateFile(F save);
  void saveInto(NewFile& file);

  const RegisteredCryptHandler* nextHandler() const {
    const RegisteredCryptHandler* handler = findCryptHandler(doc_.security.next.handler);
    require(handler || doc_.security.next.handler == BXAtomNull);
    return handler;
  }
  /* Returns the version of the key: `given`, unless the handler chooses one. */
  int32_t takeKey(const RegisteredCryptHandler& handler, int32_t given) {
    HandlerKey key(&doc_, *handler.record, given);
    request_.setKey(kel_, static_cast<uint32_t>(key.version), {key.bytes, static_cast<size_t>(key.length)});
    return key.version;
  }

  PDDocRec& doc_;
  KelDoc kel_;
  const PDDocSaveParamsRec& params_;
  BXProgressMonitorC monitor_;
  KelSaveRequest request_;
  PathName target_;
  bool isOwnFile_ = false;
  bool keepsOthers_ = false; /* raises if the save would undo what another program has saved */
  bool adopts_ = false;
  Vector<KelSaveGroup> groups_;
  std::unique_ptr<LinOrdering> linearization_;
};

/* Unless keep() is called, the destructor restores what a save changes in advance: the document's IDs and
 * its encryption settings for the next save. */
class TrialScope : NotCopied {
 public:
  explicit TrialScope(KelDoc doc)
      : doc_(doc), changing_(doc->changingID), permanent_(doc->permanentID), crypt_(doc->crypt.next) {}
  ~TrialScope() {
    if (kept_) return;
    KelDocSetIDStrings(doc_, changing_, permanent_);
    doc_->crypt.next = crypt_;
  }

  void keep() { kept_ = true; }

 private:
  KelDoc doc_;
  String changing_, permanent_;
  KelCryptSet crypt_;
  bool kept_ = false;
};

void DocumentSave::run() {
  findTarget();
  Kind kind = chooseKind();
  if (kind == whole) PDDocRequestEntireFile(&doc_); /* otherwise each object would be waited for in turn */
  TrialScope trial(kel_);
  const PDSavePositionsRec offer = {sizeof offer, KelObjSetReportPosition};
  if (params_.offerPositions) params_.offerPositions(&offer, params_.offerData);
  optimize();
  const String formerUpdateID = kel_->updateID;
  {
    const UncountedChanges scope(doc_);
    updateMetadata();
    renewIdentifiers(kind);
    if (kind == whole) makeEncryptDict();
  }
  BXErrorCode code = attempt([&] { write(kind); });
  if (code) kel_->updateID = formerUpdateID; /* the update file is as it was */
  bool adopted = !code && kind != updateFile && adopts_;
  if (kind == whole && !adopted && KelObjHasEntry(request_.encrypt)) {
    const UncountedChanges scope(doc_);
    ignoreErrors([&] { KelObjDestroyUnacquired(request_.encrypt, true); });
  }
  raiseIf(code);
  if (!adopted) return;
  trial.keep();
  /* The update file belongs to the file that the document was opened from. */
  if (!isOwnFile_ && doc_.updatePath)
    BXFileSysReleasePathName(doc_.updateFileSys, std::exchange(doc_.updatePath, nullptr));
}

void DocumentSave::optimize() {
  if (params_.optimizations & kPDSaveMergeFonts) optimizers->mergeFonts(&doc_, params_);
  if (params_.flags & kPDSaveOptimizeJBIG2)
    PDDocOptimizeJBIG2Dictionaries(&doc_, params_.monitor, params_.monitorData, params_.cancel,
                                   params_.cancelData);
  if (params_.optimizations & kPDSaveRemoveDuplicates) optimizers->removeDuplicates(&doc_, params_);
  if (params_.optimizations & kPDSaveConsolidateBackgrounds)
    optimizers->consolidateBackgrounds(&doc_, params_);
}

void DocumentSave::findTarget() {
  if (params_.flags & kPDSaveUpdateFile && !params_.path && doc_.updatePath) {
    target_ = PathName(doc_.updatePath, doc_.updateFileSys);
    return;
  }
  isOwnFile_ = !params_.path || (doc_.file && BXFileIsSame(doc_.file, params_.path, params_.fileSys));
  require(doc_.file || !isOwnFile_);
  target_ = isOwnFile_ ? PathName(doc_.file) : PathName(params_.path, params_.fileSys);
  adopts_ = isOwnFile_ || params_.flags & kPDSaveAdopt;
  const bool replacesAnything = params_.path && params_.flags & (kPDSaveFull | kPDSaveLinearized);
  keepsOthers_ = isOwnFile_ && !replacesAnything;
  if (keepsOthers_) checkOwnFile();
}

/* Raises fileChanged if another program has saved something in the place of the document's file. What it
 * saved would be lost. */
void DocumentSave::checkOwnFile() {
  require(kel_->fileMark.fits(doc_.file), err::fileChanged);
  bool isReplaced = false; /* also if the file system cannot tell */
  unlessDamaged([&] {
    const PathName own(doc_.file);
    BXFileSysItemPropsRec there = {sizeof there};
    isReplaced = !BXFileSysGetItemProps(own.GetFileSys(), own.Get(), &there) && there.isThere &&
                 !BXFileIsSame(doc_.file, own.Get(), own.GetFileSys());
  });
  require(!isReplaced, err::fileChanged);
}

/* A save to the document's own file is incremental if an update can express all changes. Raises notPermitted
 * for new security settings unless the file allows to change its own. */
DocumentSave::Kind DocumentSave::chooseKind() {
  const auto& security = doc_.security;
  const bool newSecurity =
      security.next.handler != security.current.handler || security.next.data != security.current.data;
  if (newSecurity) PDDocRequirePerm(&doc_, kPDPermObjDocument, kPDPermOprSecure);
  const bool toUpdateFile = params_.flags & kPDSaveUpdateFile;
  if (toUpdateFile) {
    require(!isOwnFile_);
    require(!newSecurity, err::needsFullSave);
  } else if (!isOwnFile_ || params_.flags & (kPDSaveFull | kPDSaveLinearized) || newSecurity) {
    return whole;
  }
  if (const RegisteredCryptHandler* handler = nextHandler()) takeKey(*handler, versionOf(kel_->encrypt));
  if (toUpdateFile) return updateFile;
  bool keep = params_.flags & kPDSaveKeepIncremental;
  bool otherVersion = params_.major && KelVersion{params_.major, params_.minor} != kel_->fileVersion;
  return KelDocNeedsFullSave(kel_, request_.key, keep) || (otherVersion && !keep) ? whole : update;
}

/* Sets the modification date in the information dictionary and the XMP. Damage in either does not stop a
 * save. */
void DocumentSave::updateMetadata() {
  BXTimeRec now;
  char text[64];
  if (!BXGetLocalTimeRec(&now)) return;
  PDFormatDateString(now, text, sizeof text);
  unlessDamaged([&] { PDDocSetInfoString(&doc_, "ModDate", text); });
  unlessDamaged([&] { PDDocSetXMPMetadataDate(&doc_, now); });
  const RegisteredCryptHandler* handler = nextHandler();
  auto encryptsMetadata = handler ? TOVK_CRYPT_PROC(handler->record, encryptsMetadata) : nullptr;
  MetadataOptions options;
  options.packet = !params_.plainMetadata;
  options.padding = params_.metadataPadding;
  options.inClear = encryptsMetadata && !encryptsMetadata(&doc_);
  unlessDamaged([&] { PDDocSyncXMPForSave(&doc_, options); });
}

/* Renews the two strings of the trailer's ID. The first is set only once, since encryption keys depend on
 * it. The second changes with every save of the file. An update file has the ID of the file that it is for,
 * and one of its own. */
void DocumentSave::renewIdentifiers(Kind kind) {
  bool hasNone = kel_->permanentID.empty();
  if (hasNone && kind == update && KelDocIsEncrypted(kel_)) return;
  MD5Context digest;
  MD5Init(&digest);
  auto add = [&](const void* bytes, size_t size) { MD5Update(&digest, bytes, size); };
  int64_t time = std::chrono::system_clock::now().time_since_epoch().count(),
          length = doc_.file ? BXFileGetEOF64(doc_.file) : 0;
  add(&time, sizeof time);
  add(&length, sizeof length);
  add(&doc_.serial, sizeof doc_.serial);
  add(kel_->changingID.data(), kel_->changingID.size());
  for (const char* key : {"Title", "Author", "Producer", "ModDate"}) {
    char value[256];
    int32_t size = 0;
    unlessDamaged([&] { size = PDDocGetInfo(&doc_, key, value, sizeof value); });
    add(value, static_cast<size_t>(size));
  }
  MD5Final(&digest);
  String fresh(reinterpret_cast<const char*>(digest.digest), 16);
  if (kind == updateFile) {
    kel_->updateID = fresh.substr(0, kelUpdateIDSize);
    return;
  }
  fresh.replace(0, kel_->updateID.size(), kel_->updateID);
  const String permanent = hasNone ? String(fresh) : kel_->permanentID;
  KelDocSetIDStrings(kel_, fresh, permanent);
}

/* A full save gets a new encryption dictionary, so that the old one still serves the open document. */
void DocumentSave::makeEncryptDict() {
  KelDocFreeCryptKey(request_.key);
  const RegisteredCryptHandler* handler = nextHandler();
  if (!handler) return;
  KelObj encrypt = request_.encrypt = KelNewDict(kel_, true, 0);
  auto undo = onFailure([&] { KelObjDestroyUnacquired(encrypt, true); });
  KelObj old = kel_->encrypt;
  if (doc_.security.current.handler == handler->name && isDict(old)) {
    for (const KelDictItem& item : KelDictItems(old))
      KelDictPutKey(encrypt, KelNameFromKey(kel_, item.key), KelObjCopy(item.value, kel_, false));
  }
  putName(encrypt, atoms::Filter, handler->name);
  const int32_t versionBefore = KelDictGetIntOrDefault(encrypt, atoms::V, 1);
  KelDictRemove(encrypt, atoms::V);
  writeNewCryptFilters(doc_, encrypt);
  if (auto fill = TOVK_CRYPT_PROC(handler->record, fillEncryptDict)) {
    PermissionScope mayChooseFilters(&doc_, kPDPermObjDocument, kPDPermOprSecure);
    fill(&doc_, encrypt);
  }
  /* A handler may leave V to the library. If it writes another one, nobody could decrypt the file. */
  const int32_t version = takeKey(*handler, KelDictGetIntOrDefault(encrypt, atoms::V, versionBefore));
  if (!KelDictKnown(encrypt, atoms::V)) putInteger(encrypt, atoms::V, version);
  require(versionOf(encrypt) == version, err::unsupportedCipher);
  takeNewCryptFilters(doc_, *handler->record, encrypt);
}

void DocumentSave::write(Kind kind) {
  if (kind == whole) return writeWhole();
  if (kind == updateFile) return writeUpdateFile();
  request_.flags =
      KelSaveFlagAdopt | (params_.flags & kPDSaveKeepIncremental ? KelSaveFlagForceIncremental : 0);
  request_.revisions = params_.revisions;
  if (params_.revisions) return writeUpdateWithoutRevisions();
  replaceUpdateFile([&] { KelDocAppendUpdate(kel_, request_); });
}

void DocumentSave::writeWhole() {
  const bool compresses = params_.compression & (kPDSaveCompressAll | kPDSaveCompressStructure);
  const bool all = params_.compression & kPDSaveCompressAll;
  struct {
    uint32_t option;
    uint32_t flag;
  } const options[] = {{kPDSaveHybrid, KelSaveFlagHybrid},
                       {kPDSaveDecodeASCII85, KelSaveFlagDecodeASCII85},
                       {kPDSaveCompressStreams, KelSaveFlagCompressStreams},
                       {kPDSaveReencodeLZW, KelSaveFlagReencodeLZW}};
  request_.flags = KelSaveFlagFull | KelSaveFlagCollectGarbage | (adopts_ ? KelSaveFlagAdopt : 0);
  for (const auto& item : options) request_.flags |= params_.optimizations & item.option ? item.flag : 0;
  if (compresses && !all) request_.flags |= KelSaveFlagHybrid;
  if (params_.flags & kPDSaveLinearized) {
    BXProgressMonitorC monitor(params_.monitor, params_.monitorData, params_.cancel, params_.cancelData,
                               err::linearizingCancelled);
    linearization_ = PDDocComputeLinearization(doc_, params_.compression, request_.encrypt, monitor);
  }
  request_.linearization = linearization_.get();
  NewFile file(target_); /* first, since a client's file system may still change the document */
  if (compresses && !linearization_) {
    Compressor compressor(doc_);
    groups_ = compressor.Run(all);
    request_.followed = std::move(compressor.followed);
  }
  request_.groups = &groups_;

  KelVersion wanted = params_.major ? KelVersion{params_.major, params_.minor} : kel_->version;
  request_.version = std::clamp(wanted, compresses ? withObjectStreams : oldest, newest);

  saveInto(file);
  if (!adopts_) return;
  commitSecurity(doc_);
  doc_.flags &= ~uint32_t{kPDDocLinearized};
  if (linearization_) doc_.flags |= kPDDocLinearized;
}

/* Saves into a copy of the file, from which the last `params_.revisions` revisions are cut off first. The
 * copy then replaces the file. */
void DocumentSave::writeUpdateWithoutRevisions() {
  NewFile file(target_);
  IOStm source = BXFileReadStmNew(doc_.file), copy = BXFileWriteStmNew(file.Get());
  IOStmCopyBytes(toTheEnd, *source, copy.get());
  copy->Finish();
  saveInto(file);
}

/* The path and length of the update file (a separate file with only the changes) as the last save left it. */
struct LastUpdateFile : DocumentPart {
  PathName path;
  int64_t length = 0;
  FileMark mark; /* unlike the length, kept when the next save fails */
};

/* Whether the document has all that is in the update file that it was opened with. The last save may have
 * reached that file by another file system. */
bool DocumentSave::knowsUpdates(BXFile file) const {
  return BXFileGetEOF64(file) == 0 || doc_.updateMark.fits(file) ||
         documentPart<LastUpdateFile>(doc_).mark.fits(file);
}

/* Opens an update file for writing, which locks it. `made` tells that there was none. */
BXErrorCode openUpdateFile(const PathName& path, BXFile& file, bool& made) {
  constexpr uint16_t mode = kBXFileRead | kBXFileWrite;
  const BXErrorCode code = BXFileSysOpenFile64(path.GetFileSys(), path.Get(), mode, &file);
  made = code == err::fileNotFound; /* one that is just in use must not be emptied */
  return made ? BXFileSysOpenFile64(path.GetFileSys(), path.Get(), mode | kBXFileCreate, &file) : code;
}

/* Calls `save`. If that writes the document's own file, the file then has the changes of the update file that
 * the document was opened with, which is emptied. Until then the update file is locked, or another program
 * could add changes to the old state of the document, which would be lost. */
template <class F>
void DocumentSave::replaceUpdateFile(F save) {
  if (!isOwnFile_ || !doc_.updatePath) return save();
  BXFile file = nullptr;
  bool made = false;
  const BXErrorCode code = openUpdateFile(PathName(doc_.updatePath, doc_.updateFileSys), file, made);
  require(code != err::fileInUse, code); /* one that cannot be written for another reason stays as it is */
  const auto close = onExit([&] { (made ? BXFileCloseAndRemove : BXFileClose)(file); });
  const bool isKnown = file && knowsUpdates(file);
  require(!file || isKnown || !keepsOthers_, err::fileChanged);
  save();
  if (!isKnown) return;
  ignoreErrors([&] {
    BXFileSetEOF64(file, 0);
    doc_.updateMark = {};
  });
}

/* Saves into `file`. If the document has switched to that file, it takes ownership of it, even when the
 * save raised. */
void DocumentSave::saveInto(NewFile& file) {
  request_.finish = [&] {
    replaceUpdateFile([&] {
      if (keepsOthers_) checkOwnFile(); /* again, since a save can take long */
      file.TakePlace(keepsOthers_ ? doc_.file : nullptr);
    });
  };
  const int32_t pageCount = doc_.pageCount;
  BXErrorCode code = attempt([&] { KelDocSaveFull(kel_, file.Get(), request_); });
  /* A client's file system may have counted the pages while the new file was read: the document then seems
   * empty. */
  if (doc_.pageCount != pageCount) doc_.pageCount = -1;
  if (kel_->file == file.Get()) {
    doc_.linearized.reset();
    const BXFile old = std::exchange(doc_.file, file.Release());
    const bool removesOld = doc_.isTemporary && !isOwnFile_; /* else it was replaced */
    doc_.isTemporary &= isOwnFile_;
    if (std::exchange(doc_.ownsFile, true)) (removesOld ? BXFileCloseAndRemove : BXFileClose)(old);
  }
  raiseIf(code);
}

bool isEmptyOrUpdateFile(BXFile file) {
  char start[kelUpdateHeader.size()];
  const size_t size = BXFileReadStmNew(file)->Read(start, sizeof start);
  return size == 0 || std::string_view(start, size) == kelUpdateHeader;
}

/* Each save appends a cross-reference section to the update file. The section gets a Prev only if the file
 * is still as this document's last save left it. */
void DocumentSave::writeUpdateFile() {
  auto& last = documentPart<LastUpdateFile>(doc_);
  BXFile file = nullptr;
  bool made = false;
  raiseIf(openUpdateFile(target_, file, made));
  const BXErrorCode code = attempt([&] {
    require(isEmptyOrUpdateFile(file), err::fileExists);
    const int64_t length = BXFileGetEOF64(file);
    if (doc_.file) checkOwnFile();
    const bool isMerged =
        doc_.updatePath && (!params_.path || BXFileIsSame(file, doc_.updatePath, doc_.updateFileSys));
    require(!isMerged || knowsUpdates(file), err::fileChanged);
    const bool follows = std::exchange(last.length, -1) == length && last.path &&
                         BXFileIsSame(file, last.path.Get(), last.path.GetFileSys());
    request_.flags =
        KelSaveFlagUpdateFile | KelSaveFlagForceIncremental | (follows ? KelSaveFlagChainUpdates : 0);
    auto cutBack = onFailure([&] { BXFileSetEOF64(file, length); });
    KelDocSaveFull(kel_, file, request_);
    raiseIf(BXFileHardFlush(file));
    last.path = target_;
    last.length = BXFileGetEOF64(file);
    last.mark = FileMark(file);
    if (isMerged) doc_.updateMark = last.mark;
    if (!params_.path) doc_.savedChanges = kel_->changeCount;
  });
  const BXErrorCode closed = code && made ? BXFileCloseAndRemove(file) : BXFileClose(file);
  require(!code && !closed, code ? code : closed);
}

PDDocSaveParamsRec takeSaveParams(const PDDocSaveParamsRec* params) {
  constexpr size_t largestRecord = 0x40000;
  require(params && TOVK_HAS_FIELD(params, optimizations));
  return takeSizedRecord(params, {}, largestRecord);
}

}  // namespace

void setSaveOptimizers(const SaveOptimizers* passes) { optimizers = passes; }

void PDDocSaveCore(PDDoc doc, const PDDocSaveParamsRec* given) {
  edge([&] {
    const PDDocSaveParamsRec params = takeSaveParams(given);
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprFullSave);
    SavingScope scope(it);
    BXNotifyDocSaveBegin(doc);
    BXNotifyDocWillSave(doc);
    PDDocSaveParamsRec shown = params;
    BXNotifyDocWillSaveEx(doc, &shown);
    BXErrorCode code = attempt([&] { DocumentSave(it, params).run(); });
    BXNotifyDocDidSave(doc, code);
    raiseIf(code);
  });
}

}  // namespace tovk

using namespace tovk;

void PDDocSaveWithParamsImpl(PDDoc doc, const PDDocSaveParamsRec* params) { PDDocSaveCore(doc, params); }

void PDDocSaveImpl(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
                   const BXProgressMonitorProcs* monitor, void* monitorData) {
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = flags;
  params.path = path;
  params.fileSys = fileSys;
  params.monitor = monitor;
  params.monitorData = monitorData;
  PDDocSaveWithParamsImpl(doc, &params);
}

void PDDocSave(PDDoc doc, uint32_t flags, BXPathName path, BXFileSys fileSys,
               const BXProgressMonitorProcs* monitor, void* monitorData) {
  edge([&] {
    replaceable(PDModelSelector::save, PDDocSaveImpl)(doc, flags, path, fileSys, monitor, monitorData);
  });
}

void PDDocSaveWithParams(PDDoc doc, const PDDocSaveParamsRec* params) {
  edge([&] {
    takeSaveParams(params);
    replaceable(PDModelSelector::saveWithParams, PDDocSaveWithParamsImpl)(doc, params);
  });
}

void PDDocCopyToFile(PDDoc doc, BXPathName path, BXFileSys fileSys, const BXProgressMonitorProcs* monitor,
                     void* monitorData) {
  edge([&] {
    PDDocRec& it = checked(doc);
    require(it.file && path);
    if (BXFileIsSame(it.file, path, fileSys)) return;
    BXProgressMonitorC progress(monitor, monitorData, nullptr, nullptr, err::saveCancelled);
    ProgressMonitorScope scope(progress);
    NewFile file(PathName(path, fileSys));
    IOStm source = BXFileReadStmNew(it.file), copy = BXFileWriteStmNew(file.Get(), 1 << 16);
    uint64_t left = source->Length();
    constexpr uint64_t piece = 1 << 20;
    progress.SetDuration(checkedCast<int32_t>(left / piece + 1));
    for (; left; progress.IncrementValue()) {
      uint64_t size = std::min(left, piece);
      require(IOStmCopyBytes(size, *source, copy.get()) == size, err::fileRead);
      left -= size;
    }
    copy->Finish();
    file.TakePlace();
  });
}
