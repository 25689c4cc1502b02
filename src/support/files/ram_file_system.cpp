/* The RAM file system: scratch files in memory, shared by all threads of the process. A path name is any
 * string; there are no folders. */
#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "support/atoms.h"
#include "support/files/file_system.h"
#include "support/files/ram_file.h"
#include "support/strings.h"

namespace tovk {
namespace {

/* The files, by name. A removed file stays in memory until its last handle is closed. */
struct Table {
  // Guards the names and the counter, not the contents, which each RamFile locks itself. It is not
  // recursive, so code that holds it must not call isNamed.
  std::mutex lock;
  std::map<std::string, std::shared_ptr<RamFile>, std::less<>> files;
  uint32_t temporaryNames = 0;
};

Table& table() {
  // Not destroyed at exit, so files can still be closed while static objects are being torn down.
  static auto& theTable = *new Table;
  return theTable;
}

// Handles on one file share its bytes, but each has its own position and right to write.
struct Handle : BXAlloc {
  std::shared_ptr<RamFile> file;
  int64_t position = 0;
  bool writes = false;
  std::optional<String> temporaryName; /* a name to remove when the file is closed */

  static Handle& of(BXMDFile handle) { return *reinterpret_cast<Handle*>(handle); }
};

const char* textOf(BXPathName path) { return reinterpret_cast<const char*>(path); }
// The result is a heap copy, which the record's disposePathName frees.
BXPathName pathName(const char* text) { return reinterpret_cast<BXPathName>(BXstrdupOrRaise(text)); }

bool isNamed(const RamFile& file) {
  std::lock_guard hold(table().lock);
  // Compares addresses, so a new file that has taken over the name does not count.
  return std::ranges::any_of(table().files, [&](const auto& named) { return named.second.get() == &file; });
}

/* ---- Open files ---- */

BXErrorCode open(BXPathName path, uint16_t mode, BXMDFile* result) {
  *result = nullptr;
  if (!path) return err::fileError;
  auto handle = std::make_unique<Handle>();
  handle->writes = writes(mode);
  if (mode & kBXFileTemporary) handle->temporaryName = textOf(path);
  std::lock_guard hold(table().lock);
  auto& files = table().files;
  auto found = files.find(textOf(path));
  if (found == files.end()) {
    // The early return frees the handle, which is still owned by the unique_ptr.
    if (!(mode & kBXFileCreate)) return err::fileNotFound;
    // An existing file keeps its contents, even when the mode includes kBXFileCreate.
    found = files.emplace(textOf(path), std::make_shared<RamFile>()).first;
  }
  handle->file = found->second;
  *result = reinterpret_cast<BXMDFile>(handle.release());
  return 0;
}

/* Refuses to write into a file that was removed, since nobody could find the data. */
BXMDFile reopen(BXMDFile handle, uint16_t mode, BXErrorCode* error) {
  Handle& open = Handle::of(handle);
  *error = writes(mode) && !isNamed(*open.file) ? err::fileNotFound : 0;
  // On failure the handle stays open with its old mode and position.
  if (*error) return nullptr;
  open.writes = writes(mode);
  open.position = 0;
  return handle;
}

BXErrorCode close(BXMDFile handle) {
  // Declared before the lock guard and so destroyed after it: the last reference to the contents
  // is dropped once the table is unlocked.
  const std::unique_ptr<Handle> open(&Handle::of(handle));
  if (!open->temporaryName) return 0;
  std::lock_guard hold(table().lock);
  const auto named = table().files.find(std::string_view(*open->temporaryName));
  // The name may belong to another file by now. A temporary file that was moved to its target is
  // not found under its old name, and so survives.
  if (named != table().files.end() && named->second == open->file) table().files.erase(named);
  return 0;
}

// Returns bytes, not items: 10 items of size 4 give up to 40. Reaching the end early is no error,
// just a smaller result.
int32_t read(void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error) {
  Handle& open = Handle::of(handle);
  size_t done = 0;
  *error = attempt([&] {
    done = open.file->read(buffer, static_cast<size_t>(itemSize) * static_cast<size_t>(count), open.position);
  });
  open.position += static_cast<int64_t>(done);
  return static_cast<int32_t>(done);
}

int32_t write(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error) {
  Handle& open = Handle::of(handle);
  size_t size = static_cast<size_t>(itemSize) * static_cast<size_t>(count);
  *error = open.writes ? attempt([&] { open.file->write(buffer, size, open.position); }) : err::fileWrite;
  if (*error) return 0;
  // Moves only after the whole write succeeded.
  open.position += static_cast<int64_t>(size);
  return static_cast<int32_t>(size);
}

BXErrorCode setEOF(BXMDFile handle, int64_t end) {
  Handle& open = Handle::of(handle);
  if (!open.writes || end < 0) return err::fileError;
  if (BXErrorCode code = attempt([&] { open.file->setLength(end); })) return code;
  // setPos relies on this when it seeks past the end.
  open.position = end;
  return 0;
}

BXErrorCode getEOF(BXMDFile handle, int64_t* end) {
  *end = Handle::of(handle).file->length();
  return 0;
}

/* Seeking past the end grows a file that is open for writing. */
BXErrorCode setPos(BXMDFile handle, int64_t position) {
  Handle& open = Handle::of(handle);
  if (position < 0) return err::fileError;
  // On a read-only handle setEOF fails, and the position stays where it was.
  if (position > open.file->length()) return setEOF(handle, position);
  open.position = position;
  return 0;
}

BXErrorCode getPos(BXMDFile handle, int64_t* position) {
  *position = Handle::of(handle).position;
  return 0;
}

/* ---- Names ---- */

BXErrorCode remove(BXPathName path) {
  if (!path) return err::fileError;
  std::lock_guard hold(table().lock);
  // Erases just the name. Open handles go on reading the contents.
  return table().files.erase(textOf(path)) ? 0 : err::fileNotFound;
}

BXErrorCode move(BXPathName from, BXPathName to, bool mayReplace) {
  std::lock_guard hold(table().lock);
  auto& files = table().files;
  auto old = files.find(textOf(from));
  if (old == files.end()) return err::fileNotFound;
  // Must precede the next steps: a move onto itself would otherwise report fileExists, or erase
  // the only name of the file.
  if (!strcmp(textOf(from), textOf(to))) return 0;
  if (!mayReplace && files.contains(textOf(to))) return err::fileExists;
  // Inserting into a std::map leaves `old` valid. Handles open on a replaced target keep the
  // previous contents.
  files[textOf(to)] = old->second;
  files.erase(old);
  return 0;
}

BXErrorCode rename(BXMDFile*, BXPathName oldPath, BXPathName newPath) {
  return move(oldPath, newPath, false);
}
BXErrorCode replace(BXMDFile, BXPathName path, BXPathName target) { return move(path, target, true); }

// Compares the text alone, so "a" and "./a" are different files. A null path equals nothing.
BXBool isSameFile(BXMDFile, BXPathName a, BXPathName b) { return a && b && !strcmp(textOf(a), textOf(b)); }

BXErrorCode getName(BXPathName path, char* buffer, int32_t size) {
  if (!path || !buffer) return err::fileError;
  std::string_view name = textOf(path);
  // Without a slash, rfind gives npos, and adding 1 wraps to 0, so the whole name stays.
  name.remove_prefix(name.rfind('/') + 1);
  if (size < 1 || name.size() >= static_cast<size_t>(size)) return err::fileError;
  // The name is the tail of the path, so the extra byte is its terminating zero.
  memcpy(buffer, name.data(), name.size() + 1);
  return 0;
}

// Only makes up a name and creates no file. Near "a/b/c" the first result is "a/b/Pell00000001";
// near "c" it is "./Pell00000001".
BXPathName getTempPathName(BXPathName near) {
  std::string_view folder = viewOf(textOf(near));
  size_t slash = folder.rfind('/');
  if (near) folder = slash == 0 || slash == folder.npos ? "." : folder.substr(0, slash);
  char name[16];
  {
    std::lock_guard hold(table().lock);
    BXsnprintf(name, sizeof name, "/Pell%08X", ++table().temporaryNames);
  }
  return pathName(std::string(folder).append(name).c_str());
}

BXPathName copyPathName(BXPathName path) { return path ? pathName(textOf(path)) : nullptr; }

/* The part of a path up to its last slash, and that slash. */
std::string_view folderOf(std::string_view path) { return path.substr(0, path.rfind('/') + 1); }
// Turns "a/b/" into "a/" and "a/" into an empty string. A lone "/" stays, so loops that climb must
// not start from a folder with a leading slash unless they can stop there.
std::string_view folderAbove(std::string_view folder) {
  return folder.size() > 1 ? folderOf(folder.substr(0, folder.size() - 1)) : folder;
}

/* Names a path from the folder of `relativeTo`. A path that begins with a slash stays as it is. */
char* diPathFromPath(BXPathName path, BXPathName relativeTo) {
  if (!path) return nullptr;
  std::string_view name = textOf(path), folder = folderOf(viewOf(textOf(relativeTo)));
  // Also keeps the loop below finite: climbing from such a folder ends at "/", which no relative
  // name starts with.
  if (name.starts_with('/') || folder.starts_with('/')) return BXstrdupOrRaise(textOf(path));
  std::string up;
  // From "a/b/c" to "a/x", the folder "a/b/" does not match but "a/" does, which gives "../x". An
  // empty folder matches any name, so the loop ends.
  for (; !name.starts_with(folder); folder = folderAbove(folder)) up += "../";
  return BXstrdupOrRaise(up.append(name.substr(folder.size())).c_str());
}

BXPathName pathFromDIPath(const char* text, BXPathName relativeTo) {
  if (!text) return nullptr;
  std::string_view name = text, folder = *text == '/' ? "" : folderOf(viewOf(textOf(relativeTo)));
  // Reverses diPathFromPath: "../x" seen from "a/b/c" becomes "a/x". Steps above the topmost
  // folder remain in the name.
  for (; !folder.empty() && name.starts_with("../"); folder = folderAbove(folder)) name.remove_prefix(3);
  return pathName(std::string(folder).append(name).c_str());
}

// The 32-bit entries wrap the same functions that serve the 64-bit ones, so both views of a file
// agree.
constexpr BXFileSysRec record = {
    .size = sizeof(BXFileSysRec),
    .open = open,
    .close = close,
    .flush = [](BXMDFile) -> BXErrorCode { return 0; },
    .setPos = setNarrow<setPos>,
    .getPos = getNarrow<getPos>,
    .setEOF = setNarrow<setEOF>,
    .getEOF = getNarrow<getEOF>,
    .read = read,
    .write = write,
    .remove = remove,
    .rename = rename,
    .isSameFile = isSameFile,
    .getName = getName,
    .getTempPathName = getTempPathName,
    .copyPathName = copyPathName,
    .diPathFromPath = diPathFromPath,
    .pathFromDIPath = pathFromDIPath,
    .disposePathName = [](BXPathName path) { BXfree(path); },
    .getFileSysName = [] { return atomFromText("Ram"); },
    .getStorageFreeSpace = [](BXPathName) -> uint32_t {
      return UINT32_MAX;
    }, /* large files move to the disk */
    .createPathName = [](BXAtom type, const void* data, const void*) -> BXPathName {
      return type == atoms::Cstring ? BXPathFromPlatformPath(static_cast<const char*>(data)) : nullptr;
    },
    .reopen = reopen,
    .getFilePosLimit = [](int64_t* limit) { *limit = INT64_MAX; },
    .open64 = open,
    .setPos64 = setPos,
    .getPos64 = getPos,
    .setEOF64 = setEOF,
    .getEOF64 = getEOF,
    .replace = replace,
};

}  // namespace

void BXRamFileSysTerm() {
  std::lock_guard hold(table().lock);
  // Files with open handles live on without a name. The name counter is not reset, so later
  // temporary names do not start over.
  table().files.clear();
  RamFile::limit = RamFile::usualLimit;
}

}  // namespace tovk

using namespace tovk;

BXFileSys BXGetRamFileSys() { return &record; }
// 0 means no limit. The widening comes before the product, since 2097152 KB would already overflow
// 32 bits. Files now in memory stay there until they next need room.
void BXRamFileSysSetLimitKB(int32_t kilobytes) { RamFile::limit = int64_t{kilobytes} * 1024; }
