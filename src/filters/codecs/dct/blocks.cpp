/* Decodes the coefficients of a block, for each kind of scan. */
#include <algorithm>
#include <cstring>

#include "filters/codecs/dct/decoder.h"

namespace tovk {

/* The DC coefficient is coded as a difference from the previous block's. With damaged data the sum may
 * wrap around. */
inline void DCTDecoder::readDC(Scan::Part& part) {
  part.predictor = static_cast<int16_t>(part.predictor + bits_.number(part.dc->decode(bits_) & 15));
}

void DCTDecoder::decodeSequential(Scan::Part& part, int16_t* block) {
#pragma GCC unroll 8 /* Unrolled: one large memset would use an instruction that is slow to start. */
  for (int row = 0; row < 8; ++row) std::memset(block + 8 * row, 0, 8 * sizeof *block);
  readDC(part);
  block[0] = static_cast<int16_t>(part.predictor);
  const DCTDecodeTable& table = *part.ac;
  for (size_t at = 1; at < 64; ++at) {
    if (const DCTDecodeTable::Coefficient found = table.peekCoefficient(bits_); found.length > 0) {
      bits_.skip(found.length);
      at += found.zeros;
      if (at < 64) block[DCTNaturalOrder[at]] = found.value;
      continue;
    }
    const uint8_t code = table.decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0) {
      if (zeros < 15) break;
      at += 15;
      continue;
    }
    at += static_cast<size_t>(zeros);
    int32_t value = bits_.number(size);
    if (at < 64) block[DCTNaturalOrder[at]] = static_cast<int16_t>(value);
  }
}

void DCTDecoder::decodeFirstDC(Scan::Part& part, int16_t* block) {
  readDC(part);
  block[0] = static_cast<int16_t>(static_cast<uint32_t>(part.predictor) << scan_.low);
}

void DCTDecoder::refineDC(Scan::Part&, int16_t* block) {
  if (bits_.take(1)) block[0] = static_cast<int16_t>(block[0] | 1 << scan_.low);
}

void DCTDecoder::decodeFirstAC(Scan::Part& part, int16_t* block) {
  if (eobRun_ > 0) {
    --eobRun_;
    return;
  }
  for (int at = scan_.first; at <= scan_.last; ++at) {
    const uint8_t code = part.ac->decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0 && zeros < 15) {
      eobRun_ = (1u << zeros) - 1 + bits_.take(zeros);
      return;
    }
    at += zeros;
    if (size == 0) continue;
    int32_t value = bits_.number(size);
    if (at < 64)
      block[DCTNaturalOrder[static_cast<size_t>(at)]] =
          static_cast<int16_t>(static_cast<uint32_t>(value) << scan_.low);
  }
}

/* AC refinement: between the newly nonzero coefficients, each one that is nonzero already gets one more
 * bit. */
void DCTDecoder::refineAC(Scan::Part& part, int16_t* block) {
  const int step = 1 << scan_.low;
  /* Advances past `zeros` zero coefficients to the next zero one, and refines the nonzero ones on the way. */
  auto pass = [&](int at, int zeros) {
    for (; at <= scan_.last; ++at) {
      int16_t& value = block[DCTNaturalOrder[static_cast<size_t>(at)]];
      if (value == 0) {
        if (zeros-- == 0) break;
      } else if (bits_.take(1) && !(value & step)) {
        value = static_cast<int16_t>(value + (value > 0 ? step : -step));
      }
    }
    return at;
  };
  int at = scan_.first;
  while (eobRun_ == 0 && at <= scan_.last) {
    const uint8_t code = part.ac->decode(bits_);
    const int size = code & 15, zeros = code >> 4;
    if (size == 0 && zeros < 15) {
      eobRun_ = (1u << zeros) + bits_.take(zeros);
      break;
    }
    const int value = size == 0 ? 0 : bits_.take(1) ? step : -step;
    at = pass(at, zeros);
    if (at <= scan_.last && value != 0)
      block[DCTNaturalOrder[static_cast<size_t>(at)]] = static_cast<int16_t>(value);
    ++at;
  }
  if (eobRun_ > 0) {
    pass(at, 64);
    --eobRun_;
  }
}

/* Fills in a block whose data was lost. In the first scan of the DC coefficients, the block gets the last
 * intact DC value. */
void DCTDecoder::loseBlock(Scan::Part& part, int16_t* block) {
  if (scan_.first > 0 || scan_.high > 0) return;
  if (frame.process != SOF2) std::fill_n(block, 64, int16_t{0});
  block[0] = static_cast<int16_t>(static_cast<uint32_t>(part.lastIntact) << scan_.low);
}

}  // namespace tovk
