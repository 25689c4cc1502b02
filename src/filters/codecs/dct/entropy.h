/* Reading and writing the entropy-coded data of a scan. A byte 0xFF is followed by a stuffed zero, or else
 * it begins a marker. */
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "filters/codecs/dct/frame.h"
#include "support/streams/stream.h"

namespace tovk {

/* A table as in a DHT segment: the number of codes of each length from 1 to 16, and their values. */
struct DCTHuffmanSpec {
  std::array<uint8_t, 16> counts{};
  std::array<uint8_t, 256> values{};

  size_t size() const;
  bool empty() const { return size() == 0; }
};

class DCTBitReader {
 public:
  explicit DCTBitReader(BXStmRec& source) : source_(source) {}

  /* The next `count` bits, up to 16, without consuming them. Past the end they are zeros. */
  uint32_t peek(int count) {
    if (held_ < count) fill();
    return static_cast<uint32_t>(bits_ >> (64 - count));
  }
  void skip(int count) {
    bits_ <<= count;
    held_ -= count;
  }
  uint32_t take(int count) {
    if (count == 0) return 0;
    uint32_t value = peek(count);
    skip(count);
    return value;
  }

  /* RECEIVE and EXTEND of ITU-T T.81: reads `size` bits, where the lower half of the range stands for
   * negative numbers. */
  int32_t number(int size) { return size > 0 ? numberOf(take(size), size) : 0; }
  static int32_t numberOf(uint32_t bits, int size) {
    const int32_t value = static_cast<int32_t>(bits),
                  negative = (value >> (size - 1)) - 1; /* all ones, or 0 */
    return value - (negative & ((1 << size) - 1));
  }

  /* Whether bits past the end were consumed, or an invalid code was read. */
  bool failed() const { return bad_ || held_ < padding_; }
  void fail() { bad_ = true; }

  /* Skips to the next marker, and readies the reader for the data after that marker. Returns false when more
   * than the unused bits of one byte were skipped. */
  bool JpegResetBitReader();

 private:
  void fill();
  bool fillFromBuffer();

  BXStmRec& source_;
  uint64_t bits_ = 0; /* the buffered bits, the next one highest */
  int held_ = 0;      /* the number of buffered bits */
  int padding_ = 0;   /* the number of zero bits that were appended past the end of the data */
  bool atMarker_ = false;
  bool bad_ = false;
};

/* Short codes are found with one look-up, the others by their length. An invalid code reads as 0, and
 * makes the reader fail. */
class DCTDecodeTable {
 public:
  explicit DCTDecodeTable(const DCTHuffmanSpec& spec);

  uint8_t decode(DCTBitReader& in) const {
    uint32_t bits = in.peek(16);
    Entry entry = short_[bits >> (16 - lookupBits)];
    if (entry.length > 0) {
      in.skip(entry.length);
      return entry.value;
    }
    return decodeLong(in, bits);
  }

  /* A coefficient whose code and value together fit the look-up. */
  struct Coefficient {
    int16_t value;
    uint8_t zeros;  /* the run of zeros before the coefficient */
    uint8_t length; /* bits of code and value together; 0 when the fast path does not apply */
  };
  Coefficient peekCoefficient(DCTBitReader& in) const {
    return coefficients_[in.peek(16) >> (16 - lookupBits)];
  }

 private:
  static constexpr int lookupBits = 10;
  struct Entry {
    uint8_t value, length;
  };
  uint8_t decodeLong(DCTBitReader& in, uint32_t bits) const;

  std::array<Entry, 1 << lookupBits> short_{};
  std::array<Coefficient, 1 << lookupBits> coefficients_{};
  std::array<uint32_t, 17> limits_{}; /* for each length: one past its last code, left-aligned in 16 bits */
  std::array<int32_t, 17> offsets_{}; /* for each length: added to a code, gives its index in `values_` */
  std::array<uint8_t, 256> values_{};
};

class DCTBitWriter {
 public:
  explicit DCTBitWriter(BXStmRec& target) : target_(target) {}

  /* Appends `count` bits; the higher bits of `bits` must be 0. */
  void JpegPutBits(uint32_t bits, int count) {
    bits_ = bits_ << count | bits;
    for (held_ += count; held_ >= 8;) {
      uint8_t byte = static_cast<uint8_t>(bits_ >> (held_ -= 8));
      target_.PutByte(byte);
      if (byte == 0xFF) target_.PutByte(0);
    }
  }
  /* Fills the last byte with ones. */
  void finish() {
    if (held_ > 0) JpegPutBits((1u << (8 - held_)) - 1, 8 - held_);
  }

 private:
  BXStmRec& target_;
  uint64_t bits_ = 0;
  int held_ = 0;
};

/* The code of each symbol, and its length in bits. */
struct DCTEncodeTable {
  std::array<uint16_t, 256> codes{};
  std::array<uint8_t, 256> lengths{};
};
DCTEncodeTable JpegBuildEncodeTable(const DCTHuffmanSpec& spec);

/* The optimal table for these frequencies, with codes of at most 16 bits. */
DCTHuffmanSpec JpegOptimalHuffTable(std::span<const uint32_t, 256> counts);

}  // namespace tovk
