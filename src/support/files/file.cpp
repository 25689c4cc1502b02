/*
 * Opens, reads, writes, renames, replaces and closes files by calling the procedures of a file
 * system, be it the default one or a client's. A BXFile is the address of a record in the thread's
 * list of open files: openWith adds the record, BXFileClose takes it out, and the other calls look
 * it up there first. The record caches handle, path, mode and position, so a step that may change
 * one of these in the file system must also bring the record up to date. BXFileStart must run
 * before any file is opened, and BXFileStop closes what is left.
 */
#include "support/files/file.h"

#include <unistd.h>

#include <algorithm>

#include "support/extensions/extension_unload.h"
#include "support/files/file_classes.h"
#include "support/files/local/local.h"
#include "support/files/open_file.h"
#include "support/thread_block.h"

// Releases only the path; the handle must have been closed through closeHandle before. The path is
// null if copying it failed in openWith. Errors are dropped because a destructor must not throw.
BXFileRec::~BXFileRec() {
  if (path) tovk::ignoreErrors([&] { BXFileSysReleasePathName(fileSys, path); });
}

namespace tovk {
namespace {

/* What closing, renaming and reopening return for a handle that is not an open file. */
constexpr BXErrorCode notOpen = 1;

using Files = Vector<std::shared_ptr<BXFileRec>>;

// Compares addresses only and never dereferences `file`, so a BXFile that has already been closed
// is simply not found.
Files::iterator placeOf(BXFile file) {
  Files& files = block().files->open;
  return std::find_if(files.begin(), files.end(), [&](const auto& open) { return open.get() == file; });
}

/* Returns the error code that `call` returns or raises. */
template <class Call>
BXErrorCode errorOf(Call call) {
  BXErrorCode answer = 0;
  const BXErrorCode raised = attempt([&] { answer = call(); });
  return raised ? raised : answer;
}

BXErrorCode closeHandle(BXFileRec& file) {
  // Set before the call, so that the handle counts as closed even if the procedure fails, and is
  // not closed a second time.
  file.closed = true;
  return errorOf([&] { return needProcedure(file.fileSys, &BXFileSysRec::close)(file.handle); });
}

using OpenProcedure = BXErrorCode (*)(BXPathName, uint16_t, BXMDFile*);

OpenProcedure opener(BXFileSys fileSys) {
  OpenProcedure open64 = procedureOf(fileSys, &BXFileSysRec::open64);
  return open64 ? open64 : needProcedure(fileSys, &BXFileSysRec::open);
}

/* Resets the position and the pushed data after the file was opened in `mode`. */
BXErrorCode restart(BXFileRec& file, uint16_t mode) {
  file.closed = false;
  file.position = 0;
  file.mode = mode;
  file.dropPushedData();
  // An error here is kept until the create flag is cleared below, so that the mode is right on
  // failure too.
  BXErrorCode code = attempt([&] {
    if (isPushed(file)) file.pushed = std::make_unique<BXFilePushCache>();
  });
  file.mode &= ~kBXFileCreate; /* the file exists now; a reopen must not create it again */
  return code;
}

/* The position after a rename, which may have moved the handle's. The file continues at its start. */
constexpr int64_t unknownPosition = -1;

/* Returns an open file whose position is known. */
BXFileRec& positionedFile(BXFile file) {
  BXFileRec& open = openFile(file);
  // Position 0 differs from unknownPosition, so BXFileSetPos64 does not take its shortcut and
  // really moves the handle.
  if (open.position == unknownPosition) BXFileSetPos64(file, 0);
  return open;
}

// Common part of both open functions. `limit` is the largest size the caller can handle, INT32_MAX
// for the 32-bit one. On failure `*result` stays null.
BXErrorCode openWith(OpenProcedure open, BXFileSys fileSys, BXPathName path, uint16_t mode, int64_t limit,
                     BXFile* result) {
  if (!result) return err::badParameter;
  *result = nullptr;
  auto file = std::allocate_shared<BXFileRec>(Allocator<BXFileRec>());
  file->fileSys = fileSys;
  file->path = BXFileSysCopyPathName(fileSys, path);
  Files& files = block().files->open;
  // Makes room before the file is opened, so that push_back need not allocate. If it failed there,
  // the open handle would have no record in the list and nobody would close it.
  files.reserve(files.size() + 1);
  if (BXErrorCode code = open(path, mode, &file->handle)) return code;
  // The record must be in the list before the steps below: BXFileGetEOF64 looks it up there, and
  // so does BXFileClose if one of them fails.
  files.push_back(file);
  BXErrorCode code = attempt([&] {
    raiseIf(restart(*file, mode));
    /* An empty read request tells a file system that delivers bytes by BXFilePushData which BXFile to use.
     * The result is ignored. */
    if (file->pushed) fileSys->mreadRequest(file->handle, file.get(), nullptr, 0);
    // Only a file system with getEOF64 is asked for the size. A file of 3 GB opened by
    // BXFileSysOpenFile is closed again with err::fileTooBig.
    bool mayBeLarger = procedureOf(fileSys, &BXFileSysRec::getEOF64);
    if (mayBeLarger) require(BXFileGetEOF64(file.get()) <= limit, err::fileTooBig);
  });
  if (code) {
    BXFileClose(file.get());
  } else {
    *result = file.get();
  }
  return code;
}

/* For a file system that cannot replace a file in one step. Renames the old file to a temporary name, then
 * renames `file` to `target`. If the second rename fails, the old file gets its name back. */
BXErrorCode replaceByRenaming(BXFileRec& file, BXPathName target) {
  BXFileSys fileSys = file.fileSys;
  BXFile old;
  BXErrorCode code = BXFileSysOpenFile64(fileSys, target, kBXFileRead, &old);
  // With no file at the target there is nothing to set aside, and one rename is enough.
  if (code == err::fileNotFound) return BXFileRename(&file, target);
  if (code) return code;
  const auto close = onFailure([&] { BXFileClose(old); });

  PathName aside(BXFileSysGetTempPathName(fileSys, target), fileSys, false, true);
  // BXFileRename may raise as well as return a code. Both become a code here, so that the steps
  // for undoing and closing below still run.
  const auto rename = [](BXFile from, BXPathName to) {
    return errorOf([&] { return BXFileRename(from, to); });
  };
  if (aside) {
    BXFileSysRemove(fileSys, aside.Get()); /* some file systems create the file along with the name */
    code = rename(old, aside.Get());
  } else {
    code = err::noTemporaryName;
  }
  bool moved = code == 0;
  if (moved) {
    code = rename(&file, target);
    // The result of moving the old file back is ignored; the caller gets the error of the rename
    // that failed.
    if (code) rename(old, target);
  }
  BXFileClose(old);
  // The old file goes only after the new one has its name. A failure to remove it does not count,
  // since the replacement is already done.
  if (moved && !code) ignoreErrors([&] { BXFileSysRemove(fileSys, aside.Get()); });
  return code;
}

/* Advances the position by the `done` bytes that were read or written, then raises `code` if it is an
 * error. Raises `otherwise` if `done` is not from 0 to `count`. */
void advance(BXFileRec& file, int32_t done, int32_t count, BXErrorCode code, BXErrorCode otherwise) {
  bool possible = 0 <= done && done <= count;
  // The position moves before an error is raised, because the handle has moved too. With `count`
  // 100, `done` 40 and an error code, it advances by 40 and then raises that code; with `done` 120
  // and no code, it stays and `otherwise` is raised.
  if (possible) file.position += done;
  raiseIf(code);
  require(possible, otherwise);
}

// Takes the position from the file system after a call that may have moved the handle. The 32-bit
// procedure needs a variable of its own, because the record's field has 64 bits.
void readBackPosition(BXFileRec& file) {
  if (auto getPos64 = procedureOf(file.fileSys, &BXFileSysRec::getPos64)) {
    raiseIf(getPos64(file.handle, &file.position));
  } else {
    int32_t position = 0;
    raiseIf(needProcedure(file.fileSys, &BXFileSysRec::getPos)(file.handle, &position));
    file.position = position;
  }
}

}  // namespace

// Returns null without a thread block, for an unknown BXFile, and for a record whose handle is
// closed but which is still listed, as after a failed BXFileReopen.
BXFileRec* findFile(BXFile file) {
  if (!threadBlock) return nullptr;
  auto place = placeOf(file);
  return place == block().files->open.end() || (*place)->closed ? nullptr : place->get();
}

BXFileRec& openFile(BXFile file) {
  BXFileRec* found = findFile(file);
  require(found, err::fileIO);
  return *found;
}

// Shares ownership, so the record outlives a BXFileClose made while the caller still uses it. The
// handle is closed all the same, so check `closed` afterwards.
std::shared_ptr<BXFileRec> holdFile(BXFile file) {
  openFile(file);
  return *placeOf(file);
}

BXErrorCode BXFileRename(BXFile file, BXPathName newPath) {
  BXFileRec* open = findFile(file);
  if (!open) return notOpen;
  require(newPath);
  auto rename = needProcedure(open->fileSys, &BXFileSysRec::rename);
  // The path is copied before the file is renamed. If copying fails, nothing has changed; if it
  // came after the rename, a failure would leave the record with a path that no longer exists.
  PathName copy(newPath, open->fileSys);
  // Set before the call, since even a failed rename may have moved the handle. The handle is
  // passed by address because the file system may put another in its place.
  open->position = unknownPosition;
  if (BXErrorCode code = rename(&open->handle, open->path, newPath)) return code;
  // The record takes the new path, and `copy` releases the old one when it goes out of scope.
  std::swap(open->path, copy->path);
  return 0;
}

BXErrorCode BXFileReplace(BXFile file, BXPathName target, BXFile old) {
  BXFileRec& open = openFile(file);
  require(target);
  if (BXErrorCode code = BXFileHardFlush(file)) return code;
  auto replace = procedureOf(open.fileSys, &BXFileSysRec::replace);
  if (!replace) {
    /* Reopening closes the written file, so that a write error shows before the old file is touched. */
    BXErrorCode code = BXFileReopen(file, kBXFileRead);
    return code ? code : replaceByRenaming(open, target);
  }
  PathName copy(target, open.fileSys);
  open.position = unknownPosition;
  const BXFileRec* replaced = findFile(old);
  // The check for a changed target needs `old` to be open on the same file system as `file`, and
  // that must be the default one. Otherwise the plain `replace` is used and `old` is ignored.
  const bool canTell = replaced && replaced->fileSys == open.fileSys && open.fileSys == BXGetDefaultFileSys();
  const BXErrorCode code = canTell ? local::replaceOnly(replaced->handle, open.handle, open.path, target)
                                   : replace(open.handle, open.path, target);
  if (code) return code;
  // From here on the file counts as open for reading only, so a later reopen that falls back to
  // this mode does not ask for write access.
  open.mode = kBXFileRead;
  std::swap(open.path, copy->path);
  return 0;
}

/* Like all closing, this allocates nothing: it also runs when memory has run out. */
BXErrorCode BXFileCloseAndRemove(BXFile file) {
  const auto place = placeOf(file);
  // Holds the record, because BXFileClose takes it out of the list and the path is still needed
  // for removing. Removal is tried even if closing failed, but the error of closing is returned
  // first.
  const std::shared_ptr<BXFileRec> open = place != block().files->open.end() ? *place : nullptr;
  const BXErrorCode closed = BXFileClose(file);
  const BXErrorCode removed = open && open->path ? BXFileSysRemove(open->fileSys, open->path) : 0;
  return closed ? closed : removed;
}

bool BXFileSysIsPathOpen(BXFileSys fileSys, BXPathName path) {
  fileSys = orDefault(fileSys);
  auto isSame = needProcedure(fileSys, &BXFileSysRec::isSameFile);
  const Files& files = block().files->open;
  return path && std::any_of(files.begin(), files.end(), [&](const auto& open) {
           return open->fileSys == fileSys && !open->closed && open->path &&
                  isSame(open->handle, open->path, path);
         });
}

void closeFilesOn(BXFileSys fileSys) {
  Files& files = block().files->open;
  const auto isOnIt = [&](const auto& open) { return !fileSys || open->fileSys == fileSys; };
  // Searches from the start each time, because BXFileClose erases from the list and so invalidates
  // iterators. The loop ends because the entry goes even if closing fails. A null `fileSys` closes
  // all files.
  for (Files::iterator file; (file = std::ranges::find_if(files, isOnIt)) != files.end();)
    BXFileClose(file->get());
}

void BXFileStart() {
  block().files = new FileState;
  // Needs the state of extensionUnloadInit, so that must have run already.
  BXRegisterExtensionUnloadProc(forgetFileSystemsOf);
}

void BXFileStop() {
  FileState* files = block().files;
  if (!files) return;
  // Comes first, since BXFileClose finds the files through block().files, which must stay set
  // until they are closed.
  closeFilesOn(nullptr);
  ignoreErrors([] { BXFileSysSetDefaultTempPath(nullptr, nullptr); });
  delete files;
  block().files = nullptr;
}

}  // namespace tovk

