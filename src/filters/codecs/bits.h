/* Bytes and bits for the codecs.
 *
 * A ByteSource is a window on bytes: all of them, or a stream's buffer, which `more` fills anew. A BitReader
 * takes bits from it, most significant first, and never goes past its end: it supplies zeros there, and says
 * so. Since it loads no more bytes than a request needs, what follows the coded data can be given back whole.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tovk {

class ByteSource {
 public:
  ByteSource() = default;
  explicit ByteSource(std::span<const uint8_t> bytes)
      : begin(bytes.data()), next(bytes.data()), end(bytes.data() + bytes.size()) {}
  virtual ~ByteSource() = default;

  /* The next byte, or -1 at the end. */
  int get() { return next < end || more() ? *next++ : -1; }

  /* Goes back by one byte, which must be the last one read; false when it cannot be had back. */
  bool unget(uint8_t byte) {
    if (next == begin) return returnToEarlier(byte);
    --next;
    return true;
  }

  /* The bytes that are at hand. */
  size_t size() const { return static_cast<size_t>(end - next); }

  const uint8_t* begin = nullptr;
  const uint8_t* next = nullptr;
  const uint8_t* end = nullptr;

 protected:
  /* The window is used up: opens another, or answers false at the end of all data. */
  virtual bool more() { return false; }
  virtual bool returnToEarlier(uint8_t) { return false; }
};

class BitReader {
 public:
  explicit BitReader(ByteSource& source) : source_(source) {}

  /* The next `count` bits, up to 32, which stay. */
  uint32_t peek(int count) {
    while (held_ < count) load();
    return static_cast<uint32_t>(bits_ >> (held_ - count)) & mask(count);
  }

  /* Drops bits that were peeked at. */
  void skip(int count) { held_ -= count; }

  uint32_t take(int count) {
    uint32_t value = peek(count);
    skip(count);
    return value;
  }

  /* Goes to the next byte's first bit. */
  void align() { held_ -= held_ % 8; }

  /* Whether no bit is left. */
  bool atEnd() { return peek(1), held_ <= padding_; }

  /* Whether bits were taken that the data did not have. */
  bool overrun() const { return held_ < padding_; }

  /* Lets go of the whole bytes that were loaded and not used. */
  void giveBack() {
    if (held_ <= padding_) return;
    bits_ >>= padding_;
    held_ -= static_cast<int>(padding_);
    padding_ = 0;
    while (held_ >= 8 && source_.unget(static_cast<uint8_t>(bits_))) {
      bits_ >>= 8;
      held_ -= 8;
    }
  }

 private:
  static constexpr uint32_t mask(int count) { return static_cast<uint32_t>((uint64_t{1} << count) - 1); }

  void load() {
    int byte = source_.get();
    if (byte < 0) padding_ += 8;
    bits_ = bits_ << 8 | static_cast<uint8_t>(byte < 0 ? 0 : byte);
    held_ += 8;
  }

  ByteSource& source_;
  uint64_t bits_ = 0; /* the lowest `held_` of them wait to be taken */
  int held_ = 0;
  int64_t padding_ = 0; /* how many bits were made up, and came last */
};

class BitWriter {
 public:
  explicit BitWriter(std::vector<uint8_t>& out) : out_(out) {}

  /* Appends the lowest `count` bits, up to 32, most significant first. */
  void put(uint32_t value, int count) {
    bits_ = bits_ << count | (value & ((uint64_t{1} << count) - 1));
    held_ += count;
    written_ += static_cast<uint64_t>(count);
    for (; held_ >= 8; held_ -= 8) out_.push_back(static_cast<uint8_t>(bits_ >> (held_ - 8)));
  }

  /* Fills the last byte with zeros. */
  void align() { put(0, (8 - held_) % 8); }

  uint64_t bitsWritten() const { return written_; }

 private:
  std::vector<uint8_t>& out_;
  uint64_t bits_ = 0;
  int held_ = 0;
  uint64_t written_ = 0;
};

}  // namespace tovk
