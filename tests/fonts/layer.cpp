/*
 * Follows fonts from raw bytes to glyphs, widths and outlines, and back to programs that a PDF can
 * embed. Most tests build a small font in memory, load it with gv::Font::fromBytes and ask the
 * result for its glyphs; those about embedding write a subset and read it again to see what
 * survived. Others feed it hostile sizes, such as endless code ranges and nested subroutines, or
 * look fonts up in a set. The tests share no objects, but the search through folders depends on
 * the installed fonts and is skipped without them.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "fonts/cff/merge.h"
#include "fonts/cff/tables.h"
#include "fonts/embedding.h"
#include "fonts/sfnt/writer.h"
#include "frame/bindings/gv.h"
#include "raises.h"
#include "small_font.h"
#include "support/text/glyph_names.h"

using namespace tovk;

namespace {

TEST(FontLayer, GlyphNamesAreCharacters) {
  EXPECT_EQ(unicodeOfGlyphName("Aacute"), 0xC1u);
  // A suffix after the period does not change the character. The form with uni wants capital
  // hexadecimal digits and the form with u wants more than two, so "uni20ac" and "u12" mean
  // nothing and give 0.
  EXPECT_EQ(unicodeOfGlyphName("a.alt"), 'a');
  EXPECT_EQ(unicodeOfGlyphName("uni20AC"), 0x20ACu);
  EXPECT_EQ(unicodeOfGlyphName("u1F600"), 0x1F600u);
  for (const char* name : {".notdef", "", "uni20ac", "u12", "nonsense"})
    EXPECT_EQ(unicodeOfGlyphName(name), 0u) << name;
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
  // The matrix scales the em to 1000 units, so the width of 0.35 em is reported as 350. The font's
  // own outline, asked for below, stays in parts of the em.
  const CGVFontInstance instance =
      GVNewFontInstance(font, {1000, 0, 0, 1000, 0, 0}, false, GVEncodingNewFromGlyphNames(names, false), {});
  size_t length;
  const uint32_t glyph = instance->GetGlyphID("\1", length);
  EXPECT_EQ(length, 1u);
  EXPECT_EQ(font->glyphName(glyph), "B");
  // The code 2 has no name in the encoding and gets glyph 0.
  EXPECT_EQ(instance->GetGlyphID("\2", length), 0u);
  EXPECT_NEAR(instance->GetWidth(glyph), 350, 1e-6);
  EXPECT_NEAR(instance->GetBBox(glyph).y0, -300, 1e-6);
  gv::Path path;
  ASSERT_TRUE(font->outline(glyph, path));
  EXPECT_NEAR(path.points[2].y, -0.3, 1e-9); /* downward */
  EXPECT_EQ(font->glyphOfCharacter(0xC1), 3u);
  EXPECT_EQ(font->characterOfGlyph(3), 0xC1u);
  EXPECT_EQ(font->characterOfGlyph(0), 0u);

  // A CFF header with nothing usable after it gives a null font.
  EXPECT_FALSE(gv::Font::fromBytes({1, 0, 4, 1, 2, 3}, {}));
  EXPECT_EQ(GVFontDictNewCopiedFont(font, {"Other"})->GetFontName(), "Other");
}

/* A web font may lie among the installed ones. PDF cannot hold its packed form. */
TEST(FontLayer, WebFontsAreUnpacked) {
  const std::vector<uint8_t> plain = makeTrueType({.windows = {{'A', 1}}, .windowsEncoding = 1});
  const SfntReadCtx font = SfntReadStartFont(ByteSpan{plain});
  // These are the sizes that the WOFF format sets. Table data begins after the header and one
  // directory entry for each table, and offsets count from the start of the file.
  constexpr size_t headerSize = 44, entrySize = 20;
  const size_t start = headerSize + entrySize * font.tables.size();
  ByteWriter directory, tables, packed;
  for (const SfntTableEntry& entry : font.tables) {
    const auto offset = static_cast<uint32_t>(start + tables.data.size());
    // The packed and the unpacked length are the same here, which in WOFF means that the table is
    // stored without compression.
    for (uint32_t word : {entry.tag, offset, entry.length, entry.length, entry.checksum}) directory.u32(word);
    tables.bytes(font.Table(entry.tag));
    // Tables are padded to a multiple of four bytes. The start is such a multiple too, so each
    // offset is aligned, while the entry keeps the length without padding.
    tables.data.resize((tables.data.size() + 3) / 4 * 4);
  }
  for (size_t word : {size_t{fourCharacters("wOFF")}, size_t{font.version}, start + tables.data.size(),
                      font.tables.size() << 16, plain.size()})
    packed.u32(static_cast<uint32_t>(word));
  // The five words above fill 20 bytes, and the other 24 of the header, for the version, metadata
  // and private data, stay zero.
  packed.data.resize(headerSize);
  packed.bytes(directory.data);
  packed.bytes(tables.data);
  // The process number keeps test programs that run at the same time from writing to the same
  // file.
  const std::string path = std::filesystem::temp_directory_path() / ("web-" + std::to_string(getpid()));
  // The stream is a temporary, so it is flushed and closed at the end of this statement, before
  // the font is read.
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(packed.data.data()),
             static_cast<std::streamsize>(packed.data.size()));
  const gv::FontRef read = gv::Font::fromFile(path, 0);
  // Removed ahead of the assertion, so that a failed read leaves no file behind.
  std::filesystem::remove(path);
  ASSERT_TRUE(read);
  const Vector<uint8_t> subset = GVFontDictStreamForPDF(*read, false, {1}, "ABCDEF+Web");
  EXPECT_EQ(gv::Font::fromBytes({subset.begin(), subset.end()}, {})->glyphOfCharacter('A'), 1u);
}

