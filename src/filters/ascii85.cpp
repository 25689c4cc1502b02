/* The ASCII85Decode filter and its encoder: four bytes are five digits of base 85, or "z" if all are 0. */
#include <algorithm>

#include "filters/filter_stream.h"
#include "filters/filters.h"

namespace tovk {
namespace {

constexpr int lineLength = 64;

/* Writes the first `count` bytes of `value`, most significant first. */
void putBytes(uint8_t* to, uint32_t value, int count) {
  for (int i = 0; i < count; ++i) to[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

class ASCII85Decoder final : public DecodeFilter {
 public:
  explicit ASCII85Decoder(IOStm source) : DecodeFilter(std::move(source)) {}

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    while (!over_ && count + 4 <= room) count += static_cast<size_t>(decodeGroup(data + count));
    return count;
  }

  /* Decodes up to five digits into up to four bytes, and returns how many. */
  int decodeGroup(uint8_t* data) {
    uint64_t value = 0;
    int digits = 0;
    while (digits < 5) {
      int c = source->GetByte();
      if (c >= '!' && c <= 'u') {
        value = value * 85 + static_cast<uint64_t>(c - '!');
        ++digits;
      } else if (c == ' ' || (c >= '\b' && c <= '\r')) {
        continue;
      } else if (c == 'z' && digits == 0) {
        putBytes(data, 0, 4);
        return 4;
      } else {
        endAt(c);
        break;
      }
    }
    if (digits == 0 || broken) return 0;
    for (int i = digits; i < 5; ++i) value = value * 85 + 84;
    if (digits == 1 || value > UINT32_MAX) {
      over_ = broken = true;
      return 0;
    }
    putBytes(data, static_cast<uint32_t>(value), digits - 1);
    return digits - 1;
  }

  /* Ends the data at `c`, which is no digit. Only "~>" and the end of the source are proper ends. */
  void endAt(int c) {
    over_ = true;
    if (c == '~' && source->GetByte() == '>') return;
    if (c >= 0 && !(c == '~' && source->ended)) broken = true;
  }

  bool over_ = false;
};

class ASCII85Encoder final : public EncodeFilter {
 public:
  ASCII85Encoder(IOStm target, bool finishTarget, bool endMark)
      : EncodeFilter(std::move(target), finishTarget), endMark_(endMark) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    size_t whole = count / 4 * 4;
    for (size_t i = 0; i < whole; i += 4) {
      if (column_ >= lineLength) {
        target->PutByte('\n');
        column_ = 0;
      }
      uint32_t value = groupValue(data + i, 4);
      if (value == 0) {
        target->PutByte('z');
        ++column_;
      } else {
        putDigits(value, 5);
        column_ += 5;
      }
    }
    return whole;
  }
  void EncodeEnd(const uint8_t* data, size_t count) override {
    if (count > 0) putDigits(groupValue(data, count), count + 1);
    if (endMark_) target->Write("~>", 2);
  }

  static uint32_t groupValue(const uint8_t* data, size_t count) {
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i) value = value << 8 | (i < count ? data[i] : 0u);
    return value;
  }
  void putDigits(uint32_t value, size_t count) {
    char digits[5];
    for (int i = 4; i >= 0; --i, value /= 85) digits[i] = static_cast<char>('!' + value % 85);
    target->Write(digits, count);
  }

  int column_ = 0;
  bool endMark_;
};

}  // namespace

IOStm ASCII85DecodeFilterNew(IOStm source) { return makeStream<ASCII85Decoder>(std::move(source)); }

IOStm ASCII85EncodeFilterNew(IOStm target, bool finishTarget, bool endMark) {
  return makeStream<ASCII85Encoder>(std::move(target), finishTarget, endMark);
}

}  // namespace tovk
