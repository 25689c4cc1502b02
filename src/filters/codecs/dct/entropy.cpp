#include "filters/codecs/dct/entropy.h"

#include <algorithm>
#include <numeric>

namespace tovk {

size_t DCTHuffmanSpec::size() const { return std::accumulate(counts.begin(), counts.end(), size_t{0}); }

namespace {

/* Assigns canonical Huffman codes: consecutive within a length, doubled for the next length. Calls `use` with
 * each code, its length, its value and that value's index in the table. */
template <class F>
void JpegGenerateHuffCodes(const DCTHuffmanSpec& spec, F&& use) {
  uint32_t code = 0;
  size_t place = 0;
  for (int length = 1; length <= 16; ++length, code <<= 1)
    for (int i = 0; i < spec.counts[static_cast<size_t>(length - 1)]; ++i, ++code, ++place) {
      require(code < 1u << length && place < 256, DCTError::badSegment);
      use(code, length, spec.values[place], place);
    }
}

}  // namespace

/* ---- Reading ---- */

/* Takes several bytes at once, unless one of the next eight is 0xFF. */
inline bool DCTBitReader::fillFromBuffer() {
  const uint8_t* data;
  uint64_t word = 0;
  if (atMarker_ || held_ < 0 || held_ > 56 || source_.Peek(data) < sizeof word) return false;
#pragma GCC unroll 8
  for (size_t i = 0; i < sizeof word; ++i) word = word << 8 | data[i];
  constexpr uint64_t lowBits = 0x0101010101010101, highBits = lowBits << 7;
  if ((~word - lowBits) & word & highBits) return false;
  const int bytes = (64 - held_) / 8, spare = 64 - 8 * bytes;
  bits_ |= word >> spare << spare >> held_;
  held_ += 8 * bytes;
  source_.Consume(static_cast<size_t>(bytes));
  return true;
}

void DCTBitReader::fill() {
  if (fillFromBuffer()) return;
  while (held_ <= 56) {
    int byte = atMarker_ ? -1 : source_.GetByte();
    if (byte == 0xFF) {
      int next = source_.GetByte();
      while (next == 0xFF) next = source_.GetByte();
      if (next != 0) { /* a marker: leave it in the source */
        if (next > 0) source_.Unget();
        if (next > 0) source_.Unget();
        byte = -1;
      }
    }
    if (byte < 0) {
      atMarker_ = true;
      padding_ += 8;
      byte = 0;
    }
    bits_ |= static_cast<uint64_t>(byte) << (56 - held_);
    held_ += 8;
  }
}

bool DCTBitReader::JpegResetBitReader() {
  fill();
  const bool clean = held_ - padding_ < 8;
  while (!atMarker_) {
    held_ = 0;
    bits_ = 0;
    fill();
  }
  bits_ = 0;
  held_ = padding_ = 0;
  atMarker_ = bad_ = false;
  return clean;
}

DCTDecodeTable::DCTDecodeTable(const DCTHuffmanSpec& spec) : values_(spec.values) {
  JpegGenerateHuffCodes(spec, [&](uint32_t code, int length, uint8_t value, size_t place) {
    limits_[static_cast<size_t>(length)] = (code + 1) << (16 - length);
    offsets_[static_cast<size_t>(length)] = static_cast<int32_t>(place) - static_cast<int32_t>(code);
    if (length > lookupBits) return;
    std::fill_n(short_.begin() + (code << (lookupBits - length)), 1 << (lookupBits - length),
                Entry{value, static_cast<uint8_t>(length)});
  });
  for (uint32_t bits = 0; bits < short_.size(); ++bits) {
    const Entry entry = short_[bits];
    const int size = entry.value & 15, length = entry.length + size;
    if (entry.length == 0 || size == 0 || length > lookupBits) continue;
    const int32_t value = DCTBitReader::numberOf(bits >> (lookupBits - length) & ((1u << size) - 1), size);
    coefficients_[bits] = {static_cast<int16_t>(value), static_cast<uint8_t>(entry.value >> 4),
                           static_cast<uint8_t>(length)};
  }
}

uint8_t DCTDecodeTable::decodeLong(DCTBitReader& in, uint32_t bits) const {
  for (size_t length = lookupBits + 1; length <= 16; ++length)
    if (bits < limits_[length]) {
      in.skip(static_cast<int>(length));
      return values_[static_cast<size_t>(static_cast<int32_t>(bits >> (16 - length)) + offsets_[length]) &
                     255];
    }
  in.fail();
  return 0;
}

/* ---- Writing ---- */

DCTEncodeTable JpegBuildEncodeTable(const DCTHuffmanSpec& spec) {
  DCTEncodeTable table;
  JpegGenerateHuffCodes(spec, [&](uint32_t code, int length, uint8_t value, size_t) {
    table.codes[value] = static_cast<uint16_t>(code);
    table.lengths[value] = static_cast<uint8_t>(length);
  });
  return table;
}

/* Returns the length of each symbol's code, by ITU-T T.81, K.2: the two rarest groups of symbols are merged
 * until one is left, and each merger makes the codes of both groups longer by one bit. A 257th symbol
 * reserves the code of all ones. */
static std::array<int, 257> optimalCodeLengths(std::span<const uint32_t, 256> counts) {
  constexpr size_t reserved = 256;
  std::array<uint64_t, 257> weights{};
  std::copy(counts.begin(), counts.end(), weights.begin());
  weights[reserved] = 1;
  std::array<int, 257> lengths{}, groups{}; /* symbols that were merged have the same number in `groups` */
  std::iota(groups.begin(), groups.end(), 0);
  for (;;) {
    int first = -1, second = -1; /* the two rarest groups; on a tie, the later index wins */
    for (int i = 0; i <= static_cast<int>(reserved); ++i) {
      if (weights[static_cast<size_t>(i)] == 0) continue;
      auto rarer = [&](int than) {
        return than < 0 || weights[static_cast<size_t>(i)] <= weights[static_cast<size_t>(than)];
      };
      if (rarer(first)) {
        second = first;
        first = i;
      } else if (rarer(second)) {
        second = i;
      }
    }
    if (second < 0) break;
    weights[static_cast<size_t>(first)] += weights[static_cast<size_t>(second)];
    weights[static_cast<size_t>(second)] = 0;
    for (size_t i = 0; i <= reserved; ++i) {
      if (groups[i] == second) groups[i] = first;
      if (groups[i] == first) ++lengths[i];
    }
  }
  return lengths;
}

DCTHuffmanSpec JpegOptimalHuffTable(std::span<const uint32_t, 256> counts) {
  const std::array<int, 257> lengths = optimalCodeLengths(counts);

  std::array<int, 258> ofLength{};
  for (int length : lengths) ++ofLength[static_cast<size_t>(length)];
  ofLength[0] = 0;
  /* Limit the codes to 16 bits (T.81, figure K.3): of two overlong codes, one moves up a level, and the
   * other pairs with a shorter code, which grows by one bit. */
  for (size_t length = 257; length > 16; --length)
    while (ofLength[length] > 0) {
      size_t shorter = length - 2;
      while (ofLength[shorter] == 0) --shorter;
      ofLength[length] -= 2;
      ofLength[length - 1] += 1;
      ofLength[shorter + 1] += 2;
      ofLength[shorter] -= 1;
    }
  for (size_t length = 16; length > 0; --length)
    if (ofLength[length] > 0) { /* drop the reserved code, which is one of the longest */
      --ofLength[length];
      break;
    }

  DCTHuffmanSpec spec;
  for (size_t length = 1; length <= 16; ++length)
    spec.counts[length - 1] = static_cast<uint8_t>(ofLength[length]);
  std::array<uint16_t, 256> order;
  std::iota(order.begin(), order.end(), uint16_t{0});
  std::stable_sort(order.begin(), order.end(),
                   [&](uint16_t a, uint16_t b) { return lengths[a] < lengths[b]; });
  size_t place = 0;
  for (uint16_t value : order)
    if (lengths[value] > 0) spec.values[place++] = static_cast<uint8_t>(value);
  return spec;
}

}  // namespace tovk