using namespace tovk;

BXErrorCode BXFileSysOpenFile(BXFileSys fileSys, BXPathName path, uint16_t mode, BXFile* file) {
  return edge([&] {
    fileSys = orDefault(fileSys);
    return openWith(needProcedure(fileSys, &BXFileSysRec::open), fileSys, path, mode, INT32_MAX, file);
  });
}

BXErrorCode BXFileSysOpenFile64(BXFileSys fileSys, BXPathName path, uint16_t mode, BXFile* file) {
  return edge([&] {
    fileSys = orDefault(fileSys);
    return openWith(opener(fileSys), fileSys, path, mode, INT64_MAX, file);
  });
}

BXErrorCode BXFileClose(BXFile file) {
  return edge([&]() -> BXErrorCode {
    auto place = placeOf(file);
    if (place == block().files->open.end()) return notOpen;
    // The record leaves the list before the file system is called, so a nested close of the same
    // file finds nothing. `open` keeps the record alive until the handle is closed.
    std::shared_ptr<BXFileRec> open = std::move(*place);
    block().files->open.erase(place);
    return open->closed ? notOpen : closeHandle(*open);
  });
}

BXErrorCode BXFileReopen(BXFile file, uint16_t mode) {
  return edge([&]() -> BXErrorCode {
    BXFileRec* open = findFile(file);
    if (!open) return notOpen;
    if (auto reopen = procedureOf(open->fileSys, &BXFileSysRec::reopen)) {
      BXErrorCode code = 0;
      BXMDFile handle = reopen(open->handle, mode, &code);
      if (code) return code;
      // If the procedure gives neither a handle nor an error, the file is closed and opened anew
      // below.
      if (handle) {
        open->handle = handle;
        return restart(*open, mode);
      }
    }
    const OpenProcedure openProcedure = opener(open->fileSys);
    const auto openIn = [&](uint16_t newMode) {
      return errorOf([&] { return openProcedure(open->path, newMode, &open->handle); });
    };
    BXErrorCode closed = closeHandle(*open); /* a delayed write error may show only now */
    BXErrorCode code = openIn(mode);
    if (!code) {
      // If the new mode is refused, the file is opened again in its old mode and the error is
      // still returned. If that fails too, the record stays marked as closed, and only BXFileClose
      // takes it out of the list.
      code = restart(*open, mode);
    } else if (!openIn(open->mode)) {
      restart(*open, open->mode);
    }
    return closed ? closed : code;
  });
}

