/* The exported functions of file systems. Each calls the matching procedure of the file system's record. */
#include "support/files/file_system.h"

#include "support/files/file_classes.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

/* The result for a file system without operations on items: err::notImplemented without its severity. */
constexpr BXErrorCode noSuchOperation = 9;

/* Calls a procedure that the file system must have. */
template <class Result, class... Parameters, class... Arguments>
Result call(BXFileSys fileSys, Result (*BXFileSysRec::*slot)(Parameters...), Arguments... arguments) {
  // A null `fileSys` means the default file system. An empty slot, or one beyond the record's
  // `size`, raises err::notImplemented inside `edge`.
  return edge([&] { return needProcedure(orDefault(fileSys), slot)(arguments...); });
}

/* Calls an optional procedure of the file system; returns `absent` if there is none. */
template <class Result, class... Parameters, class... Arguments>
Result callOr(Result absent, BXFileSys fileSys, Result (*BXFileSysRec::*slot)(Parameters...),
              Arguments... arguments) {
  // `absent` covers two cases alike: the slot is empty, or the record is too short to contain it.
  // A procedure that is present decides the result alone, even if it returns null.
  return edge([&] {
    auto procedure = procedureOf(orDefault(fileSys), slot);
    return procedure ? procedure(arguments...) : absent;
  });
}

/* Copies a file to a temporary name on the file system `target`, and returns the copy's path. */
BXPathName copyTo(BXFileSys target, BXFileSys fileSys, BXPathName path) {
  // Both flags are set, so if a later step raises, the partial copy is deleted and its name
  // released.
  PathName copy(BXFileSysGetTempPathName(target, nullptr), target, true, true);
  require(copy.Get(), err::fileError);
  // The source path is copied, not adopted, so it still belongs to the caller afterwards.
  File from = File::Open(PathName(path, fileSys), kBXFileRead | kBXFileSequential);
  File to = File::Open(copy, kBXFileWrite | kBXFileCreate);
  Vector<char> buffer(65536);
  // A count of 0 ends the loop. With full reads, a file of 150,000 bytes arrives as 65,536, 65,536
  // and 18,928 bytes, then 0.
  while (int32_t count = BXFileRead(from.Get(), buffer.data(), static_cast<int32_t>(buffer.size()))) {
    BXFileWrite(to.Get(), buffer.data(), count);
  }
  // Closing here lets a late write error surface while the copy is still marked for removal.
  raiseIf(to->Close());
  // `copy` releases its own path name on return, so the caller gets a duplicate. The mark for
  // removal is cleared only after duplicating worked; from then on nothing here deletes the file.
  BXPathName result = BXFileSysCopyPathName(target, copy.Get());
  copy->removeAtEnd = false;
  return result;
}

}  // namespace

BXAtom BXFileSysGetName(BXFileSys fileSys) { return call(fileSys, &BXFileSysRec::getFileSysName); }

// `fileSys` is an optional output. It receives the default file system, to be passed along with
// the returned path.
BXPathName BXPathFromPlatformPathDefault(const char* path, BXFileSys* fileSys) {
  if (fileSys) *fileSys = BXGetDefaultFileSys();
  return BXPathFromPlatformPath(path);
}

}  // namespace tovk

using namespace tovk;

/* ---- Path names ---- */

BXPathName BXFileSysCreatePathName(BXFileSys fileSys, BXAtom type, const void* data, const void* second) {
  // Written out instead of using `call`, because null `data` has to be refused before the
  // procedure sees it. `second` may be null and is passed on unchecked.
  return edge([&] {
    require(data);
    return needProcedure(orDefault(fileSys), &BXFileSysRec::createPathName)(type, data, second);
  });
}

BXPathName BXFileSysCopyPathName(BXFileSys fileSys, BXPathName path) {
  return call(fileSys, &BXFileSysRec::copyPathName, path);
}

// `fileSys` has to be the file system that made the path, since the path goes to its procedure
// unchecked.
void BXFileSysReleasePathName(BXFileSys fileSys, BXPathName path) {
  call(fileSys, &BXFileSysRec::disposePathName, path);
}

