/*
 * Builds a new CFF font by replaying the glyphs of parsed fonts into a CffWrite. The order of
 * calls is fixed: the writer takes a font's Font DICTs, CffReadIterateGlyphs passes it the glyphs,
 * and Write finishes with a renamed copy of the Top DICT. For a subset, the writer's Begin turns
 * down unwanted glyphs before their charstrings are parsed.
 */
#include "fonts/cff/merge.h"

#include <algorithm>

#include "fonts/cff/writer.h"
#include "fonts/records/font.h"

namespace tovk {
namespace {

FontTopDict renamed(FontTopDict top, std::string_view name) {
  if (name.empty()) return top;
  top.name = name;
  if (!top.BaseFontName.empty()) top.BaseFontName = withoutSubsetTag(name);
  return top;
}

/* A writer that takes only .notdef and the listed glyphs of `font`. */
class Subset : public CffWrite {
 public:
  Subset(const CffFont& font, const Vector<uint16_t>& glyphs, bool cidKeyed)
      : CffWrite(cidKeyed), font_(font), glyphs_(glyphs) {}

  Extent Begin(const FontGlyphInfo& info) override {
    // Without CIDs the number is the glyph's position in font_.glyphs, so `info` must refer to an
    // element of that vector, as it does when CffReadIterateGlyphs calls.
    const uint16_t number =
        font_.top.cidKeyed ? info.CID : static_cast<uint16_t>(&info - font_.glyphs.data());
    if (number != 0 && !std::binary_search(glyphs_.begin(), glyphs_.end(), number)) return nothing;
    info_ = info;
    info_.CID = number;
    name_ = info.name;
    // If glyph 7 has the name A and an earlier glyph took it, glyph 7 becomes A.7.
    if (!font_.top.cidKeyed && !names_.insert(name_).second)
      names_.insert(name_ += "." + String(std::to_string(number)));
    info_.name = name_;
    return CffWrite::Begin(info_);
  }

 private:
  const CffFont& font_;
  const Vector<uint16_t>& glyphs_;
  FontGlyphInfo info_;
  String name_;
  Set<String> names_; /* the names used so far; some fonts give several glyphs the same name */
};

}  // namespace

bool CffWriteSameFont(const FontTopDict& a, const FontTopDict& b) {
  // An empty string means unknown and agrees with anything.
  auto agree = [](const String& x, const String& y) { return x.empty() || y.empty() || x == y; };
  if (a.cidKeyed != b.cidKeyed || a.FSType != b.FSType || a.isFixedPitch != b.isFixedPitch ||
      a.ItalicAngle != b.ItalicAngle || a.StrokeWidth != b.StrokeWidth)
    return false;
  return !a.cidKeyed ||
         (agree(a.Registry, b.Registry) && agree(a.Ordering, b.Ordering) && a.FontMatrix == b.FontMatrix);
}

Vector<uint8_t> CFFMergeFonts(const CffFont& first, const CffFont& second, std::string_view newName) {
  requireFont(CffWriteSameFont(first.top, second.top));
  CffWrite writer(first.top.cidKeyed);
  for (const CffFont* font : {&first, &second}) {
    // A glyph's FD is an index into its own font's FDArray, so these Font DICTs go in before the
    // glyphs.
    writer.CffWriteMergeFDs(font->top.FDArray);
    CffReadIterateGlyphs(*font, writer, false);
  }
  return writer.Write(renamed(first.top, newName));
}

Vector<uint8_t> CffSubset(const CffFont& font, const Vector<uint16_t>& glyphs, bool cidKeyed,
                          std::string_view newName) {
  cidKeyed |= font.top.cidKeyed;
  Subset writer(font, glyphs, cidKeyed);
  writer.CffWriteMergeFDs(font.top.FDArray);
  /* Accented glyphs are drawn in full (`true`), since the subset may lack their components. */
  CffReadIterateGlyphs(font, writer, true);
  FontTopDict top = renamed(font.top, newName);
  // Begin has made the glyph IDs the CIDs, so the new font needs a character collection, and
  // Identity fits such numbers.
  if (cidKeyed && !font.top.cidKeyed) {
    top.Registry = "Adobe";
    top.Ordering = "Identity";
    top.Supplement = 0;
    if (top.OrigFontType < 0) top.OrigFontType = 0; /* 0 means Type 1 */
  }
  return writer.Write(std::move(top));
}

}  // namespace tovk
