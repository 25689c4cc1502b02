/* File systems, path names and folders. */
#ifndef TOVK_BX_FILE_SYSTEMS_H
#define TOVK_BX_FILE_SYSTEMS_H

#include "tovk/bx/dates.h"

/* ---- File systems and path names ---- */

/* Every file is reached through a file system: a record of procedures. NULL means the default one, the
 * machine's own. A client may supply others; a record may stop early (its size says where) and leave any
 * procedure NULL, and functions that need it then fail with kBXErrNotImplemented. What a procedure has to do
 * is said at the function with nearly the same name, here or in tovk/bx/files.h.
 *
 * A procedure that fails gives one of the codes of files (kBXErrFile... in tovk/errors.h) or one from
 * BXRegisterErrorString. With other codes, what could not be read counts as damage of the document.
 *
 * To open documents, a file system needs open, close, setPos, getEOF, read, copyPathName and disposePathName;
 * to save them, also flush, getPos, setEOF, write, remove, rename, isSameFile and getTempPathName.
 *
 * A path name is an opaque handle of the file system that made it, and is released there. Strings that these
 * functions return are freed with BXfree. Those that return a BXErrorCode return 0 for success. */
typedef struct BXFileSysRec BXFileSysRec;
typedef struct BXMDFileRec* BXMDFile; /* a file system's own token for an open file, whatever it is */
typedef struct BXFolderIteratorRec* BXFolderIterator;
typedef struct BXFileSysItemPropsRec BXFileSysItemPropsRec;

typedef struct BXPlatformPathRec {
  BXAtom type;
  void* data; /* for the type "Cstring": zero-terminated text */
} BXPlatformPathRec;
typedef BXPlatformPathRec* BXPlatformPath;

/* The `length` bytes from `offset` on, which counts from the start of the file. */
typedef struct BXFileRange {
  int32_t offset;
  int32_t length;
} BXFileRange;

struct BXFileSysRec {
  uint32_t size; /* sizeof(BXFileSysRec) */

  BXErrorCode (*open)(BXPathName path, uint16_t mode, BXMDFile* handle);
  BXErrorCode (*close)(BXMDFile handle);
  BXErrorCode (*flush)(BXMDFile handle);
  BXErrorCode (*setPos)(BXMDFile handle, int32_t position);
  BXErrorCode (*getPos)(BXMDFile handle, int32_t* position);
  BXErrorCode (*setEOF)(BXMDFile handle, int32_t end);
  BXErrorCode (*getEOF)(BXMDFile handle, int32_t* end);
  /* Both return the number of bytes moved; the item size is always 1. */
  int32_t (*read)(void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);
  int32_t (*write)(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);

  BXErrorCode (*remove)(BXPathName path);
  /* Gives an open file another path, and may replace its handle. */
  BXErrorCode (*rename)(BXMDFile* handle, BXPathName oldPath, BXPathName newPath);
  BXBool (*isSameFile)(BXMDFile handle, BXPathName openPath, BXPathName otherPath);
  BXErrorCode (*getName)(BXPathName path, char* buffer, int32_t size); /* the last component of the path */
  BXPathName (*getTempPathName)(BXPathName near);
  BXPathName (*copyPathName)(BXPathName path);
  char* (*diPathFromPath)(BXPathName path, BXPathName relativeTo);
  BXPathName (*pathFromDIPath)(const char* text, BXPathName relativeTo);
  void (*disposePathName)(BXPathName path);
  BXAtom (*getFileSysName)(void);
  uint32_t (*getStorageFreeSpace)(BXPathName path); /* in bytes; 0xFFFFFFFF when there are more */
  BXErrorCode (*flushVolume)(BXPathName path);

