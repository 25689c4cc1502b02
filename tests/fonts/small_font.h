/* Fonts for tests. */
#pragma once

#include <gtest/gtest.h>

#include "fonts/cff/writer.h"
#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/writer.h"

namespace tovk {

/* Squares of growing size, named after letters. */
inline std::vector<uint8_t> makeFont(bool cidKeyed = false,
                                     std::array<const char*, 4> names = {".notdef", "A", "B", "Aacute"},
                                     double topScale = 0) {
  FontTopDict top;
  top.name = "Squares";
  top.Registry = "Adobe";
  top.Ordering = "Identity";
  top.FDArray.resize(1);
  if (topScale != 0) { /* both the Top DICT and the Font DICT get a FontMatrix */
    top.FontMatrix = {topScale, 0, 0, topScale, 0, 0};
    top.FDArray[0].FontMatrix = {0.001, 0, 0, 0.001, 0, 0};
  }
  CffWrite writer(cidKeyed);
  writer.CffWriteMergeFDs(top.FDArray);
  for (uint16_t i = 0; i < 4; ++i) {
    FontGlyphInfo info;
    info.name = names[i];
    info.CID = static_cast<uint16_t>(10 * i);
    if (i > 0) info.codes = {static_cast<uint8_t>('a' + i)};
    const double size = 100.0 * (i + 1);
    writer.Begin(info);
    writer.Width(size + 50);
    for (GlyphPoint p : {GlyphPoint{0, 0}, GlyphPoint{size, 0}, GlyphPoint{size, size}, GlyphPoint{0, size}})
      p.x == 0 && p.y == 0 ? writer.Move(p) : writer.Line(p);
    writer.End();
  }
  const Vector<uint8_t> data = writer.Write(top);
  return {data.begin(), data.end()};
}

/* A TrueType font. Glyph 1 is a triangle 500 high, glyph 2 is made of it; both are 600 wide. If `names` are
 * given, the glyphs have these names, as numbers in the standard Macintosh glyph order. From 258 on they
 * stand for `ownNames`, each of which begins with its length. */
inline std::vector<uint8_t> makeTrueType(const CmapTable& codes, std::initializer_list<int> names = {},
                                         std::string_view ownNames = {}) {
  auto words = [](std::initializer_list<int> values) {
    ByteWriter out;
    for (int value : values) out.u16(static_cast<uint32_t>(value) & 0xFFFF);
    return std::move(out.data);
  };
  SfntTables tables;
  tables[fourCharacters("head")] = words(
      {1, 0, 1, 0, 0, 0, 0x5F0F, 0x3CF5, 0, 1000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 500, 500, 0, 8, 2, 0, 0, 0});
  tables[fourCharacters("hhea")] = words({1, 0, 800, -200, 0, 600, 0, 0, 500, 1, 0, 0, 0, 0, 0, 0, 0, 1});
  tables[fourCharacters("hmtx")] = words({600, 0, 0, 0});
  tables[fourCharacters("maxp")] = words({1, 0, 3, 3, 1, 3, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1});
  ByteWriter triangle;
  triangle.bytes(words({1, 0, 0, 500, 500, 2, 0}));
  triangle.number(3, 0x010101); /* all points are on the curve */
  triangle.bytes(words({0, 250, 250, 0, 500, -500}));
  triangle.u8(0);
  const Vector<uint8_t> composite = words({-1, 0, 0, 500, 500, 2, 1, 0});
  Vector<uint8_t>& glyf = tables[fourCharacters("glyf")] = triangle.data;
  glyf.insert(glyf.end(), composite.begin(), composite.end());
  tables[fourCharacters("loca")] =
      words({0, 0, static_cast<int>(triangle.data.size() / 2), static_cast<int>(glyf.size() / 2)});
  tables[fourCharacters("cmap")] = writeCmap(codes);
  if (names.size() > 0) {
    Vector<uint8_t>& post = tables[fourCharacters("post")];
    post = words({2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, static_cast<int>(names.size())});
    const Vector<uint8_t> numbers = words(names);
    post.insert(post.end(), numbers.begin(), numbers.end());
    post.insert(post.end(), ownNames.begin(), ownNames.end());
  }
  const Vector<uint8_t> font = SfntWriteFont(0x00010000, std::move(tables));
  return {font.begin(), font.end()};
}

/* A TrueType font whose cmap knows codes and no characters. All are those of glyph 1, but 0xFC is that of
 * glyph 2, which is a u with dieresis for whoever takes the code for a character. */
inline std::vector<uint8_t> makeSymbolFont() {
  CmapTable codes = {.macintoshFormat = 0, .windowsEncoding = 0};
  for (uint16_t code = ' '; code <= 0xFF; ++code)
    codes.macintosh[code] = codes.windows[0xF000 + code] = code == 0xFC ? 2 : 1;
  return makeTrueType(codes);
}

}  // namespace tovk
