/* Numbers packed bit by bit, the highest bit first, as hint tables have them. Each array is padded to a
 * whole byte. */
#pragma once

#include <algorithm>
#include <bit>
#include <utility>

#include "objects/error_codes.h"
#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* The bits that the largest of some numbers needs. */
constexpr uint32_t BitLength(uint32_t largest) { return static_cast<uint32_t>(std::bit_width(largest)); }

class LinBitWriter {
 public:
  void PutU32(uint32_t value) { number(value, 32); }
  void PutU16(uint32_t value) { number(value, 16); }
  /* Appends the numbers, `width` bits each, and pads to a whole byte. */
  template <class Numbers>
  void PutItem(const Numbers& numbers, uint32_t width) {
    for (uint32_t value : numbers) number(value, width);
    align();
  }
  void number(uint32_t value, uint32_t width) {
    for (uint32_t bit = width; bit-- > 0;) {
      if (free_ == 0) {
        bytes_.push_back(0);
        free_ = 8;
      }
      --free_;
      bytes_.back() = static_cast<uint8_t>(bytes_.back() | (value >> bit & 1) << free_);
    }
  }
  void align() { free_ = 0; }
  const Vector<uint8_t>& bytes() const { return bytes_; }

 private:
  Vector<uint8_t> bytes_;
  uint32_t free_ = 0; /* bits left in the last byte */
};

/* An array that stays packed, so that it takes no more memory than its data, whatever count the file
 * claims. */
class PackedNumbers {
 public:
  PackedNumbers() = default;
  PackedNumbers(Vector<uint8_t> bytes, uint32_t width) : bytes_(std::move(bytes)), width_(width) {}
  uint32_t operator[](uint64_t index) const {
    uint32_t number = 0;
    for (uint64_t bit = index * width_, end = bit + width_; bit < end; ++bit)
      number = number << 1 | (bytes_[bit / 8] >> (7 - bit % 8) & 1);
    return number;
  }

 private:
  Vector<uint8_t> bytes_;
  uint32_t width_ = 0;
};

/* Reads the numbers of a hint table. Raises badHintData for one that is missing or implausibly large. */
class HintReader {
 public:
  explicit HintReader(BXStmRec& source) : source_(source) {}

  uint32_t StmReadUInt32BE() { return read(4); }
  uint32_t StmReadUInt16BE() { return read(2); }
  /* Reads a header field that gives the bits per number of an array. */
  uint32_t width() {
    uint32_t bits = StmReadUInt16BE();
    require(bits <= 32, err::badHintData);
    return bits;
  }

  PackedNumbers packed(uint32_t count, uint32_t width) {
    Vector<uint8_t> bytes;
    for (uint64_t left = (uint64_t{count} * width + 7) / 8; left > 0;) {
      const size_t had = bytes.size(), more = std::min<uint64_t>(left, std::max<size_t>(had, 0x10000));
      bytes.resize(had + more);
      require(source_.Read(bytes.data() + had, more) == more, err::badHintData);
      left -= more;
    }
    return {std::move(bytes), width};
  }
  Vector<uint32_t> array(uint32_t count, uint32_t width) {
    const PackedNumbers numbers = packed(count, width);
    Vector<uint32_t> all(count);
    for (uint32_t i = 0; width && i < count; ++i) all[i] = numbers[i];
    return all;
  }

 private:
  uint32_t read(int bytes) {
    uint32_t value = 0;
    while (bytes-- > 0) {
      int byte = source_.GetByte();
      require(byte >= 0, err::badHintData);
      value = value << 8 | static_cast<uint32_t>(byte);
    }
    return value;
  }

  BXStmRec& source_;
};

}  // namespace tovk
