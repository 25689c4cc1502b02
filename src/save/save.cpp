#include "save/save.h"

#include <algorithm>
#include <cstring>

#include "objects/accessors.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "objects/xref/open.h"
#include "objects/xref/revisions.h"
#include "save/adopt.h"
#include "save/error_codes.h"
#include "save/linearized/linearized_saver.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/files/new_file.h"
#include "support/limits.h"
#include "support/records.h"
#include "support/streams/kinds.h"
#include "support/warnings.h"

namespace tovk {
namespace {

/* Sets the key of the written file while the scope lasts. An update is encrypted like the rest of
 * its file. */
class KelSaveKeyScope : NotCopied {
 public:
  KelSaveKeyScope(KelDoc doc, const KelSaveRequest& request, bool full)
      : doc_(doc), before_(doc->crypt.next), written_(full ? forWholeFile(request) : doc->crypt.current) {
    doc->crypt.next = written_;
  }
  ~KelSaveKeyScope() { doc_->crypt.next = std::move(before_); }

  /* Call when the document adopts the file: the file's encryption becomes the current one, and that of the
   * next save. */
  void adopt() {
    doc_->crypt.current = std::move(doc_->crypt.next);
    before_ = std::move(written_);
  }

 private:
  KelCryptSet forWholeFile(const KelSaveRequest& request) const {
    KelCryptSet set;
    set.streamFilter = set.stringFilter = atoms::Identity;
    if (request.key.version >= 4) {
      set = doc_->crypt.current;
      auto take = [](BXAtom& filter, BXAtom next) { filter = next == BXAtomNull ? filter : next; };
      take(set.streamFilter, before_.streamFilter);
      take(set.stringFilter, before_.stringFilter);
      for (const auto& [name, filter] : before_.filters) set.filters[name] = filter;
    }
    set.key = request.key;
    return set;
  }

  KelDoc doc_;
  KelCryptSet before_;
  KelCryptSet written_;
};

/* Adjusts the catalog's Version entry for a save, and restores it afterwards unless keep() is called. A
 * full save removes the entry, since the header has the version. An incremental update sets the entry,
 * since it cannot change the header. */
class CatalogVersionScope : NotCopied {
 public:
  CatalogVersionScope(KelDoc doc, uint32_t flags, const char* header) : doc_(doc), changed_(doc->changed) {
    KelVersion stated;
    bool full = flags & KelSaveFlagFull;
    bool known = KelDictKnown(doc->root, atoms::Version);
    bool hasOtherHeader = header && std::strstr(header, "%FDF-");
    bool differs = KelDocGetCatalogVersion(doc, &stated) && stated != doc->version;
    if (known && full && !hasOtherHeader) {
      remember();
      KelDictRemove(doc->root, atoms::Version);
    } else if (known ? differs
                     : !full && flags & KelSaveFlagForceIncremental && doc->version != doc->fileVersion) {
      remember();
      KelDocSetCatalogVersion(doc);
    }
  }
  ~CatalogVersionScope() {
    if (remembered_) ignoreErrors([&] { restore(); });
  }

  void keep() { remembered_ = false; }

 private:
  KelIndirectEntry* catalog() const { return asIndirect(KelObjGetEntry(doc_->root.value)); }

  void remember() {
    KelObj version = KelDictGet(doc_->root, atoms::Version);
    if (isName(version)) version_ = KelNameValue(version);
    modified_ = catalog()->isModified();
    remembered_ = true;
  }

  void restore() {
    if (version_ != BXAtomNull) {
      putName(doc_->root, atoms::Version, version_);
    } else {
      KelDictRemove(doc_->root, atoms::Version);
    }
    if (!modified_) catalog()->flags &= ~kelEntryModified;
    doc_->changed = changed_;
  }