  /* For files whose bytes arrive in pieces, which the client hands over with BXFilePushData. */
  uint32_t (*getFileFlags)(BXMDFile handle); /* kBXFileSlow and the flags listed with it */
  void (*reserved1)(void);
  void (*reserved2)(void);
  void (*reserved3)(void);
  void (*yield)(BXMDFile handle); /* called again and again while a read waits for bytes */
  /* Asks for ranges of the file without waiting for them. A call with a `count` of 0 only tells which `file`
   * to pass to BXFilePushData. */
  BXErrorCode (*mreadRequest)(BXMDFile handle, BXFile file, const BXFileRange* ranges, int32_t count);
  /* Bit 0 is 1 when the user has stopped the transfer, which is final for this BXFile. Leave it 0 when the
   * connection breaks, and fetch what was requested over a new one. */
  uint32_t (*getStatus)(BXMDFile handle);

  BXPathName (*createPathName)(BXAtom type, const void* data, const void* second);
  BXPathName (*acquireFileSysPath)(BXPathName path, BXFileSys target);
  void (*clearOutstandingMReads)(BXMDFile handle);

  BXErrorCode (*getItemProps)(BXPathName path, BXFileSysItemPropsRec* properties);
  BXFolderIterator (*firstFolderItem)(BXPathName folder, BXFileSysItemPropsRec* properties, BXPathName* item);
  BXBool (*nextFolderItem)(BXFolderIterator iterator, BXFileSysItemPropsRec* properties, BXPathName* item);
  void (*destroyFolderIterator)(BXFolderIterator iterator);

  uint32_t (*setMode)(BXMDFile handle, uint32_t value, uint32_t mask); /* returns all flags as they were */
  char* (*urlFromPath)(BXPathName path);
  BXPathName (*acquireParent)(BXPathName path);
  BXErrorCode (*createFolder)(BXPathName path);
  BXErrorCode (*removeFolder)(BXPathName path);
  char* (*displayStringFromPath)(BXPathName path);
  void (*setTypeAndCreator)(BXPathName path, uint32_t type, uint32_t creator);
  void (*getTypeAndCreator)(BXPathName path, uint32_t* type, uint32_t* creator);
  BXMDFile (*reopen)(BXMDFile handle, uint16_t mode, BXErrorCode* error);
  BXErrorCode (*hardFlush)(BXMDFile handle);
  void* (*getPlatformThing)(BXPathName path, BXAtom type);
  BXErrorCode (*getItemPropsAsCab)(BXPathName path, BXCab cab);
  BXErrorCode (*canPerformOpOnItem)(BXPathName path, BXAtom operation);
  BXErrorCode (*performOpOnItem)(BXPathName path, BXAtom operation, BXCab parameters);
  BXErrorCode (*acquirePlatformPath)(BXPathName path, BXAtom type, BXPlatformPath* result);
  void (*releasePlatformPath)(BXPlatformPath path);
  BXErrorCode (*getNameAsText)(BXPathName path, BXText text);
  BXErrorCode (*displayTextFromPath)(BXPathName path, BXText text);
  void (*rangeArrived)(int32_t offset, int32_t length, uint32_t zero); /* called after BXFilePushData */
  BXBool (*canSetEOF)(BXMDFile handle, int32_t end);
  BXErrorCode (*diPathFromPathEx)(BXPathName path, BXPathName relativeTo, BXText text);
  BXPathName (*pathFromDIPathEx)(BXText text, BXPathName relativeTo);

  /* Files of any size. Without these a file system holds files up to 2 GB. */
  void (*getFilePosLimit)(int64_t* limit);
  BXErrorCode (*open64)(BXPathName path, uint16_t mode, BXMDFile* handle);
  BXErrorCode (*setPos64)(BXMDFile handle, int64_t position);
  BXErrorCode (*getPos64)(BXMDFile handle, int64_t* position);
  BXErrorCode (*setEOF64)(BXMDFile handle, int64_t end);
  BXErrorCode (*getEOF64)(BXMDFile handle, int64_t* end);

  BXErrorCode (*getNameForDisplay)(BXPathName path, BXText text);

  /* Puts an open file into the place of `target` (which may be missing) in one step, with the target's access
   * rights: wholly or not at all. The handle stays open. */
  BXErrorCode (*replace)(BXMDFile handle, BXPathName path, BXPathName target);
};

