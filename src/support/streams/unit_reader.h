/* UTF-16 units of a stream, in the byte order of the machine, with steps back. For parsers of templates. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

class BXStmUnitReader {
 public:
  static constexpr char16_t end = 0xFFFF;

  explicit BXStmUnitReader(IOStm stream) : stream_(std::move(stream)) {}

  /* The next unit, or `end`. */
  char16_t Next();
  /* Takes back the last call of Next, at the end too; up to 2,047 in a row. */
  void Back();

 private:
  static constexpr uint32_t ring = 4096;

  IOStm stream_;
  char16_t units_[ring];
  uint64_t read_ = 0;   /* units handed out */
  uint64_t filled_ = 0; /* units read from the stream */
  uint32_t pastEnd_ = 0;
};

}  // namespace tovk
