/* The default file system: files of this computer.
 *
 * A path name is an absolute path: UTF-8 bytes, slashes, no "." or "..". Device-independent paths have the
 * same form, and need only be resolved against the document's folder.
 *
 * A writer takes an exclusive lock on the file, readers a shared one. */
#pragma once

#include <filesystem>

#include "support/files/file_system.h"
#include "tovk/bx.h"

namespace tovk::local {

using Path = std::filesystem::path;

inline const char* textOf(BXPathName path) { return reinterpret_cast<const char*>(path); }
BXPathName pathName(const Path& path);

/* The path with all symbolic links resolved. */
Path realPath(BXPathName path);

/* The procedures of the file system's record, grouped by the source file that defines them. */

/* paths.cpp */
BXPathName createPathName(BXAtom type, const void* data, const void* second);
BXPathName copyPathName(BXPathName path);
void disposePathName(BXPathName path);
BXPathName acquireParent(BXPathName path);
char* diPathFromPath(BXPathName path, BXPathName relativeTo);
BXPathName pathFromDIPath(const char* text, BXPathName relativeTo);
char* urlFromPath(BXPathName path);
BXErrorCode getName(BXPathName path, char* buffer, int32_t size);
char* displayStringFromPath(BXPathName path);
BXErrorCode acquirePlatformPath(BXPathName path, BXAtom type, BXPlatformPath* result);
void releasePlatformPath(BXPlatformPath path);

/* texts.cpp */
Owned<char> utf8Of(const void* argument); /* `argument` is a BXText */
BXErrorCode diPathFromPathEx(BXPathName path, BXPathName relativeTo, BXText text);
BXPathName pathFromDIPathEx(BXText text, BXPathName relativeTo);
BXErrorCode getNameAsText(BXPathName path, BXText text);
BXErrorCode displayTextFromPath(BXPathName path, BXText text);

/* files.cpp */
BXErrorCode open(BXPathName path, uint16_t mode, BXMDFile* handle);
BXMDFile reopen(BXMDFile handle, uint16_t mode, BXErrorCode* error);
BXErrorCode close(BXMDFile handle);
BXErrorCode hardFlush(BXMDFile handle);
int32_t read(void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);
int32_t write(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);
BXErrorCode setPos(BXMDFile handle, int64_t position);
BXErrorCode getPos(BXMDFile handle, int64_t* position);
BXErrorCode setEOF(BXMDFile handle, int64_t end);
BXErrorCode getEOF(BXMDFile handle, int64_t* end);
BXBool isSameFile(BXMDFile handle, BXPathName openPath, BXPathName otherPath);
BXErrorCode rename(BXMDFile* handle, BXPathName oldPath, BXPathName newPath);

/* replace.cpp */
BXErrorCode replace(BXMDFile handle, BXPathName path, BXPathName target);
/* As replace, but returns err::fileChanged unless the open file `old` is at `target`. A null `old` stands for
 * any file. */
BXErrorCode replaceOnly(BXMDFile old, BXMDFile handle, BXPathName path, BXPathName target);

/* folders.cpp */
BXErrorCode remove(BXPathName path);
BXPathName getTempPathName(BXPathName near);
uint32_t getStorageFreeSpace(BXPathName path);
BXErrorCode getItemProps(BXPathName path, BXFileSysItemPropsRec* properties);
BXFolderIterator firstFolderItem(BXPathName folder, BXFileSysItemPropsRec* properties, BXPathName* item);
BXBool nextFolderItem(BXFolderIterator iterator, BXFileSysItemPropsRec* properties, BXPathName* item);
void destroyFolderIterator(BXFolderIterator iterator);
BXErrorCode createFolder(BXPathName path);
BXErrorCode removeFolder(BXPathName path);

}  // namespace tovk::local