/* The machine's own files. */
TOVK_API BXFileSys BXGetDefaultFileSys(void);
/* Files in memory, shared by all threads. A path name there is any string; BXFileSysPathFromDIPath makes one.
 */
TOVK_API BXFileSys BXGetRamFileSys(void);
/* Sets how much of those files stays in memory; the rest moves to anonymous temporary files. 0 is no
 * limit. */
TOVK_API void BXRamFileSysSetLimitKB(int32_t kilobytes);
/* The file system of this thread's temporary files for printing and images. Documents keep theirs on the
 * default one, in the folder that BXFileSysSetDefaultTempPath sets. */
TOVK_API BXFileSys BXGetTempFileSys(void);
/* Sets that file system; NULL is the default one. */
TOVK_API void BXSetTempFileSys(BXFileSys fileSys);

/* Lets this thread find a file system by its name, until `owner` (a plug-in, or NULL) is unloaded. Returns 0
 * when the name is taken. */
TOVK_API BXBool BXFileRegisterFileSys(BXExtension owner, BXFileSys fileSys);
/* Undoes BXFileRegisterFileSys. `owner` is ignored. Returns 0 when the file system was not registered. */
TOVK_API BXBool BXFileUnregisterFileSys(BXExtension owner, BXFileSys fileSys);
/* Returns the file system that this thread has registered under the name, or NULL. The default one is always
 * found, as "Unix". */
TOVK_API BXFileSys BXFileGetFileSysByName(BXAtom name);

/* Returns a path name of the default file system for UTF-8 text. A relative path is made absolute. The file
 * need not exist. */
TOVK_API BXPathName BXPathFromPlatformPath(const char* path);
/* Returns a path name from data of a type that the file system knows. The default one knows the atoms of
 * "Cstring" (`data` is UTF-8 text), "FolderPathName" (`data` is a folder's path name and `second` a name in
 * it) and "DIPath" (`data` is a device-independent path and `second` the file that it is relative to, or
 * NULL). Raises kBXErrBadParameter for NULL data and for other types. */
TOVK_API BXPathName BXFileSysCreatePathName(BXFileSys fileSys, BXAtom type, const void* data,
                                            const void* second);
/* Returns a new path name for the same file. */
TOVK_API BXPathName BXFileSysCopyPathName(BXFileSys fileSys, BXPathName path);
/* Frees a path name; the file stays. */
TOVK_API void BXFileSysReleasePathName(BXFileSys fileSys, BXPathName path);
/* Returns the path name of the folder that holds the file or folder `path`; NULL when there is none. */
TOVK_API BXPathName BXFileSysAcquireParent(BXFileSys fileSys, BXPathName path);
/* Returns a path name of the file system `target` for the same file. If that is not `fileSys`, the file is
 * copied to a temporary name, and the caller removes the copy. A client's file system can avoid this with its
 * acquireFileSysPath procedure. */
TOVK_API BXPathName BXFileSysAcquireFileSysPath(BXFileSys fileSys, BXPathName path, BXFileSys target);
/* Copies the last component of the path, with a terminator. Returns an error code when that takes more than
 * `size` bytes. */
TOVK_API BXErrorCode BXFileSysGetNameFromPath(BXFileSys fileSys, BXPathName path, char* buffer, int32_t size);
/* Stores the last component of the path in the caller's `text`. */
TOVK_API BXErrorCode BXFileSysGetNameFromPathAsBXText(BXFileSys fileSys, BXPathName path, BXText text);
/* Stores the last component of the path, as it is shown to people, in the caller's `text`. */
TOVK_API BXErrorCode BXFileSysGetNameFromPathForDisplay(BXFileSys fileSys, BXPathName path, BXText text);
/* Returns the whole path as it is shown to people, or NULL. */
TOVK_API char* BXFileSysDisplayStringFromPath(BXFileSys fileSys, BXPathName path);
/* Stores the whole path, as it is shown to people, in the caller's `text`. */
TOVK_API BXErrorCode BXFileSysDisplayBXTextFromPath(BXFileSys fileSys, BXPathName path, BXText text);
/* Returns the path as a URL, or NULL. */
TOVK_API char* BXFileSysURLFromPath(BXFileSys fileSys, BXPathName path);

