/* Fonts by description, and TrueType fonts that are installed for a while. */
#include <filesystem>

#include "font_doc.h"
#include "fonts/matching/font_index.h"
#include "fonts/sfnt/builder.h"
#include "fonts/sfnt/reader.h"
#include "small_font.h"

using namespace tovk;
namespace fs = std::filesystem;

namespace {

const std::string trueType =
    "/Subtype/TrueType/BaseFont/Face/Encoding/WinAnsiEncoding" + descriptor(32, "/FontFile2 4 0 R");

TEST(DescribedFonts, NamesMatchExactlyAndStylesNearly) {
  const gv::FontRef bold = findInstalledFont("DejaVuSerif-Bold");
  LOGFONTA description = *gv::GetWinLOGFONT(*bold);
  EXPECT_STREQ(description.lfFaceName, "DejaVu Serif");
  EXPECT_EQ(description.lfPitchAndFamily, kLogFontVariablePitch | kLogFontFamilyRoman);
  // No longer the weight that the font described itself with; the family name still matches, and
  // the bold font is the nearest.
  description.lfWeight = 900;
  EXPECT_EQ(WinFontCacheFind(description), bold);

  uint8_t bytes[512];
  // Three bytes are left from this offset on, though the buffer has room for 512. An offset past
  // the end gives 0.
  EXPECT_EQ(WinFontReadData(description, bold->program().size() - 3, bytes), 3u);
  EXPECT_EQ(WinFontReadData(description, bold->program().size() + 1, bytes), 0u);
  // This is the beginning of an installed family name, but names must match as a whole, so it
  // raises an error instead of taking the nearest font.
  gv::setFaceName(description, "DejaVu");
  EXPECT_RAISE(err::badFont, WinFontCacheFind(description));
  EXPECT_FALSE(gv::GetWinLOGFONT(*gv::Font::fromBytes(makeFont(), {})));
}

TEST(TemporaryFonts, ABuiltFontHasEachGlyphAtItsReversedCode) {
  fs::path file;
  {
    // The document lives in a block of its own, because the end of the test depends on what its
    // destruction does to the file.
    const FontDoc doc("/Subtype/Type1/BaseFont/Times-Italic/Encoding/WinAnsiEncoding");
    PDRealizedFont& realized = doc.realized();
    EXPECT_EQ(WinFontTempInstall(realized, "A\n"), nullptr);
    const TemporaryFont* temporary = WinFontTempInstall(realized, "AB");
    ASSERT_TRUE(temporary && temporary->built);
    // The installed font is reused for a later text. A caller that does not accept a built font
    // gets null instead.
    EXPECT_EQ(WinFontTempInstall(realized, "C"), temporary);
    EXPECT_EQ(WinFontTempInstall(realized, "C", {.built = false}), nullptr);
    // Codes are reversed by subtracting them from 0x120: 0x120 - 0x41 is 0xDF. This maps the range
    // from 0x21 to 0xFF onto itself.
    EXPECT_EQ(temporary->recode('A'), 0xDF);

    const gv::FontRef built = WinFontCacheFind(temporary->file.description());
    for (uint16_t code = '!'; code < 256; ++code) {
      // The cmap for Windows symbols has the codes from 0xF000 on, so 'A' is looked up at 0xF120 -
      // 0x41, which is 0xF0DF.
      const uint32_t source = realized.glyphOf({.cid = code}),
                     glyph = built->glyphOfCode(3, 0, 0xF120 - code);
      if (code == temporary->spaceCode) continue;
      ASSERT_EQ(temporary->glyphOf(uint8_t(code)), glyph);
      // Widths must be equal, while outlines may be off by a fiftieth of an em.
      EXPECT_EQ(built->width(glyph), realized.font->width(source)) << code;
      EXPECT_NEAR(built->box(glyph).y0, realized.font->box(source).y0, 0.02) << code;
      EXPECT_NEAR(built->box(glyph).x1, realized.font->box(source).x1, 0.02) << code;
    }
    // The adjustment in the head table is chosen so that the 32-bit words of the whole file add up
    // to this constant, with overflow dropped.
    uint32_t checksum = 0;
    for (size_t at = 0; at < built->program().size(); at += 4) checksum += u32At(built->program(), at);
    EXPECT_EQ(checksum, 0xB1B0AFBA);
    // The sizes of a maxp table of version 1.0 and an OS/2 table of version 0.
    EXPECT_EQ(SfntReadStartFont(built->program()).Table(fourCharacters("maxp")).size(), 32u);
    EXPECT_EQ(SfntReadStartFont(built->program()).Table(fourCharacters("OS/2")).size(), 78u);

    // The path is copied out while the font still exists, to be looked up after the document is
    // gone.
    file = temporary->file.path();
    EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms::owner_all);
    EXPECT_TRUE(temporaryFontFlagsOf(doc).used);
  }
  EXPECT_FALSE(fs::exists(file));
}

