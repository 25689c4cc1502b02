/* Pattern dictionaries and halftone regions (ITU-T T.88, 6.6 and 6.7). */
#include <algorithm>
#include <optional>

#include "filters/codecs/jbig2/dictionaries.h"

namespace tovk {
namespace {

/* Decodes successive bit planes from the same data, all with MMR or all with one arithmetic decoder. */
class PlaneDecoder {
 public:
  // Without MMR, the arithmetic decoder takes over the rest of `in`, so the header fields must
  // have been read before. The parameters are copied, but a `skip` bitmap is only pointed to and
  // must outlive this object.
  PlaneDecoder(JBIG2ByteReader& in, bool mmr, const JBIG2GenericParameters& parameters)
      : in_(in), parameters_(parameters) {
    if (mmr) return;
    decoder_.emplace(in.rest());
    contexts_.resize(JBIG2GenericContexts);
  }
  // Each call goes on where the last one stopped: through the position of `in_` for MMR, otherwise
  // through the decoder and its adapted contexts.
  void decode(JBIG2Bitmap& bitmap) {
    if (decoder_)
      JBIG2GenericDecode(*decoder_, contexts_, parameters_, bitmap);
    else
      JBIG2MmrDecode(in_, bitmap);
  }

 private:
  JBIG2ByteReader& in_;
  JBIG2GenericParameters parameters_;
  std::optional<JBIG2MqDecoder> decoder_;
  JBIG2Contexts contexts_;
};

/* Decodes the gray-scale image that selects a pattern for each grid cell. Returns its bit planes, from the
 * highest bit on. The data holds them in Gray code. */
Vector<JBIG2Bitmap> decodeGrayPlanes(JBIG2Budget& budget, PlaneDecoder decoder, int count, uint32_t columns,
                                     uint32_t rows) {
  Vector<JBIG2Bitmap> planes;
  // With a count of 0 the result is empty, and the caller then computes index 0 for each cell.
  for (; count > 0; --count) {
    JBIG2Bitmap plane = JBIG2BitmapCreate(budget, columns, rows);
    decoder.decode(plane);
    // A Gray code bit tells whether the binary bit differs from the one above it, so the plane is
    // combined with the previous plane after that one was converted. Gray 110 becomes 1, 1^1 = 0,
    // 0^0 = 0, which is 4.
    if (!planes.empty()) JBIG2BitmapCompose(plane, planes.back(), 0, 0, JBIG2Operator::xor_);
    planes.push_back(std::move(plane));
  }
  return planes;
}

/* Draws the pattern of one grid cell, with its upper left corner at pixel (x, y) of the region. */
void JBIG2BitmapDrawPattern(JBIG2Budget& budget, JBIG2Bitmap& region, const JBIG2Bitmap& pattern, int64_t x,
                            int64_t y, JBIG2Operator how) {
  // Charged per drawing, since a small segment can ask for a large pattern in very many cells.
  budget.spend((pattern.stride + 1) * pattern.height);
  JBIG2BitmapCompose(region, pattern, x, y, how);
}

}  // namespace

// The patterns are coded side by side as one wide bitmap, which is then cut into pieces of equal
// width.
JBIG2Patterns JBIG2DecodePatternDict(JBIG2Budget& budget, std::span<const uint8_t> data) {
  JBIG2ByteReader in(data);
  const uint32_t flags = in.number(1), width = in.number(1), height = in.number(1);
  // The data gives the highest index. The sum needs 64 bits, as 0xFFFFFFFF + 1 would wrap to 0.
  const uint64_t count = uint64_t{in.number(4)} + 1;
  require(width > 0 && height > 0, JBIG2Error::emptyPattern);
  require(count * width <= INT32_MAX, JBIG2Error::damaged);
  JBIG2GenericParameters parameters;
  parameters.pattern = flags >> 1 & 3;
  // Points to the same place in the pattern to the left: for width 8, the offset is (-8, 0).
  parameters.adaptive[0] = {static_cast<int16_t>(-static_cast<int>(width)), 0};
  JBIG2Bitmap all = JBIG2BitmapCreate(budget, static_cast<uint32_t>(count * width), height);
  PlaneDecoder(in, flags & 1, parameters).decode(all);
  JBIG2Patterns patterns;
  for (uint64_t i = 0; i < count; ++i) {
    budget.spendRecord();
    patterns.push_back(JBIG2BitmapExtract(budget, all, static_cast<int64_t>(i * width), 0, width, height));
  }
  return patterns;
}

void JBIG2DecodeHalftoneRegion(JBIG2Budget& budget, JBIG2ByteReader& in, const JBIG2Patterns& patterns,
                               JBIG2Bitmap& bitmap) {
  const uint32_t flags = in.number(1);
  const bool skips = flags >> 3 & 1;
  const auto how = static_cast<JBIG2Operator>(flags >> 4 & 7);
  // An empty dictionary must be refused here, because patterns[0] is read below and size() - 1
  // would wrap.
  require(how <= JBIG2Operator::replace && !patterns.empty(), JBIG2Error::damaged);
  if (const bool defaultPixel = flags >> 7; defaultPixel) JBIG2BitmapFill(bitmap);
  const uint32_t columns = in.number(4), rows = in.number(4);
  // The added 1 charges for the rows even if there are no columns, since the loops still visit
  // them.
  budget.spend((uint64_t{columns} + 1) * rows);
  const int64_t left = static_cast<int32_t>(in.number(4)), top = static_cast<int32_t>(in.number(4));
  const int64_t stepX = in.number(2), stepY = in.number(2);
  const uint32_t width = patterns[0].width, height = patterns[0].height;
  // Positions have 8 fraction bits, and the shift rounds down, also below zero. With left = 0 and
  // stepX = 0x480 (4.5 pixels), column 3 of row 0 is at 13.5, so at pixel 13.
  auto cellX = [&](int64_t row, int64_t column) { return (left + row * stepY + column * stepX) >> 8; };
  // The steps are swapped and one is negated, which sets the rows of the grid at right angles to
  // its columns, whatever its slant.
  auto cellY = [&](int64_t row, int64_t column) { return (top + row * stepX - column * stepY) >> 8; };

  auto isOutside = [&](int64_t x, int64_t y) {
    return x + width <= 0 || x >= bitmap.width || y + height <= 0 || y >= bitmap.height;
  };

  /* Marks the grid cells that lie wholly outside the region, and so need no pattern. */
  JBIG2Bitmap skip;
  // Skipped cells have no coded bits, so this test must mark the same cells as the encoder did, or
  // decoding gets out of step.
  if (skips) {
    skip = JBIG2BitmapCreate(budget, columns, rows);
    for (uint32_t row = 0; row < rows; ++row)
      for (uint32_t column = 0; column < columns; ++column)
        if (isOutside(cellX(row, column), cellY(row, column))) JBIG2BitmapSetPixel(skip, row, column);
  }

  JBIG2GenericParameters parameters;
  parameters.pattern = flags >> 1 & 3;
  // These are the default places of the adaptive pixel in the templates.
  parameters.adaptive[0] = {static_cast<int16_t>(parameters.pattern <= 1 ? 3 : 2), -1};
  if (skips) parameters.skip = &skip;
  const Vector<JBIG2Bitmap> bits = decodeGrayPlanes(budget, PlaneDecoder(in, flags & 1, parameters),
                                                    JBIG2CodeLength(patterns.size()), columns, rows);

  for (uint32_t row = 0; row < rows; ++row)
    for (uint32_t column = 0; column < columns; ++column) {
      size_t gray = 0;
      for (const JBIG2Bitmap& plane : bits) gray = gray << 1 | JBIG2BitmapGetPixel(plane, row, column);
      // The planes can spell an index past the last pattern: three planes reach 7, which for five
      // patterns becomes 4.
      gray = std::min(gray, patterns.size() - 1);
      int64_t x = cellX(row, column), y = cellY(row, column);
      if (!isOutside(x, y)) JBIG2BitmapDrawPattern(budget, bitmap, patterns[gray], x, y, how);
    }
}

}  // namespace tovk
