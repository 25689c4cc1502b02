/* What the library does with open files, beside the exported functions of tovk/bx.h. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

/* Renames an open file; `newPath` must not exist yet. The file can only be read afterwards. */
BXErrorCode BXFileRename(BXFile file, BXPathName newPath);
BXErrorCode BXFileCloseAndRemove(BXFile file);

/* Puts a finished file into the place of another one, which may be missing: that is how a document is saved.
 * The file is first brought down to the disk. Until the last step nothing happens to the old file, and that
 * step is done wholly or not at all: after an error the old file is as it was, and the new one still stands
 * under its own name. The file stays open, at position 0, with the target's path and access rights.
 *
 * Both must lie in one folder (see BXFileSysGetTempPathName). On a client's file system without `replace` the
 * old file is moved aside for the moment between two renames. */
BXErrorCode BXFileReplace(BXFile file, BXPathName target);

extern "C" uint32_t BXFileGetFlags(BXFile file); /* what the file system reports, or 0 */
uint32_t BXFileGetStatus(BXFile file);
bool BXFileReadAheadAll(BXFile file); /* requests the whole file; false when there is nothing to request */
/* Sets or clears the file's kBXFileNoWait mode, and returns the previous setting. */
bool BXFileSetModeFlag4(BXFile file, bool on);

}  // namespace tovk
