/* The MQ arithmetic coder of ITU-T T.88, Annex E, and the integers of Annex A.
 *
 * A context is a byte: the state of its probability estimate, and the more probable symbol in the lowest
 * bit. */
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "filters/codecs/jbig2/common.h"
#include "support/memory.h"

namespace tovk {

using JBIG2Contexts = Vector<uint8_t>;

struct JBIG2MqState {
  uint16_t estimate;            /* Qe, the probability of the less probable symbol */
  uint8_t afterMore, afterLess; /* the next state after the more and the less probable symbol */
  bool exchange;                /* the less probable symbol becomes the more probable one */
};
extern const JBIG2MqState JBIG2MqStates[47];

class JBIG2MqDecoder {
 public:
  explicit JBIG2MqDecoder(std::span<const uint8_t> data);

  int decode(uint8_t& context) {
    const JBIG2MqState& state = JBIG2MqStates[context >> 1];
    interval_ -= state.estimate;
    bool lessProbable;
    if (code_ >> 16 < state.estimate) {
      lessProbable = interval_ >= state.estimate;
      interval_ = state.estimate;
    } else {
      code_ -= uint32_t{state.estimate} << 16;
      if (interval_ & 0x8000) return context & 1;
      lessProbable = interval_ < state.estimate;
    }
    int bit = (context & 1) ^ lessProbable;
    if (lessProbable)
      context = static_cast<uint8_t>(state.afterLess << 1 | ((context & 1) ^ state.exchange));
    else
      context = static_cast<uint8_t>(state.afterMore << 1 | (context & 1));
    do {
      if (bitsLeft_ == 0) readByte();
      interval_ <<= 1;
      code_ <<= 1;
      --bitsLeft_;
    } while (!(interval_ & 0x8000));
    return bit;
  }

  /* Decodes `count` bits at once if they are all 0 and need no renormalization, and returns whether it
   * did. */
  bool skipZeros(uint8_t context, uint32_t count) {
    const uint32_t step = count * JBIG2MqStates[context >> 1].estimate;
    if ((context & 1) || interval_ < 0x8000 + step || code_ >> 16 < step) return false;
    interval_ -= step;
    code_ -= step << 16;
    return true;
  }

  /* Whether the decoder has run too far past the end of truncated data. Past the end the decoder reads
   * made-up 1 bits, and only a few of those are tolerated. Data that ends with its marker is never
   * exhausted, since an encoder may strip any number of trailing 7F FF pairs. */
  bool exhausted() const { return bytesPastEnd_ > 8 && end_ - next_ < 2; }
  /* Throws when the data is exhausted. Call it for each row of a region; the region's size bounds the
   * work. */
  void checkData() const { require(!exhausted(), JBIG2Error::damaged); }
  /* Like checkData, but also limits the bytes supplied after a marker. Call it for each integer, since
   * nothing else bounds a list of integers. */
  void checkListData() const { require(!exhausted() && bytesPastEnd_ <= 4096, JBIG2Error::damaged); }

 private:
  void JBIG2MqInitDecoder();
  void readByte();

  const uint8_t* next_;
  const uint8_t* end_;
  uint32_t code_ = 0, interval_ = 0x8000;
  int bitsLeft_ = 0;
  uint32_t bytesPastEnd_ = 0;
};

class JBIG2MqEncoder {
 public:
  explicit JBIG2MqEncoder(Vector<uint8_t>& out) : out_(out) {}

  void encode(uint8_t& context, int bit);
  /* Ends the data with its marker. */
  void finish();

 private:
  void renormalize();
  void writeByte();

  Vector<uint8_t>& out_;
  uint32_t code_ = 0, interval_ = 0x8000;
  int bitsLeft_ = 12;
  uint8_t byte_ = 0; /* the last output byte, held back for a possible carry */
  bool any_ = false; /* `byte_` holds output */
};

/* The kinds of integers, each with contexts of its own. */
enum JBIG2Integer {
  IAAI,
  IADH,
  IADS,
  IADT,
  IADW,
  IAEX,
  IAFS,
  IAIT,
  IARDH,
  IARDW,
  IARDX,
  IARDY,
  IARI,
  integerKinds
};

struct JBIG2IntContexts {
  explicit JBIG2IntContexts(int symbolCodeLength)
      : integers(integerKinds * 512),
        symbols(size_t{1} << symbolCodeLength),
        symbolCodeLength(symbolCodeLength) {}
  JBIG2Contexts integers, symbols;
  int symbolCodeLength;
};

/* Empty means out of band (OOB): the end of a list. */
std::optional<int32_t> JBIG2IntDecode(JBIG2MqDecoder& decoder, JBIG2IntContexts& contexts, JBIG2Integer kind);
uint32_t JBIG2SymbolIdDecode(JBIG2MqDecoder& decoder, JBIG2IntContexts& contexts);
void JBIG2IntEncode(JBIG2MqEncoder& encoder, JBIG2IntContexts& contexts, JBIG2Integer kind,
                    std::optional<int32_t> value);

}  // namespace tovk
