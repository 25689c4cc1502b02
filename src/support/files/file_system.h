/* File systems as the library uses them, beside the exported functions of tovk/bx/file_systems.h. */
#pragma once

#include "support/files/error_codes.h"
#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

/* Returns a procedure of a file system; null if the slot is empty or lies beyond the record's `size`. */
template <class Procedure>
Procedure procedureOf(BXFileSys fileSys, Procedure BXFileSysRec::* slot) {
  const Procedure& place = fileSys->*slot;
  size_t end = reinterpret_cast<uintptr_t>(&place + 1) - reinterpret_cast<uintptr_t>(fileSys);
  return fileSys->size >= end ? place : nullptr;
}

/* Like procedureOf, but raises err::notImplemented instead of returning null. */
template <class Procedure>
Procedure needProcedure(BXFileSys fileSys, Procedure BXFileSysRec::* slot) {
  Procedure procedure = procedureOf(fileSys, slot);
  require(procedure, err::notImplemented);
  return procedure;
}

/* The older 32-bit procedures of a file system, made from its 64-bit ones. */
template <BXErrorCode (*set)(BXMDFile, int64_t)>
BXErrorCode setNarrow(BXMDFile handle, int32_t value) {
  return set(handle, value);
}
template <BXErrorCode (*get)(BXMDFile, int64_t*)>
BXErrorCode getNarrow(BXMDFile handle, int32_t* value) {
  int64_t wide;
  if (BXErrorCode code = get(handle, &wide)) return code;
  if (!std::in_range<int32_t>(wide)) return err::fileTooBig;
  *value = static_cast<int32_t>(wide);
  return 0;
}

/* Whether a file that is opened in this mode can be written to. */
inline bool writes(uint16_t mode) { return mode & (kBXFileWrite | kBXFileCreate); }

/* Whether the record is not null and has a valid `size`. */
inline bool isUsable(const BXFileSysItemPropsRec* properties) {
  return properties && properties->size > 0 && properties->size <= sizeof *properties;
}

inline BXFileSys orDefault(BXFileSys fileSys) { return fileSys ? fileSys : BXGetDefaultFileSys(); }

BXAtom BXFileSysGetName(BXFileSys fileSys);
/* Also true for the library's own file systems, which need no registration. */
bool BXFileSysIsRegistered(BXFileSys fileSys);
bool BXFileSysIsPathOpen(BXFileSys fileSys, BXPathName path); /* only this thread's open files count */
/* Whether `path` is a regular file in the folder of `other` or in a subfolder, with symbolic links
 * resolved. Always false on any file system but the default one. */
bool BXFileSysIsFileBeside(BXFileSys fileSys, BXPathName path, BXPathName other);
BXPathName BXPathFromPlatformPathDefault(const char* path, BXFileSys* fileSys);

/* Destroys the RAM file system of the process, with its files. */
void BXRamFileSysTerm();

class PushedPages;

struct NamedFileSys {
  BXFileSys fileSys;
  BXExtension owner;
};

/* The per-thread state of the file layer. */
struct FileState : BXAlloc {
  Vector<std::shared_ptr<BXFileRec>> open;
  Vector<NamedFileSys> registered;
  BXFileSys temporary = nullptr; /* the file system for temporary files; null: the default */
  BXFileSys defaultTempFileSys = nullptr;
  BXPathName defaultTempPath = nullptr; /* a path name of defaultTempFileSys */
  BXErrorCode temporaryNameError = 0;   /* why the last BXFileSysGetTempPathName failed, if that is known */
  std::weak_ptr<PushedPages> pushedPages;
};

/* Unregisters the file systems of a plug-in that is unloaded. */
void forgetFileSystemsOf(BXExtension owner);
void closeFilesOn(BXFileSys fileSys); /* closes this thread's files on `fileSys`; null: all of them */

void BXFileStart();
void BXFileStop();

}  // namespace tovk
