/* A file system whose one file arrives in pieces: it counts the requests for ranges, and the reads of bytes
 * that nobody had asked for. */
#pragma once

#include <algorithm>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <string>
#include <vector>

#include "support/errors.h"
#include "tovk/bx.h"

namespace tovk {

// Serves a file read into memory. The callbacks in the table are lambdas without captures, so they
// find their object through the static `current`, and the object built last is the one they serve.
struct ServedFile {
  explicit ServedFile(const char* name) {
    std::ifstream source(name, std::ios::binary);
    bytes.assign(std::istreambuf_iterator<char>(source), {});
    // One flag for each byte, all false at first: a byte counts as arrived once a request names it
    // or a read has missed it.
    asked.resize(bytes.size());
    current = this;

    fileSys.size = sizeof fileSys;
    fileSys.open = [](BXPathName, uint16_t, BXMDFile* handle) -> BXErrorCode {
      *handle = reinterpret_cast<BXMDFile>(current);
      return 0;
    };
    fileSys.close = [](BXMDFile) -> BXErrorCode { return 0; };
    fileSys.flush = [](BXMDFile) -> BXErrorCode { return 0; };
    fileSys.setPos = [](BXMDFile, int32_t position) -> BXErrorCode {
      current->position = static_cast<size_t>(position);
      return 0;
    };
    fileSys.getPos = [](BXMDFile, int32_t* position) -> BXErrorCode {
      *position = static_cast<int32_t>(current->position);
      return 0;
    };
    fileSys.getEOF = [](BXMDFile, int32_t* end) -> BXErrorCode {
      *end = static_cast<int32_t>(current->bytes.size());
      return 0;
    };
    fileSys.read = [](void* buffer, int32_t, int32_t count, BXMDFile, BXErrorCode* error) -> int32_t {
      return current->read(static_cast<char*>(buffer), static_cast<size_t>(count), *error);
    };
    fileSys.getFileSysName = []() -> BXAtom { return BXAtomFromString("served"); };
    fileSys.copyPathName = [](BXPathName path) { return path; };
    fileSys.disposePathName = [](BXPathName) {};
    fileSys.getFileFlags = [](BXMDFile) -> uint32_t { return kBXFileSlow | kBXFileTakesRequests | 0x10; };
    fileSys.yield = [](BXMDFile) {};
    fileSys.mreadRequest = [](BXMDFile, BXFile, const BXFileRange* ranges, int32_t count) -> BXErrorCode {
      ++current->requests;
      // Called before the flags are set, so the callback still sees the state from before this
      // request.
      if (current->whenAsked) current->whenAsked();
      // With `late` set, a request is counted but brings nothing; the bytes then come only through
      // a read that fails first.
      if (current->late) return 0;
      for (int32_t i = 0; i < count; ++i) {
        // Offset 10 with length 3 marks bytes 10, 11 and 12. `at` throws for a range that leaves
        // the file.
        for (int32_t at = 0; at < ranges[i].length; ++at)
          current->asked.at(static_cast<size_t>(ranges[i].offset + at)) = true;
      }
      return 0;
    };
    // The table must be complete by now. The path is only a pointer that is not null, since `open`
    // ignores it.
    require(!BXFileSysOpenFile(&fileSys, reinterpret_cast<BXPathName>(this), kBXFileRead, &file));
  }
  ~ServedFile() { BXFileClose(file); }
  ServedFile(const ServedFile&) = delete;

  size_t arrived() const { return static_cast<size_t>(std::count(asked.begin(), asked.end(), true)); }

  int32_t read(char* buffer, size_t count, BXErrorCode& error) {
    // The inner minimum keeps the unsigned subtraction from wrapping: at position 120 of 100
    // bytes, the count becomes 0.
    count = std::min(count, bytes.size() - std::min(position, bytes.size()));
    bool ready = true;
    for (size_t i = position; i < position + count; ++i) ready = ready && asked[i];
    // The missing bytes are marked even if this read fails, so a repeated read of the same range
    // succeeds.
    if (!ready) {
      ++unplanned;
      for (size_t i = position; i < position + count; ++i) asked[i] = true;
    }
    error = ready ? 0 : late;
    // The position has not moved, so the caller can repeat the read from the same place.
    if (error) return 0;
    memcpy(buffer, bytes.data() + position, count);
    position += count;
    return static_cast<int32_t>(count);
  }

  static inline ServedFile* current = nullptr;
  std::string bytes;
  std::vector<bool> asked;
  size_t position = 0;
  int requests = 0;
  int unplanned = 0;    /* reads that had to wait */
  BXErrorCode late = 0; /* with this they fail instead, and the bytes are there for the next one */
  std::function<void()> whenAsked;
  BXFileSysRec fileSys = {};
  BXFile file = nullptr;
};

}  // namespace tovk