// Null means that the path has no parent or that the file system cannot tell. createParents ends
// its climb on either.
BXPathName BXFileSysAcquireParent(BXFileSys fileSys, BXPathName path) {
  return callOr(BXPathName{}, fileSys, &BXFileSysRec::acquireParent, path);
}

// Tries three ways in turn: a plain duplicate if both file systems are the same, the source file
// system's own conversion, and last a copy of the file's contents under a temporary name on
// `target`.
BXPathName BXFileSysAcquireFileSysPath(BXFileSys fileSys, BXPathName path, BXFileSys target) {
  return edge([&] {
    // Both are resolved before the comparison, so that null and an explicit pointer to the default
    // file system count as equal.
    fileSys = orDefault(fileSys);
    target = orDefault(target);
    if (fileSys == target) return BXFileSysCopyPathName(fileSys, path);
    BXPathName found = callOr(BXPathName{}, fileSys, &BXFileSysRec::acquireFileSysPath, path, target);
    // Reached when the procedure is missing and also when it returns null. The new file stays on
    // `target` until someone removes it.
    if (!found) found = copyTo(target, fileSys, path);
    require(found, err::internal);
    return found;
  });
}

BXErrorCode BXFileSysGetNameFromPath(BXFileSys fileSys, BXPathName path, char* buffer, int32_t size) {
  return call(fileSys, &BXFileSysRec::getName, path, buffer, size);
}

char* BXFileSysDisplayStringFromPath(BXFileSys fileSys, BXPathName path) {
  return callOr(static_cast<char*>(nullptr), fileSys, &BXFileSysRec::displayStringFromPath, path);
}

char* BXFileSysURLFromPath(BXFileSys fileSys, BXPathName path) {
  return callOr(static_cast<char*>(nullptr), fileSys, &BXFileSysRec::urlFromPath, path);
}

/* ---- Platform paths ---- */

BXErrorCode BXFileSysAcquirePlatformPath(BXFileSys fileSys, BXPathName path, BXAtom type,
                                         BXPlatformPath* result) {
  // Checked first because the next line writes through it. Clearing the result means that a caller
  // finds null when the procedure is absent.
  if (!result) return err::badParameter;
  *result = nullptr;
  return callOr(err::notImplemented, fileSys, &BXFileSysRec::acquirePlatformPath, path, type, result);
}

void BXFileSysReleasePlatformPath(BXFileSys fileSys, BXPlatformPath path) {
  edge([&] {
    if (auto release = procedureOf(orDefault(fileSys), &BXFileSysRec::releasePlatformPath)) release(path);
  });
}

char* BXPlatformPathGetCstringPtr(BXPlatformPath path) {
  return path ? static_cast<char*>(path->data) : nullptr;
}
// This function and the five after it return null whatever they are given, so callers need another
// way to get at the file.
void* BXPlatformPathGetFSSpecPtr(BXPlatformPath) { return nullptr; }
void* BXPlatformPathGetFSRefPtr(BXPlatformPath) { return nullptr; }
void* BXPlatformPathGetFSRefWithCFStringRefRecPtr(BXPlatformPath) { return nullptr; }
void* BXPlatformPathGetCFURLRefRecPtr(BXPlatformPath) { return nullptr; }
void* BXPlatformPathGetPOSIXPathPtr(BXPlatformPath) { return nullptr; }
void* BXFileSysGetPlatformThing(BXFileSys, BXPathName, BXAtom) { return nullptr; }

/* ---- Temporary files ---- */

BXFileSys BXGetTempFileSys() { return orDefault(threadBlock ? block().files->temporary : nullptr); }

// Keeps the pointer itself, so the record must stay alive while it is set. Null goes back to the
// default.
void BXSetTempFileSys(BXFileSys fileSys) {
  edge([&] { block().files->temporary = fileSys; });
}

// The path remains the property of the thread's state. Callers must not release it, and it becomes
// invalid when another default is set.
BXPathName BXFileSysGetDefaultTempPath() { return threadBlock ? block().files->defaultTempPath : nullptr; }

