/* Open files. A file belongs to the thread that opened it. Opening, closing and reopening return an error
 * code; the other calls raise. */
#ifndef TOVK_BX_FILES_H
#define TOVK_BX_FILES_H

#include "tovk/bx/file_systems.h"

/* Open modes. */
enum {
  kBXFileRead = 0x1,
  kBXFileWrite = 0x2,
  kBXFileCreate = 0x4,     /* makes a missing file; empties an old one, but not on BXGetRamFileSys */
  kBXFileSequential = 0x8, /* a hint: the file is read from start to end */
  kBXFileTemporary = 0x40  /* the file is deleted when it is closed */
};

/* What the getFileFlags procedure of a file system returns. */
enum {
  kBXFileSlow = 0x1,           /* reading takes long, as over a network */
  kBXFileServedInPieces = 0x2, /* some bytes may still have to arrive */
  kBXFileTakesRequests = 0x4,  /* mreadRequest can be called */
  kBXFilePushed = 0x8          /* with kBXFileTakesRequests: the bytes arrive through BXFilePushData */
};

/* Mode flags, for BXFileSetMode. */
enum {
  kBXFileNoYield = 0x1,     /* with kBXFileNoWait: a read of missing bytes does not call `yield` */
  kBXFileNoReadAhead = 0x2, /* BXFileMReadRequest does nothing */
  kBXFileNoWait = 0x4,      /* a read of missing bytes raises kBXErrBytesNotReady and does not wait */
  kBXFileNoRequest = 0x8,   /* with kBXFileNoWait: such a read does not ask for the bytes */
  /* The bytes that have arrived can be read even after the user has stopped the transfer. */
  kBXFileReadWhenStopped = 0x1000
};

/* Opens a file with kBXFile modes and stores it; `path` stays the caller's. Returns 0 or an error code:
 * kBXErrFileNotFound, kBXErrFileNoAccess, kBXErrFileInUse when a lock is in the way (writers have a file
 * alone), kBXErrFileTooBig beyond 2 GB. */
TOVK_API BXErrorCode BXFileSysOpenFile(BXFileSys fileSys, BXPathName path, uint16_t mode, BXFile* file);
/* Like BXFileSysOpenFile, for a file of any size. */
TOVK_API BXErrorCode BXFileSysOpenFile64(BXFileSys fileSys, BXPathName path, uint16_t mode, BXFile* file);
/* Opens the same file with other modes, at position 0. After an error it is open as before, if the file
 * system still allows that. */
TOVK_API BXErrorCode BXFileReopen(BXFile file, uint16_t mode);
/* Frees the handle, also when it returns an error. After writing, check the result. */
TOVK_API BXErrorCode BXFileClose(BXFile file);

/* Reads at the position, and returns the number of bytes; fewer than `count` mean the end. A served file may
 * raise kBXErrBytesNotReady, kBXErrFileStopped or kBXErrFileTimedOut. */
TOVK_API int32_t BXFileRead(BXFile file, void* buffer, int32_t count);
/* Writes all `count` bytes at the position and returns their number, or raises. */
TOVK_API int32_t BXFileWrite(BXFile file, const void* buffer, int32_t count);
/* Hands what the file system has buffered to the operating system. */
TOVK_API void BXFileFlush(BXFile file);
/* Writes the file down to the disk. Returns 0 or an error code. */
TOVK_API BXErrorCode BXFileHardFlush(BXFile file);

/* The position. Raises kBXErrFileTooBig beyond 2 GB, as BXFileGetEOF does for such a length. */
TOVK_API int32_t BXFileGetPos(BXFile file);
/* The position, in a file of any size. */
TOVK_API int64_t BXFileGetPos64(BXFile file);
/* Moves the position, counted from the start. */
TOVK_API void BXFileSetPos(BXFile file, int32_t position);
/* Like BXFileSetPos, for a file of any size. */
TOVK_API void BXFileSetPos64(BXFile file, int64_t position);
/* The length in bytes. */
TOVK_API int32_t BXFileGetEOF(BXFile file);
/* Like BXFileGetEOF, for a file of any size. */
TOVK_API int64_t BXFileGetEOF64(BXFile file);
/* Cuts or extends the file, and moves the position to the new end. */
TOVK_API void BXFileSetEOF(BXFile file, int32_t end);
/* Like BXFileSetEOF, for a file of any size. */
TOVK_API void BXFileSetEOF64(BXFile file, int64_t end);
/* Whether the file system can give the file this length. The file need not be open for writing. 0 when the
 * file system does not tell, as for files in memory. */
TOVK_API BXBool BXFileCanSetEOF(BXFile file, int32_t end);

/* The kBXFile modes that it is open with; 0 for a handle that is no open file. */
TOVK_API uint16_t BXFileGetOpenMode(BXFile file);
/* The file's file system; NULL for a handle that is no open file. */
TOVK_API BXFileSys BXFileGetFileSys(BXFile file);
/* Returns a copy of the file's path name, to be released on its file system; NULL for a handle that is no
 * open file. */
TOVK_API BXPathName BXFileAcquirePathName(BXFile file);
/* Returns the path as a URL, or NULL. Free it with BXfree. */
TOVK_API char* BXFileGetURL(BXFile file);
/* Whether `path` on `fileSys` leads to this very file. */
TOVK_API BXBool BXFileIsSame(BXFile file, BXPathName path, BXFileSys fileSys);
/* Stores the file system's own handle and the file system; either pointer may be NULL. Returns 0 for a handle
 * that is no open file. */
TOVK_API BXBool BXFileGetMDFile(BXFile file, BXMDFile* handle, BXFileSys* fileSys);
/* The reverse: returns whether this thread has such a file open, and stores it unless `file` is NULL. */
TOVK_API BXBool BXFileFromMDFile(BXMDFile handle, BXFileSys fileSys, BXFile* file);

/* Asks the file system for those parts of the ranges that are neither here nor requested already. */
TOVK_API void BXFileMReadRequest(BXFile file, const BXFileRange* ranges, int32_t count);
/* Called by the client when bytes have arrived; they are copied. Ignored for a file without kBXFilePushed. */
TOVK_API void BXFilePushData(BXFile file, const void* data, int32_t offset, int32_t length);
/* Forgets all requests that are not yet served. */
TOVK_API void BXFileClearOutstandingMReads(BXFile file);
/* Whether requests are waiting that have not timed out. */
TOVK_API BXBool BXFileHasOutstandingMReads(BXFile file);
/* Sets the mode flags in `mask` to `value`, and returns all flags as they were. The file system keeps them:
 * without a setMode procedure there, this does nothing and returns 0. */
TOVK_API uint32_t BXFileSetMode(BXFile file, uint32_t value, uint32_t mask);

#endif
