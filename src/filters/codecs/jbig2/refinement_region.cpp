/* Refinement regions (ITU-T T.88, 6.3): each pixel is coded in the context of its neighbors, and of those in
 * a reference bitmap. */
#include "filters/codecs/jbig2/regions.h"

namespace tovk {
namespace {

struct Neighbor {
  int16_t x, y;
};

/* The pixels of the context, in reading order: first of the new bitmap, then of the reference. The
 * adaptive pixels come first in both lists of template 0; template 1 has none. */
struct Pattern {
  std::array<Neighbor, 4> ofBitmap;
  std::array<Neighbor, 9> ofReference;
  size_t referenceCount;
  bool adaptive;
};

constexpr Pattern patterns[] = {
    {{{{-1, -1}, {0, -1}, {1, -1}, {-1, 0}}},
     {{{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {0, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}}},
     9,
     true},
    {{{{-1, -1}, {0, -1}, {1, -1}, {-1, 0}}},
     {{{0, -1}, {-1, 0}, {0, 0}, {1, 0}, {0, 1}, {1, 1}}},
     6,
     false}};

/* For each template, the context of the typical prediction bit: only the reference pixel itself is black. */
constexpr size_t typicalContexts[] = {1 << 4, 1 << 3};

/* Whether the reference pixel at (x, y) and its eight neighbors have one color. */
bool isUniform(const JBIG2Bitmap& reference, int64_t x, int64_t y) {
  bool color = JBIG2BitmapGetPixel(reference, y, x);
  for (int dy = -1; dy <= 1; ++dy)
    for (int dx = -1; dx <= 1; ++dx)
      if (JBIG2BitmapGetPixel(reference, y + dy, x + dx) != color) return false;
  return true;
}

}  // namespace

void JBIG2RefinementDecode(JBIG2MqDecoder& decoder, JBIG2Contexts& contexts,
                           const JBIG2RefinementParameters& parameters, const JBIG2Bitmap& reference,
                           int64_t left, int64_t top, JBIG2Bitmap& bitmap) {
  Pattern pattern = patterns[parameters.pattern];
  if (pattern.adaptive) {
    auto [first, second] = parameters.adaptive;
    require(first.y < 0 || (first.y == 0 && first.x < 0), JBIG2Error::damaged);
    pattern.ofBitmap[0] = {first.x, first.y};
    pattern.ofReference[0] = {second.x, second.y};
  }
  bool typical = false;
  for (uint32_t y = 0; y < bitmap.height; ++y) {
    decoder.checkData();
    if (parameters.typical) typical ^= decoder.decode(contexts[typicalContexts[parameters.pattern]]);
    for (uint32_t x = 0; x < bitmap.width; ++x) {
      const int64_t referenceX = x - left, referenceY = y - top;
      bool black;
      if (typical && isUniform(reference, referenceX, referenceY)) {
        black = JBIG2BitmapGetPixel(reference, referenceY, referenceX);
      } else {
        size_t context = 0;
        for (auto [dx, dy] : pattern.ofBitmap)
          context = context << 1 | JBIG2BitmapGetPixel(bitmap, int64_t{y} + dy, int64_t{x} + dx);
        for (auto [dx, dy] : std::span(pattern.ofReference).first(pattern.referenceCount))
          context = context << 1 | JBIG2BitmapGetPixel(reference, referenceY + dy, referenceX + dx);
        black = decoder.decode(contexts[context]);
      }
      if (black) JBIG2BitmapSetPixel(bitmap, y, x);
    }
  }
}

}  // namespace tovk
