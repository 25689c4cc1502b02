/*
 * Codes bits with adaptive probabilities, and builds integers and symbol numbers from such bits.
 * Decoder and encoder move each context through the same table of states, so both must handle the
 * same decisions in the same order, from equal starting contexts. Path picks the contexts for
 * integers on both sides, which keeps them in step. The encoder holds back its latest byte, so its
 * output is complete only after finish().
 */
#include "filters/codecs/jbig2/arithmetic.h"

#include <cstdlib>

namespace tovk {

// Indexed by a context's upper seven bits, so a context must stay below 94. The last state leads
// only to itself and never adapts.
const JBIG2MqState JBIG2MqStates[47] = {
    {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0AC1, 4, 12, false},
    {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
    {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
    {0x1C01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
    {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
    {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
    {0x1C01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
    {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0AC1, 31, 28, false}, {0x09C1, 32, 29, false},
    {0x08A1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02A1, 36, 33, false},
    {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
    {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
    {0x0005, 45, 42, false}, {0x0001, 45, 43, false}, {0x5601, 46, 46, false}};

/* ---- Decoder ---- */

JBIG2MqDecoder::JBIG2MqDecoder(std::span<const uint8_t> data)
    : next_(data.data()), end_(data.data() + data.size()) {
  JBIG2MqInitDecoder();
}

/* INITDEC of ITU-T T.88, E.3.5. */
void JBIG2MqDecoder::JBIG2MqInitDecoder() {
  // Empty data reads as 0xFF bytes, which readByte treats as a marker.
  code_ = (next_ < end_ ? *next_ : 0xFFu) << 16;
  readByte();
  code_ <<= 7;
  bitsLeft_ -= 7;
}

/* After a byte 0xFF, the top bit of the next byte is reserved for a carry. A next byte above 0x8F makes a
 * marker, which ends the data. */
void JBIG2MqDecoder::readByte() {
  uint8_t current = next_ < end_ ? *next_ : 0xFF;
  uint8_t following = end_ - next_ > 1 ? next_[1] : 0xFF;
  if (current == 0xFF && following > 0x8F) {
    // Supplies eight 1 bits and leaves `next_` where it is, so each later call ends up here too.
    code_ += 0xFF00;
    bitsLeft_ = 8;
    ++bytesPastEnd_;
    return;
  }
  ++next_;
  bitsLeft_ = current == 0xFF ? 7 : 8;
  // After 0xFF the shift is 9 instead of 8, so the byte's top bit is added to the bits already
  // read, as a carry.
  code_ += uint32_t{following} << (16 - bitsLeft_);
}

/* ---- Encoder ---- */

void JBIG2MqEncoder::encode(uint8_t& context, int bit) {
  // The less probable symbol gets the lower `estimate` of the interval, the other the rest. If the
  // rest is smaller, the two swap: from 0x8000 with estimate 0x5601, 0x29FF remains, so the more
  // probable symbol takes 0x5601.
  const JBIG2MqState& state = JBIG2MqStates[context >> 1];
  interval_ -= state.estimate;
  if (bit == (context & 1)) {
    // While the interval keeps its top bit, nothing is shifted and the context stays unchanged.
    if (interval_ & 0x8000) {
      code_ += state.estimate;
      return;
    }
    if (interval_ < state.estimate)
      interval_ = state.estimate;
    else
      code_ += state.estimate;
    context = static_cast<uint8_t>(state.afterMore << 1 | (context & 1));
  } else {
    if (interval_ < state.estimate)
      code_ += state.estimate;
    else
      interval_ = state.estimate;
    context = static_cast<uint8_t>(state.afterLess << 1 | ((context & 1) ^ state.exchange));
  }
  renormalize();
}

// The interval is below 0x8000 on entry, so at least one shift is due. It must not be zero, or the
// loop would not end.
void JBIG2MqEncoder::renormalize() {
  do {
    interval_ <<= 1;
    code_ <<= 1;
    if (--bitsLeft_ == 0) writeByte();
  } while (!(interval_ & 0x8000));
}

void JBIG2MqEncoder::writeByte() {
  auto emit = [&] {
    // Skips the initial `byte_`, which is not output.
    if (any_) out_.push_back(byte_);
    any_ = true;
  };
  // Bit 27 is a carry into the held byte. It cannot be added to 0xFF; there it goes out as the top
  // bit of the next byte, which thus takes only seven new bits.
  if (byte_ != 0xFF && code_ >= 0x8000000) {
    ++byte_;
    code_ &= 0x7FFFFFF;
  }
  emit();
  if (byte_ == 0xFF) {
    byte_ = static_cast<uint8_t>(code_ >> 20);
    code_ &= 0xFFFFF;
    bitsLeft_ = 7;
  } else {
    byte_ = static_cast<uint8_t>(code_ >> 19);
    code_ &= 0x7FFFF;
    bitsLeft_ = 8;
  }
}

void JBIG2MqEncoder::finish() {
  uint32_t above = code_ + interval_;
  // Picks a value inside the final interval that ends in 1 bits. For code 0x12345 and interval
  // 0x8000, 0x1FFFF is too large and 0x17FFF fits.
  code_ |= 0xFFFF;
  if (code_ >= above) code_ -= 0x8000;
  for (int i = 0; i < 2; ++i) {
    code_ <<= bitsLeft_;
    writeByte();
  }
  // A held 0xFF is dropped, since the marker brings its own.
  if (byte_ != 0xFF) {
    out_.push_back(byte_);
    byte_ = 0xFF;
  }
  out_.insert(out_.end(), {0xFF, 0xAC});
}

/* ---- Integers ---- */

namespace {

/* An integer's code is a sign, a prefix of up to five ones, and value bits. For each length of the prefix:
 * the number of value bits, and the offset that is added to them. */
constexpr struct {
  // Each offset is the previous one plus the size of its range: 4 + 16 = 20, then 20 + 64 = 84.
  int bits;
  uint32_t offset;
} ranges[] = {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}};
constexpr int lastRange = 5;

/* Selects the context for each bit of an integer from the bits before it (PREV in ITU-T T.88, A.2). */
class Path {
 public:
  Path(JBIG2IntContexts& contexts, JBIG2Integer kind) : contexts_(contexts.integers.data() + kind * 512) {}
  template <class Code>
  int step(Code code) {
    int bit = code(contexts_[before_]);
    // The leading 1 marks how many bits came before. From 256 on, only the last eight bits count:
    // 300 followed by a 1 gives 601, which is cut to 345.
    before_ = before_ < 256 ? before_ << 1 | bit : ((before_ << 1 | bit) & 511) | 256;
    return bit;
  }

 private:
  uint8_t* contexts_;
  int before_ = 1;
};

}  // namespace

std::optional<int32_t> JBIG2IntDecode(JBIG2MqDecoder& decoder, JBIG2IntContexts& contexts,
                                      JBIG2Integer kind) {
  decoder.checkListData();
  Path path(contexts, kind);
  auto next = [&] { return path.step([&](uint8_t& context) { return decoder.decode(context); }); };
  int sign = next(), range = 0;
  while (range < lastRange && next()) ++range;
  // 64 bits, because 32 value bits plus the offset can exceed 32.
  int64_t value = 0;
  for (int i = 0; i < ranges[range].bits; ++i) value = value << 1 | next();
  value += ranges[range].offset;
  require(value <= INT32_MAX, JBIG2Error::damaged);
  // Minus zero is the code for out of band.
  if (sign && value == 0) return std::nullopt;
  return static_cast<int32_t>(sign ? -value : value);
}

uint32_t JBIG2SymbolIdDecode(JBIG2MqDecoder& decoder, JBIG2IntContexts& contexts) {
  // The leading 1 gives each prefix a context of its own. With length 3, the bits 101 lead through
  // 1, 3 and 6 to 13, and 13 - 8 = 5.
  uint32_t path = 1;
  for (int i = 0; i < contexts.symbolCodeLength; ++i)
    path = path << 1 | static_cast<uint32_t>(decoder.decode(contexts.symbols[path]));
  return path - (1u << contexts.symbolCodeLength);
}

void JBIG2IntEncode(JBIG2MqEncoder& encoder, JBIG2IntContexts& contexts, JBIG2Integer kind,
                    std::optional<int32_t> value) {
  Path path(contexts, kind);
  auto put = [&](int bit) {
    path.step([&](uint8_t& context) {
      encoder.encode(context, bit);
      return bit;
    });
  };
  // Widened first, as the magnitude of INT32_MIN does not fit an int32_t. An empty value is sent
  // as minus zero.
  uint32_t size = value ? static_cast<uint32_t>(std::abs(int64_t{*value})) : 0;
  put(!value || *value < 0);
  int range = 0;
  // For -25 the sign 1 is followed by 110 and by 25 - 20 = 5 in six bits. Five ones need no
  // closing zero, as the decoder stops there by itself.
  for (; range < lastRange && size >= ranges[range + 1].offset; ++range) put(1);
  if (range < lastRange) put(0);
  for (int i = ranges[range].bits - 1; i >= 0; --i) put((size - ranges[range].offset) >> i & 1);
}

}  // namespace tovk
