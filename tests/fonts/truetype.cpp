/*
 * Builds tiny TrueType fonts in memory, sends them through the library's reading, subsetting,
 * merging, renaming and writing, and compares the bytes that come out. makeTrueType turns outlines
 * and a code map into a font file, SfntReadStartFont opens such bytes again, and glyphOf picks one
 * outline out of them. Apart from one composite glyph the outlines are plain letters and dots, so
 * a lost or mixed-up glyph shows at once. Damaged or oversized fonts have to end in
 * badFontProgram, or in false where a file is written.
 */
#include "fonts/sfnt/truetype.h"

#include <unistd.h>

#include <filesystem>

#include "fonts/font_programs.h"
#include "fonts/sfnt/cmap_table.h"
#include "fonts/sfnt/name_table.h"
#include "raises.h"
#include "support/files/file_classes.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

Vector<uint8_t> words(std::initializer_list<uint32_t> values) {
  ByteWriter out;
  for (uint32_t value : values) out.u16(value);
  return std::move(out.data);
}

struct Parts {
  std::vector<std::string> glyphs; /* bytes; an empty one has no outline */
  CodeMap codes;
  bool symbols = false;
};

// Outlines need an even length, because loca stores offsets divided by two and an odd byte would
// be lost. head stays zero but for one byte, which also leaves its loca format at 0, the short
// one.
Vector<uint8_t> makeTrueType(const Parts& parts) {
  SfntTables tables;
  tables[fourCharacters("head")] = Vector<uint8_t>(54);
  // Byte 9 lies in the checksum adjustment, bytes 8 to 11 of head. The writer has to disregard
  // what stood there, or the file would not add up.
  tables[fourCharacters("head")][9] = static_cast<uint8_t>(parts.glyphs.size()); /* an old checksum */
  tables[fourCharacters("maxp")] = words({1, 0, static_cast<uint32_t>(parts.glyphs.size())});
  // One entry more than there are glyphs: 0, then the end of each, which is also the start of the
  // next. "ab" and "cdef" give 0, 1, 3. The reference is held while glyf is added, so the
  // container must not move its elements.
  Vector<uint8_t>& loca = tables[fourCharacters("loca")] = words({0});
  Vector<uint8_t>& glyf = tables[fourCharacters("glyf")];
  for (const std::string& glyph : parts.glyphs) {
    glyf.insert(glyf.end(), glyph.begin(), glyph.end());
    const Vector<uint8_t> offset = words({static_cast<uint32_t>(glyf.size() / 2)});
    loca.insert(loca.end(), offset.begin(), offset.end());
  }
  CmapTable cmap;
  cmap.windowsEncoding = parts.symbols ? 0 : 1;
  cmap.windows = parts.codes;
  cmap.macintoshFormat = 0;
  tables[fourCharacters("cmap")] = writeCmap(cmap);
  tables[fourCharacters("name")] = writeNames({{1, 0, 0, 0, "(c)"}, {3, 1, 0x409, 4, "old"}});
  return SfntWriteFont(0x00010000, std::move(tables));
}

// The end comes from the entry after the glyph's own, so glyph must be below the glyph count.
// Equal entries give an empty string, a glyph without an outline.
std::string glyphOf(const Vector<uint8_t>& font, size_t glyph) {
  const SfntReadCtx sfnt = SfntReadStartFont(font);
  const ByteSpan loca = sfnt.Table(fourCharacters("loca")), glyf = sfnt.Table(fourCharacters("glyf"));
  const size_t begin = 2 * u16At(loca, 2 * glyph), end = 2 * u16At(loca, 2 * glyph + 2);
  return {glyf.begin() + static_cast<ptrdiff_t>(begin), glyf.begin() + static_cast<ptrdiff_t>(end)};
}

