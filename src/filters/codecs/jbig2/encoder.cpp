/*
 * Turns a bitmap into JBIG2 segments, and a list of symbols into the data of a symbol dictionary.
 * Segment data is first built in a vector of its own, because the segment header, written by
 * JBIG2WriteSegment, states the length before the data. Coded data begins with plain header
 * fields, and an arithmetic encoder then works on the same vector. The parameters written to the
 * header must be those given to JBIG2GenericEncode, or a decoder would form other contexts.
 */
#include "filters/codecs/jbig2/encoder.h"

#include <algorithm>
#include <utility>

#include "filters/codecs/jbig2/decoder.h"
#include "support/checked.h"

namespace tovk {
namespace {

// Writes the low `bytes` bytes, highest first; higher ones are dropped without notice, so the
// caller picks a sufficient size. With 2 bytes, 0x0102 is shifted by 8 and then by 0, which gives
// 01 02.
void JBIG2WriteBigEndian(Vector<uint8_t>& out, uint32_t value, int bytes) {
  while (bytes-- > 0) out.push_back(static_cast<uint8_t>(value >> (8 * bytes)));
}

// Each offset takes two signed bytes, x before y, so -1 becomes 0xFF. The whole array is written,
// whatever the template.
void writeAdaptivePixels(Vector<uint8_t>& out, const JBIG2GenericParameters& parameters) {
  for (JBIG2Offset pixel : parameters.adaptive) {
    out.push_back(static_cast<uint8_t>(pixel.x));
    out.push_back(static_cast<uint8_t>(pixel.y));
  }
}

Vector<uint8_t> pageInformation(const JBIG2Bitmap& bitmap) {
  constexpr uint8_t lossless = 1;
  Vector<uint8_t> data;
  JBIG2WriteBigEndian(data, bitmap.width, 4);
  JBIG2WriteBigEndian(data, bitmap.height, 4);
  JBIG2WriteBigEndian(data, 0, 4); /* the resolution is unknown */
  JBIG2WriteBigEndian(data, 0, 4);
  data.push_back(lossless);
  JBIG2WriteBigEndian(data, 0, 2); /* no stripes */
  return data;
}

/* Halftone dots repeat at regular distances, so a pixel one period away predicts better than the neighbors
 * do. Finds the two best such offsets from a sample of pixels, and moves two adaptive pixels there. For
 * text the defaults stay. */
void adaptToHalftones(const JBIG2Bitmap& bitmap, JBIG2GenericParameters& parameters) {
  // Offsets up to this distance fit the signed bytes of writeAdaptivePixels.
  constexpr int16_t reach = 16;
  constexpr uint64_t samples = 20000;
  // Smaller bitmaps would leave few or no columns to sample; the subtractions below could even
  // wrap around, or `pixels` become 0 and the modulo fail.
  if (bitmap.width <= 4 * reach || bitmap.height <= 2 * reach) return;
  // Leaves a margin so that a sample and its shifted partner both lie in the bitmap. At width 100
  // there are 68 columns: x runs from 16 to 83, and 83 + 16 is 99.
  const uint64_t columns = bitmap.width - 2 * reach, pixels = columns * (bitmap.height - reach);
  auto differences = [&](JBIG2Offset to) {
    size_t count = 0;
    for (uint64_t i = 0; i < samples; ++i) {
      // The sequence is the same on each call, so the counts of different offsets can be compared.
      const uint64_t pixel = i * 2654435761 % pixels; /* pseudo-random */
      const auto x = static_cast<int64_t>(pixel % columns) + reach,
                 y = static_cast<int64_t>(pixel / columns) + reach;
      count += JBIG2BitmapGetPixel(bitmap, y, x) != JBIG2BitmapGetPixel(bitmap, y + to.y, x + to.x);
    }
    return count;
  };
  // An offset must beat the best adjacent pixel to be chosen, which is why text keeps the
  // defaults.
  size_t best = SIZE_MAX;
  for (JBIG2Offset neighbor : {JBIG2Offset{-1, 0}, {0, -1}, {-1, -1}, {1, -1}})
    best = std::min(best, differences(neighbor));
  size_t second = best;
  // Row 0 ends at x = -1, since a context may use only pixels that precede the current one.
  for (int16_t y = -reach; y <= 0; ++y)
    for (int16_t x = -reach; x <= (y < 0 ? reach : -1); ++x) {
      if (y >= -2 && x >= -4 && x <= 3) continue; /* skip the pixels that the template covers */
      const size_t count = differences({x, y});
      // Slot 0 holds the best offset and slot 1 the runner-up. If the neighbors give 900 and (0,
      // -8) gives 500, that goes to slot 0; a later 600 at (8, -8) replaces slot 1 only.
      if (count < best) {
        parameters.adaptive[1] = std::exchange(parameters.adaptive[0], {x, y});
        second = std::exchange(best, count);
      } else if (count < second) {
        parameters.adaptive[1] = {x, y};
        second = count;
      }
    }
}

Vector<uint8_t> genericRegion(const JBIG2Bitmap& bitmap, bool halftones) {
  JBIG2GenericParameters parameters;
  parameters.typical = true;
  // Must come before the header is written and before encoding, as both use the offsets.
  if (halftones) adaptToHalftones(bitmap, parameters);
  Vector<uint8_t> data;
  JBIG2WriteBigEndian(data, bitmap.width, 4);
  JBIG2WriteBigEndian(data, bitmap.height, 4);
  JBIG2WriteBigEndian(data, 0, 4);
  JBIG2WriteBigEndian(data, 0, 4);
  data.push_back(static_cast<uint8_t>(JBIG2Operator::or_));
  data.push_back(static_cast<uint8_t>(parameters.pattern << 1 | parameters.typical << 3));
  writeAdaptivePixels(data, parameters);
  JBIG2MqEncoder encoder(data);
  JBIG2Contexts contexts(JBIG2GenericContexts);
  JBIG2GenericEncode(encoder, contexts, parameters, bitmap);
  encoder.finish();
  return data;
}

}  // namespace

void JBIG2WriteSegment(Vector<uint8_t>& out, uint32_t number, uint8_t type,
                       std::span<const uint32_t> references, uint32_t page, std::span<const uint8_t> data) {
  // A segment refers only to lower numbers, so its own number bounds the size of the references:
  // segment 256 can refer to 255 at most, which fits one byte.
  const int numberSize = number <= 256 ? 1 : number <= 65536 ? 2 : 4;
  JBIG2WriteBigEndian(out, number, 4);
  // Bit 0x40 announces a page number of four bytes, and must agree with the size written below.
  out.push_back(static_cast<uint8_t>(type | (page > 255 ? 0x40 : 0)));
  if (references.size() <= 4) {
    // The short form has the count in the top three bits: 3 references give 0x60.
    out.push_back(static_cast<uint8_t>(references.size() << 5));
  } else {
    JBIG2WriteBigEndian(out, 7u << 29 | static_cast<uint32_t>(references.size()), 4);
    // One retention bit for each reference and one for the segment itself, rounded up to bytes: 5
    // references take one byte, 8 take two.
    out.insert(out.end(), (references.size() + 8) / 8, 0);
  }
  for (uint32_t reference : references) JBIG2WriteBigEndian(out, reference, numberSize);
  JBIG2WriteBigEndian(out, page, page > 255 ? 4 : 1);
  JBIG2WriteBigEndian(out, checkedCast<uint32_t>(data.size()), 4);
  out.insert(out.end(), data.begin(), data.end());
}

void JBIG2EncoderWriteFileHeader(Vector<uint8_t>& out) {
  constexpr uint8_t inOrder = 1, pagesNotCounted = 2;
  out.insert(out.end(), {0x97, 0x4A, 0x42, 0x32, 0x0D, 0x0A, 0x1A, 0x0A, inOrder | pagesNotCounted});
}

// The segment numbers and the page number are fixed, so `out` can hold one such page.
void JBIG2EncoderEncodePage(Vector<uint8_t>& out, const JBIG2Bitmap& bitmap, bool inFile, bool halftones) {
  constexpr uint8_t immediateLossless = 3;
  JBIG2WriteSegment(out, 0, JBIG2Segment::pageInformation, {}, 1, pageInformation(bitmap));
  JBIG2WriteSegment(out, 1, JBIG2Segment::genericRegion | immediateLossless, {}, 1,
                    genericRegion(bitmap, halftones));
  if (!inFile) return;
  JBIG2WriteSegment(out, 2, JBIG2Segment::endOfPage, {}, 1, {});
  JBIG2WriteSegment(out, 3, JBIG2Segment::endOfFile, {}, 0, {});
}

Vector<uint8_t> JBIG2SymbolDictEncode(std::span<const JBIG2Symbol> symbols, size_t added) {
  // Taking the last `added` symbols below is undefined if there are fewer.
  require(added <= symbols.size(), err::badParameter);
  const JBIG2GenericParameters parameters;
  Vector<uint8_t> data;
  JBIG2WriteBigEndian(data, 0, 2); /* flags: arithmetic coding, no refinement, template 0 */
  writeAdaptivePixels(data, parameters);
  JBIG2WriteBigEndian(data, checkedCast<uint32_t>(symbols.size()), 4);
  JBIG2WriteBigEndian(data, checkedCast<uint32_t>(added), 4);

  // One encoder and one set of contexts serve all new symbols, so the statistics carry over from
  // symbol to symbol.
  JBIG2MqEncoder encoder(data);
  JBIG2Contexts contexts(JBIG2GenericContexts);
  JBIG2IntContexts integers(0);
  auto put = [&](JBIG2Integer kind, std::optional<int64_t> value) {
    JBIG2IntEncode(encoder, integers, kind,
                   value ? std::optional(checkedCast<int32_t>(*value)) : std::nullopt);
  };
  /* A new height class begins at each change of height; the difference may be negative. */
  std::span<const JBIG2Symbol> own = symbols.last(added);
  int64_t height = 0;
  // The inner loop advances `i`, at least once per class, because `height` was just taken from
  // own[i]. Symbols of (width, height) (10, 20), (12, 20), (8, 15) give height 20, widths 10 and
  // 2, end; height -5, width 8, end.
  for (size_t i = 0; i < own.size();) {
    put(IADH, own[i]->height - height);
    height = own[i]->height;
    for (int64_t width = 0; i < own.size() && own[i]->height == height; ++i) {
      put(IADW, own[i]->width - width);
      width = own[i]->width;
      JBIG2GenericEncode(encoder, contexts, parameters, *own[i]);
    }
    put(IADW, std::nullopt);
  }
  // Export flags are run lengths that start with the symbols not exported: none, then all,
  // imported ones included.
  put(IAEX, 0);
  put(IAEX, static_cast<int64_t>(symbols.size()));
  encoder.finish();
  return data;
}

}  // namespace tovk
