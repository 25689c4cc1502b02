#include "fonts/cff/merge.h"
#include "fonts/cff/writer.h"
#include "fonts/embedding.h"
#include "frame/bindings/gv.h"
#include "raises.h"
#include "support/text/glyph_names.h"

using namespace tovk;

namespace {

/* Squares of growing size, named after letters. */
std::vector<uint8_t> makeFont(bool cidKeyed = false) {
  FontTopDict top;
  top.name = "Squares";
  top.Registry = "Adobe";
  top.Ordering = "Identity";
  top.FDArray.resize(1);
  CffWrite writer(cidKeyed);
  writer.MergeFDs(top.FDArray);
  const char* names[] = {".notdef", "A", "B", "Aacute"};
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

TEST(FontLayer, GlyphNamesAreCharacters) {
  EXPECT_EQ(unicodeOfGlyphName("Aacute"), 0xC1u);
  EXPECT_EQ(unicodeOfGlyphName("a.alt"), 'a');
  EXPECT_EQ(unicodeOfGlyphName("uni20AC"), 0x20ACu);
  EXPECT_EQ(unicodeOfGlyphName("u1F600"), 0x1F600u);
  for (const char* name : {".notdef", "", "uni20ac", "u12", "nonsense"}) EXPECT_EQ(unicodeOfGlyphName(name), 0u) << name;
}

TEST(FontLayer, FontsAreMeasuredAndDrawn) {
  const CGVFontDict font = gv::Font::fromBytes(makeFont(), {});
  ASSERT_TRUE(font);
  EXPECT_EQ(font->GetFontName(), "Squares");
  EXPECT_EQ(font->GetFontTechnology(), gv::technologyType1);
  EXPECT_EQ(font->GetNumGlyphs(), 4u);
  EXPECT_EQ(font->GetNthDefaultT1EncGlyphName('c'), "B");

  gv::GlyphNames names;
  names[1] = "B";
  const CGVFontInstance instance = GVNewFontInstance(font, {1000, 0, 0, 1000, 0, 0}, false, GVEncodingNewFromGlyphNames(names, false), {});
  size_t length;
  const uint32_t glyph = instance->GetGlyphID("\1", length);
  EXPECT_EQ(length, 1u);
  EXPECT_EQ(font->glyphName(glyph), "B");
  EXPECT_EQ(instance->GetGlyphID("\2", length), 0u);
  EXPECT_NEAR(instance->GetWidth(glyph), 350, 1e-6);
  EXPECT_NEAR(instance->GetBBox(glyph).y0, -300, 1e-6);
  gv::Path path;
  ASSERT_TRUE(font->outline(glyph, path));
  EXPECT_NEAR(path.points[2].y, -0.3, 1e-9); /* downward */
  EXPECT_EQ(font->glyphOfCharacter(0xC1), 3u);
  EXPECT_EQ(font->characterOfGlyph(3), 0xC1u);
  EXPECT_EQ(font->characterOfGlyph(0), 0u);

  EXPECT_FALSE(gv::Font::fromBytes({1, 0, 4, 1, 2, 3}, {}));
  EXPECT_EQ(GVFontDictNewCopiedFont(font, {"Other"})->GetFontName(), "Other");
}

TEST(FontLayer, FontsAreWrittenForPdf) {
  const CGVFontDict font = gv::Font::fromBytes(makeFont(), {});
  const Vector<uint8_t> subset = GVFontDictStreamForPDF(*font, true, {2}, "ABCDEF+Squares");
  const auto read = CffRead(subset);
  ASSERT_EQ(read->glyphs.size(), 2u);
  EXPECT_EQ(read->glyphs[1].CID, 2);
  /* Of a bare font with CIDs those are the numbers. */
  const CGVFontDict withCIDs = gv::Font::fromBytes(makeFont(true), {});
  EXPECT_EQ(withCIDs->GetFontTechnology(), gv::technologyCID);
  EXPECT_NEAR(withCIDs->width(20), 0.35, 1e-9);
  EXPECT_EQ(CffRead(GVFontDictStreamForPDF(*withCIDs, true, {20}, "X"))->glyphs[1].CID, 20);
}

TEST(FontLayer, SetsFindExactNames) {
  const CGVFontSet set = GVFontSetNew();
  const CGVFontDict font = gv::Font::fromBytes(makeFont(true), {});
  set->AddFont(font);
  EXPECT_EQ(set->FindFontSimple("Squares"), font);
  EXPECT_FALSE(set->FindFontSimple("squares"));
  EXPECT_FALSE(set->FindFontSimple("Squares", nullptr, gv::technologyTrueType));
  std::string cmap;
  EXPECT_EQ(set->FindFontSimple("Squares-Identity-V", &cmap), font);
  EXPECT_EQ(cmap, "Identity-V");
  const CGVCMap found = set->FindCMap(cmap);
  ASSERT_TRUE(found);
  EXPECT_TRUE(found->GetWritingDirection());
  size_t length;
  EXPECT_EQ(GVEncodingNewFromGVCMap(found)->glyph(*font, std::string_view("\0\x14", 2), length), 20u);
  EXPECT_FALSE(set->FindCMap("Nowhere"));
  set->RemoveFont(font);
  EXPECT_FALSE(set->FindFontSimple("Squares"));
}

TEST(FontLayer, FoldersAreSearched) {
  const CGVFontSet set = GVFontSetNew();
  set->AddDirectories({"/usr/share/fonts"});
  const CGVFontDict font = set->FindFontSimple("DejaVuSans");
  if (!font) GTEST_SKIP() << "the font is not installed";
  EXPECT_EQ(font->GetFamilyName(), "DejaVu Sans");
  EXPECT_EQ(font->GetFontTechnology(), gv::technologyTrueType);
  EXPECT_EQ(font->glyphOfName("A"), font->glyphOfCharacter('A'));
  EXPECT_EQ(set->FindFontByID(font->GetFontID()), font);
  EXPECT_FALSE(set->families().empty());
  const CGVFontDict standard = set->FindFontSimple("Helvetica-Bold");
  ASSERT_TRUE(standard);
  EXPECT_EQ(standard->GetFontName(), "Helvetica-Bold");
  EXPECT_EQ(set->FindFontByID(standard->GetFontID()), standard);
}

}  // namespace