// Proves that the folder is usable by creating, closing and removing a trial file in it, and only
// then replaces the setting. A null `path` skips the trial and clears the default folder.
BXBool BXFileSysSetDefaultTempPath(BXFileSys fileSys, BXPathName path) {
  return edge([&]() -> BXBool {
    FileState& state = *block().files;
    fileSys = orDefault(fileSys);
    BXPathName copy = nullptr;
    if (path) {
      BXErrorCode code = attempt([&] {
        /* A name near a missing folder would lie in the folder above it. */
        BXFileSysItemPropsRec properties = {.size = sizeof properties};
        // Refuses only a folder that is reported as missing. If the properties cannot be had at
        // all, the trial file decides.
        require(BXFileSysGetItemProps(fileSys, path, &properties) != 0 || properties.isThere);
        TempPathName probe(fileSys, PathName(path, fileSys));
        File file = File::Open(probe, kBXFileRead | kBXFileWrite | kBXFileCreate);
        require(file->Close() == 0 && probe->Remove() == 0);
        // Duplicated before the old default is released below, because `path` may be that very
        // default, as returned by BXFileSysGetDefaultTempPath.
        copy = BXFileSysCopyPathName(fileSys, path);
      });
      // Nothing in the state has changed yet, so a refused folder leaves the former default in
      // force.
      if (code || !copy) return false;
    }
    // The old path must be released by the file system that made it, so this has to come before
    // defaultTempFileSys is overwritten.
    if (state.defaultTempPath) BXFileSysReleasePathName(state.defaultTempFileSys, state.defaultTempPath);
    state.defaultTempPath = copy;
    state.defaultTempFileSys = fileSys;
    return true;
  });
}

BXPathName BXFileSysGetTempPathName(BXFileSys fileSys, BXPathName near) {
  return edge([&] {
    FileState& state = *block().files;
    // Reset on each call, so that the reason for an earlier failure is not taken for this one's.
    state.temporaryNameError = 0;
    // The default folder is a path name of one file system and means nothing to another. It stands
    // in for a missing `near` only if the file systems match.
    if (!near && state.defaultTempFileSys == orDefault(fileSys)) near = state.defaultTempPath;
    return call(fileSys, &BXFileSysRec::getTempPathName, near);
  });
}

/* ---- Files and volumes by name ---- */

BXErrorCode BXFileSysRemove(BXFileSys fileSys, BXPathName path) {
  return call(fileSys, &BXFileSysRec::remove, path);
}

// Without the procedure the answer is the largest value, so unknown space reads as plenty, not as
// a full disk.
uint32_t BXFileSysGetStorageFreeSpace(BXFileSys fileSys, BXPathName path) {
  return callOr(uint32_t{UINT32_MAX}, fileSys, &BXFileSysRec::getStorageFreeSpace, path);
}

// A file system that has nothing to flush counts as flushed, hence 0 and not an error.
BXErrorCode BXFileSysFlushVolume(BXFileSys fileSys, BXPathName path) {
  return callOr(BXErrorCode{0}, fileSys, &BXFileSysRec::flushVolume, path);
}

// Without a stated limit, files are taken to end at 2,147,483,647, the largest position that the
// 32-bit procedures can express.
int64_t BXFileSysGetFilePosLimit(BXFileSys fileSys) {
  return edge([&] {
    int64_t limit = INT32_MAX;
    if (auto getLimit = procedureOf(orDefault(fileSys), &BXFileSysRec::getFilePosLimit)) getLimit(&limit);
    return limit;
  });
}

void BXFileSysSetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t type, uint32_t creator) {
  edge([&] {
    if (auto set = procedureOf(orDefault(fileSys), &BXFileSysRec::setTypeAndCreator))
      set(path, type, creator);
  });
}

void BXFileSysGetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t* type, uint32_t* creator) {
  edge([&] {
    // Takes the value that the caller does not want, so the procedure is given two valid pointers.
    // Without a procedure both results are 0.
    uint32_t none;
    if (!type) type = &none;
    if (!creator) creator = &none;
    *type = *creator = 0;
    if (auto get = procedureOf(orDefault(fileSys), &BXFileSysRec::getTypeAndCreator))
      get(path, type, creator);
  });
}

BXErrorCode BXFileSysCanPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation) {
  return callOr(noSuchOperation, fileSys, &BXFileSysRec::canPerformOpOnItem, path, operation);
}

BXErrorCode BXFileSysPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation, BXCab parameters) {
  return callOr(noSuchOperation, fileSys, &BXFileSysRec::performOpOnItem, path, operation, parameters);
}
