/* The set-up of the fuzz targets that read a PDF file. */
#pragma once

#include "decode.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"

/* Starts the library and calls `use` with a file in memory that holds the fuzzer's data. */
template <class Use>
void withMemoryFile(const void* data, size_t size, Use use) {
  using namespace tovk;
  startLibrary();
  BXExceptionFrameGuard guard;
  File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  BXFileWrite(file.Get(), data, static_cast<int32_t>(size));
  use(file.Get());
}