TEST(Sfnt, FilesAddUp) {
  const Vector<uint8_t> font = makeTrueType({{"ab", "cdef"}, {{65, 1}}});
  uint32_t sum = 0;
  // The sum wraps at 32 bits. Each step reads four bytes, so the file has to be padded to a
  // multiple of four.
  for (size_t i = 0; i < font.size(); i += 4) sum += u32At(font, i);
  EXPECT_EQ(sum, 0xB1B0AFBA);
  const SfntReadCtx sfnt = SfntReadStartFont(font);
  // The largest power of two in six is 4: 4 * 16 = 64, its logarithm is 2, and 6 * 16 - 64 = 32.
  EXPECT_EQ(u16At(font, 6), 64); /* six tables: search range, selector, rest */
  EXPECT_EQ(u16At(font, 8), 2);
  EXPECT_EQ(u16At(font, 10), 32);
  EXPECT_EQ(sfnt.Table(fourCharacters("glyf")).size(), 6u);
  EXPECT_FALSE(SfntFindTable(sfnt, fourCharacters("post")));

  // By tag the tables run cmap, glyf, head, loca, maxp, name, and maxp takes six bytes here. A cut
  // behind it touches only padding and names, which a subset can do without; an earlier one has to
  // raise.
  for (size_t cut = 0; cut < font.size(); ++cut) {
    const BXErrorCode error =
        attempt([&] { TrueTypeSubset(SfntReadStartFont(ByteSpan(font).first(cut)), {1}); });
    EXPECT_EQ(error, cut < SfntFindTable(sfnt, fourCharacters("maxp"))->offset + 6 ? err::badFontProgram : 0)
        << cut; /* names do not matter */
  }
}

TEST(Sfnt, CodesComeBack) {
  CmapTable cmap;
  cmap.hasUnicode = true;
  // Glyphs seven apart rule out one delta for 0x20 to 0x22, while 0x30 and 0x31 get 336 and 337
  // and can share one. For 0xFFFE the product wraps to 0xFFF2.
  for (uint16_t code : {0x20, 0x21, 0x22, 0x30, 0xFFFE}) cmap.unicode[code] = static_cast<uint16_t>(code * 7);
  cmap.unicode[0x31] = static_cast<uint16_t>(0x30 * 7 + 1);
  cmap.macintoshFormat = 6;
  cmap.macintosh = {{40, 300}, {45, 2}};
  const CmapTable read = readCmap(writeCmap(cmap));
  EXPECT_EQ(read.unicode, cmap.unicode);
  EXPECT_EQ(read.macintosh, cmap.macintosh);
  EXPECT_EQ(read.windowsEncoding, -1);

  /* Too many segments for the format's 16-bit length. */
  cmap.unicode.clear();
  // Codes seven apart with the same glyph cannot share a segment. That makes 9326 segments of 8
  // bytes, 74608 in all, where the length field ends at 65535.
  for (uint32_t code = 0; code < 0xFF00; code += 7) cmap.unicode[static_cast<uint16_t>(code)] = 1;
  EXPECT_RAISE(err::badFontProgram, writeCmap(cmap));
  /* Segments that go back. */
  EXPECT_RAISE(err::badFontProgram, readCmap(words({0,  1,  3,      1, 0,  12, 4,      40, 0, 6, 0, 0, 0,
                                                    50, 40, 0xFFFF, 0, 40, 30, 0xFFFF, 0,  0, 1, 0, 0, 0})));
}