int32_t BXFileRead(BXFile file, void* buffer, int32_t count) {
  return edge([&] {
    BXFileRec& open = positionedFile(file);
    // The file is checked first, so a bad BXFile raises even for an empty read, while a null
    // buffer is accepted when `count` is below 1.
    if (count < 1) return 0;
    require(buffer);
    if (open.pushed) return readPushed(open, buffer, count);
    BXErrorCode code = 0;
    int32_t done = needProcedure(open.fileSys, &BXFileSysRec::read)(buffer, 1, count, open.handle, &code);
    advance(open, done, count, code, err::fileRead);
    return done;
  });
}

int32_t BXFileWrite(BXFile file, const void* buffer, int32_t count) {
  return edge([&] {
    BXFileRec& open = positionedFile(file);
    if (count < 1) return 0;
    require(buffer);
    BXErrorCode code = 0;
    int32_t done = needProcedure(open.fileSys, &BXFileSysRec::write)(buffer, 1, count, open.handle, &code);
    advance(open, done, count, code, err::fileWrite);
    // Unlike a short read, a short write is an error. Writing 100 bytes of which 60 arrive raises
    // err::fileWrite, though the position has advanced by 60.
    require(done == count, err::fileWrite);
    return done;
  });
}

void BXFileFlush(BXFile file) {
  edge([&] {
    BXFileRec& open = openFile(file);
    raiseIf(needProcedure(open.fileSys, &BXFileSysRec::flush)(open.handle));
    // The file system may move its handle while flushing, so the cached position is fetched again.
    readBackPosition(open);
  });
}

