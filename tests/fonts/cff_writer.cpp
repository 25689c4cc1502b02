/*
 * Writes small fonts, reads them back and compares what comes out. Most tests pass one fixed
 * outline through a writer, which takes the font dictionaries first, then the glyphs, and makes
 * the font in Write. Reading a font back yields a map from glyph names to short texts, so that
 * whole fonts compare at once. Fonts that need an unusual layout are put together byte by byte,
 * with offsets that have to agree with the lengths around them. Damaged or excessive fonts must
 * end in badFontProgram and no other error.
 */
#include "fonts/cff/merge.h"
#include "fonts/cff/tables.h"
#include "fonts/cff/writer.h"
#include "fonts/font_programs.h"
#include "platform/fonts/font.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

/* Draws a triangle, the larger the higher the number, between two stems that count in turn. */
void draw(GlyphCallbacks& out, const FontGlyphInfo& info, double size, double width) {
  // Everything about a glyph goes between Begin and End. Only size and width vary, so two glyphs
  // with the same size have the same outline.
  out.Begin(info);
  out.Width(width);
  out.Stem(0, 0, 20);
  out.Move({10, 0});
  out.Line({10 + size, 0});
  // The two flags add up to the 9 in the expected summaries.
  out.Stem(stemNewHints | stemVertical, 40, 50.5);
  out.Curve({20 + size, 10}, {20, size}, {10, size});
  out.NoStems();
  out.Line({10, 0});
  out.End();
}

// A negative code leaves the glyph without one. The size is the distance draw puts between its
// points, so it tells outlines apart.
struct Letter {
  const char* name;
  int code;
  double size, width;
};

// Fills in one font dictionary, a name and FSType itself, whatever the caller passes; the other
// entries of top, such as Notice or ItalicAngle, reach the font. One of the letters has to be
// .notdef, or badFontProgram is raised.
Vector<uint8_t> makeCFF(const std::vector<Letter>& letters, FontTopDict top = {}) {
  top.FDArray.resize(1);
  top.FDArray[0].Private.BlueValues = {-15, 0, 500, 515.5};
  top.name = "ABCDEF+Test";
  top.FSType = 4;
  CffWrite writer(false);
  writer.CffWriteMergeFDs(top.FDArray);
  for (const Letter& letter : letters) {
    FontGlyphInfo info;
    info.name = letter.name;
    if (letter.code >= 0) info.codes = {static_cast<uint8_t>(letter.code)};
    draw(writer, info, letter.size, letter.width);
  }
  return writer.Write(std::move(top));
}

/* What a font says of its glyphs: "name code width points". */
struct Summary : GlyphCallbacks {
  // Sorted by name, so the order of the glyphs in the font does not affect a comparison.
  std::map<std::string, std::string> glyphs;
  // Points into the map, whose entries stay in place when others are added. Begin has to set it
  // before anything else is told.
  std::string* now = nullptr;
  Extent Begin(const FontGlyphInfo& info) override {
    // A glyph without a name goes under its CID. Two glyphs with the same name would run together
    // in one entry.
    now = &glyphs[info.name.empty() ? std::to_string(info.CID) : std::string(info.name)];
    for (uint8_t code : info.codes) *now += std::to_string(code) + ' ';
    return outline;
  }
  // Cuts the six decimals of to_string to five characters: 250 becomes "250.0" and 50.5 becomes
  // "50.50". From 10,000 on, different numbers can look alike.
  void put(double v) { *now += std::to_string(v).substr(0, 5) + ' '; }
  void Width(double w) override { put(w); }
  void Line(GlyphPoint p) override { put(p.x); }
  void Stem(uint8_t flags, double a, double b) override {
    *now += std::to_string(flags) + ':';
    put(a);
    put(b);
  }
  void NoStems() override { *now += "- "; }
};

std::map<std::string, std::string> summary(const Vector<uint8_t>& font) {
  Summary all;
  CffReadIterateGlyphs(*CffReadStartFont(font), all, true);
  return all.glyphs;
}

const Letter notdef{".notdef", -1, 5, 250}, a{"A", 65, 100, 600}, b{"B", 66, 200, 600},
    odd{"odd.alt", 200, 300, 611};