/* Small fonts whose parts share their bytes, so that a copy of each part would take all memory. */
TEST(Sfnt, PartsThatShareBytesAreCounted) {
  ByteWriter font;
  // A header for 400 tables, each claiming the same megabyte from offset 0. One by one they lie
  // inside the file; only their sum, 400 MB, is too much.
  for (uint32_t word : {1u, 0u, 400u, 0u, 0u, 0u}) font.u16(word);
  for (uint32_t tag = 0; tag < 400; ++tag)
    for (uint32_t field : {tag, 0u, 0u, 1u << 20}) font.u32(field);
  font.data.resize(1 << 20);
  EXPECT_RAISE(err::badFontProgram, SfntReadStartFont(font.data));

  ByteWriter names;
  for (uint32_t word : {0u, 1000u, 0u}) names.u16(word);
  for (int i = 0; i < 1000; ++i)
    for (uint32_t word : {3u, 1u, 0x409u, 4u, 60000u, 0u}) names.u16(word);
  names.data.resize(60000);
  EXPECT_RAISE(err::badFontProgram, readNames(names.data));

  /* A directory with one table under the same tag many times, and glyphs that lie over each other. */
  const Vector<uint8_t> sound = makeTrueType({{"aa", "bb"}, {{65, 1}}});
  Vector<uint8_t> twice = sound;
  // Directory entries take 16 bytes from byte 12 on, so this writes the first tag over the second.
  std::copy_n(twice.begin() + 12, 4, twice.begin() + 28);
  EXPECT_EQ(SfntReadStartFont(twice).tables.size(), SfntReadStartFont(sound).tables.size() - 1);
  // Overwrites the low bytes of successive loca words, hence the start one byte in and the steps
  // of two. Untouched they are 0, 1, 2, 3.
  auto withOffsets =
      [&](std::initializer_list<uint8_t>
              halves) { /* of three glyphs */
                        Vector<uint8_t> font = makeTrueType({{"aa", "bb", "cc"}, {{65, 1}}});
                        size_t place =
                            SfntFindTable(SfntReadStartFont(font), fourCharacters("loca"))->offset + 1;
                        for (uint8_t half : halves) {
                          font[place] = half;
                          place += 2;
                        }
                        return font;
      };
  // Glyphs 0 and 2 both cover all six bytes, which is refused though only glyph 0 is asked for. In
  // the next case glyph 2 merely runs backwards, from 4 to 0, and glyph 1 can still be taken.
  EXPECT_RAISE(err::badFontProgram, TrueTypeSubset(SfntReadStartFont(withOffsets({0, 3, 0, 3})), {0}));
  EXPECT_EQ(glyphOf(TrueTypeSubset(SfntReadStartFont(withOffsets({0, 1, 2, 0})), {1}), 1), "bb");

  ByteWriter codes; /* each table has a meaning for every code */
  codes.u16(0);
  codes.u16(1000);
  for (int i = 0; i < 1000; ++i) {
    codes.u16(3);
    codes.u16(1);
    codes.u32(4 + 8 * 1000);
  }
  // One format 4 segment from 0 to 0xFFFE with delta 1. It gives a glyph to 65535 codes, and a
  // thousand records point to it: over 65 million entries if each were read.
  for (uint32_t word : {4u, 24u, 0u, 2u, 0u, 0u, 0u, 0xFFFEu, 0u, 0u, 1u, 0u}) codes.u16(word);
  EXPECT_RAISE(err::badFontProgram, readCmap(codes.data));
}