BXErrorCode BXFileHardFlush(BXFile file) {
  return edge([&] { return callIfOpen(file, &BXFileSysRec::hardFlush); });
}

int32_t BXFileGetPos(BXFile file) {
  return edge([&] { return checkedCast<int32_t>(positionedFile(file).position, err::fileTooBig); });
}

int64_t BXFileGetPos64(BXFile file) {
  return edge([&] { return positionedFile(file).position; });
}

void BXFileSetPos(BXFile file, int32_t position) { BXFileSetPos64(file, position); }

void BXFileSetPos64(BXFile file, int64_t position) {
  edge([&] {
    BXFileRec& open = openFile(file);
    // Saves a call to the file system when the position is already right. This holds only as long
    // as the cached position matches the handle.
    if (position == open.position) return;
    require(position >= 0, err::fileIO);
    if (auto setPos64 = procedureOf(open.fileSys, &BXFileSysRec::setPos64)) {
      raiseIf(setPos64(open.handle, position));
    } else {
      auto setPos = needProcedure(open.fileSys, &BXFileSysRec::setPos);
      raiseIf(setPos(open.handle, checkedCast<int32_t>(position, err::fileIO)));
    }
    open.position = position;
  });
}

int32_t BXFileGetEOF(BXFile file) {
  return edge([&] { return checkedCast<int32_t>(BXFileGetEOF64(file), err::fileTooBig); });
}

