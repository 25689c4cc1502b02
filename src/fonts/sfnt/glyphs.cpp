#include "fonts/sfnt/glyphs.h"

#include <algorithm>

namespace tovk {
namespace {

/* Byte offsets of numGlyphs in the maxp table and of indexToLocFormat in the head table. */
constexpr size_t numGlyphs = 4, indexToLocFormat = 50;
constexpr size_t glyphHeaderSize = 10;

enum ComponentFlag : uint16_t {
  argumentsAreWords = 0x01,
  hasScale = 0x08,
  moreComponents = 0x20,
  hasXAndYScale = 0x40,
  hasTwoByTwo = 0x80
};

}  // namespace

TrueTypeGlyphs::TrueTypeGlyphs(const SfntReadCtx& font)
    : data_(font.Table(fourCharacters("glyf"))),
      offsets_(font.Table(fourCharacters("loca"))),
      count_(u16At(font.Table(fourCharacters("maxp")), numGlyphs)),
      longOffsets_(u16At(font.Table(fourCharacters("head")), indexToLocFormat) == 1) {
  requireFont(offsets_.size() >= (count_ + 1) * (longOffsets_ ? 4 : 2));
  /* Reject glyphs whose data overlaps in the glyf table, since a copy would be much larger than the font.
   * The test is that the glyph sizes add up to no more than the highest loca offset. A decreasing offset
   * alone is accepted, because some fonts have zeros for their last glyphs. */
  uint64_t bytes = 0, end = 0;
  for (size_t i = 0; i < count_; ++i) {
    const size_t next = offsetOf(i + 1);
    bytes += next - std::min(next, offsetOf(i));
    end = std::max<uint64_t>(end, next);
  }
  requireFont(bytes <= end);
}

size_t TrueTypeGlyphs::offsetOf(size_t i) const {
  return longOffsets_ ? u32At(offsets_, 4 * i) : size_t{2} * u16At(offsets_, 2 * i);
}

ByteSpan TrueTypeGlyphs::operator[](size_t glyph) const {
  const size_t begin = offsetOf(glyph), end = offsetOf(glyph + 1);
  requireFont(begin <= end);
  return bytesAt(data_, begin, end - begin);
}

Vector<uint16_t> partsOfGlyph(ByteSpan glyph) {
  Vector<uint16_t> components;
  if (glyph.size() < glyphHeaderSize || static_cast<int16_t>(u16At(glyph, 0)) >= 0) return components;
  ByteReader reader(glyph, glyphHeaderSize);
  for (uint16_t flags = moreComponents; flags & moreComponents;) {
    flags = reader.u16();
    components.push_back(reader.u16());
    reader.skip(flags & argumentsAreWords ? 4 : 2);
    reader.skip(flags & hasScale ? 2 : flags & hasXAndYScale ? 4 : flags & hasTwoByTwo ? 8 : 0);
  }
  return components;
}

Vector<bool> withParts(const TrueTypeGlyphs& all, Vector<uint16_t> waiting) {
  Vector<bool> wanted(all.size());
  while (!waiting.empty()) {
    const uint16_t glyph = waiting.back();
    waiting.pop_back();
    if (glyph >= all.size() || wanted[glyph]) continue;
    wanted[glyph] = true;
    const Vector<uint16_t> components = partsOfGlyph(all[glyph]);
    waiting.insert(waiting.end(), components.begin(), components.end());
  }
  return wanted;
}

}  // namespace tovk
