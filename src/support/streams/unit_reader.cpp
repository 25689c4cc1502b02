#include "support/streams/unit_reader.h"

#include <algorithm>

namespace tovk {

char16_t BXStmUnitReader::Next() {
  if (read_ == filled_ && pastEnd_ == 0) {
    size_t at = filled_ % ring;
    size_t count = std::min<size_t>(ring - at, ring / 2); /* half a ring stays to step back into */
    filled_ += stream_->Read(units_ + at, count * sizeof *units_) / sizeof *units_;
  }
  if (read_ == filled_) {
    ++pastEnd_;
    return end;
  }
  return units_[read_++ % ring];
}

void BXStmUnitReader::Back() {
  if (pastEnd_ > 0) {
    --pastEnd_;
  } else if (read_ > 0) {
    --read_;
  }
}

}  // namespace tovk