int64_t BXFileGetEOF64(BXFile file) {
  return edge([&]() -> int64_t {
    BXFileRec& open = openFile(file);
    if (auto getEOF64 = procedureOf(open.fileSys, &BXFileSysRec::getEOF64)) {
      int64_t end = 0;
      raiseIf(getEOF64(open.handle, &end));
      return end;
    }
    int32_t end = 0;
    raiseIf(needProcedure(open.fileSys, &BXFileSysRec::getEOF)(open.handle, &end));
    // Reads the 32-bit result as unsigned, which covers sizes up to 4 GB: -2147483648 becomes
    // 2147483648 instead of a negative size.
    return static_cast<uint32_t>(end);
  });
}

void BXFileSetEOF(BXFile file, int32_t end) { BXFileSetEOF64(file, end); }

void BXFileSetEOF64(BXFile file, int64_t end) {
  edge([&] {
    BXFileRec& open = openFile(file);
    require(end >= 0, err::fileIO);
    if (auto setEOF64 = procedureOf(open.fileSys, &BXFileSysRec::setEOF64)) {
      raiseIf(setEOF64(open.handle, end));
    } else {
      auto setEOF = needProcedure(open.fileSys, &BXFileSysRec::setEOF);
      raiseIf(setEOF(open.handle, checkedCast<int32_t>(end, err::fileIO)));
    }
    // Pushed data may lie beyond the new end, and the handle may have been moved, so both are
    // brought up to date.
    open.dropPushedData();
    readBackPosition(open);
  });
}

BXBool BXFileCanSetEOF(BXFile file, int32_t end) {
  return edge([&]() -> BXBool { return callIfOpen(file, &BXFileSysRec::canSetEOF, end) != 0; });
}

uint16_t BXFileGetOpenMode(BXFile file) {
  BXFileRec* open = findFile(file);
  return open ? open->mode : 0;
}

BXFileSys BXFileGetFileSys(BXFile file) {
  BXFileRec* open = findFile(file);
  return open ? open->fileSys : nullptr;
}

// Returns a copy that the caller must release with BXFileSysReleasePathName, or null if the file
// is not open.
BXPathName BXFileAcquirePathName(BXFile file) {
  return edge([&]() -> BXPathName {
    BXFileRec* open = findFile(file);
    return open ? BXFileSysCopyPathName(open->fileSys, open->path) : nullptr;
  });
}

char* BXFileGetURL(BXFile file) {
  return edge([&]() -> char* {
    BXFileRec* open = findFile(file);
    return open ? BXFileSysURLFromPath(open->fileSys, open->path) : nullptr;
  });
}

BXBool BXFileIsSame(BXFile file, BXPathName path, BXFileSys fileSys) {
  return edge([&]() -> BXBool {
    BXFileRec* open = findFile(file);
    if (!open || open->fileSys != orDefault(fileSys)) return false;
    return needProcedure(open->fileSys, &BXFileSysRec::isSameFile)(open->handle, open->path, path);
  });
}

BXBool BXFileGetMDFile(BXFile file, BXMDFile* handle, BXFileSys* fileSys) {
  BXFileRec* open = findFile(file);
  if (!open) return false;
  // Either result pointer may be null. The handle is good only until a rename or reopen, which may
  // replace it.
  if (handle) *handle = open->handle;
  if (fileSys) *fileSys = open->fileSys;
  return true;
}

BXBool BXFileFromMDFile(BXMDFile handle, BXFileSys fileSys, BXFile* file) {
  if (!threadBlock) return false;
  for (const auto& open : block().files->open) {
    // Closed records are skipped, because the file system may have given the same handle value to
    // another file since.
    if (open->closed || open->handle != handle || open->fileSys != orDefault(fileSys)) continue;
    if (file) *file = open.get();
    return true;
  }
  return false;
}
