/* How codes choose glyphs, in fonts that know them one way or the other. */
#include "fonts/cmaps/named.h"
#include "frame/bindings/gv.h"
#include "small_font.h"

using namespace tovk;

namespace {

// Makes an instance of the font at the encoding's hands and looks up the first code of the text.
// Without an instance the result is 0xFFFF and the length must stay 0, which keeps "the font
// refuses this encoding" apart from glyph 0, "the encoding works but has no glyph here".
uint32_t glyphOf(const CGVFontDict& font, const CGVEncoding& encoding, std::string_view text,
                 size_t expectedLength) {
  const CGVFontInstance instance = GVNewFontInstance(font, {}, false, encoding, {});
  size_t length = 0;
  const uint32_t glyph = instance ? instance->GetGlyphID(text, length) : 0xFFFF;
  EXPECT_EQ(length, instance ? expectedLength : 0);
  return glyph;
}

// Only the code 'x' gets a name, so a test that reads "x" shows what the name chooses and not what
// the code 0x78 would.
CGVEncoding named(const char* name) {
  gv::GlyphNames names;
  names['x'] = name;
  return GVEncodingNewFromGlyphNames(names, false);
}

CGVFontDict trueType(const CmapTable& codes) { return gv::Font::fromBytes(makeTrueType(codes), {}); }

TEST(FontEncodings, CmapOfTheMacintosh) {
  CmapTable codes;
  // The only subtable is the Macintosh one. A name must therefore be turned into its Mac Roman
  // code first: eacute is 0x8E and gives glyph 1, Omega is 0xBD and gives glyph 2, and egrave is
  // not listed and gives 0.
  codes.macintoshFormat = 0;
  codes.macintosh = {{0x8E, 1}, {0xBD, 2}};
  const CGVFontDict font = trueType(codes);
  ASSERT_TRUE(font);
  EXPECT_EQ(glyphOf(font, named("eacute"), "x", 1), 1u);
  EXPECT_EQ(glyphOf(font, named("Omega"), "x", 1), 2u);
  EXPECT_EQ(glyphOf(font, named("egrave"), "x", 1), 0u);
  EXPECT_EQ(glyphOf(font, GVEncodingNewFromcmap(1, 0), "\x8E", 1), 1u);
  EXPECT_EQ(glyphOf(font, GVEncodingNewFromcmap(3, 1), "x", 1), 0xFFFFu); /* it does not have that one */
}

TEST(FontEncodings, CmapOfSymbols) {
  CmapTable codes;
  codes.windowsEncoding = 0;
  // Symbol fonts put their codes in the private range. 'A' is 0x41 and is found at 0xF041, 'B' is
  // 0x42 and is found at 0xF142, so the high byte may differ within one font.
  codes.windows = {{0xF041, 1}, {0xF142, 2}};
  const CGVFontDict font = trueType(codes);
  ASSERT_TRUE(font);
  for (const CGVEncoding& encoding :
       {GVEncodingNewFromcmap(3, 0), GVEncodingNewFromPreDefEncoding(0), GVEncodingNewFromCodePage(-999)}) {
    EXPECT_EQ(glyphOf(font, encoding, "A", 1), 1u);
    EXPECT_EQ(glyphOf(font, encoding, "B", 1), 2u);
  }
  ASSERT_EQ(font->codePages().size(), 1u);
  EXPECT_EQ(font->codePages()[0].codePage, -999);
}

TEST(FontEncodings, CmapOfUnicode) {
  CmapTable codes;
  codes.windowsEncoding = 1;
  codes.windows = {{0x3A9, 1}, {0x6F22, 2}};
  const CGVFontDict font = trueType(codes);
  ASSERT_TRUE(font);
  EXPECT_EQ(glyphOf(font, named("Omega"), "x", 1), 1u); /* the sign for ohm looks the same */
  for (const CGVEncoding& encoding : {GVEncodingNewFromcmap(3, 1), GVEncodingNewFromPreDefEncoding(9)})
    EXPECT_EQ(glyphOf(font, encoding, "\x6F\x22", 2), 2u);
  // In code page 932 the bytes 8A BF are the character U+6F22, which the cmap gives glyph 2.
  EXPECT_EQ(glyphOf(font, GVEncodingNewFromCodePage(932), "\x8A\xBF", 2), 2u);

  // A translator goes the other way, from glyph to code. Glyph 2 comes back as 8A BF, and glyph 0
  // has no character and gives an empty string.
  const CGVTranslator japanese = GVNewTranslator(GVEncodingNewFromCodePage(932), font);
  EXPECT_EQ(japanese->TranslateGlyphID(2), "\x8A\xBF");
  EXPECT_EQ(japanese->TranslateGlyphID(0), "");
  // The input is 16-bit and big-endian, 0x0061 and 0x6F22, and its length is given because the
  // first byte is zero. The letter a is translated although the font has no glyph for it.
  EXPECT_EQ(japanese->TranslateEncoding(GVEncodingNewFromPreDefEncoding(13), {"\0a\x6F\x22", 4}),
            "a\x8A\xBF");
  EXPECT_EQ(GVNewTranslator(GVEncodingNewFromPreDefEncoding(12), font)->TranslateGlyphID(1), "\x03\xA9");

  /* As in fonts that show control characters by the glyph of the space. */
  const CGVFontDict blank = trueType({.windows = {{'\r', 1}, {' ', 1}}, .windowsEncoding = 1});
  // Two characters share glyph 1, and the space must win although the carriage return has the
  // lower code.
  EXPECT_EQ(blank->characterOfGlyph(1), ' ');

  /* Codes that mean CIDs, which this font does not know: their characters do as well. */
  if (CMapFileRead("90ms-RKSJ-H").empty()) GTEST_SKIP() << "no CMap files are installed";
  const CGVCMap cmap = GVFontSetNew()->FindCMap("90ms-RKSJ-H");
  EXPECT_EQ(glyphOf(font, GVEncodingNewFromGVCMap(cmap), "\x8A\xBF", 2), 2u);
  EXPECT_EQ(glyphOf(blank, GVEncodingNewFromGVCMap(cmap), " ", 1), 1u); /* a half-width space */
}

}  // namespace
