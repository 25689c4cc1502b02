/* The box around all glyphs of a font, in text space. */
#include <algorithm>

#include "fonts/records/cid_widths.h"
#include "fonts/records/font_reader.h"
#include "fonts/records/standard_fonts.h"
#include "fonts/records/type3.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

// Replaces a box without area. Scaled by 0.001, it becomes left 0, top 1, right 1 and bottom -0.5.
constexpr FloatRect usualGlyphBox = {0, -500, 1000, 1000};

std::optional<FloatRect> readRectangle(KelObj array) {
  float numbers[4];
  if (lengthOf(array) < 4) return std::nullopt;
  for (int32_t i = 0; i < 4; ++i) {
    const std::optional<double> number = asNumber(KelArrayGet(array, i));
    if (!number) return std::nullopt;
    // The clamp keeps the number within the range of float (about 3.4e38), since converting a
    // larger double is undefined.
    numbers[i] = static_cast<float>(std::clamp(*number, -1e30, 1e30));
  }
  return FloatRect{numbers[0], numbers[1], numbers[2], numbers[3]};
}

// The two rectangle types order their sides differently: y1 becomes the top, in second place, and
// y0 the bottom, in last place.
BXFixedRect scaled(const FloatRect& box, double scale) {
  return {BXFloatToFixed(box.x0 * scale), BXFloatToFixed(box.y1 * scale), BXFloatToFixed(box.x1 * scale),
          BXFloatToFixed(box.y0 * scale)};
}

bool readType3Box(PDFontRec& font) {
  std::optional<FloatRect> box = readRectangle(entryOf(font.fontDict, atoms::FontBBox));
  FloatMatrix matrix;
  if (!box || unlessDamaged([&] { matrix = type3FontMatrix(&font); })) return false;
  // Four zeros are a legal way to leave the box unstated, so this counts as success although
  // fontBBox keeps the marker set by the caller.
  if (box->x0 == 0 && box->y0 == 0 && box->x1 == 0 && box->y1 == 0) {
    font.set(kFontEmptyBBox);
    return true;
  }
  FloatRectNormalize(&*box, &*box);
  FloatMatrixTransformRect(&*box, &*box, &matrix);
  // The matrix has already led to text space, hence the scale of 1: an x1 of 750 under a
  // FontMatrix of 0.001 gives 0.75.
  font.fontBBox = scaled(*box, 1);
  return true;
}

// Unites the boxes of the descendants, so there must be at least one and their boxes must have
// been read before.
bool readType0Box(PDFontRec& font) {
  BXFixedRect all = font.descendants[0]->fontBBox;
  DefaultVerticalMetrics vertical;
  for (PDFont descendant : font.descendants) {
    const BXFixedRect& box = descendant->fontBBox;
    all = {std::min(all.left, box.left), std::max(all.top, box.top), std::max(all.right, box.right),
           std::min(all.bottom, box.bottom)};
    if (font.wMode) vertical = PDFontReadDW2(descendant->fontDict).value_or(vertical);
  }
  /* Make the box relative to the vertical origin, which lies at the middle of the box's width and at the
   * height given by DW2. */
  if (font.wMode) {
    // The sum is taken in 64 bits because two BXFixed values can exceed 32. A box from 0 to 1 has
    // its middle at 0.5 and becomes -0.5 to 0.5; with a DW2 height of 880, a top of 1 becomes
    // 0.12.
    const auto middle = static_cast<BXFixed>((int64_t{all.left} + all.right) >> 1);
    const BXFixed top = BXFloatToFixed(vertical.dw2PositionY / 1000.0);
    all = {fixedSub(all.left, middle), fixedSub(all.top, top), fixedSub(all.right, middle),
           fixedSub(all.bottom, top)};
  }
  font.fontBBox = all;
  return true;
}

std::optional<FloatRect> glyphSpaceBox(PDFontRec& font) {
  const KelObj descriptor = PDFontGetFontDescriptor(&font);
  // A descriptor settles the matter: if its FontBBox is unusable, the standard metrics are not
  // tried, even for a standard name.
  if (isDict(descriptor)) return readRectangle(entryOf(descriptor, atoms::FontBBox));
  const StandardFont* standard = PDBase14ResourceRow(font.name());
  if (!standard) return std::nullopt;
  const BXFixedRect box = metricsOf(*standard).fontBBox;
  FloatRect result;
  BXFixedRectToFloatRect(&result, &box);
  return result;
}

}  // namespace

bool PDFontReadBBox(PDFontRec& font) {
  if (font.isType3()) return readType3Box(font);
  if (font.isType0()) return readType0Box(font);
  const std::optional<FloatRect> box = glyphSpaceBox(font);
  // Without a box the record stays as it was, and the caller chooses the default.
  if (box) font.fontBBox = scaled(FloatRectIsNonEmpty(&*box) ? *box : usualGlyphBox, 0.001);
  return box.has_value();
}

FloatRect PDFontGetFloatBBox(PDFont font) {
  FloatRect box = {};
  if (font->fontBBox.left != unsetBBoxMarker) BXFixedRectToFloatRect(&box, &font->fontBBox);
  return box;
}

}  // namespace tovk

void PDFontGetBBox(PDFont font, BXFixedRect* box) {
  using namespace tovk;
  edge([&] {
    require(box != nullptr);
    *box = scaled(PDFontGetFloatBBox(&checked(font)), 1000);
  });
}