/* Returns the device-independent path that file specifications use, or NULL. It is relative to the file
 * `relativeTo` unless that is NULL. */
TOVK_API char* BXFileSysDIPathFromPath(BXFileSys fileSys, BXPathName path, BXPathName relativeTo);
/* Like BXFileSysDIPathFromPath, but stores the path in the caller's `text`. */
TOVK_API BXErrorCode BXFileSysDIPathFromPathEx(BXFileSys fileSys, BXPathName path, BXPathName relativeTo,
                                               BXText text);
/* Returns the path name for a device-independent path. A relative one starts in the folder of the file
 * `relativeTo`. The default file system returns NULL when there is no such file. */
TOVK_API BXPathName BXFileSysPathFromDIPath(BXFileSys fileSys, const char* text, BXPathName relativeTo);
/* Like BXFileSysPathFromDIPath, for a path given as a BXText. */
TOVK_API BXPathName BXFileSysPathFromDIPathEx(BXFileSys fileSys, BXText text, BXPathName relativeTo);

/* Stores the path as the operating system takes it, or NULL after an error; `type` is the atom of "Cstring".
 * Give it back with BXFileSysReleasePlatformPath. */
TOVK_API BXErrorCode BXFileSysAcquirePlatformPath(BXFileSys fileSys, BXPathName path, BXAtom type,
                                                  BXPlatformPath* result);
/* Frees a path from BXFileSysAcquirePlatformPath. */
TOVK_API void BXFileSysReleasePlatformPath(BXFileSys fileSys, BXPlatformPath path);
/* Returns the path as a C string, which is valid until the path is released. */
TOVK_API char* BXPlatformPathGetCstringPtr(BXPlatformPath path);
/* Always returns NULL: this system has no FSSpec paths. */
TOVK_API void* BXPlatformPathGetFSSpecPtr(BXPlatformPath path);
/* Always returns NULL: this system has no FSRef paths. */
TOVK_API void* BXPlatformPathGetFSRefPtr(BXPlatformPath path);
/* Always returns NULL: this system has no FSRef paths. */
TOVK_API void* BXPlatformPathGetFSRefWithCFStringRefRecPtr(BXPlatformPath path);
/* Always returns NULL: this system has no CFURL paths. */
TOVK_API void* BXPlatformPathGetCFURLRefRecPtr(BXPlatformPath path);
/* Always NULL; use BXPlatformPathGetCstringPtr. */
TOVK_API void* BXPlatformPathGetPOSIXPathPtr(BXPlatformPath path);
/* Always NULL. */
TOVK_API void* BXFileSysGetPlatformThing(BXFileSys fileSys, BXPathName path, BXAtom type);

/* Returns an unused path name in the folder of `near`; for NULL, in the thread's folder for temporary
 * files. Returns NULL when no file can be made there. The default file system creates the file, empty, and
 * the caller removes it. */
TOVK_API BXPathName BXFileSysGetTempPathName(BXFileSys fileSys, BXPathName near);
/* The path that BXFileSysSetDefaultTempPath was given, not a copy; NULL when none was set. */
TOVK_API BXPathName BXFileSysGetDefaultTempPath(void);
/* Sets the thread's folder for temporary files; for the path of a file, that is the file's folder. NULL
 * clears it. Returns 0 and changes nothing if there is no such folder, or no file can be created in it. */
TOVK_API BXBool BXFileSysSetDefaultTempPath(BXFileSys fileSys, BXPathName path);

/* Deletes a file. */
TOVK_API BXErrorCode BXFileSysRemove(BXFileSys fileSys, BXPathName path);
/* The free bytes on the volume of `path`; 0xFFFFFFFF when there are more. */
TOVK_API uint32_t BXFileSysGetStorageFreeSpace(BXFileSys fileSys, BXPathName path);
/* Has a client's file system write what the volume of `path` has cached to the disk. The library's own do
 * nothing: use BXFileHardFlush. */