TEST(CffFonts, ComeBackAsWritten) {
  // The glyphs go in out of order, with .notdef third.
  const Vector<uint8_t> font = makeCFF({odd, b, notdef, a});
  const auto read = CffReadStartFont(font);
  EXPECT_EQ(read->top.name, "ABCDEF+Test");
  EXPECT_EQ(read->top.FSType, 4);
  EXPECT_EQ(read->top.PostScript, "");
  EXPECT_EQ(read->top.FDArray[0].Private.BlueValues, (Vector<double>{-15, 0, 500, 515.5}));
  // To read the entry of B: code 66, width 600, a stem with flags 0 from 0 to 20, the line to 10 +
  // 200 = 210, the second stem with flags 9, a dash for NoStems and the line back to 10. Moves and
  // curves leave no trace.
  EXPECT_EQ(summary(font), (std::map<std::string, std::string>{
                               {".notdef", "250.0 0:0.000 20.00 15.00 9:40.00 50.50 - 10.00 "},
                               {"A", "65 600.0 0:0.000 20.00 110.0 9:40.00 50.50 - 10.00 "},
                               {"B", "66 600.0 0:0.000 20.00 210.0 9:40.00 50.50 - 10.00 "},
                               {"odd.alt", "200 611.0 0:0.000 20.00 310.0 9:40.00 50.50 - 10.00 "}}));
  EXPECT_RAISE(err::badFontProgram, makeCFF({a, b}));
  /* Wherever a byte is wrong or the end is missing, it is read or refused. */
  for (size_t i = 0; i < font.size(); ++i) {
    Vector<uint8_t> damaged = font;
    // Each round tries two fonts: one with all bits of byte i turned over, and one that ends
    // before byte i, from the empty font up to one that lacks its last byte.
    damaged[i] ^= 0xFF;
    for (const Vector<uint8_t>& data :
         {damaged, Vector<uint8_t>(font.begin(), font.begin() + static_cast<ptrdiff_t>(i))}) {
      const BXErrorCode error = attempt([&] { summary(data); });
      EXPECT_TRUE(error == 0 || error == err::badFontProgram) << i;
    }
  }
}

TEST(CffFonts, APredefinedCharsetTakesNoRoom) {
  // In the CFF format, space followed by exclam, exclamsmall or dollaroldstyle begins one of the
  // three predefined charsets. No predefined one goes from space to B, so that font has to store
  // its own. All these names are standard strings, so a longer name does not make the font longer.
  const auto sizeWith = [](const char* first, const char* second) {
    const Vector<uint8_t> font = makeCFF({notdef, {first, 1, 100, 600}, {second, 2, 100, 600}});
    EXPECT_TRUE(summary(font).contains(first) && summary(font).contains(second)) << second;
    return font.size();
  };
  const size_t withOwnCharset = sizeWith("space", "B");
  for (const char* second : {"exclam", "exclamsmall", "dollaroldstyle"})
    EXPECT_LT(sizeWith("space", second), withOwnCharset) << second;
}

/* Offsets take more bytes from 108 and from 1132 on, which moves what they point to. */
TEST(CffFonts, OffsetsAreRightAtEverySize) {
  const auto expected = summary(makeCFF({notdef, a, odd}));
  // The notice grows by one byte a round, so the offsets behind it pass every value around both
  // limits, also where a longer offset pushes its own target further. makeCFF gets a copy, so top
  // gathers nothing but the notice.
  for (FontTopDict top; top.Notice.size() < 1200; top.Notice += 'x')
    ASSERT_EQ(summary(makeCFF({notdef, a, odd}, top)), expected) << top.Notice.size();
}

