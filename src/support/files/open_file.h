/* The record of an open file. */
#pragma once

#include <memory>

#include "support/files/file_system.h"
#include "support/files/pushed_data.h"

struct BXFileRec : tovk::BXAlloc {
  BXFileSys fileSys;
  BXPathName path = nullptr; /* a copy */
  BXMDFile handle = nullptr;
  uint16_t mode = 0;
  bool closed = false; /* the file system closed it after a failure; only BXFileClose is left */
  int64_t position = 0;

  /* Of a file whose bytes are pushed. */
  std::unique_ptr<tovk::PushedData> pushed;
  bool stopped = false;
  int waiting = 0;         /* reads that wait for bytes */
  int64_t lastRequest = 0; /* when bytes were last requested or pushed, in seconds of the monotonic clock */
  int32_t timeOut = 0;

  ~BXFileRec();
};

namespace tovk {

/* The open file of a client's handle; raises when the thread has none there. */
BXFileRec& openFile(BXFile file);
/* Keeps the record while a client's procedure may close the file. */
std::shared_ptr<BXFileRec> holdFile(BXFile file);
/* Null for a handle that is not one. */
BXFileRec* findFile(BXFile file);

/* Files whose bytes are pushed (pushed_file.cpp). */
bool isPushed(const BXFileRec& file);
int32_t readPushed(BXFileRec& file, void* buffer, int32_t count);

}  // namespace tovk
