/* Path names of the default file system. */
#include <unistd.h>

#include <cstring>

#include "support/atoms.h"
#include "support/files/local/local.h"
#include "support/strings.h"

namespace tovk::local {
namespace {

// The caller owns the copy and frees it with disposePathName.
BXPathName duplicate(const char* text) { return reinterpret_cast<BXPathName>(BXstrdupOrRaise(text)); }

/* Turns an error of std::filesystem into one of ours. */
Path orRaise(Path path, const std::error_code& error) {
  require(!error, codeForErrno(error.value()));
  return path;
}

Path currentFolder() {
  std::error_code error;
  Path path = std::filesystem::current_path(error);
  return orRaise(std::move(path), error);
}

// Resolves the links in the part of the path that exists and appends the rest, so the file itself
// may be missing.
Path physical(const Path& path) {
  std::error_code error;
  Path result = std::filesystem::weakly_canonical(path, error);
  return orRaise(std::move(result), error);
}

/* Makes a client's path absolute. A ".." after a symbolic link goes to the parent of the link's target, as
 * in the kernel. */
Path fullPath(const Path& text) {
  Path result;
  for (const Path& part : text.is_absolute() ? text : currentFolder() / text) {
    result /= part;
    // If /tmp/link leads to /var/data, "/tmp/link/../x" becomes /var at this step and ends as
    // /var/x. Links with no ".." after them are kept.
    if (part == "..") result = physical(result);
  }
  return result;
}

/* Resolves a path from a document against the document's folder. ".." is removed lexically. */
BXPathName resolve(const char* text, BXPathName document) {
  // "../b/c.png" in the document /home/a/doc gives /home/b/c.png. An absolute `text` replaces the
  // folder, as Path's operator / does.
  return pathName((document ? Path(textOf(document)).parent_path() : currentFolder()) / text);
}

// Joins strings rather than Paths, so a name that starts with a slash does not replace the folder.
// An empty name gives the folder itself.
BXPathName join(const char* folder, std::string_view name) {
  std::string path = folder;
  if (!name.empty()) path.append("/").append(name);
  return BXPathFromPlatformPath(path.c_str());
}

}  // namespace

// Brings a path into the form that path names have: "/a/./b/" becomes "/a/b/" and then "/a/b". The
// root keeps its slash.
BXPathName pathName(const Path& path) {
  std::string text = path.lexically_normal();
  while (text.size() > 1 && text.back() == '/') text.pop_back();
  return duplicate(text.c_str());
}

// `path` must not be null. Each round of the loop follows one link whose target is missing: if
// /a/link points to "new.txt", the result is /a/new.txt.
Path realPath(BXPathName path) {
  Path real = physical(textOf(path));
  std::error_code none;
  while (std::filesystem::is_symlink(real, none)) /* a link to a file that is still to be made */
    real = physical(real.parent_path() / std::filesystem::read_symlink(real, none));
  return real;
}

// `type` decides what the pointers mean: `second` is a name within the folder `data`, or the
// document that the path `data` is relative to. Nothing checks here that the file exists.
BXPathName createPathName(BXAtom type, const void* data, const void* second) {
  const char* text = static_cast<const char*>(data);
  auto document = [&] { return static_cast<BXPathName>(const_cast<void*>(second)); };
  switch (type) {
    case atoms::Cstring: return BXPathFromPlatformPath(text);
    case atoms::FolderPathName: return join(text, viewOf(static_cast<const char*>(second)));
    case atoms::FolderPathNameWithBXText: return join(text, second ? utf8Of(second).get() : "");
    case atoms::DIPath: return resolve(text, document());
    case atoms::DIPathWithBXText: return resolve(utf8Of(data).get(), document());
    default: BXRaise(err::badParameter);
  }
}

BXPathName copyPathName(BXPathName path) { return path ? duplicate(textOf(path)) : nullptr; }
void disposePathName(BXPathName path) { BXfree(path); }

// Going up from /a gives "/" and then null, which ends a walk through the parents.
BXPathName acquireParent(BXPathName path) {
  if (!path || !strcmp(textOf(path), "/")) return nullptr;
  return pathName(Path(textOf(path)).parent_path());
}

// For the document /home/a/doc, /home/a/img/x.png becomes "img/x.png" and /home/b/y.png becomes
// "../b/y.png". Without a document the whole path is returned. pathFromDIPath goes the other way.
char* diPathFromPath(BXPathName path, BXPathName relativeTo) {
  if (!path || !relativeTo) return displayStringFromPath(path);
  return BXstrdupOrRaise(
      Path(textOf(path)).lexically_relative(Path(textOf(relativeTo)).parent_path()).c_str());
}

BXPathName pathFromDIPath(const char* text, BXPathName relativeTo) {
  if (!text || !*text) return nullptr;
  BXPathName path = resolve(text, relativeTo);
  // access follows links, so a link without a target counts as missing.
  if (access(textOf(path), F_OK) == 0) return path;
  disposePathName(path);
  return nullptr;
}

char* urlFromPath(BXPathName path) {
  if (!path) return nullptr;
  constexpr char digits[] = "0123456789ABCDEF";
  std::string url = "file://";
  for (const char* at = textOf(path); *at; ++at) {
    // Unsigned, because a negative char would give a negative index into `digits`. A space, 0x20,
    // becomes "%20"; '%', '?' and '#' are encoded too, as they have a meaning of their own in a
    // URL.
    uint8_t byte = static_cast<uint8_t>(*at);
    if (BXisalnum(byte) || strchr("/-._~!$&'()*+,;=:@", byte)) {
      url += *at;
    } else {
      url += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return BXstrdupOrRaise(url.c_str());
}

BXErrorCode getName(BXPathName path, char* buffer, int32_t size) {
  if (!path || !buffer) return err::fileError;
  std::string name = Path(textOf(path)).filename();
  // The terminating zero needs room as well: a name of 8 bytes fails with size 8 and fits with
  // size 9. A name is not shortened.
  if (size < 1 || name.size() >= static_cast<size_t>(size)) return err::fileError;
  memcpy(buffer, name.c_str(), name.size() + 1);
  return 0;
}

char* displayStringFromPath(BXPathName path) { return path ? BXstrdupOrRaise(textOf(path)) : nullptr; }

BXErrorCode acquirePlatformPath(BXPathName path, BXAtom type, BXPlatformPath* result) {
  return attempt([&] {
    require(path);
    // Owned until it is stored in the record, so that it is freed if the allocation of the record
    // raises.
    Owned<char> text(displayStringFromPath(path));
    *result = static_cast<BXPlatformPath>(BXmallocOrRaise(sizeof **result));
    **result = {type, text.release()};
  });
}

void releasePlatformPath(BXPlatformPath path) {
  if (path) BXfree(path->data);
  BXfree(path);
}

}  // namespace tovk::local

namespace tovk {

// Tells whether `path` is a regular file in the folder of `other`, at any depth. Links are
// resolved on both sides, so a link that leads out of the folder does not count.
bool BXFileSysIsFileBeside(BXFileSys fileSys, BXPathName path, BXPathName other) {
  if (orDefault(fileSys) != BXGetDefaultFileSys() || !path || !other) return false;
  std::error_code failed;
  const local::Path file = local::realPath(path), folder = local::realPath(other).parent_path();
  if (file.empty() || folder.empty() || !std::filesystem::is_regular_file(file, failed)) return false;
  // Compares whole components: the folder /a/b contains /a/b/c/x, but not /a/bc/x, where "b" and
  // "bc" differ.
  return std::mismatch(folder.begin(), folder.end(), file.begin(), file.end()).first == folder.end();
}

}  // namespace tovk

using namespace tovk;

// A relative path is taken from the current folder. The result is a new path name that the caller
// owns.
BXPathName BXPathFromPlatformPath(const char* path) {
  return edge([&]() -> BXPathName { return path ? local::pathName(local::fullPath(path)) : nullptr; });
}