TEST(TrueType, SubsetsBecomeOneFont) {
  // Both fonts number their glyphs alike and leave empty what they lack. Merging fills the gaps of
  // one from the other; what both have, glyph 3 and code 67, must be equal.
  const Vector<uint8_t> a = makeTrueType({{"..", "aaaa", "", "cc", "", "", "", ""}, {{65, 1}, {67, 3}}});
  const Vector<uint8_t> b = makeTrueType({{"..", "", "bbbb", "cc", "", "", "", ""}, {{66, 2}, {67, 3}}});
  const Vector<uint8_t> merged = TTFMergeFonts(SfntReadStartFont(a), SfntReadStartFont(b));
  EXPECT_EQ(glyphOf(merged, 1), "aaaa");
  EXPECT_EQ(glyphOf(merged, 2), "bbbb");
  EXPECT_EQ(glyphOf(merged, 3), "cc");
  EXPECT_EQ(readCmap(SfntReadStartFont(merged).Table(fourCharacters("cmap"))).windows,
            (CodeMap{{65, 1}, {66, 2}, {67, 3}}));

  // Each of these differs from the first font in one way that rules out merging; the last two have
  // a symbol encoding, and two glyphs instead of eight.
  for (const Parts& other :
       {Parts{{"..", "AAAA", "", "cc", "", "", "", ""}, {{65, 1}}}, /* another outline */
        Parts{{"..", "aaaa", "", "cc", "", "", "", ""}, {{65, 3}}}, /* another meaning */
        Parts{{"..", "aaaa", "", "cc", "", "", "", ""}, {{65, 1}}, true}, Parts{{"..", "aaaa"}, {{65, 1}}}})
    EXPECT_RAISE(err::badFontProgram,
                 TTFMergeFonts(SfntReadStartFont(a), SfntReadStartFont(makeTrueType(other))));

  /* With a new name, too, equal codes stay as they are: none at all, or of a kind that is not merged. */
  for (const Vector<uint8_t>& codes :
       {Vector<uint8_t>(), words({0, 1, 3, 10, 0, 12, 12, 0, 0, 16, 0, 0, 0, 0})}) {
    auto withCodes = [&](const Vector<uint8_t>& font) {
      const SfntReadCtx sfnt = SfntReadStartFont(font);
      SfntTables tables;
      for (const SfntTableEntry& entry : sfnt.tables)
        if (const ByteSpan data = sfnt.Table(entry.tag); entry.tag != fourCharacters("cmap"))
          tables[entry.tag].assign(data.begin(), data.end());
      if (!codes.empty()) tables[fourCharacters("cmap")] = codes;
      return SfntWriteFont(sfnt.version, std::move(tables));
    };
    const Vector<uint8_t> first = withCodes(a), second = withCodes(b);
    const Vector<uint8_t> named = TTFMergeFonts(SfntReadStartFont(first), SfntReadStartFont(second), "New");
    const ByteSpan kept = SfntReadStartFont(named).Table(fourCharacters("cmap"));
    EXPECT_EQ(Vector<uint8_t>(kept.begin(), kept.end()), codes);
    // The comparison above cannot tell a missing table from an empty one, so this checks that no
    // cmap was added.
    EXPECT_EQ(SfntFindTable(SfntReadStartFont(named), fourCharacters("cmap")) != nullptr, !codes.empty());
    EXPECT_EQ(glyphOf(named, 2), "bbbb");
  }

  /* Two halves that together are too long for short offsets. */
  const std::string half(70000, 'x');
  // A short offset reaches 2 * 65535 = 131070 bytes. One half of 70000 fits, both together do not.
  EXPECT_RAISE(err::badFontProgram, TTFMergeFonts(SfntReadStartFont(makeTrueType({{half, "", "", ""}, {}})),
                                                  SfntReadStartFont(makeTrueType({{"", half, "", ""}, {}}))));

  /* Renumbered subsets: the space of the first is a letter in the second. */
  EXPECT_RAISE(
      err::badFontProgram,
      TTFMergeFonts(SfntReadStartFont(makeTrueType({{"..", "aa", "", "cc"}, {{65, 1}, {32, 2}}})),
                    SfntReadStartFont(makeTrueType({{"..", "aa", "bb", "cc"}, {{65, 1}, {66, 2}}}))));

  /* Symbol codes at 0xF000 and at 0 are the same ones for a viewer. */
  EXPECT_RAISE(
      err::badFontProgram,
      TTFMergeFonts(SfntReadStartFont(makeTrueType({{"..", "aa", "", "", "", ""}, {{0xF041, 1}}, true})),
                    SfntReadStartFont(makeTrueType({{"..", "", "bb", "", "", ""}, {{0x41, 2}}, true}))));
}

TEST(TrueType, OurOwnSubsetsMergeWithTheirMetrics) {
  // Five glyphs but four advance widths: hmtx holds four pairs and then a lone side bearing for
  // glyph 4, which takes its advance from the last pair.
  const auto withMetrics = [](Vector<uint8_t> metrics) {
    const Vector<uint8_t> font = makeTrueType({{"..", "aa", "bb", "cc", "dd"}, {{65, 1}}});
    const SfntReadCtx sfnt = SfntReadStartFont(font);
    SfntTables tables;
    for (const SfntTableEntry& entry : sfnt.tables) tables[entry.tag] = FontStmCopyTable(sfnt, entry.tag);
    tables[fourCharacters("hhea")] = Vector<uint8_t>(36);
    tables[fourCharacters("hhea")].back() = 4; /* entries with an advance width */
    tables[fourCharacters("hmtx")] = std::move(metrics);
    return SfntWriteFont(sfnt.version, std::move(tables));
  };
  const auto subset = [](const Vector<uint8_t>& font, const Vector<uint16_t>& glyphs) {
    return TrueTypeSubset(SfntReadStartFont(font), glyphs);
  };
  const auto merge = [](const Vector<uint8_t>& a, const Vector<uint8_t>& b) {
    return TTFMergeFonts(SfntReadStartFont(a), SfntReadStartFont(b));
  };
  const Vector<uint8_t> font = withMetrics(words({500, 0, 510, 1, 520, 2, 530, 3, 4}));
  // Glyph 4 needs the advance 530 that is stored with glyph 3, so that pair survives although
  // nobody asked for glyph 3. Glyph 2 is in neither subset and stays 0, 0.
  const Vector<uint8_t> merged = merge(subset(font, {1}), subset(font, {4}));
  EXPECT_EQ(FontStmCopyTable(SfntReadStartFont(merged), fourCharacters("hmtx")),
            words({500, 0, 510, 1, 0, 0, 530, 3, 4}));
  EXPECT_EQ(glyphOf(merged, 1) + glyphOf(merged, 4), "aadd");

  // Glyph 1 has the same outline in both subsets but advances 510 in one and 999 in the other, so
  // neither can win.
  const Vector<uint8_t> wider = withMetrics(words({500, 0, 999, 1, 520, 2, 530, 3, 4}));
  EXPECT_RAISE(err::badFontProgram, merge(subset(font, {1}), subset(wider, {1, 4})));
}