/* One group of codes may reach to the end of 32 bits, far beyond all characters. */
TEST(FontLayer, CodesEndWithUnicode) {
  // The tables of a sound font are taken over, and only the cmap is replaced, so nothing else can
  // be the reason for a failure.
  const std::vector<uint8_t> sound = makeTrueType({});
  const SfntReadCtx read = SfntReadStartFont(ByteSpan{sound});
  SfntTables tables;
  for (const SfntTableEntry& entry : read.tables) {
    const ByteSpan table = read.Table(entry.tag);
    tables[entry.tag] = {table.begin(), table.end()};
  }
  ByteWriter cmap;
  // One subtable of format 13, 28 bytes long, whose single group gives glyph 1 to all codes from
  // 0x41 to 0xFFFFFFFF. A 32-bit counter that runs up to and including this end would wrap to 0
  // and never stop.
  for (uint32_t word : {0x00000001u, 0x0003000Au, 12u, 0x000D0000u, 28u, 0u, 1u, 0x41u, 0xFFFFFFFFu, 1u})
    cmap.u32(word);
  tables[fourCharacters("cmap")] = cmap.data;
  const Vector<uint8_t> program = SfntWriteFont(0x00010000, std::move(tables));
  const CGVFontDict font = gv::Font::fromBytes({program.begin(), program.end()}, {});
  ASSERT_TRUE(font);
  // Of the many characters with this glyph the first is the answer; glyph 2 has none.
  EXPECT_EQ(font->characterOfGlyph(1), 'A');
  EXPECT_EQ(font->characterOfGlyph(2), 0u);
}

/* Most glyphs do nothing but call a subroutine that calls another, thousands of times each. Glyph 2 is sound.
 */
TEST(FontLayer, FontsMayNotTakeAllTime) {
  using Bytes = Vector<uint8_t>;
  // Numbers in these programs are stored with 139 added, so 139 is 0 and 32 is -107. A font with
  // so few subroutines adds 107 to the number of the one called, so 32 calls subroutine 0, 33
  // calls subroutine 1 and so on.
  constexpr uint8_t zero = 139, first = 32 /* subroutine */, call = 29, moveTo = 21, lineTo = 5, end = 14;
  // Nine levels stay within the ten that the Type 2 format allows, so the depth alone is no reason
  // to refuse the font. With 2000 calls on each level the work grows as a power of 2000.
  constexpr size_t depth = 9;
  Vector<Bytes> subroutines(depth), glyphs(200, {zero, zero, moveTo, first, call, end});
  // Moves by 0, 0 and draws a line by 100, 100, as 239 stands for 100.
  glyphs[2] = {zero, zero, moveTo, 239, 239, lineTo, end};
  for (size_t i = 0; i < depth; ++i) {
    Bytes step = {static_cast<uint8_t>(first + i + 1), call};
    // The innermost step pushes a zero and drops it again, so the stack does not overflow and end
    // the work early.
    if (i + 1 == depth) step = {zero, 12, 18}; /* which is dropped */
    for (int n = 0; n < 2000; ++n) subroutines[i].insert(subroutines[i].end(), step.begin(), step.end());
    subroutines[i].push_back(11);
  }
  // Writes the font with the given offset in its top dictionary and then stores the offset at
  // which the glyphs really began. The byte 29 starts a number of fixed size, so the dictionary is
  // equally long for each value and the second pass puts the glyphs at the same place.
  auto programWith = [&](uint32_t& glyphsAt) {
    ByteWriter top, out;
    top.u8(29);
    top.u32(glyphsAt);
    top.u8(17);
    top.u8(29);
    top.u32(0);
    top.u8(29);
    top.u32(glyphsAt);
    // The private dictionary is given as size and offset. Its size is 0, so the offset only has to
    // lie within the file.
    top.u8(18);
    const Bytes name = {'X'};
    out.u32(0x01000404);
    writeCffIndex(out, {name});
    writeCffIndex(out, {top.data});
    writeCffIndex(out, {});
    writeCffIndex(out, {subroutines.begin(), subroutines.end()});
    glyphsAt = static_cast<uint32_t>(out.data.size());
    writeCffIndex(out, {glyphs.begin(), glyphs.end()});
    return out.data;
  };
  uint32_t glyphsAt = 0;
  programWith(glyphsAt);
  const Bytes program = programWith(glyphsAt);
  const CGVFontDict font = gv::Font::fromBytes({program.begin(), program.end()}, {});
  ASSERT_TRUE(font);
  gv::Path path;
  EXPECT_TRUE(font->outline(2, path));
  // The allowance belongs to the font and not to the glyph. Glyph 2 can be drawn at first, but
  // after these 197 costly glyphs even it is refused.
  for (uint32_t glyph = 3; glyph < 200; ++glyph) font->box(glyph);
  EXPECT_FALSE(font->outline(2, path));
}