  KelDoc doc_;
  bool changed_;
  bool modified_ = false;
  bool remembered_ = false;
  BXAtom version_ = BXAtomNull;
};

/* The first argument of the kBXWarningFile warnings that a save sends. */
enum SaveWarning : uint32_t { keyTruncated = 4, versionMissing = 5 };

void warn(KelDoc doc, SaveWarning code) {
  if (BXWarningHandlerWants(kBXWarningFile))
    BXWarningDispatch(kBXWarningFile, code, reinterpret_cast<uintptr_t>(doc), 0, 0, nullptr);
}

/* Rejects an encryption dictionary whose key Length is more than its V supports: no reader could open the
 * file. */
void KelDocCheckEncryptDict(KelObj encrypt) {
  if (!isDict(encrypt)) return;
  int32_t version = KelDictGetIntOrDefault(encrypt, atoms::V, 0),
          length = KelDictGetIntOrDefault(encrypt, atoms::Length, 40);
  require(version <= 1 || version == 4 || length / 8 <= KelDecryptGetMaxKeyBytes(version), err::internal);
}

/* Raises for an encrypted document whose key is not set: its data would be read still encrypted, and
 * written as if it were plain. */
void checkUnlocked(KelDoc doc) {
  bool isEncrypted = isDict(doc->encrypt) && KelDictGetIntOrDefault(doc->encrypt, atoms::V, 0) > 0;
  const KelDocCryptKey& key = doc->crypt.current.key;
  require(!isEncrypted || key.version || !key.empty(), err::notAuthorized);
}

/* Raises if the file that the document reads from was cut off or rewritten since it was opened. What can no
 * longer be read would be missing from the saved file. */
void requireSource(KelDoc doc) { require(!doc->file || doc->fileMark.isIn(doc->file), err::fileChanged); }

std::unique_ptr<KelSaver> makeSaver(KelDoc doc, const IOStm& output, const KelSaveRequest& request) {
  if (request.linearization) return std::make_unique<KelLinearizedSaver>(doc, output, request);
  if (request.flags & KelSaveFlagFull) return std::make_unique<KelFullSaver>(doc, output, 0, request);
  if (request.flags & KelSaveFlagUpdateFile)
    return std::make_unique<KelIncrementalSaverEx>(doc, output, 0, request);
  return std::make_unique<KelIncrementalSaver>(doc, output, doc->headerOffset, request);
}

bool adoptsFile(const KelSaveRequest& request) {
  if (request.flags & (KelSaveFlagUpdateFile | KelSaveFlagNoXref)) return false;
  const bool isPlainUpdate = !(request.flags & (KelSaveFlagFull | KelSaveFlagForceIncremental));
  return isPlainUpdate || request.flags & KelSaveFlagAdopt;
}

/* False also for a file that is empty or cannot be read. */
bool endsWithLineEnd(BXFile file) {
  int last = 0;
  ignoreErrors([&] {
    IOStm source = BXFileReadStmNew(file);
    source->SeekTo(std::max<uint64_t>(source->Length(), 1) - 1);
    last = source->GetByte();
  });
  return last == '\r' || last == '\n';
}

bool KelDocKeyMatches(KelDoc doc, const KelDocCryptKey& key) {
  const KelDocCryptKey& current = doc->crypt.current.key;
  const KelCryptKey wanted = key.key(), present = current.key();
  if (wanted.size() != present.size()) return false;
  return wanted.empty() ||
         (key.version == current.version && !std::memcmp(wanted.data(), present.data(), wanted.size()));
}

void write(KelSaver& saver, KelDoc doc, BXStmRec& output, BXProgressMonitorC& monitor) {
  const ChangeWatch watch(doc);
  saver.prepare();
  {
    ProgressMonitorScope scope(monitor);
    monitor.SetDuration(static_cast<int32_t>(doc->indirect.size));
    monitor.ReportError(err::savingFile);
    saver.Save();
    output.Finish();
  }
  watch.check();
}

}  // namespace

void KelDocSaveFull(KelDoc doc, BXFile file, const KelSaveRequest& request) {
  bool full = request.flags & KelSaveFlagFull, update = !full && request.flags & KelSaveFlagUpdateFile;
  require(doc && file && !doc->save && (!full || file != doc->file));
  if (request.linearization) request.linearization->watch->check();
  checkUnlocked(doc);
  requireSource(doc);
  bool adopts = adoptsFile(request);
  KelRunningSave running(doc);
  running.flags = request.flags;
  running.cryptChanged = KelDocNeedsFullSave(doc, request.key, true);
  running.newEncrypt = full ? request.encrypt : doc->encrypt;
  KelSaveKeyScope encryption(doc, request, full);
  KelDocCheckEncryptDict(running.newEncrypt);
  if (doc->version.major == 0) {
    doc->version = {1, 6};
    warn(doc, versionMissing);
  }
  const auto cut = KelDocDropRevisions(doc, file, full || update ? 0 : request.revisions);
  CatalogVersionScope version(doc, request.flags, request.header);

  /* Directly behind "%%EOF", the first line of an incremental update would be part of a comment. */
  const bool needsLineEnd = !full && !update && !endsWithLineEnd(file);
  IOStm output = BXFileWriteStmNew(file, 1 << 16);
  if (needsLineEnd) output->PutByte('\n');
  std::unique_ptr<KelSaver> saver;
  {
    running.output = output;
    const auto written = onExit([&] { running.output = nullptr; });
    saver = makeSaver(doc, output, request);
    write(*saver, doc, *output, *request.monitor);
  }
  requireSource(doc); /* which may have changed during the save */
  std::optional<KelAdoption> adoption;
  if (adopts) adoption.emplace(doc, *saver, file, full);
  if (request.finish) request.finish();
  if (cut) cut->commit();
  if (adoption) {
    version.keep();
    encryption.adopt();
    BXErrorCode code = attempt([&] { adoption->Commit(); });
    require(!code, err::documentInvalid);
  }
  if (update && saver->xrefOffset) {
    doc->newestUpdate = saver->xrefOffset;
    doc->savedAt = KelDocTouch(doc);
    forEachKnownEntry(doc, [](KelIndirectEntry* entry) {
      if (entry->isModified()) entry->flags |= kelEntryInUpdateFile;
    });
  }
}

void KelDocAppendUpdate(KelDoc doc, KelSaveRequest& request) {
  BXFile file = doc->file;
  require(file);
  raiseIf(BXFileReopen(file, kBXFileRead | kBXFileWrite));
  int64_t length = BXFileGetEOF64(file);
  request.finish = [file] {
    BXErrorCode code = BXFileHardFlush(file);
    if (!code) code = BXFileReopen(file, kBXFileRead); /* closes, and so flushes, what was written */
    raiseIf(code);
  };
  const BXErrorCode code = attempt([&] { KelDocSaveFull(doc, file, request); });
  if (!code || code == err::documentInvalid) return raiseIf(code);
  BXFileReopen(file, kBXFileRead | kBXFileWrite); /* in case it is no longer open for writing */
  ignoreErrors([&] { BXFileSetEOF64(file, length); });
  BXFileReopen(file, kBXFileRead);
  BXRaise(code);
}

bool KelDocNeedsFullSave(KelDoc doc, const KelDocCryptKey& key, bool otherVersionAllowed) {
  constexpr size_t mostNew = 3; /* cross-reference sections that one update adds */
  if (doc->sections.size() + mostNew > limits::xrefSections) return true;
  if (doc->repaired || !KelDocKeyMatches(doc, key)) return true;
  return KelDocCryptFiltersChanged(doc) || (doc->version != doc->fileVersion && !otherVersionAllowed);
}

void KelSaveRequest::setKey(KelDoc doc, uint32_t cryptVersion, std::span<const uint8_t> bytes) {
  if (cryptVersion >= 2) {
    require(static_cast<int64_t>(bytes.size()) <=
            KelDecryptGetMaxKeyBytes(static_cast<int32_t>(cryptVersion)));
  } else if (bytes.size() > 5) {
    bytes = bytes.first(5);
    warn(doc, keyTruncated);
  }
  key.set(cryptVersion, bytes);
}

/* ---- Saving a KelDoc for a client ---- */

namespace {

KelDocSaveParams completed(const KelDocSaveParams* params) {
  KelDocSaveParams all = params ? takeSizedRecord(params) : KelDocSaveParams{};
  if (!all.cryptVersion) all.cryptVersion = 1;
  return all;
}

/* A full save that replaces the open file `old`. A client's own handle may be that of a file that an earlier
 * save has replaced. */
void replaceFile(KelDoc doc, BXFile old, KelSaveRequest& request) {
  NewFile file{PathName(old)};
  request.finish = [&] { file.TakePlace(old == doc->file ? old : nullptr); };
  BXErrorCode code = attempt([&] { KelDocSaveFull(doc, file.Get(), request); });
  if (doc->file == file.Get()) doc->ownedFile = File(file.Release(), true);
  raiseIf(code);
}

void saveObjects(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* given) {
  require(doc);
  if (flags & KelSaveFlagUpdateFile) flags &= ~uint32_t{KelSaveFlagFull};
  KelDocSaveParams params = completed(given);
  BXProgressMonitorC monitor(static_cast<const BXProgressMonitorProcs*>(params.monitorProcs),
                             params.monitorData, nullptr, nullptr, err::userCanceled);
  KelSaveRequest request;
  request.flags = flags;
  request.header = params.header;
  request.monitor = &monitor;
  if (params.cryptKey && params.cryptKeyLength) {
    const uint8_t* key = static_cast<const uint8_t*>(params.cryptKey);
    request.setKey(doc, static_cast<uint32_t>(params.cryptVersion), {key, params.cryptKeyLength});
  }
  if (!request.key.empty()) {
    require(isDict(doc->encrypt)); /* without it, nothing would be encrypted */
    request.encrypt = doc->encrypt;
  }
  if (!(flags & KelSaveFlagFull)) {
    if (!params.cryptKey) request.key = doc->crypt.current.key;
    if (!file || file == doc->file) {
      /* The sections of an update file do not lead on to those of the document's file. */
      require(!(flags & KelSaveFlagUpdateFile));
      return KelDocAppendUpdate(doc, request);
    }
    /* An update can only be appended to a copy of the document's file. */
    bool isCopy =
        flags & KelSaveFlagUpdateFile || (doc->file && BXFileGetEOF64(file) == BXFileGetEOF64(doc->file));
    require(isCopy, err::needsFullSave);
    return KelDocSaveFull(doc, file, request);
  }
  bool isOwn = !file || file == doc->file;
  if (isOwn) request.flags |= KelSaveFlagAdopt;
  if (!isOwn && BXFileGetEOF64(file) == 0) return KelDocSaveFull(doc, file, request);
  require(file || doc->file);
  /* Reopen the caller's file read-only: its write lock would block the replacement. */
  if (!isOwn && BXFileGetOpenMode(file) & kBXFileWrite) {
    raiseIf(BXFileReopen(file, kBXFileRead));
  }
  replaceFile(doc, isOwn ? doc->file : file, request);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void KelDocSaveWithParams(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params) {
  edge([&] { saveObjects(doc, file, flags, params); });
}

void KelDocSaveToFile(KelDoc doc, BXFile file, uint32_t flags, const KelDocSaveParams* params) {
  if (!(flags & KelSaveFlagKeepXref)) flags |= KelSaveFlagNoXref;
  KelDocSaveWithParams(doc, file, flags, params);
}
