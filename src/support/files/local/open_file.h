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
  int owner = getpid(); /* of a temporary file: see os::ownAfterFork */

  static OpenFile& of(BXMDFile handle) { return *reinterpret_cast<OpenFile*>(handle); }
  static BXMDFile give(std::unique_ptr<OpenFile> open) { return reinterpret_cast<BXMDFile>(open.release()); }
};

}  // namespace tovk::local