/* All glyphs of a small font can have the same long name. */
TEST(CffFonts, SharedNamesAreCounted) {
  constexpr uint32_t length = 1 << 20;
  auto make = [](uint32_t glyphs) {
    // Both offsets are worked out before anything is written. Thirty bytes of header, name and top
    // dictionary are followed by a string index of 11 bytes plus the name, and by an empty index
    // of 2. The glyph index then takes 3 bytes, 4 for each of its glyphs + 1 offsets, and one byte
    // per glyph. The checks on out.data.size() below catch a layout that no longer fits these
    // sums.
    const uint32_t charStrings = 30 + 11 + length + 2, charset = charStrings + 3 + 4 * (glyphs + 1) + glyphs;
    ByteWriter out;
    for (uint8_t byte : {1, 0, 4, 4, 0, 1, 1, 1, 2, int{'A'}, 0, 1, 1, 1, 16}) out.u8(byte);
    out.u8(29);
    out.u32(charset);
    out.u8(15);
    out.u8(29);
    out.u32(charStrings);
    out.u8(17);
    out.u8(139);
    out.u8(139);
    out.u8(18); /* an empty private dictionary */
    out.u16(1);
    out.u8(4);
    out.u32(1);
    out.u32(1 + length);
    out.data.resize(out.data.size() + length, 'n');
    out.u16(0);
    EXPECT_EQ(out.data.size(), charStrings);
    out.u16(glyphs);
    out.u8(4);
    for (uint32_t i = 0; i <= glyphs; ++i) out.u32(1 + i);
    out.data.resize(out.data.size() + glyphs, 14);
    EXPECT_EQ(out.data.size(), charset);
    out.u8(0);
    // The first glyph gets no entry, as it is .notdef by definition. All others refer to the same
    // string, the first after the 391 standard ones, which are numbered from 0.
    for (uint32_t i = 1; i < glyphs; ++i) out.u16(391);
    return std::move(out.data);
  };
  EXPECT_EQ(CffReadStartFont(make(3))->glyphs[2].name.size(), length);
  // A thousand glyphs would turn a file of about one megabyte into nearly a gigabyte of names, so
  // the reader has to refuse it.
  EXPECT_RAISE(err::badFontProgram, CffReadStartFont(make(1000)));
}

/* A font with CIDs and one square glyph. All its font dictionaries share a private one with so many entries.
 */
Vector<uint8_t> makeFontWithCIDs(std::string_view topMatrix, std::string_view matrix, uint32_t fds = 1,
                                 uint32_t entries = 1) {
  constexpr uint8_t square[] = {139, 139, 21, 248, 136, 248, 136, 252, 136, 6, 14}; /* 500 units */
  uint32_t charStrings = 0, fdSelect = 0, fdArray = 0, privateDict = 0;
  ByteWriter out;
  // The offsets stand before what they point to, so the first round writes zeros and only notes
  // the positions. Each offset takes four bytes whatever its value, so the second round has the
  // same layout and writes the right ones. An offset of varying length would break this.
  for (int round = 0; round < 2; ++round) {
    out = {};
    for (uint8_t byte : {1, 0, 4, 4, 0, 1, 1, 1, 2, int{'A'}, 0, 1, 1, 1}) out.u8(byte);
    // Offsets in an index count from 1, so the end is one more than the length: 5 bytes below, the
    // matrix, 6 for the glyph offset and 7 for each of the other two. Another entry in the top
    // dictionary has to be added here as well.
    out.u8(static_cast<uint32_t>(1 + 5 + topMatrix.size() + 6 + 7 + 7));
    for (uint8_t byte : {139, 139, 139, 12, 30}) out.u8(byte);
    out.text(topMatrix);
    out.u8(29);
    out.u32(charStrings);
    out.u8(17);
    out.u8(29);
    out.u32(fdSelect);
    out.u16(0x0C25);
    out.u8(29);
    out.u32(fdArray);
    out.u16(0x0C24);
    out.u32(0); /* no strings and subroutines */
    charStrings = static_cast<uint32_t>(out.data.size());
    writeCffIndex(out, {square});
    fdSelect = static_cast<uint32_t>(out.data.size());
    out.u16(0);
    fdArray = static_cast<uint32_t>(out.data.size());
    ByteWriter fd;
    fd.text(matrix);
    fd.u8(29);
    // The size of the private dictionary; the loop at the end writes two bytes for each entry.
    fd.u32(2 * entries);
    fd.u8(29);
    fd.u32(privateDict);
    fd.u8(18);
    // The spans all refer to the same bytes, so the dictionaries are equal and point to one
    // private dictionary.
    writeCffIndex(out, Vector<ByteSpan>(fds, fd.data));
    privateDict = static_cast<uint32_t>(out.data.size());
    for (uint32_t i = 0; i < entries; ++i) {
      out.u8(139);
      out.u8(20);
    }
  }
  return std::move(out.data);
}

