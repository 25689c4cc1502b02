#include "fonts/sfnt/glyphs.h"

#include <algorithm>

namespace tovk {

TrueTypeGlyphs::TrueTypeGlyphs(const SfntRead& font)
    : data_(font.Table(sfntTag("glyf"))),
      offsets_(font.Table(sfntTag("loca"))),
      count_(u16At(font.Table(sfntTag("maxp")), 4)),
      wide_(u16At(font.Table(sfntTag("head")), 50) == 1) {
  require(offsets_.size() >= (count_ + 1) * (wide_ ? 4 : 2), err::badFontProgram);
  /* Glyphs that lie over each other would make a copy much larger than the font. An offset that goes back is
   * harmless otherwise: some fonts have zeros for the glyphs at the end. */
  uint64_t bytes = 0, end = 0;
  for (size_t i = 0; i < count_; ++i) {
    const size_t next = Offset(i + 1);
    bytes += next - std::min(next, Offset(i));
    end = std::max<uint64_t>(end, next);
  }
  require(bytes <= end, err::badFontProgram);
}

size_t TrueTypeGlyphs::Offset(size_t i) const {
  return wide_ ? u32At(offsets_, 4 * i) : size_t{2} * u16At(offsets_, 2 * i);
}

ByteSpan TrueTypeGlyphs::operator[](size_t glyph) const {
  const size_t begin = Offset(glyph), end = Offset(glyph + 1);
  require(begin <= end, err::badFontProgram);
  return bytesAt(data_, begin, end - begin);
}

Vector<uint16_t> partsOfGlyph(ByteSpan glyph) {
  Vector<uint16_t> parts;
  if (glyph.size() < 10 || static_cast<int16_t>(u16At(glyph, 0)) >= 0) return parts;
  ByteReader reader(glyph, 10);
  for (uint16_t flags = 0x20; flags & 0x20;) { /* more follow */
    flags = reader.u16();
    parts.push_back(reader.u16());
    reader.skip((flags & 0x01 ? 4 : 2) + (flags & 0x08 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0));
  }
  return parts;
}

Vector<bool> withParts(const TrueTypeGlyphs& all, Vector<uint16_t> waiting) {
  Vector<bool> wanted(all.size());
  while (!waiting.empty()) {
    const uint16_t glyph = waiting.back();
    waiting.pop_back();
    if (glyph >= all.size() || wanted[glyph]) continue;
    wanted[glyph] = true;
    const Vector<uint16_t> parts = partsOfGlyph(all[glyph]);
    waiting.insert(waiting.end(), parts.begin(), parts.end());
  }
  return wanted;
}

}  // namespace tovk
