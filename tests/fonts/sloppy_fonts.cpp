/* Fonts that their producers got wrong still show the glyphs that were meant. */
#include "font_doc.h"
#include "fonts/matching/font_index.h"
#include "fonts/repair.h"
#include "fonts/sfnt/name_table.h"
#include "small_font.h"

using namespace tovk;
using namespace std::literals;

namespace {

using Program = std::vector<uint8_t>;

Program bytesOf(std::string_view text) { return {text.begin(), text.end()}; }

Program sfntOf(uint32_t version, SfntTables tables) {
  const Vector<uint8_t> font = SfntWriteFont(version, std::move(tables));
  return {font.begin(), font.end()};
}

/* The tables of makeTrueType. */
SfntTables triangleTables() {
  const Program program = makeTrueType({});
  const SfntReadCtx font = SfntReadStartFont(program);
  SfntTables tables;
  for (const SfntTableEntry& entry : font.tables) tables[entry.tag] = FontStmCopyTable(font, entry.tag);
  return tables;
}

// Leaves one table out and writes the rest as a fresh font, so that the table directory agrees
// with the tables that remain.
Program trianglesWithout(uint32_t tag) {
  SfntTables tables = triangleTables();
  tables.erase(tag);
  return sfntOf(trueTypeVersion, tables);
}

// Replaces the first occurrence of `from`, which must be in the program. The lengths may differ,
// and no offset or length stored in the program is adjusted.
Program replaced(Program program, std::string_view from, std::string_view to) {
  const Program wanted = bytesOf(from);
  const auto found = std::search(program.begin(), program.end(), wanted.begin(), wanted.end());
  EXPECT_NE(found, program.end());
  program.insert(program.erase(found, found + static_cast<ptrdiff_t>(wanted.size())), to.begin(), to.end());
  return program;
}

/* The height of a glyph in thousandths of an em; -1 if the program cannot be read. */
long heightOf(Program program, uint32_t glyph) {
  // The repair works in place, which is why the program is taken by value and the caller's bytes
  // stay as they were.
  repairFontProgram(program);
  const gv::FontRef font = gv::Font::fromBytes(std::move(program), {});
  return font ? std::lround(font->box(glyph).height() * 1000) : -1;
}

/* Some subsets have new codes, and still the glyph names of the whole font. */
TEST(SloppyFonts, CodesOfTheProgramOutrankItsGlyphNames) {
  // The names are 36 and 37 in the Macintosh order, so glyph 1 is called A and glyph 2 is called
  // B. The cmap contradicts this: it has the single code A, and gives it glyph 2.
  const Program named = makeTrueType({.macintosh = {{'A', 2}}, .macintoshFormat = 0}, {0, 36, 37}); /* A, B */
  const FontDoc doc(
      "/Subtype/TrueType/BaseFont/A/Encoding/WinAnsiEncoding" + descriptor(32, "/FontFile2 4 0 R"),
      {{4, programOf(named)}});
  // Going by the names would give glyph 1 here.
  EXPECT_EQ(doc.glyph("A"), 2u);
  EXPECT_EQ(doc.glyph("B"), 2u); /* found by its name */
}

TEST(SloppyFonts, DictionariesAreUnderstood) {
  // Object 4 is the font program in the cases below, so each entry that embeds a font refers to
  // it.
  const std::string file = descriptor(4, "/FontFile2 4 0 R"), simple = "/Subtype/TrueType/BaseFont/A";
  const std::string parent = "/BaseFont/A/Encoding/Identity-H/DescendantFonts";
  const std::string cidFont = "/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)>>" + file;
  const auto composite = [&](const std::string& cmap) { return type0(cmap, "Identity", file); };
  // Each case is a font dictionary with a mistake or an omission in it, and the code that must
  // still lead to glyph 2. The codes of composite fonts begin with a null byte and are written
  // with `sv`, since a plain literal would end there.
  const struct {
    std::string entries;
    std::string_view code; /* of glyph 2 */
  } cases[] = {{"/BaseFont/A" + file, "A"},
               {"/Subtype/TrueType" + file, "A"},
               {"/Subtype/TrueType/BaseFont(" + std::string(200, 'A') + ")" + file, "A"},
               {simple + descriptor(4, "/FontFile2 4 0 R/Flags/None"), "A"},
               {simple + descriptor(4, "/FontFile2 4 0 R/FontFile3 0"), "A"},
               {simple + descriptor(0, "/FontFile2 4 0 R") + "/Encoding<</Differences[66/A]>>", "B"},
               {parent + "[<<" + cidFont + ">>]", "\0\2"sv},
               {"/Subtype/Type0" + parent + "<</Subtype/TrueType" + cidFont + ">>", "\0\2"sv},
               {"/Subtype/Type0" + parent + "[<<" + cidFont + ">>null]", "\0\2"sv},
               {type0("/Identity-H", "Identity", file + "/CIDToGIDMap 5 0 R"), "\0\2"sv},
               {composite("null"), "\0\2"sv},
               {composite("/WinAnsiEncoding"), "\0\2"sv},
               {composite("6 0 R"), "\0\2"sv},
               {composite("7 0 R"), "B"}};
  // A leads to glyph 2 and B to glyph 1, so a wrong path shows. In the case with Differences, code
  // 66 is renamed to A and must give glyph 2, where the bare code would give glyph 1.
  const Program program = makeTrueType({.macintosh = {{'A', 2}, {'B', 1}}, .macintoshFormat = 0});
  for (const auto& test : cases) {
    // Object 5 is an empty CIDToGIDMap, with which CID 2 must still be glyph 2. Object 6 maps
    // nothing itself and relies on Identity-H. Objects 7 and 8 name each other in UseCMap: code
    // 0x42 is found in 8 by way of 7, and following the circle has to end.
    const FontDoc doc(test.entries, {{4, programOf(program)},
                                     {5, streamOf("")},
                                     {6, streamOf("", "/UseCMap/Identity-H")},
                                     {7, streamOf("1 begincidchar <41> 1 endcidchar", "/UseCMap 8 0 R")},
                                     {8, streamOf("1 begincidchar <42> 2 endcidchar", "/UseCMap 7 0 R")}});
    EXPECT_EQ(doc.glyph(test.code), 2u) << test.entries;
    // A substitute font might have a glyph 2 as well, so the test also asks that the embedded
    // program was the one used.
    EXPECT_TRUE(doc.realized().has(kRealizedEmbedded)) << test.entries;
  }
  // There is no Subtype here; CharProcs alone makes it a Type 3 font.
  EXPECT_TRUE(FontDoc("/Name 4/CharProcs<<>>").font()->isType3());
  EXPECT_EQ(FontDoc("/BaseFont/Times-Italic").realized().font->GetFontName(), "Times-Italic");
  // Object 4 is a CMap this time, though the descriptor also calls it the font program. Its
  // dictionary is silent about the writing mode, which has to come from the WMode in the stream
  // itself.
  EXPECT_EQ(FontDoc(composite("4 0 R"), {{4, streamOf("/WMode 1 def")}}).font()->wMode, 1);
}

TEST(SloppyFonts, ProgramsAreRepaired) {
  const Program cff = makeFont(), trueType = makeTrueType({});
  const uint32_t openType = fourCharacters("OTTO");
  // A font file that contains a CFF table and nothing else.
  const SfntTables wrapped = {{fourCharacters("CFF "), {cff.begin(), cff.end()}}};
  Program cutGlyphs = trueType, wideOffsets = cff;
  constexpr size_t lengthInEntry = 12; /* the offset of the length in an entry of the table directory */
  const Program glyphTable = bytesOf("glyf");
  // The first "glyf" in the file is the tag in the table directory. The length is four bytes, high
  // byte first, so a 1 in the second of them adds 65536 to a table of 46 bytes.
  std::search(cutGlyphs.begin(), cutGlyphs.end(), glyphTable.begin(), glyphTable.end())[lengthInEntry + 1] =
      1;
  // The fourth byte of a CFF header is offSize, which may be 1 to 4.
  wideOffsets[3] = 9;
  // Glyph 1 is the triangle, 500 high, in the TrueType programs and the square of 200 in the CFF
  // ones. Without head the font cannot be read, since that table has the units per em and the
  // format of loca; hence -1.
  const struct {
    const char* fault;
    Program program;
    long height; /* of glyph 1 */
  } cases[] = {{"glyf is longer than the file", cutGlyphs, 500},
               {"no hmtx", trianglesWithout(fourCharacters("hmtx")), 500},
               {"no hhea", trianglesWithout(fourCharacters("hhea")), 500},
               {"no head", trianglesWithout(fourCharacters("head")), -1},
               {"TrueType labeled as CFF", sfntOf(openType, triangleTables()), 500},
               {"CFF labeled as TrueType", sfntOf(trueTypeVersion, wrapped), 200},
               {"OpenType without other tables", sfntOf(openType, wrapped), 200},
               {"offSize", wideOffsets, 200}};
  for (const auto& test : cases) EXPECT_EQ(heightOf(test.program, 1), test.height) << test.fault;

  // A sound program must come out of the repair byte for byte the same.
  for (const Program& sound : {cff, trueType}) {
    Program copy = sound;
    repairFontProgram(copy);
    EXPECT_EQ(copy, sound);
  }
}

TEST(SloppyFonts, Type1ProgramsAreRepaired) {
  const ByteSpan file = findInstalledFont("Symbol")->program();
  const Program pfb(file.begin(), file.end());
  const long height = heightOf(pfb, 5);
  // Without this, programs that cannot be read would pass below, as -1 equals -1.
  ASSERT_GT(height, 0);
  Program plain(pfb.begin(), pfb.end() - 2); /* without the segment that ends a PFB file */
  repairFontProgram(plain);
  // A PFB file begins with the byte 0x80 of a segment header. A percent sign in its place shows
  // that the repair has taken the segments apart.
  ASSERT_EQ(plain[0], '%');
  // The plain program is tried as it is, with junk in front of its header, and with a header whose
  // first line breaks off after "%!".
  for (const Program& program :
       {plain, replaced(plain, "%!PS", "junk\0\n%!PS"sv), replaced(plain, "%!PS", "%!\n%")})
    EXPECT_EQ(heightOf(program, 5), height);
}

TEST(SloppyFonts, TheScaleOfACIDFontMayBeInItsFDArray) {
  /* The writer omits an identity matrix, so the top matrix is written with a 3 in place of each 1. */
  const Program program = makeFont(true, {".notdef", "A", "B", "Aacute"}, 3);
  // Both strings have four bytes, so nothing behind the matrix moves and the offsets in the
  // program stay right.
  const Program identity = replaced(program, "\x8E\x8B\x8B\x8E", "\x8C\x8B\x8B\x8C");
  // In this CID-keyed font glyphs are asked for by CID, and CID 10 is the square of 200. The top
  // matrix is now the identity, so the factor 0.001 has to come from the Font DICT.
  EXPECT_EQ(heightOf(identity, 10), 200);
  EXPECT_DOUBLE_EQ(gv::Font::fromBytes(identity, {})->width(10), 0.25);
}

TEST(SloppyFonts, GlyphsThatDependOnTheirInstructionsAreHinted) {
  /* Both change the height of the triangle's top point. */
  const std::string_view halve = "\0\xB0\1\x20\x46\xB0\x20\x63\x48\0"sv;
  const std::string_view raiseBy100Pixels = "\0\xB0\1\xB8\x19\0\x38\0"sv;
  // In the glyph, ten bytes of header and two for the end of the single contour come before the
  // instruction length. The other two are offsets in maxp, whose limits must admit the added
  // instructions.
  constexpr size_t instructionLengthOffset = 12, maxStackOffset = 24, maxInstructionsOffset = 26;
  const auto heightWithName = [&](std::string_view family, std::string_view instructions) {
    SfntTables tables = triangleTables();
    Vector<uint8_t>&glyf = tables[fourCharacters("glyf")], &maxp = tables[fourCharacters("maxp")];
    glyf[instructionLengthOffset + 1] = static_cast<uint8_t>(instructions.size());
    glyf.insert(glyf.begin() + instructionLengthOffset + 2, instructions.begin(), instructions.end());
    // Entries 0 and 1 of loca are 0 and lie before the insertion; the low bytes of entries 2 and 3
    // are at 5 and 7. Offsets are stored halved, so the instructions must have an even length: ten
    // bytes turn 15 and 23 into 20 and 28.
    for (size_t lowByte : {5, 7}) tables[fourCharacters("loca")][lowByte] += instructions.size() / 2;
    maxp[maxStackOffset + 1] = maxp[maxInstructionsOffset + 1] = 20;
    tables[fourCharacters("name")] = writeNames({{1, 0, 0, 1, String(family)}});
    return heightOf(sfntOf(trueTypeVersion, tables), 1);
  };
  // The family name is the one difference between this font and the next. Under an ordinary name
  // the instructions have no effect on the height.
  EXPECT_EQ(heightWithName("Triangles", halve), 500);
  EXPECT_EQ(heightWithName("MingLiU", halve), 250);
  EXPECT_EQ(heightWithName("MingLiU", raiseBy100Pixels), 600); /* at a size of one font unit to the pixel */
}

}  // namespace
