/* What the library does with open files, beside the exported functions of tovk/bx/files.h. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

/* A mode of the default file system, for a new file that is to replace another. Where possible, the file has
 * no name until BXFileReplace, so that a process that is killed leaves nothing behind. */
inline constexpr uint16_t kBXFileUnnamed = 0x8000;

/* Renames an open file; `newPath` must not exist yet. Do not write to the file afterwards: a client's file
 * system may have opened it again for reading only. */
BXErrorCode BXFileRename(BXFile file, BXPathName newPath);
BXErrorCode BXFileCloseAndRemove(BXFile file);

/* Replaces the file at `target`, which need not exist, by the finished `file`: the last step of saving a
 * document. `file` is first flushed to disk. The replacement is atomic: after an error the old file is
 * unchanged, and `file` still has its own name. After success `file` stays open, at position 0, with the
 * target's path and access rights.
 *
 * Both files must be in one folder (see BXFileSysGetTempPathName). If a client's file system has no
 * `replace` procedure, two renames are used, and the old file has a temporary name between them.
 *
 * If `old` is given, it is open and was at `target`. Returns err::fileChanged if another program has put a
 * new file there since. Only the default file system can tell. */
BXErrorCode BXFileReplace(BXFile file, BXPathName target, BXFile old = nullptr);

/* These two return the result of the file system's `getFileFlags` or `getStatus`; 0 if it has none. */
extern "C" uint32_t BXFileGetFlags(BXFile file);
uint32_t BXFileGetStatus(BXFile file);
/* A bit of the status: the user has stopped the transfer. */
inline constexpr uint32_t fileTransferStopped = 0x1;
bool BXFileReadAheadAll(BXFile file); /* requests the whole file; false when there is nothing to request */
/* Sets or clears the file's kBXFileNoWait mode, and returns the previous setting. */
bool BXFileSetModeFlag4(BXFile file, bool on);

}  // namespace tovk
