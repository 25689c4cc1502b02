/*
 * Allocates JBIG2 bitmaps and edits or combines them a byte, or eight pixels, at a time. Sizes
 * taken from the data go through JBIG2BitmapCreate, which charges the budget before it allocates.
 * Composition relies on the bits past the width being 0, so filling and row inversion clear them
 * again.
 */
#include "filters/codecs/jbig2/bitmap.h"

#include <algorithm>

#include "support/limits.h"

namespace tovk {

JBIG2Bitmap JBIG2BitmapAlloc(uint32_t width, uint32_t height) {
  // Width 9 gives (9 + 7) / 8 = 2 bytes. The sum is made in size_t because a width near the 32-bit
  // limit would wrap.
  const size_t stride = (size_t{width} + 7) / 8;
  return {width, height, stride, Vector<uint8_t>(stride * height)};
}

JBIG2Bitmap JBIG2BitmapCreate(JBIG2Budget& budget, uint32_t width, uint32_t height, bool fill) {
  const uint64_t stride = (uint64_t{width} + 7) / 8;
  require((stride + 1) * height <= limits::bitmapPixels,
          JBIG2Error::damaged);             /* keeps the charge from wrapping */
  budget.spendBytes((stride + 1) * height); /* +1: rows of width 0 take time too */
  JBIG2Bitmap bitmap = JBIG2BitmapAlloc(width, height);
  if (fill) JBIG2BitmapFill(bitmap);
  return bitmap;
}

void JBIG2BitmapFill(JBIG2Bitmap& bitmap) {
  std::ranges::fill(bitmap.bytes, uint8_t{0xFF});
  JBIG2BitmapSetPadding(bitmap, false);
}

void JBIG2BitmapInvert(JBIG2Bitmap& bitmap) {
  for (uint8_t& byte : bitmap.bytes) byte = static_cast<uint8_t>(~byte);
}

void JBIG2BitmapInvertRows(JBIG2Bitmap& bitmap) {
  JBIG2BitmapInvert(bitmap);
  JBIG2BitmapSetPadding(bitmap, false);
}

void JBIG2BitmapSetPadding(JBIG2Bitmap& bitmap, bool value) {
  if (bitmap.width % 8 == 0) return;
  // Width 10 gives 0xFF >> 2 = 0x3F, the low six bits. Width 0 has already returned, so `stride -
  // 1` cannot wrap.
  const uint8_t padding = static_cast<uint8_t>(0xFF >> bitmap.width % 8);
  for (size_t y = 0; y < bitmap.height; ++y) {
    uint8_t& last = bitmap.row(y)[bitmap.stride - 1];
    last = static_cast<uint8_t>(value ? last | padding : last & ~padding);
  }
}

void JBIG2BitmapSetOnePixel(JBIG2Bitmap& bitmap) {
  bitmap = JBIG2BitmapAlloc(1, 1);
  JBIG2BitmapSetPixel(bitmap, 0, 0);
}

JBIG2Bitmap JBIG2BitmapExtract(JBIG2Budget& budget, const JBIG2Bitmap& source, int64_t x, int64_t y,
                               uint32_t width, uint32_t height) {
  JBIG2Bitmap part = JBIG2BitmapCreate(budget, width, height);
  // The negated offset puts source pixel (x, y) at (0, 0); what the source does not cover stays
  // white.
  JBIG2BitmapCompose(part, source, -x, -y, JBIG2Operator::replace);
  return part;
}

namespace {

uint8_t combine(uint8_t old, uint8_t pixels, JBIG2Operator how) {
  switch (how) {
    case JBIG2Operator::or_: return old | pixels;
    case JBIG2Operator::and_: return old & pixels;
    case JBIG2Operator::xor_: return old ^ pixels;
    case JBIG2Operator::xnor: return static_cast<uint8_t>(~(old ^ pixels));
    case JBIG2Operator::replace: break;
  }
  return pixels;
}

}  // namespace

void JBIG2BitmapCompose(JBIG2Bitmap& destination, const JBIG2Bitmap& source, int64_t x, int64_t y,
                        JBIG2Operator how) {
  int64_t left = std::max<int64_t>(x, 0), right = std::min<int64_t>(x + source.width, destination.width);
  int64_t top = std::max<int64_t>(y, 0), bottom = std::min<int64_t>(y + source.height, destination.height);
  if (left >= right) return;
  // With x = 3 the shift is 5: destination byte 0 takes source bytes -1 and 0, shifted right by 3.
  // Subtracting the shift below makes the division by 8 exact, also for negative positions.
  const int shift = static_cast<int>(-x & 7);
  for (int64_t at = top; at < bottom; ++at) {
    const uint8_t* from = source.row(static_cast<size_t>(at - y));
    uint8_t* to = destination.row(static_cast<size_t>(at));
    /* The fast path, for a region as wide as the page. */
    if (how == JBIG2Operator::or_ && x == 0 && source.width == destination.width) {
      // Whole bytes can be combined without a mask because the padding is 0 on both sides.
      std::transform(from, from + source.stride, to, to, std::bit_or<uint8_t>());
      continue;
    }
    auto sourceByte = [&](int64_t i) -> unsigned {
      return i >= 0 && i < static_cast<int64_t>(source.stride) ? from[i] : 0;
    };
    for (int64_t byte = left / 8; byte <= (right - 1) / 8; ++byte) {
      int64_t first = (byte * 8 - x - shift) / 8; /* the source byte that holds this byte's first pixel */
      uint8_t pixels = static_cast<uint8_t>((sourceByte(first) << 8 | sourceByte(first + 1)) >> (8 - shift));
      uint8_t mask = 0xFF;
      if (byte == left / 8) mask &= static_cast<uint8_t>(0xFF >> left % 8);
      // For right = 10 this keeps 0xC0, the first two pixels. A byte that is both first and last
      // gets both masks.
      if (byte == (right - 1) / 8) mask &= static_cast<uint8_t>(0xFF00 >> ((right - 1) % 8 + 1));
      // The mask restores neighbouring pixels and the padding, which xnor or replace would
      // otherwise change.
      to[byte] = static_cast<uint8_t>((to[byte] & ~mask) | (combine(to[byte], pixels, how) & mask));
    }
  }
}

}  // namespace tovk
