/* Reading and writing bits of a stream, most significant bit first, as all filters of PDF order them. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* Reads a few bytes ahead, no more than the stream can Unget; GiveBack returns the unused whole bytes to
 * the stream. */
class BitReader {
 public:
  explicit BitReader(BXStmRec& source) : source_(source) {}

  /* The next `count` bits (up to 32) without consuming them. Past the end of the data they are zeros. */
  uint32_t Peek(int count) {
    while (valid_ < count) Load();
    return static_cast<uint32_t>(bits_ >> (valid_ - count)) &
           static_cast<uint32_t>((uint64_t{1} << count) - 1);
  }
  void Drop(int count) { valid_ -= count; }
  uint32_t Take(int count) {
    uint32_t value = Peek(count);
    Drop(count);
    return value;
  }
  void AlignToByte() { valid_ -= valid_ & 7; }

  /* Whether bits past the end of the data were consumed. */
  bool PastEnd() const { return valid_ < padding_; }
  /* Whether all bits of the data were consumed. */
  bool AtEnd() {
    Peek(1);
    return valid_ <= padding_;
  }
  /* Positions the source after the byte that holds the last bit consumed. */
  void GiveBack() {
    for (valid_ -= padding_; valid_ >= 8; valid_ -= 8) source_.Unget();
    valid_ = padding_ = 0;
  }

 private:
  void Load() {
    int byte = source_.GetByte();
    if (byte < 0) padding_ += 8;
    bits_ = bits_ << 8 | (byte < 0 ? 0 : static_cast<uint64_t>(byte));
    valid_ += 8;
  }

  BXStmRec& source_;
  uint64_t bits_ = 0;
  int valid_ = 0;   /* number of unconsumed low bits in `bits_` */
  int padding_ = 0; /* number of zero bits that were appended past the end of the data */
};

class BitWriter {
 public:
  explicit BitWriter(BXStmRec& target) : target_(target) {}

  /* Appends the low `count` bits (up to 32) of `value`. */
  void Put(uint32_t value, int count) {
    bits_ = bits_ << count | (value & ((uint64_t{1} << count) - 1));
    for (valid_ += count; valid_ >= 8;) target_.PutByte(static_cast<uint8_t>(bits_ >> (valid_ -= 8)));
  }
  /* The number of bits in the unfinished last byte. */
  int BitsPending() const { return valid_; }
  /* Fills the last byte with zeros. */
  void AlignToByte() {
    if (valid_) Put(0, 8 - valid_);
  }

 private:
  BXStmRec& target_;
  uint64_t bits_ = 0;
  int valid_ = 0;
};

}  // namespace tovk
