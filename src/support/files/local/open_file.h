/* The record behind a BXMDFile of the default file system. */
#pragma once

#include <unistd.h>

#include <memory>

#include "support/memory.h"
#include "support/os/file.h"
#include "tovk/bx.h"

namespace tovk::local {

struct OpenFile : BXAlloc {
  os::Descriptor file;
  int64_t position = 0;
  String path;
  uint16_t mode = 0;
  int owner = getpid(); /* the process that opened the file; for temporary ones see os::ownAfterFork */

  /* Releases the lock first. It would last as long as any copy of the descriptor, and each process that
   * another thread starts has copies: until it runs its program, or as long as it lives. Such a process
   * leaves the lock to its parent. */
  int close() {
    if (owner == getpid()) os::unlock(file.get());
    return file.close();
  }

  static OpenFile& of(BXMDFile handle) { return *reinterpret_cast<OpenFile*>(handle); }
  static BXMDFile give(std::unique_ptr<OpenFile> open) { return reinterpret_cast<BXMDFile>(open.release()); }
};

}  // namespace tovk::local