TEST(TemporaryFonts, AFontThatDrawsAtCode32FallsBack) {
  // Code 32 would be reversed to 0x100, which is not a byte. Here the encoding puts a drawn glyph
  // at that code; below, the cmap of the program does.
  const FontDoc named("/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[32/A]>>");
  EXPECT_EQ(WinFontTempInstall(named.realized(), "A"), nullptr);
  const auto program = makeTrueType({.macintosh = {{' ', 1}, {'A', 2}}, .macintoshFormat = 0});
  EXPECT_EQ(WinFontTempInstall(FontDoc(trueType, {{4, programOf(program)}}).realized(), "A"), nullptr);
}

TEST(TemporaryFonts, AnEmbeddedProgramIsRenamedOrElseBuilt) {
  TtBuild builder = {{.names = {"", "Original"}}};
  // Glyphs are numbered in the order of these calls, so code 65, the letter A, is glyph 2.
  // Renaming must keep that number, whereas a built font numbers its own glyphs.
  for (uint8_t code : {0, 66, 65}) TtBuildAddGlyph(builder, code, 500);
  const FontDoc whole(trueType, {{4, programOf(TtBuildFinish(builder))}});
  const TemporaryFont* renamed = WinFontTempInstall(whole.realized(), "A");
  ASSERT_TRUE(renamed && !renamed->built);
  EXPECT_EQ(renamed->glyphOf('A'), 2u);
  EXPECT_EQ(renamed->file.description().lfFaceName, renamed->file.name());

  // This program gives its codes for the Macintosh alone and has no name table, and a built font
  // takes its place. The width of 600 units must survive that.
  const FontDoc macintosh(trueType,
                          {{4, programOf(makeTrueType({.macintosh = {{'A', 2}}, .macintoshFormat = 0}))}});
  const TemporaryFont* built = WinFontTempInstall(macintosh.realized(), "A");
  ASSERT_TRUE(built && built->built);
  EXPECT_EQ(built->file.font()->width(built->glyphOf('A')), 0.6);
}

TEST(TemporaryFonts, ProgramsReadThroughFilesDrawTheSame) {
  const auto outlineOfA = [](ByteSpan program, bool throughFile, bool expectFile) {
    // The state is shared, so it is switched on before the font is realized and off again before
    // anything is checked.
    PDFontStateSetActive(throughFile);
    const FontDoc doc(trueType, {{4, programOf(program)}});
    graphics::Path path;
    doc.realized().font->outline(doc.glyph("A"), path);
    PDFontStateSetActive(false);
    EXPECT_TRUE(doc.realized().has(kRealizedEmbedded));
    // A font has a description for Windows if it was read through a file, which shows which way
    // was taken.
    EXPECT_EQ(gv::GetWinLOGFONT(*doc.realized().font).has_value(), expectFile);
    return path.points;
  };
  const ByteSpan named = findInstalledFont("DejaVuSerif")->program();
  // Without a name table this program is not read through a file even when that is switched on. It
  // must then draw the same by the direct way.
  const auto nameless = makeTrueType({.windows = {{'A', 2}}, .windowsEncoding = 1});
  EXPECT_EQ(outlineOfA(named, true, true), outlineOfA(named, false, false));
  EXPECT_EQ(outlineOfA(nameless, true, false), outlineOfA(nameless, false, false));
}

TEST(TrueTypeBuilder, ClosesContoursAndRefusesWhatDoesNotFit) {
  graphics::Path open, wide;
  open.moveTo({0, 0});
  // The last point is (0, 200), not the start, so the contour is left open for the builder to
  // close.
  for (int i = 1; i <= 9000; ++i) open.lineTo({double(i % 2), double(i % 400)});
  // Each of these coordinates fits a signed 16-bit number, but the step of 40000 between them does
  // not.
  wide.rect(-20000, 0, 20000, 1);
  TtBuild builder;
  EXPECT_RAISE(err::badFontProgram, TtBuildAddGlyph(builder, 'w', 500, wide));
  // An advance width has 16 bits, so 65535 is the largest. The builder is used again below: a
  // refused glyph must not spoil it.
  EXPECT_RAISE(err::badFontProgram, TtBuildAddGlyph(builder, 'w', 70000));
  for (uint8_t code = 'a'; code <= 'd'; ++code)
    TtBuildAddGlyph(builder, code, 500, open); /* needs long offsets */
  const Vector<uint8_t> program = TtBuildFinish(builder);
  const gv::FontRef font = gv::Font::fromBytes({program.begin(), program.end()}, {});
  // The last glyph added is the one that depends on the offsets of those before it. Its highest
  // point is 399, from i % 400.
  EXPECT_DOUBLE_EQ(font->box(font->glyphOfCode(1, 0, 'd')).y0, -0.399);
  EXPECT_DOUBLE_EQ(font->GetFontBBox().y0, -0.505);
}

}  // namespace
