#include "fonts/records/type3.h"

#include <algorithm>
#include <cmath>

#include "fonts/records/doc_resources.h"
#include "objects/type_tests.h"
#include "support/geometry/float_geometry.h"

namespace tovk {
namespace {

constexpr size_t glyphBudget = 16 << 20; /* bytes of compiled glyphs in one document */
constexpr size_t fontsPerTrim = 64;      /* for each this many fonts, trimGlyphs is called less often */

/* Frees the font's compiled glyphs. Returns whether there were any. */
bool PDType3FontClearGlyphCache(Type3Font& record) {
  if (!record.glyphs) return false;
  record.glyphs.reset();
  record.unusable = false;
  return true;
}

/* Evicts the glyphs of the least recently used fonts until the rest fit into glyphBudget. */
void trimGlyphs(const DocResourcesRec& resources) {
  Vector<PDFont> active;
  size_t bytes = 0;
  for (PDFont font : resources.type3Fonts) {
    if (!font->type3->glyphs) continue;
    active.push_back(font);
    bytes += font->type3->glyphs->byteCount();
  }
  if (bytes <= glyphBudget) return;
  std::sort(active.begin(), active.end(),
            [](PDFont a, PDFont b) { return a->type3->lastUse < b->type3->lastUse; });
  for (PDFont font : active) {
    const size_t own = font->type3->glyphs ? font->type3->glyphs->byteCount() : 0;
    if (bytes > glyphBudget && PDFontPurgeType3GlyphCache(font)) bytes -= std::min(own, bytes);
  }
}

}  // namespace

Type3Lock PDFontAcquireType3Font(PDFont font) {
  require(font->isType3());
  DocResourcesRec& resources = resourcesOf(font->doc);
  if (!font->type3) {
    auto record = std::make_unique<Type3Font>();
    resources.type3Fonts.push_back(font);
    font->type3 = std::move(record);
  }
  font->type3->lastUse = ++resources.type3Clock;
  /* trimGlyphs visits every Type 3 font, which is slow when there are many. So it is called only for fonts
   * whose table index is a multiple of `interval`. */
  const size_t interval = 1 + resources.type3Fonts.size() / fontsPerTrim;
  if (!font->type3->glyphs && !font->type3->unusable && font->tableIndex % interval == 0)
    trimGlyphs(resources);
  return Type3Lock(*font->type3);
}

bool PDFontPurgeType3GlyphCache(PDFont font) {
  return font->type3 && font->type3->lockCount == 0 && PDType3FontClearGlyphCache(*font->type3);
}

bool PDDocPurgeType3GlyphCaches(PDDoc doc) {
  bool any = false;
  if (const DocResourcesRec* resources = findResources(doc))
    for (PDFont font : resources->type3Fonts) any |= PDFontPurgeType3GlyphCache(font);
  return any;
}

FloatMatrix type3FontMatrix(PDFont font) {
  const KelObj array = entryOf(font->fontDict, atoms::FontMatrix);
  require(lengthOf(array) >= 6, err::badType3Font);
  const auto at = [&](int32_t index) {
    const float number = KelFloatValue(KelArrayGet(array, index));
    require(std::isfinite(number), err::badType3Font);
    return number;
  };
  return {at(0), at(1), at(2), at(3), at(4), at(5)};
}

const PageT3Usage::Codes* PageT3Usage::Find(uint32_t fontIndex) const {
  const auto found = records_.find(fontIndex);
  return found == records_.end() ? nullptr : &found->second;
}

void PageT3Usage::AddCodes(uint32_t fontIndex, std::string_view codes) {
  Codes& used = records_[fontIndex];
  for (char code : codes) used.set(static_cast<uint8_t>(code));
}

}  // namespace tovk

void PDFontGetFontMatrix(PDFont font, BXFixedMatrix* matrix) {
  using namespace tovk;
  edge([&] {
    require(checked(font).isType3() && matrix);
    const FloatMatrix exact = type3FontMatrix(font);
    FloatMatrixToBXFixedMatrix(matrix, &exact);
  });
}
