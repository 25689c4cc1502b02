/* Encodes the rows of a fax image (CCITTFaxDecode). A row is first turned into the columns where its color
 * changes; the codes are chosen from these. */
#include <bit>
#include <cstdlib>
#include <numeric>

#include "filters/codecs/ccitt.h"
#include "filters/codecs/ccitt_codes.h"

namespace tovk {

using namespace ccitt;

namespace {

constexpr int mostPasses = 5; /* beyond this many pass modes, horizontal mode is shorter */

/* Finds the columns where the color changes: those whose bit differs from the bit to the left. Tests eight
 * bytes at a time. */
void CCITTBitsToRuns(const uint8_t* row, const CCITTFaxParams& format, CCITTChanges& changes) {
  changes.clear();
  const uint64_t flip = format.blackIs1 ? 0 : ~uint64_t{0};
  const size_t size = format.rowBytes();
  uint64_t before = 0;
  for (size_t at = 0; at < size; at += 8) {
    uint64_t pixels = 0;
    for (size_t i = 0; i < 8; ++i) pixels = pixels << 8 | (at + i < size ? row[at + i] : 0);
    pixels ^= flip;
    for (uint64_t edges = pixels ^ (pixels >> 1 | before << 63); edges;) {
      int bit = std::countl_zero(edges);
      edges &= ~(uint64_t{1} << (63 - bit));
      uint32_t position = static_cast<uint32_t>(at * 8) + static_cast<uint32_t>(bit);
      if (position < format.columns) changes.push_back(position);
    }
    before = pixels & 1;
  }
  changes.insert(changes.end(), 4, format.columns);
}

}  // namespace

CCITTEncoder::CCITTEncoder(const CCITTFaxParams& format, BXStmRec& target)
    : format_(format), out_(target), reference_(CCITTSetup(format)) {}

/* Writes the zero bits that byte alignment needs: an EOL must end on a byte boundary, and a row without
 * EOL must begin on one. */
void CCITTEncoder::CCITTFillBits() {
  if (!format_.byteAlign) return;
  int bits = out_.bitsPending() + (format_.endOfLine ? eolLength : 0);
  BitWriterPutBits(out_, 0, (8 - bits % 8) % 8);
}

void CCITTEncoder::encodeRow(const uint8_t* row) {
  if (format_.rows > 0 && rows_ >= format_.rows) return;
  ++rows_;
  CCITTBitsToRuns(row, format_, changes_);
  oneDimensional_.clear();
  twoDimensional_.clear();
  if (format_.k >= 0) CCITTEncode1DRow(oneDimensional_);
  bool twoDimensional = format_.k < 0 || twoDimensionalRowsLeft_ > 0;
  if (twoDimensional) CCITTEncode2DRow(twoDimensional_);
  if (format_.k > 0) {
    auto bits = [](const Codes& codes) {
      return std::accumulate(codes.begin(), codes.end(), uint64_t{0},
                             [](uint64_t sum, Code c) { return sum + c.length; });
    };
    twoDimensional = twoDimensional && bits(twoDimensional_) < bits(oneDimensional_);
    twoDimensionalRowsLeft_ = twoDimensional ? twoDimensionalRowsLeft_ - 1 : format_.k - 1;
  }
  CCITTFillBits();
  if (format_.endOfLine) BitWriterPutBits(out_, eolCode, eolLength);
  if (format_.k > 0) BitWriterPutBits(out_, !twoDimensional, 1);
  for (Code code : twoDimensional ? twoDimensional_ : oneDimensional_)
    BitWriterPutBits(out_, code.bits, code.length);
  std::swap(reference_, changes_);
}

void CCITTEncoder::finish() {
  CCITTFillBits();
  if (format_.endOfBlock)
    for (int eols = format_.k < 0 ? 2 : 6; eols > 0; --eols) {
      BitWriterPutBits(out_, eolCode, eolLength);
      if (format_.k > 0) BitWriterPutBits(out_, 1, 1);
    }
  BitWriterFlush(out_);
}

void CCITTEncoder::encodeRun(Codes& codes, uint32_t length, bool black) {
  auto put = [&](size_t entry) {
    std::string_view code = (black ? blackRuns : whiteRuns)[entry];
    codes.push_back({static_cast<uint16_t>(bitsOf(code)), static_cast<uint16_t>(code.size())});
  };
  for (; length > 2560; length -= 2560) put(63 + 2560 / 64);
  if (length >= 64) put(63 + length / 64);
  put(length % 64);
}

void CCITTEncoder::CCITTEncode1DRow(Codes& codes) {
  uint32_t position = 0;
  for (size_t i = 0; position < format_.columns; position = changes_[i++])
    encodeRun(codes, changes_[i] - position, i & 1);
}

void CCITTEncoder::CCITTEncode2DRow(Codes& codes) {
  auto put = [&](int mode) {
    codes.push_back({static_cast<uint16_t>(bitsOf(modes[mode])), static_cast<uint16_t>(modes[mode].size())});
  };
  uint32_t position = 0;
  size_t next = 0, above = 0; /* indexes of the changing elements a1 and b1 of ITU-T T.4 */
  while (position < format_.columns) {
    if ((above & 1) != (next & 1)) above += above > 0 ? -1 : 1;
    bool atStart = position == 0 && next == 0;
    while (reference_[above] <= position && reference_[above] < format_.columns && !atStart) above += 2;

    int passes = 0;
    for (; reference_[above + 1] < changes_[next]; above += 2) ++passes;
    int64_t distance = int64_t{changes_[next]} - reference_[above];
    if (std::abs(distance) > 3 || passes > mostPasses) {
      put(horizontal);
      encodeRun(codes, changes_[next] - position, next & 1);
      encodeRun(codes, changes_[next + 1] - changes_[next], !(next & 1));
      position = changes_[next + 1];
      next += 2;
    } else {
      while (passes-- > 0) put(pass);
      put(vertical0 + static_cast<int>(distance));
      position = changes_[next++];
    }
  }
}

}  // namespace tovk