TOVK_API BXErrorCode BXFileSysFlushVolume(BXFileSys fileSys, BXPathName path);
/* The largest position that a file can have there. */
TOVK_API int64_t BXFileSysGetFilePosLimit(BXFileSys fileSys);
/* Sets the Mac OS type and creator codes, where the file system has such codes. */
TOVK_API void BXFileSysSetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t type, uint32_t creator);
/* Stores those codes, or 0. Either pointer may be NULL. */
TOVK_API void BXFileSysGetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t* type,
                                         uint32_t* creator);
/* Returns 0 when a client's file system offers the operation for this item. */
TOVK_API BXErrorCode BXFileSysCanPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation);
/* Has the file system perform the operation. It defines the operations and their `parameters`. */
TOVK_API BXErrorCode BXFileSysPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation,
                                              BXCab parameters);

/* ---- Folders and item properties ---- */

/* Fields beyond the size are neither read nor written. Dates are in local time. */
struct BXFileSysItemPropsRec {
  uint32_t size; /* sizeof(BXFileSysItemPropsRec) */
  BXBool isThere;
  int16_t type; /* 0 a file, 1 a folder, -1 not known */
  BXBool isHidden;
  BXBool isReadOnly;
  BXBool creationDateKnown;
  BXTimeRec creationDate;
  BXBool modDateKnown;
  BXTimeRec modDate;
  uint32_t fileSize;     /* the low 32 bits of the size in bytes */
  uint32_t fileSizeHigh; /* the high 32 bits */
  int32_t folderSize;    /* the number of items in a folder; -1 when they were not counted */
  uint32_t creatorCode;
  uint32_t typeCode;
};

/* Fills the record, whose size the caller has set. A missing item is no error: its `isThere` is 0. */
TOVK_API BXErrorCode BXFileSysGetItemProps(BXFileSys fileSys, BXPathName path,
                                           BXFileSysItemPropsRec* properties);
/* Like BXFileSysGetItemProps, but stores each field as an entry of `cab`. If the cabinet already has entries,
 * only those are filled in. */
TOVK_API BXErrorCode BXFileSysGetItemPropsAsCab(BXFileSys fileSys, BXPathName path, BXCab cab);
/* Fills the record from a cabinet that BXFileSysGetItemPropsAsCab filled. */
TOVK_API BXErrorCode BXFileSysConvertCabToItemProps(BXFileSysItemPropsRec* properties, BXCab cab);
/* Fills such a cabinet from the record. */
TOVK_API BXErrorCode BXFileSysConvertItemPropsToCab(BXCab cab, const BXFileSysItemPropsRec* properties);

/* Begins to list a folder; NULL when it is empty. Stores the first item's properties and path name where the
 * pointers are not NULL. Release each path name. Raises kBXErrNotAFolder, kBXErrFileNotFound and the other
 * errors of files when the folder cannot be read. */
TOVK_API BXFolderIterator BXFileSysFirstFolderItem(BXFileSys fileSys, BXPathName folder,
                                                   BXFileSysItemPropsRec* properties, BXPathName* item);
/* Like BXFileSysFirstFolderItem, for the next item. Returns 0 when none is left. */
TOVK_API BXBool BXFileSysNextFolderItem(BXFileSys fileSys, BXFolderIterator iterator,
                                        BXFileSysItemPropsRec* properties, BXPathName* item);
/* Frees the iterator. */
TOVK_API void BXFileSysDestroyFolderIterator(BXFileSys fileSys, BXFolderIterator iterator);

/* Makes a folder; with `createParents` also the missing ones above it. */
TOVK_API BXErrorCode BXFileSysCreateFolder(BXFileSys fileSys, BXPathName path, BXBool createParents);
/* Deletes an empty folder. */
TOVK_API BXErrorCode BXFileSysRemoveFolder(BXFileSys fileSys, BXPathName path);

#endif
