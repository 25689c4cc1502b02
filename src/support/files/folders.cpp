/* Listing, creating and removing folders; the properties of their items. */
#include <cstring>

#include "support/files/file_classes.h"
#include "support/files/file_system.h"

namespace tovk {
namespace {

constexpr int16_t typeFolder = 1;
constexpr int16_t typeUnknown = -1;

/* Resets every field of the record except `size`. */
void clear(BXFileSysItemPropsRec* properties) {
  // `size` is the caller's and may be less than the full record; bytes beyond it are not ours to
  // touch.
  uint32_t size = properties->size;
  // Also keeps the unsigned subtraction below from wrapping round to a huge length.
  if (size <= sizeof size) return;
  memset(reinterpret_cast<char*>(properties) + sizeof size, 0, size - sizeof size);
  // Zero would not say "unknown", so the type gets -1, provided that the caller's record reaches
  // that far.
  if (TOVK_HAS_FIELD(properties, type)) properties->type = typeUnknown;
}

// Both outputs are optional, but a record with an invalid `size` raises. `item` is nulled so that
// no stale path name remains if the listing yields nothing.
void prepare(BXFileSysItemPropsRec* properties, BXPathName* item) {
  if (properties) {
    require(isUsable(properties));
    clear(properties);
  }
  if (item) *item = nullptr;
}

/* Creates the missing ancestor folders of `path`, the outermost first. */
BXErrorCode createParents(BXFileSys fileSys, BXPathName path) {
  // Filled from the nearest ancestor outwards. For /a/b/c/d with only /a present it becomes
  // /a/b/c, /a/b; emptying it from the back creates /a/b first. The path itself is left to the
  // caller.
  Vector<PathName> missing;
  // `below` is a bare pointer, kept valid by the entry in `missing` that owns it.
  for (BXPathName below = path;; below = missing.back().Get()) {
    PathName parent(BXFileSysAcquireParent(fileSys, below), fileSys, false, true);
    if (!parent) break;
    BXFileSysItemPropsRec properties = {.size = sizeof properties};
    if (BXErrorCode code = BXFileSysGetItemProps(fileSys, parent.Get(), &properties)) return code;
    // Something other than a folder stands where a parent is needed, so nothing is created.
    if (properties.isThere && properties.type != typeFolder) return err::fileNotFound;
    if (properties.isThere) break;
    missing.push_back(std::move(parent));
  }
  // Parents are not requested again, as the outer ones exist by now. If one creation fails, the
  // folders made before it remain.
  for (; !missing.empty(); missing.pop_back()) {
    if (BXErrorCode code = BXFileSysCreateFolder(fileSys, missing.back().Get(), false)) return code;
  }
  return 0;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

// The record is cleared before the call, so fields that the file system leaves alone read as zero,
// or -1 for the type. `size` survives and tells the procedure how much it may fill.
BXErrorCode BXFileSysGetItemProps(BXFileSys fileSys, BXPathName path, BXFileSysItemPropsRec* properties) {
  return edge([&]() -> BXErrorCode {
    if (!isUsable(properties)) return err::badParameter;
    clear(properties);
    auto getItemProps = procedureOf(orDefault(fileSys), &BXFileSysRec::getItemProps);
    return getItemProps ? getItemProps(path, properties) : err::notImplemented;
  });
}

BXFolderIterator BXFileSysFirstFolderItem(BXFileSys fileSys, BXPathName folder,
                                          BXFileSysItemPropsRec* properties, BXPathName* item) {
  return edge([&]() -> BXFolderIterator {
    prepare(properties, item);
    auto first = procedureOf(orDefault(fileSys), &BXFileSysRec::firstFolderItem);
    return first ? first(folder, properties, item) : nullptr;
  });
}

BXBool BXFileSysNextFolderItem(BXFileSys fileSys, BXFolderIterator iterator,
                               BXFileSysItemPropsRec* properties, BXPathName* item) {
  return edge([&]() -> BXBool {
    prepare(properties, item);
    auto next = procedureOf(orDefault(fileSys), &BXFileSysRec::nextFolderItem);
    // A null iterator simply gives false, so the result of BXFileSysFirstFolderItem can be passed
    // on without a check.
    return iterator && next && next(iterator, properties, item);
  });
}

void BXFileSysDestroyFolderIterator(BXFileSys fileSys, BXFolderIterator iterator) {
  edge([&] {
    if (auto destroy = procedureOf(orDefault(fileSys), &BXFileSysRec::destroyFolderIterator))
      destroy(iterator);
  });
}

BXErrorCode BXFileSysCreateFolder(BXFileSys fileSys, BXPathName path, BXBool withParents) {
  return edge([&]() -> BXErrorCode {
    // Looked up first, so that no parents are examined or created on a file system that cannot
    // create the folder itself.
    auto createFolder = procedureOf(orDefault(fileSys), &BXFileSysRec::createFolder);
    if (!createFolder) return err::notImplemented;
    BXFileSysItemPropsRec properties = {.size = sizeof properties};
    if (BXErrorCode code = BXFileSysGetItemProps(fileSys, path, &properties)) return code;
    // An existing folder is a success. An existing file goes on to createFolder, which chooses the
    // error.
    if (properties.isThere && properties.type == typeFolder) return 0;
    if (withParents) {
      if (BXErrorCode code = createParents(fileSys, path)) return code;
    }
    return createFolder(path);
  });
}

BXErrorCode BXFileSysRemoveFolder(BXFileSys fileSys, BXPathName path) {
  return edge([&]() -> BXErrorCode {
    auto removeFolder = procedureOf(orDefault(fileSys), &BXFileSysRec::removeFolder);
    return removeFolder ? removeFolder(path) : err::notImplemented;
  });
}
