/* Reads numbers of any width up to 32 bits, high bits first. Reading past the end yields zeros. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace tovk::graphics {

class BitReader {
 public:
  BitReader(const uint8_t* data, size_t size) : data_(data), size_(size) {}

  /* The widths that samples and mesh data may have. */
  static bool isWidth(int bits) {
    return bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 12 || bits == 16 || bits == 24 ||
           bits == 32;
  }

  uint32_t read(int bits) {
    while (held_ < bits) {
      store_ = store_ << 8 | (at_ < size_ ? data_[at_] : 0);
      ++at_;
      held_ += 8;
    }
    held_ -= bits;
    return static_cast<uint32_t>(store_ >> held_ & ((uint64_t{1} << bits) - 1));
  }
  void alignToByte() { held_ -= held_ % 8; }
  /* Whether `bits` more can be read from the data. */
  bool has(size_t bits) const { return at_ <= size_ && (size_ - at_) * 8 + held_ >= bits; }

 private:
  const uint8_t* data_;
  size_t size_, at_ = 0;
  uint64_t store_ = 0;
  int held_ = 0;
};

}  // namespace tovk::graphics
