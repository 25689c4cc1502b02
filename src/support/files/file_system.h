/* What the library itself asks of file systems, beside the exported functions of tovk/bx.h. */
#pragma once

#include "support/checked.h"
#include "tovk/bx.h"

/* Whether a file system's record reaches a procedure and holds it. */
#define TOVK_FILE_SYS_HAS(fileSys, procedure) (TOVK_HAS_FIELD(fileSys, procedure) && (fileSys)->procedure)

namespace tovk {

inline BXFileSys orDefault(BXFileSys fileSys) { return fileSys ? fileSys : BXGetDefaultFileSys(); }

BXAtom BXFileSysGetName(BXFileSys fileSys);
bool BXFileSysIsRegistered(BXFileSys fileSys);
bool BXFileSysIsPathOpen(BXFileSys fileSys, BXPathName path); /* on this thread */
BXPathName BXPathFromPlatformPathDefault(const char* path, BXFileSys* fileSys);

/* Ends the memory file system of the process, with its files. */
void BXRamFileSysTerm();

/* The thread's open files, temporary folder and named file systems. */
void BXFileStart();
void BXFileStop();

}  // namespace tovk
