/* Bitmaps of the JBIG2 codec: rows from the top, eight pixels a byte, the leftmost in the highest bit; 1 is
 * black. The bits past the width are 0. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "filters/codecs/jbig2/common.h"
#include "support/memory.h"

namespace tovk {

struct JBIG2Bitmap {
  uint32_t width = 0, height = 0;
  size_t stride = 0;
  Vector<uint8_t> bytes;

  uint8_t* row(size_t y) { return bytes.data() + y * stride; }
  const uint8_t* row(size_t y) const { return bytes.data() + y * stride; }
};

using JBIG2Symbol = std::shared_ptr<const JBIG2Bitmap>;
inline JBIG2Symbol makeSymbol(JBIG2Bitmap&& bitmap) {
  return std::allocate_shared<const JBIG2Bitmap>(Allocator<JBIG2Bitmap>(), std::move(bitmap));
}

enum class JBIG2Operator : uint8_t { or_, and_, xor_, xnor, replace };

/* Returns a white bitmap, of a size that the caller has checked. */
JBIG2Bitmap JBIG2BitmapAlloc(uint32_t width, uint32_t height);
/* Returns a bitmap of a size that the data asks for, and charges the budget. It is black with `fill`, else
 * white. */
JBIG2Bitmap JBIG2BitmapCreate(JBIG2Budget& budget, uint32_t width, uint32_t height, bool fill = false);

/* Pixels outside read as 0. */
inline bool JBIG2BitmapGetPixel(const JBIG2Bitmap& bitmap, int64_t y, int64_t x) {
  if (static_cast<uint64_t>(y) >= bitmap.height || static_cast<uint64_t>(x) >= bitmap.width) return false;
  return bitmap.row(static_cast<size_t>(y))[x / 8] >> (7 - x % 8) & 1;
}
inline void JBIG2BitmapSetPixel(JBIG2Bitmap& bitmap, uint32_t y, uint32_t x) {
  bitmap.row(y)[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
}

/* Makes every pixel black. */
void JBIG2BitmapFill(JBIG2Bitmap& bitmap);
/* Inverts every pixel. */
void JBIG2BitmapInvertRows(JBIG2Bitmap& bitmap);
/* Inverts every byte, with the bits past the width. For a bitmap that leaves the codec. */
void JBIG2BitmapInvert(JBIG2Bitmap& bitmap);
/* Sets the bits past the width to `value`. */
void JBIG2BitmapSetPadding(JBIG2Bitmap& bitmap, bool value);
/* Replaces the bitmap by a single black pixel. */
void JBIG2BitmapSetOnePixel(JBIG2Bitmap& bitmap);

/* Returns a copy of a rectangle of the bitmap. Pixels outside the bitmap are 0. */
JBIG2Bitmap JBIG2BitmapExtract(JBIG2Budget& budget, const JBIG2Bitmap& source, int64_t x, int64_t y,
                               uint32_t width, uint32_t height);

/* Combines the source into the destination. The source's upper left corner goes to the destination's pixel
 * (x, y), which may lie outside the destination. */
void JBIG2BitmapCompose(JBIG2Bitmap& destination, const JBIG2Bitmap& source, int64_t x, int64_t y,
                        JBIG2Operator how);

}  // namespace tovk
