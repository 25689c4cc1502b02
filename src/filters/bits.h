/* Reading and writing bits of a stream, most significant bit first, as the LZW, CCITTFax and JBIG2 filters
 * need them. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* Reads a few bytes ahead, but never more than the stream can take back with Unget. */
class BitReader {
 public:
  explicit BitReader(BXStmRec& source) : source_(source) {}

  /* The next `count` bits (up to 32) without consuming them. Past the end of the data they are zeros. */
  uint32_t peek(int count) {
    while (valid_ < count) load();
    return static_cast<uint32_t>(bits_ >> (valid_ - count)) &
           static_cast<uint32_t>((uint64_t{1} << count) - 1);
  }
  void drop(int count) { valid_ -= count; }
  uint32_t take(int count) {
    uint32_t value = peek(count);
    drop(count);
    return value;
  }
  void alignToByte() { valid_ -= valid_ & 7; }

  /* Whether bits past the end of the data were consumed. */
  bool pastEnd() const { return valid_ < padding_; }
  /* Whether all bits of the data were consumed. */
  bool atEnd() {
    peek(1);
    return valid_ <= padding_;
  }
  /* Returns the bytes that were read ahead to the source, which then stands after the byte that holds the
   * last bit consumed. */
  friend void BitReaderGiveBack(BitReader& in) {
    for (in.valid_ -= in.padding_; in.valid_ >= 8; in.valid_ -= 8) in.source_.Unget();
    in.valid_ = in.padding_ = 0;
  }

 private:
  void load() {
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
  friend void BitWriterPutBits(BitWriter& out, uint32_t value, int count) {
    out.bits_ = out.bits_ << count | (value & ((uint64_t{1} << count) - 1));
    for (out.valid_ += count; out.valid_ >= 8;)
      out.target_.PutByte(static_cast<uint8_t>(out.bits_ >> (out.valid_ -= 8)));
  }
  /* The number of bits in the unfinished last byte. */
  int bitsPending() const { return valid_; }
  /* Fills an unfinished last byte with zeros, and writes it. */
  friend void BitWriterFlush(BitWriter& out) {
    if (out.valid_) BitWriterPutBits(out, 0, 8 - out.valid_);
  }

 private:
  BXStmRec& target_;
  uint64_t bits_ = 0;
  int valid_ = 0;
};

}  // namespace tovk
