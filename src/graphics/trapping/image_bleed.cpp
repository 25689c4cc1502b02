#include "graphics/trapping/image_bleed.h"

#include <cstring>

#include "support/errors.h"

namespace tovk {
namespace {

constexpr int reach = 10; /* the most pixels that a color spreads in one direction */

/* A row or a column of an image. */
struct PixelLine {
  uint8_t* first;
  int length;
  int64_t stride;               /* bytes from one pixel to the next */
  int firstByte, endByte;       /* the range of bytes copied from each pixel */
  const uint8_t* marks = first; /* one byte per pixel, `markStride` apart; 0 means that the pixel is empty */
  int64_t markStride = stride;

  uint8_t* at(int index) const { return first + index * stride; }

  void spread(int from, int start, int count) const {
    for (int i = start; i < start + count; ++i)
      std::memcpy(at(i) + firstByte, at(from) + firstByte, endByte - firstByte);
  }

  /* Fills the empty pixels [start, end) from both neighbors, each covering up to half of the gap. */
  void fillGap(int start, int end) const {
    const int gap = end - start;
    const int fromBefore = end == length && gap == 1 ? 1 : std::min(gap / 2, reach);
    const int fromAfter = std::min(gap - fromBefore, reach);
    if (start > 0) spread(start - 1, start, fromBefore);
    if (end < length) spread(end, end - fromAfter, fromAfter);
  }

  void bleed() const {
    for (int start = 0, end = 0; end <= length; ++end) {
      if (end < length && marks[end * markStride] == 0) continue;
      fillGap(start, end);
      start = end + 1;
    }
  }
};

}  // namespace

void BleedImageIntoEmptyPixels(const graphics::Image& image) {
  require(!image.IsVirtual() && image.bitsPerComponent() == 8);
  const int bytes = image.components();
  const graphics::IntRect& bounds = image.parts.bounds;
  for (int y = bounds.y0; y < bounds.y1; ++y) PixelLine{image.row(y), image.width(), bytes, 0, bytes}.bleed();
  for (int x = 0; x < image.width(); ++x)
    PixelLine{image.row(bounds.y0) + x * bytes, image.height(), image.parts.rowBytes, 1, bytes}.bleed();
}

void BleedImageIntoEmptyPixels(const graphics::Image& image, const graphics::Image& mask) {
  require(!image.IsVirtual() && image.bitsPerComponent() == 8 && image.parts.bounds == mask.parts.bounds);
  const int bytes = image.components(), top = image.parts.bounds.y0;
  for (int y = top; y < image.parts.bounds.y1; ++y) {
    PixelLine{image.row(y), image.width(), bytes, 0, bytes, mask.row(y), 1}.bleed();
    PixelLine{mask.row(y), image.width(), 1, 0, 1}.bleed();
  }
  for (int x = 0; x < image.width(); ++x)
    PixelLine{image.row(top) + x * bytes, image.height(),     image.parts.rowBytes, 0, bytes,
              mask.row(top) + x,          mask.parts.rowBytes}
        .bleed();
}

}  // namespace tovk