TEST(FontLayer, FontsAreWrittenForPdf) {
  const CGVFontDict font = gv::Font::fromBytes(makeFont(), {});
  const Vector<uint8_t> subset = GVFontDictStreamForPDF(*font, true, {2}, "ABCDEF+Squares");
  const auto read = CffReadStartFont(subset);
  // Glyph 0 is added to the one asked for. In the CID form the old glyph number 2 is kept as the
  // CID, although the glyph now stands at place 1.
  ASSERT_EQ(read->glyphs.size(), 2u);
  EXPECT_EQ(read->glyphs[1].CID, 2);
  /* Of a bare font with CIDs those are the numbers. */
  const CGVFontDict withCIDs = gv::Font::fromBytes(makeFont(true), {});
  EXPECT_EQ(withCIDs->GetFontTechnology(), gv::technologyCID);
  EXPECT_NEAR(withCIDs->width(20), 0.35, 1e-9);
  EXPECT_EQ(CffReadStartFont(GVFontDictStreamForPDF(*withCIDs, true, {20}, "X"))->glyphs[1].CID, 20);
  EXPECT_EQ(CffReadStartFont(GVFontDictStreamForPDF(*withCIDs, true, {}, ""))->glyphs.size(),
            4u); /* the whole font */
}

TEST(FontLayer, SubsetsHaveTheCmapThatAllViewersRead) {
  CmapTable codes = {.hasUnicode =
                         true}; /* a subtable of the platform 0 alone, as in fonts of the Macintosh */
  // The literal's closing zero takes part in the loop, so the code 0 gets the glyph as well.
  for (const char16_t character : u"AZaz0&(\u20AC") codes.unicode[character] = 1;
  const CGVFontDict font = gv::Font::fromBytes(makeTrueType(codes), {});
  const Vector<uint8_t> subset = GVFontDictStreamForPDF(*font, false, {0, 1}, "ABCDEF+Triangles");
  // The subtable for platform 3, encoding 1 is not in the source font, so it must have been made
  // from the Unicode one. The same holds below for the whole font, which an empty set of glyphs
  // asks for.
  EXPECT_EQ(gv::Font::fromBytes({subset.begin(), subset.end()}, {})->glyphOfCode(3, 1, 0x20AC), 1u);
  const Vector<uint8_t> whole = GVFontDictStreamForPDF(*font, false, {}, "");
  EXPECT_EQ(gv::Font::fromBytes({whole.begin(), whole.end()}, {})->glyphOfCode(3, 1, 0x20AC), 1u);
}