/* The matrices of a font and of its parts can share the scaling in several ways. */
TEST(CffFonts, GlyphsKeepTheirSize) {
  const std::string one = "\x8c\x8b\x8b\x8c\x8b\x8b\x0c\x07",
                    thousandth = "\x1e\xa0\x01\xff\x8b\x8b\x1e\xa0\x01\xff\x8b\x8b\x0c\x07",
                    half = "\x1e\x5c\x4f\x8b\x8b\x1e\x5c\x4f\x8b\x8b\x0c\x07",
                    halfOfOne = "\x1e\xa5\xff\x8b\x8b\x1e\xa5\xff\x8b\x8b\x0c\x07";
  // The size is 500 units times both matrices together. An empty text leaves a matrix out; with
  // neither, the usual thousandth applies and gives 500 / 1000 = 0.5.
  struct {
    std::string top, part;
    double size;
  } cases[] = {
      {"", "", 0.5},     {one, thousandth, 0.5}, {thousandth, one, 0.5}, {thousandth, "", 0.5},
      {one, half, 0.25}, {half, "", 0.25},       {"", half, 0.25},       {halfOfOne, thousandth, 0.25}};
  for (const auto& test : cases) {
    const Vector<uint8_t> font = makeFontWithCIDs(test.top, test.part),
                          subset = CffSubset(*CffReadStartFont(font), {}, true);
    const gv::FontRef made = gv::Font::fromBytes({subset.begin(), subset.end()}, {});
    ASSERT_TRUE(made);
    EXPECT_NEAR(made->box(0).x1, test.size, 1e-6) << &test - cases;
  }
}

TEST(CffFonts, FontDictionariesMayLookAlike) {
  // One entry read 256 times is little work; 100,000 entries would make 25.6 million.
  EXPECT_EQ(CffReadStartFont(makeFontWithCIDs("", "", 256))->top.FDArray.size(), 256u);
  EXPECT_RAISE(err::badFontProgram,
               CffReadStartFont(makeFontWithCIDs("", "", 256, 100000))); /* each would be read anew */

  FontTopDict top;
  top.FDArray.resize(2);
  top.FDArray[1].Private.StdHW = 50; /* under the same name, which is none */
  CffWrite writer(true);
  // The second round hands over the same dictionaries and glyphs again, as a second subset of the
  // font would. They must merge into two dictionaries, not four.
  for (int font = 0; font < 2; ++font) {
    writer.CffWriteMergeFDs(top.FDArray);
    for (uint8_t i = 0; i < 2; ++i) {
      FontGlyphInfo info;
      info.CID = info.FD = i;
      draw(writer, info, 100, 200);
    }
  }
  // A dictionary that differs from the one already taken in its place is refused, and the writer
  // can still be used afterwards.
  top.FDArray[1].Private.StdHW = 51;
  EXPECT_RAISE(err::badFontProgram, writer.CffWriteMergeFDs(top.FDArray));
  // top says 51 by now, but the font must have the 50 that was merged.
  const Vector<uint8_t> data = writer.Write(top);
  const auto read = CffReadStartFont(data);
  ASSERT_EQ(read->top.FDArray.size(), 2u);
  EXPECT_EQ(read->top.FDArray[read->glyphs[1].FD].Private.StdHW, 50);
}

/* Only the last of several moves counts, whatever directions they have. */
TEST(CffFonts, MovesGoWhereTheyShould) {
  struct Points : GlyphCallbacks {
    std::vector<double> all;
    void Move(GlyphPoint p) override { all.insert(all.end(), {p.x, p.y}); }
    void Line(GlyphPoint p) override { all.insert(all.end(), {p.x, p.y}); }
  };
  struct Writer : CharstringWriter {
    Vector<uint8_t> made;
    void Store(const FontGlyphInfo&, double, Vector<uint8_t> charstring) override {
      made = std::move(charstring);
    }
  } writer;
  const FontGlyphInfo info;
  writer.Begin(info);
  // These go sideways, up and both ways, each of which has an operator of its own. Coordinates in
  // a charstring are relative, so the one move that remains must cover the whole way to 30 40.
  for (GlyphPoint p : {GlyphPoint{5, 0}, {5, 7}, {9, 11}, {9, 12}, {20, 12}, {30, 40}}) writer.Move(p);
  writer.Line({31, 42});
  writer.End();
  Points points;
  T2ParseGlyph(writer.made, {}, points);
  EXPECT_EQ(points.all, (std::vector<double>{30, 40, 31, 42}));
}

