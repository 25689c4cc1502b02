/* What all parts of the JBIG2 codec (ITU-T T.88) share: its errors, the limit on its work, and the reader of
 * segment data. */
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "filters/bits.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {

/* Thrown inside the codec; the codec's entry points catch and return it. */
enum class JBIG2Error {
  none = 0,
  unknownType = 3,
  badFileHeader = 4,
  missingReference = 5,
  wrongReference = 6,
  badReferenceCount = 7,
  lengthMissing = 8,
  tooManyEntries = 9,
  noContexts = 11,
  heightMissing = 12,
  missingTable = 13,
  emptyPattern = 14,
  damaged = 15, /* the data ends early, contradicts itself, or asks for too much */
};

inline void require(bool condition, JBIG2Error error) {
  if (!condition) throw error;
}

/* The integer that was decoded. The value "out of band" (nullopt) is damage where this is used. */
inline int32_t inBand(std::optional<int32_t> value) {
  require(value.has_value(), JBIG2Error::damaged);
  return *value;
}

/* Limits the memory and time that one image may take. The unit is the cost of one pixel. A large sheet at a
 * high resolution needs a third of the limit. */
class JBIG2Budget {
 public:
  JBIG2Budget() = default;
  explicit JBIG2Budget(uint64_t pixels) : left_(pixels) {}
  void spend(uint64_t pixels) {
    require(pixels <= left_, JBIG2Error::damaged);
    left_ -= pixels;
  }
  /* Charges for memory other than pixels. */
  void spendBytes(uint64_t bytes) { spend(8 * bytes); }
  /* Charges for a short step, such as decoding a few integers or placing a symbol. */
  void spendStep() { spend(64); }
  /* Charges for the record and the allocations of a symbol or pattern. */
  void spendRecord() { spendBytes(128); }
  /* Charges the extra time that refining a bitmap takes, which is much slower per pixel. */
  void spendRefinement(uint64_t width, uint64_t height) { spend(3 * width * height); }

 private:
  uint64_t left_ = limits::bitmapPixels;
};

/* Reads a segment's data, and refuses to go past its end. */
class JBIG2ByteReader {
 public:
  explicit JBIG2ByteReader(std::span<const uint8_t> data)
      : data_(data), stream_(BXMemReadStmNew(data.data(), data.size())), bits_(*stream_) {}

  /* `bits` reads up to 32 bits; `number` reads up to 4 bytes as one big-endian number. */
  uint32_t bits(int count) {
    uint32_t value = bits_.take(count);
    require(!bits_.pastEnd(), JBIG2Error::damaged);
    return value;
  }
  uint32_t number(int bytes) { return bits(8 * bytes); }
  /* Reads one coordinate of an adaptive template (AT) pixel, relative to the pixel being decoded. */
  int8_t offset() { return static_cast<int8_t>(bits(8)); }

  /* Skips the rest of a partly read byte, and returns the remaining data. */
  std::span<const uint8_t> rest() { return data_.subspan(stream().Tell()); }
  std::span<const uint8_t> block(size_t size) {
    std::span<const uint8_t> all = rest();
    require(size <= all.size(), JBIG2Error::damaged);
    stream_->Skip(size);
    return all.first(size);
  }
  /* A stream at the same position, for other codecs to read from. */
  BXStmRec& stream() {
    BitReaderGiveBack(bits_);
    return *stream_;
  }

 private:
  std::span<const uint8_t> data_;
  IOStm stream_;
  BitReader bits_;
};

}  // namespace tovk
