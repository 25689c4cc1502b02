/* The record of procedures that makes up the default file system. */
#include "support/atoms.h"
#include "support/files/local/local.h"

namespace tovk::local {
namespace {

// The 32-bit slots wrap the 64-bit functions: a position of 3,000,000,000 makes getPos return
// err::fileTooBig, while getPos64 delivers it. Slots not named here are null, and the exported
// functions then use their substitutes: flushVolume counts as done, and getItemPropsAsCab is built
// from getItemProps. Designators must keep the order in which BXFileSysRec declares its members.
constexpr BXFileSysRec record = {
    .size = sizeof(BXFileSysRec),
    .open = open,
    .close = close,
    .flush = [](BXMDFile) -> BXErrorCode { return 0; }, /* writes are not buffered here */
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
    .disposePathName = disposePathName,
    .getFileSysName = [] { return atoms::Unix; },
    .getStorageFreeSpace = getStorageFreeSpace,
    .createPathName = createPathName,
    .getItemProps = getItemProps,
    .firstFolderItem = firstFolderItem,
    .nextFolderItem = nextFolderItem,
    .destroyFolderIterator = destroyFolderIterator,
    .urlFromPath = urlFromPath,
    .acquireParent = acquireParent,
    .createFolder = createFolder,
    .removeFolder = removeFolder,
    .displayStringFromPath = displayStringFromPath,
    .reopen = reopen,
    .hardFlush = hardFlush,
    .acquirePlatformPath = acquirePlatformPath,
    .releasePlatformPath = releasePlatformPath,
    .getNameAsText = getNameAsText,
    .displayTextFromPath = displayTextFromPath,
    .canSetEOF = [](BXMDFile, int32_t) -> BXBool { return true; },
    .diPathFromPathEx = diPathFromPathEx,
    .pathFromDIPathEx = pathFromDIPathEx,
    .getFilePosLimit = [](int64_t* limit) { *limit = INT64_MAX; },
    .open64 = open,
    .setPos64 = setPos,
    .getPos64 = getPos,
    .setEOF64 = setEOF,
    .getEOF64 = getEOF,
    .getNameForDisplay = getNameAsText,
    .replace = replace,
};

}  // namespace
}  // namespace tovk::local

// The address is the same on each call, so comparing pointers is enough to recognise the default
// file system, as BXFileSysAcquireFileSysPath does. The record is a compile-time constant and
// therefore ready before any dynamic initialisation.
BXFileSys BXGetDefaultFileSys() { return &tovk::local::record; }
