/* Writes an OpenType font for embedding: its layout tables stay, and the outlines of unused glyphs go. */
#include <algorithm>

#include "fonts/cff/charstring_operators.h"
#include "fonts/cff/reader.h"
#include "fonts/embedding.h"
#include "fonts/sfnt/truetype.h"

namespace tovk {
namespace {

constexpr uint32_t cff = fourCharacters("CFF "), glyf = fourCharacters("glyf"), loca = fourCharacters("loca"),
                   head = fourCharacters("head");
constexpr uint32_t kept[] = {fourCharacters("BASE"),
                             cff,
                             fourCharacters("GDEF"),
                             fourCharacters("GPOS"),
                             fourCharacters("GSUB"),
                             fourCharacters("OS/2"),
                             fourCharacters("VORG"),
                             fourCharacters("cmap"),
                             fourCharacters("cvt "),
                             fourCharacters("fpgm"),
                             glyf,
                             head,
                             fourCharacters("hhea"),
                             fourCharacters("hmtx"),
                             loca,
                             fourCharacters("maxp"),
                             fourCharacters("name"),
                             fourCharacters("post"),
                             fourCharacters("prep"),
                             fourCharacters("vhea"),
                             fourCharacters("vmtx")};

/* Collects the components of accented glyphs. */
struct Components : GlyphCallbacks {
  Components(const CffFont& font, Vector<bool>& wanted) : font(font), wanted(wanted) {}
  Extent Begin(const FontGlyphInfo& info) override {
    return wanted[static_cast<size_t>(&info - font.glyphs.data())] ? outline : nothing;
  }
  void Accented(GlyphPoint, uint8_t base, uint8_t accent) override {
    for (uint8_t code : {base, accent}) found.push_back(font.standardGlyphs[code]);
  }
  const CffFont& font;
  const Vector<bool>& wanted;
  Vector<uint16_t> found;
};

/* Overwrites the charstrings of the CFF `table` with endchar operators, except those of `glyphs`, their
 * components and .notdef. All lengths stay the same, and the repeated bytes compress to almost nothing. */
void emptyOthers(Vector<uint8_t>& table, const Vector<uint16_t>& glyphs) {
  const Vector<uint8_t> original = table;
  const auto font = CffReadStartFont(original);
  Vector<bool> listed(0x10000), wanted(font->glyphs.size());
  for (uint16_t glyph : glyphs) listed[glyph] = true;
  for (size_t i = 0; i < wanted.size(); ++i)
    wanted[i] = i == 0 || listed[font->top.cidKeyed ? font->glyphs[i].CID : i];
  Components components(*font, wanted);
  CffReadIterateGlyphs(*font, components, false);
  for (uint16_t component : components.found) wanted[component] = true;
  for (size_t i = 0; i < wanted.size(); ++i)
    if (!wanted[i])
      std::fill_n(table.begin() + (font->glyphs[i].charstring.data() - original.data()),
                  font->glyphs[i].charstring.size(), uint8_t{charstring::endchar});
}

}  // namespace

Vector<uint8_t> GVFontDictStreamOTForPDF(gv::Font& font, const Vector<uint16_t>& glyphs) {
  requireFont(font.GetPermissions() & gv::mayBeEmbedded && font.GetFontType() >= gv::typeOpenType);
  const SfntReadCtx source = SfntReadStartFont(font.program(), static_cast<uint32_t>(font.programIndex()));
  SfntTables tables;
  for (uint32_t tag : kept)
    if (FontTableGetEntry(source, tag)) tables[tag] = FontStmCopyTable(source, tag);
  if (const auto cmap = missingWindowsCmap(font, glyphs)) tables[fourCharacters("cmap")] = *cmap;
  if (tables.contains(cff)) {
    emptyOthers(tables[cff], glyphs);
  } else {
    const Vector<uint8_t> data = TrueTypeSubset(source, glyphs);
    const SfntReadCtx subset = SfntReadStartFont(data);
    for (uint32_t tag : {glyf, loca}) tables[tag] = FontStmCopyTable(subset, tag);
  }
  return SfntWriteFont(source.version, std::move(tables));
}

}  // namespace tovk