/* The same outline as before, at the same number, whatever it is wrapped in. */
TEST(FontLayer, OpenTypeFontsKeepTheirGlyphs) {
  CmapTable codes = {.hasUnicode = true}; /* which not all viewers read */
  for (const char16_t character : u"AZaz0&(\u20AC") codes.unicode[character] = 2;
  for (bool cidKeyed : {false, true}) {
    const std::vector<uint8_t> bare = makeFont(cidKeyed);
    ByteWriter head, maxp, hhea, hmtx;
    // The last word holds two fields, flags of 0 and 1000 units to the em. The table is then
    // filled with zeros to its fixed 54 bytes.
    for (uint32_t word : {0x00010000u, 0u, 0u, 0x5F0F3CF5u, 1000u}) head.u32(word); /* flags, units */
    head.data.resize(54);
    // Version 0.5, the short form for CFF outlines, has nothing but the number of glyphs after it.
    maxp.u32(0x00005000);
    maxp.u16(4);
    hhea.u32(0x00010000);
    hhea.data.resize(34);
    hhea.u16(4);
    // Each entry is a width followed by a side bearing of 0, hence the shift by 16 bits.
    for (uint32_t width : {150u, 250u, 350u, 450u}) hmtx.u32(width << 16);
    const Vector<uint8_t> wrapped =
        SfntWriteFont(fourCharacters("OTTO"), {{fourCharacters("CFF "), {bare.begin(), bare.end()}},
                                               {fourCharacters("cmap"), writeCmap(codes)},
                                               {fourCharacters("head"), head.data},
                                               {fourCharacters("maxp"), maxp.data},
                                               {fourCharacters("hhea"), hhea.data},
                                               {fourCharacters("hmtx"), hmtx.data}});
    const CGVFontDict font = gv::Font::fromBytes({wrapped.begin(), wrapped.end()}, {});
    ASSERT_TRUE(font);
    EXPECT_EQ(font->GetFontType(), cidKeyed ? gv::typeOpenTypeCID : gv::typeOpenType);
    // With CIDs the glyphs go by those numbers: the third glyph is 20 and the fourth is 30. The
    // count is then 31, one more than the highest CID.
    const uint16_t glyph = cidKeyed ? 20 : 2, other = cidKeyed ? 30 : 3;
    EXPECT_EQ(font->GetNumGlyphs(), cidKeyed ? 31u : 4u);
    EXPECT_NEAR(font->width(glyph), 0.35, 1e-9);
    EXPECT_NEAR(font->box(glyph).x1, 0.3, 1e-9);

    const Vector<uint8_t> subset = GVFontDictStreamOTForPDF(*font, {glyph});
    const CGVFontDict again = gv::Font::fromBytes({subset.begin(), subset.end()}, {});
    ASSERT_TRUE(again);
    EXPECT_NEAR(again->box(glyph).x1, 0.3, 1e-9);
    // The glyph left out keeps its place but loses its outline, so the numbers of the others do
    // not move.
    EXPECT_EQ(again->box(other).x1, 0);
    EXPECT_TRUE(cidKeyed || again->glyphOfCode(3, 1, 0x20AC) == 2);
    EXPECT_EQ(CffReadStartFont(GVFontDictStreamForPDF(*font, cidKeyed, {glyph}, "X"))->glyphs.size(), 2u);
  }
  // A bare CFF font has no OpenType tables around it to write, so this raises an error.
  EXPECT_RAISE(err::badFontProgram, GVFontDictStreamOTForPDF(*gv::Font::fromBytes(makeFont(), {}), {}));
}

TEST(FontLayer, SetsFindExactNames) {
  const CGVFontSet set = GVFontSetNew();
  const CGVFontDict font = gv::Font::fromBytes(makeFont(true), {});
  set->AddFont(font);
  EXPECT_EQ(set->FindFontSimple("Squares"), font);
  EXPECT_FALSE(set->FindFontSimple("squares"));
  EXPECT_FALSE(set->FindFontSimple("Squares", nullptr, gv::technologyTrueType));
  std::string cmap;
  // If no font has the whole name, its end may be that of a CMap: this one splits into Squares and
  // Identity-V.
  EXPECT_EQ(set->FindFontSimple("Squares-Identity-V", &cmap), font);
  EXPECT_EQ(cmap, "Identity-V");
  const CGVCMap found = set->FindCMap(cmap);
  ASSERT_TRUE(found);
  EXPECT_TRUE(found->GetWritingDirection());
  size_t length;
  // The two bytes form the code 0x0014, and Identity passes it on as CID 20.
  EXPECT_EQ(GVEncodingNewFromGVCMap(found)->glyph(*font, std::string_view("\0\x14", 2), length), 20u);
  EXPECT_FALSE(set->FindCMap("Nowhere"));
  set->AddFont(font);
  set->RemoveFont(font);
  EXPECT_EQ(set->FindFontSimple("Squares"), font); /* it was there twice */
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
  // Adding and removing the font by hand must not take away the one that the folder supplies, even
  // after the set is synchronized.
  set->AddFont(font);
  set->RemoveFont(font);
  set->Sync();
  EXPECT_EQ(set->FindFontSimple("DejaVuSans"), font); /* the same object, as long as it is held */
  const CGVFontDict standard = set->FindFontSimple("Helvetica-Bold");
  ASSERT_TRUE(standard);
  EXPECT_EQ(standard->GetFontName(), "Helvetica-Bold");
  EXPECT_EQ(set->FindFontByID(standard->GetFontID()), standard);
}

}  // namespace
