/* Files that a client serves in pieces. The library asks the file system for ranges, and the client pushes
 * the bytes when they arrive. A read either waits for its bytes, or raises that they are not ready.
 *
 * While a read waits, the client's procedures run, and may do anything to the file, closing it included. */
#include <algorithm>
#include <chrono>

#include "support/files/file.h"
#include "support/files/open_file.h"

namespace tovk {
namespace {

constexpr int32_t timeoutSeconds = 300; /* seconds after the last request */

int64_t now() {
  return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

void restartClock(BXFileRec& file) {
  file.lastRequest = now();
  file.timeOut = timeoutSeconds;
}

bool timedOut(const BXFileRec& file) { return now() - file.lastRequest >= file.timeOut; }

bool takesRequests(const BXFileRec& file) {
  return procedureOf(file.fileSys, &BXFileSysRec::getFileFlags) &&
         procedureOf(file.fileSys, &BXFileSysRec::yield) &&
         procedureOf(file.fileSys, &BXFileSysRec::mreadRequest) &&
         (file.fileSys->getFileFlags(file.handle) & kBXFileTakesRequests);
}

uint32_t modeFlags(BXFileRec& file) { return BXFileSetMode(&file, 0, 0); }

/* Raises if a client's procedure has closed the file, or reopened it in a mode without pushed data. */
void requireStillPushed(BXFileRec& file) { require(findFile(&file) && file.pushed, err::fileIO); }

void checkStopped(BXFileRec& file) {
  const uint32_t status = needProcedure(file.fileSys, &BXFileSysRec::getStatus)(file.handle);
  if (status & fileTransferStopped) file.stopped = true;
  requireStillPushed(file);
}

void yieldTo(BXFileRec& file) {
  ++file.waiting;
  BXErrorCode error = attempt([&] { needProcedure(file.fileSys, &BXFileSysRec::yield)(file.handle); });
  --file.waiting;
  raiseIf(error);
  requireStillPushed(file);
}

/* Clears the list of requested ranges, so that the next read requests them again. */
void forgetRequests(BXFileRec& file) { BXRangeListClear(&file.requests.outstanding); }

/* Raises if the outstanding requests have timed out. */
void checkPatience(BXFileRec& file) {
  if (!timedOut(file)) return;
  forgetRequests(file);
  BXRaise(err::fileTimedOut);
}

/* Requests from the file system those bytes of `wanted` that have neither arrived nor been requested yet. */
BXErrorCode request(BXFileRec& file, const ByteRanges& wanted) {
  ByteRanges unasked = BXFileReadRequestsToAsk(file.requests, BXFilePushCacheMissing(*file.pushed, wanted));
  int32_t count = BXRangeListCount(&unasked);
  if (count == 0) return 0;
  const BXFileRange* ranges = BXRangeListGetArray(&unasked);
  BXFileReadRequestsNote(file.requests, ranges, count);
  restartClock(file);
  BXErrorCode error = file.fileSys->mreadRequest(file.handle, &file, ranges, count);
  requireStillPushed(file);
  if (error) forgetRequests(file);
  return error;
}

/* Waits until the bytes are there, or raises. */
void waitFor(BXFileRec& file, int64_t offset, int32_t count) {
  require(file.waiting == 0, err::fileBlocked);
  while (!BXFilePushCacheHas(*file.pushed, offset, count)) {
    checkPatience(file);
    checkStopped(file);
    require(!file.stopped, err::fileStopped);
    yieldTo(file);
  }
}

/* Lets the file system's `yield` run once, unless the mode forbids it, then raises bytesNotReady. */
[[noreturn]] void reportNotReady(BXFileRec& file) {
  checkStopped(file);
  require(!file.stopped, err::fileStopped);
  checkPatience(file);
  if (!(modeFlags(file) & kBXFileNoYield)) yieldTo(file);
  BXRaise(err::bytesNotReady);
}

}  // namespace

bool isPushed(const BXFileRec& file) {
  constexpr uint32_t both = kBXFileTakesRequests | kBXFilePushed;
  return file.mode == kBXFileRead && takesRequests(file) &&
         (file.fileSys->getFileFlags(file.handle) & both) == both;
}

int32_t readPushed(BXFileRec& file, void* buffer, int32_t count) {
  std::shared_ptr<BXFileRec> hold = holdFile(&file);
  checkStopped(file);
  require(!file.stopped || (modeFlags(file) & kBXFileReadWhenStopped), err::fileStopped);

  int64_t end = BXFileGetEOF64(&file); /* 0 while the length is not known */
  if (end != 0) {
    if (file.position >= end) {
      file.position = end;
      return 0;
    }
    count = static_cast<int32_t>(std::min<int64_t>(count, end - file.position));
  }
  int64_t offset = file.position;
  if (!BXFilePushCacheHas(*file.pushed, offset, count)) {
    require(!file.stopped, err::fileStopped);
    constexpr uint32_t silent = kBXFileNoWait | kBXFileNoRequest;
    require((modeFlags(file) & silent) != silent, err::bytesNotReady);
    ByteRanges wanted;
    BXRangeListAdd(&wanted, offset, count);
    raiseIf(request(file, wanted));
    if (!BXFilePushCacheHas(*file.pushed, offset, count)) {
      if (modeFlags(file) & kBXFileNoWait) reportNotReady(file);
      waitFor(file, offset, count);
    }
  }
  BXFilePushCacheCopy(*file.pushed, buffer, offset, count);
  file.position = offset + count;
  return count;
}

bool BXFileReadAheadAll(BXFile file) {
  int64_t end = BXFileGetEOF64(file);
  if (end == 0) return false;
  int64_t reach = std::min<int64_t>(end, INT32_MAX); /* a BXFileRange has only 32 bits */
  BXFileRange all = {0, static_cast<int32_t>(reach)};
  BXFileMReadRequest(file, &all, 1);
  return true;
}

uint32_t BXFileGetFlags(BXFile file) { return callIfOpen(file, &BXFileSysRec::getFileFlags); }

uint32_t BXFileGetStatus(BXFile file) { return callIfOpen(file, &BXFileSysRec::getStatus); }

bool BXFileSetModeFlag4(BXFile file, bool on) {
  return BXFileSetMode(file, on ? kBXFileNoWait : 0, kBXFileNoWait) & kBXFileNoWait;
}

}  // namespace tovk

using namespace tovk;

void BXFileMReadRequest(BXFile file, const BXFileRange* ranges, int32_t count) {
  edge([&] {
    std::shared_ptr<BXFileRec> open = holdFile(file);
    require(ranges || count <= 0);
    if (!takesRequests(*open) || open->stopped || (modeFlags(*open) & kBXFileNoReadAhead)) return;
    BXErrorCode error;
    if (open->pushed) {
      int64_t end = BXFileGetEOF64(file);
      ByteRanges wanted;
      for (int32_t i = 0; i < count; ++i) {
        int64_t length = ranges[i].length;
        if (end != 0) length = std::min(length, end - ranges[i].offset);
        BXRangeListAdd(&wanted, ranges[i].offset, length);
      }
      error = request(*open, wanted);
    } else {
      restartClock(*open);
      error = open->fileSys->mreadRequest(open->handle, file, ranges, count);
    }
    raiseIf(error);
  });
}

void BXFilePushData(BXFile file, const void* data, int32_t offset, int32_t length) {
  edge([&] {
    BXFileRec& open = openFile(file);
    if (!open.pushed) return;
    require(data || length <= 0);
    BXFilePushCacheStore(*open.pushed, data, offset, length);
    BXFileReadRequestsArrived(open.requests, offset, length);
    restartClock(open);
    if (auto arrived = procedureOf(open.fileSys, &BXFileSysRec::rangeArrived)) arrived(offset, length, 0);
  });
}

void BXFileClearOutstandingMReads(BXFile file) {
  edge([&] {
    BXFileRec& open = openFile(file);
    forgetRequests(open);
    if (auto clear = procedureOf(open.fileSys, &BXFileSysRec::clearOutstandingMReads)) clear(open.handle);
  });
}

BXBool BXFileHasOutstandingMReads(BXFile file) {
  BXFileRec* open = findFile(file);
  return open && BXRangeListCount(&open->requests.outstanding) > 0 && !timedOut(*open);
}

uint32_t BXFileSetMode(BXFile file, uint32_t value, uint32_t mask) {
  return edge([&] { return callIfOpen(file, &BXFileSysRec::setMode, value, mask); });
}
