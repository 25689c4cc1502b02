/* The ASCIIHexDecode filter and its encoder. */
#include <algorithm>

#include "filters/filter_stream.h"
#include "filters/filters.h"
#include "support/strings.h"

namespace tovk {
namespace {

// Counts digits, not bytes, so a line holds 32 bytes of data. It has to be even, since the column
// grows by two and is tested for equality.
constexpr int digitsPerLine = 64;

class ASCIIHexDecoder final : public DecodeFilter {
 public:
  explicit ASCIIHexDecoder(IOStm source) : DecodeFilter(std::move(source)) {}

 private:
  size_t Decode(uint8_t* data, size_t room) override {
    size_t count = 0;
    while (!over_ && count < room) {
      int high = nextDigit();
      // Once the high digit is missing, no low one is asked for: that would consume a byte that
      // follows the end mark.
      int low = high < 0 ? -1 : nextDigit();
      // A lone last digit counts as if a 0 followed, so "7>" gives 0x70. When an invalid character
      // ended the data, the half-read byte is dropped.
      if (high >= 0 && !broken) data[count++] = static_cast<uint8_t>(high << 4 | std::max(low, 0));
    }
    return count;
  }

  /* Returns -1 at the end of the data. */
  int nextDigit() {
    int c;
    // PDF does not count the vertical tab as white space.
    do c = source->GetByte();
    while (BXisspace(c) && c != '\v');
    int digit = c < 0 ? -1 : hexValue(c);
    if (digit < 0) {
      over_ = true;
      // A source that ends without '>' is accepted; only a foreign character marks the data as
      // broken.
      if (c >= 0 && c != '>') broken = true;
    }
    return digit;
  }

  bool over_ = false;
};

class ASCIIHexEncoder final : public EncodeFilter {
 public:
  ASCIIHexEncoder(IOStm target, bool finishTarget, bool endMark)
      : EncodeFilter(std::move(target), finishTarget), endMark_(endMark) {}

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    constexpr char digits[] = "0123456789ABCDEF";
    for (size_t i = 0; i < count; ++i) {
      target->PutByte(static_cast<uint8_t>(digits[data[i] >> 4]));
      target->PutByte(static_cast<uint8_t>(digits[data[i] & 15]));
      // The column is kept between calls, so the line length does not depend on how the data is
      // split up.
      if ((column_ += 2) == digitsPerLine) {
        target->PutByte('\n');
        column_ = 0;
      }
    }
    return count;
  }
  void EncodeEnd(const uint8_t*, size_t) override {
    if (endMark_) target->PutByte('>');
  }

  int column_ = 0;
  bool endMark_;
};

}  // namespace

IOStm ASCIIHexDecodeFilterNew(IOStm source) { return makeStream<ASCIIHexDecoder>(std::move(source)); }

IOStm ASCIIHexEncodeFilterNew(IOStm target, bool finishTarget, bool endMark) {
  return makeStream<ASCIIHexEncoder>(std::move(target), finishTarget, endMark);
}

}  // namespace tovk