TEST(TrueType, FontsGetNewNames) {
  const Vector<uint8_t> font = makeTrueType({{"..", "aa"}, {{65, 1}}});
  const Vector<uint8_t> renamed = TrueTypeRename(SfntReadStartFont(font), "New-Bold");
  std::map<int, std::string> windows;
  for (const NameRecord& record : readNames(SfntReadStartFont(renamed).Table(fourCharacters("name"))))
    if (record.platform == 3) windows[record.nameID] = record.text;
  // Name 1 gets the part before the hyphen, name 4 the whole. The text is UTF-16 with the high
  // byte first, so the lengths are given: a plain literal would end at its first zero.
  EXPECT_EQ(windows[1], std::string("\0N\0e\0w", 6));
  EXPECT_EQ(windows[4], std::string("\0N\0e\0w\0-\0B\0o\0l\0d", 16));
  EXPECT_EQ(readNames(SfntReadStartFont(renamed).Table(fourCharacters("name")))[0].text, "(c)");
  EXPECT_RAISE(err::badFontProgram,
               TrueTypeRename(SfntReadStartFont(makeTrueType({{"..", "aa"}, {{65, 1}}, true})), "New"));
}

TEST(TrueType, RenamedFontsBecomeFiles) {
  namespace fs = std::filesystem;
  const fs::path path = fs::temp_directory_path() / ("renamed-" + std::to_string(getpid()) + ".ttf");
  auto write = [&](const Vector<uint8_t>& font) {
    return WriteRenamedTrueTypeStream(*BXMemReadStmNew(font.data(), font.size()), "New", path.c_str());
  };
  const Vector<uint8_t> font = makeTrueType({{"..", "aa"}, {{65, 1}}});
  // The header and six directory entries take 12 + 6 * 16 = 108 bytes, so 100 bytes end inside the
  // directory. No file may be left behind.
  EXPECT_FALSE(write({font.begin(), font.begin() + 100}));
  EXPECT_FALSE(fs::exists(path));
  ASSERT_TRUE(write(font));
  EXPECT_EQ(fs::file_size(path), TrueTypeRename(SfntReadStartFont(font), "New").size());
  { /* What somebody else has open stays as it is. */
    const File file =
        File::Open(PathName(BXPathFromPlatformPath(path.c_str()), BXGetDefaultFileSys(), false, true),
                   kBXFileRead | kBXFileWrite);
    EXPECT_FALSE(write(font));
    EXPECT_TRUE(fs::exists(path));
  }
  fs::remove(path);
}

TEST(TrueType, SubsetsKeepWhatGlyphsAreMadeOf) {
  // A contour count of -1 and an empty box, then two components: flag 0x20 says that another
  // follows, and the glyph numbers are 1 and 2. The lengths keep the zero bytes.
  std::string composite = std::string("\xff\xff\0\0\0\0\0\0\0\0", 10) + std::string("\0\x20\0\1\0\0", 6) +
                          std::string("\0\0\0\2\0\0", 6);
  const Vector<uint8_t> subset =
      TrueTypeSubset(SfntReadStartFont(makeTrueType({{"..", "aa", "bb", "cc", composite}, {}})), {4});
  // Asking for glyph 4 brings in its components 1 and 2, and glyph 0 as well; glyph 3 becomes
  // empty. Numbers do not shift, so the composite's bytes can stay as they are.
  EXPECT_EQ(glyphOf(subset, 0) + glyphOf(subset, 1) + glyphOf(subset, 2) + glyphOf(subset, 3), "..aabb");
  EXPECT_EQ(glyphOf(subset, 4), composite);
}

}  // namespace