TEST(CffFonts, TakeAllTheyCan) {
  /* Every code has a glyph, and one glyph has more stems than a charstring can have. */
  CffWrite writer(false);
  writer.CffWriteMergeFDs(Vector<FontFDDict>(1));
  // Glyph 0 is .notdef, and glyph i has code i - 1, which uses up all 256 codes.
  for (int i = 0; i <= 256; ++i) {
    const std::string name = i == 0 ? ".notdef" : "g" + std::to_string(i);
    FontGlyphInfo info;
    info.name = name;
    if (i > 0) info.codes = {static_cast<uint8_t>(i - 1)};
    writer.Begin(info);
    for (int stem = 0; stem < (i == 7 ? 200 : 0); ++stem) writer.Stem(0, 10 * stem, 10 * stem + 5);
    writer.Move({1, 2});
    writer.Line({3, 4});
    writer.End();
  }
  const Vector<uint8_t> data = writer.Write({});
  const auto read = CffReadStartFont(data);
  ASSERT_EQ(read->glyphs.size(), 257u);
  for (size_t i = 1; i <= 256; ++i)
    EXPECT_EQ(read->glyphs[i].codes, Vector<uint8_t>{static_cast<uint8_t>(i - 1)});
  // Type 2 charstrings allow 96 stems. The last one told must therefore be number 95 counted from
  // 0, at 10 * 95 = 950, with its numbers right after the last colon.
  EXPECT_EQ(summary(data)["g7"].find("950.0 955.0"), summary(data)["g7"].rfind(':') + 1);
}

TEST(CffFonts, SubsetsBecomeOneFont) {
  const Vector<uint8_t> first = makeCFF({notdef, a}), second = makeCFF({notdef, a, b, odd});
  // The result is empty if the two fonts do not fit together.
  auto merge = [&](const Vector<uint8_t>& x, const Vector<uint8_t>& y) {
    return MergeCFFFontPrograms(*BXMemReadStmNew(x.data(), x.size()), *BXMemReadStmNew(y.data(), y.size()),
                                "GHIJKL+Both");
  };
  const IOStm merged = merge(first, second);
  ASSERT_TRUE(merged);
  Vector<uint8_t> data(merged->Length());
  merged->Read(data.data(), data.size());
  // The second font has all glyphs of the first, so the merged one must equal it.
  EXPECT_EQ(summary(data), summary(second));
  EXPECT_EQ(CffReadStartFont(data)->top.name, "GHIJKL+Both");

  EXPECT_FALSE(merge(first, makeCFF({notdef, {"A", 65, 101, 600}}))); /* another outline */
  EXPECT_FALSE(merge(first, makeCFF({notdef, {"B", 65, 100, 600}}))); /* its code means B */
  FontTopDict slanted;
  slanted.ItalicAngle = -12;
  EXPECT_FALSE(merge(first, makeCFF({notdef, b}, slanted)));
  /* A glyph can have a code in either font. */
  EXPECT_TRUE(merge(first, makeCFF({notdef, {"A", 1, 100, 600}})));
}

TEST(CffFonts, GlyphsKeepTheirNumbersAsCIDs) {
  const Vector<uint8_t> font = makeCFF({notdef, a, b, odd});
  // Only glyph 2 is asked for, but .notdef comes along. B keeps its number 2 as CID and loses its
  // name and code, so its summary starts with the width.
  const Vector<uint8_t> subset = CffSubset(*CffReadStartFont(font), {2}, true, "XXXXXX+Sub");
  EXPECT_TRUE(CffReadStartFont(subset)->top.cidKeyed);
  EXPECT_EQ(summary(subset),
            (std::map<std::string, std::string>{{"0", "250.0 0:0.000 20.00 15.00 9:40.00 50.50 - 10.00 "},
                                                {"2", "600.0 0:0.000 20.00 210.0 9:40.00 50.50 - 10.00 "}}));
  /* Two glyphs can have one name. The writer refuses that, so one is made in a finished font. */
  Vector<uint8_t> twice = makeCFF({notdef, {"odd.alt", -1, 100, 600}, {"odd.alu", -1, 200, 600}});
  const std::string_view other = "odd.alu";
  const auto at = std::search(twice.begin(), twice.end(), other.begin(), other.end());
  ASSERT_NE(at, twice.end());
  // Turns "odd.alu" into a second "odd.alt". The length stays the same, so all offsets remain
  // right.
  at[6] = 't';
  EXPECT_EQ(CffReadStartFont(CffSubset(*CffReadStartFont(twice), {1, 2}, false))->glyphs.size(), 3u);
}

}  // namespace
