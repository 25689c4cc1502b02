/* The record of an open file. */
#pragma once

#include <memory>

#include "support/files/file_system.h"
#include "support/files/pushed_data.h"

struct BXFileRec : tovk::BXAlloc {
  BXFileSys fileSys;
  BXPathName path = nullptr; /* owned by this record */
  BXMDFile handle = nullptr;
  uint16_t mode = 0;
  bool closed = false; /* closed by a failed reopen; only BXFileClose may follow */
  int64_t position = 0;

  /* These fields serve a file whose bytes the client delivers with BXFilePushData. */
  std::unique_ptr<tovk::BXFilePushCache> pushed; /* null for other files */
  tovk::BXFileReadRequests requests;
  bool stopped = false;    /* the user has stopped the transfer */
  int waiting = 0;         /* reads that wait for bytes */
  int64_t lastRequest = 0; /* when bytes were last requested or pushed, in seconds of the monotonic clock */
  int32_t timeOut = 0;     /* seconds after `lastRequest` at which a waiting read gives up */

  void dropPushedData() {
    pushed.reset();
    requests = {};
  }
  ~BXFileRec();
};

namespace tovk {

/* Returns the record of a client's handle; raises unless it is an open file of this thread. */
BXFileRec& openFile(BXFile file);
/* Like openFile, but the result keeps the record alive even if a client's procedure closes the file. */
std::shared_ptr<BXFileRec> holdFile(BXFile file);
/* Like openFile, but returns null instead of raising. */
BXFileRec* findFile(BXFile file);

/* Calls an optional procedure of the file's file system. Returns 0 if there is none, or if the file is not
 * open. */
template <class Result, class... Parameters, class... Arguments>
Result callIfOpen(BXFile file, Result (*BXFileSysRec::*slot)(BXMDFile, Parameters...),
                  Arguments... arguments) {
  const BXFileRec* open = findFile(file);
  const auto procedure = open ? procedureOf(open->fileSys, slot) : nullptr;
  return procedure ? procedure(open->handle, arguments...) : Result{};
}

/* For files whose bytes the client delivers with BXFilePushData (pushed_file.cpp). */
bool isPushed(const BXFileRec& file);
int32_t readPushed(BXFileRec& file, void* buffer, int32_t count);

}  // namespace tovk
