/* How far codes move the pen. */
#include "font_doc.h"

using namespace tovk;
using namespace std::literals;

namespace {

// Widths count in thousandths: 500 and 600.5 give 1.1005. Codes outside FirstChar to LastChar take
// MissingWidth, so "@D" gives 2 * 0.25, but a code inside the range that the array is too short
// for gets 0. Type 3 widths go through the font matrix with its translation: 1024 * 0.001 + 10 =
// 11.024.
TEST(FontWidths, OfSimpleFonts) {
  const std::string face = "/Subtype/Type1/BaseFont/Face" + descriptor(32, "/MissingWidth 250");
  const std::string type3 = "/Subtype/Type3/FirstChar 65/LastChar 65/Widths[1024]/FontMatrix";
  const struct {
    std::string entries;
    std::string_view text;
    float width;
    Notes notes = {};
  } cases[] = {
      {face + "/FirstChar 65/LastChar 67/Widths[500 600.5]", "AB", 1.1005f},
      {face + "/FirstChar 65/LastChar 67/Widths[500 600]", "C", 0},
      {face + "/FirstChar 65/LastChar 67/Widths[500 600]", "@D", 0.5f},
      {face + "/FirstChar 65.0/LastChar 66.0/Widths[500 600]", "B", 0.6f},
      {face + "/FirstChar 10/LastChar 5/Widths[1]", "A", 0.667f, {err::badFontWidths}},
      {face + "/FirstChar 65/LastChar 300/Widths[1]", "A", 0.667f, {err::badFontWidths}},
      {"/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding", "i\x80'", 0.222f + 0.556f + 0.191f},
      {"/Subtype/Type1/BaseFont/Helvetica", "'", 0.222f},
      {"/Subtype/TrueType/BaseFont/TimesNewRoman,Bold/Encoding<</Differences[1/W]>>", "\1", 1},
      {"/Subtype/TrueType/BaseFont/CourierNew", "i\1", 1.2f},
      {"/Subtype/Type1/BaseFont/Symbol", "a", 0.631f},
      {"/Subtype/Type1/BaseFont/ZapfDingbats/Encoding/WinAnsiEncoding", "4", 0.846f},
      {type3 + "[0.00048828125 0 0 0.00048828125 0 0]", "A", 0.5f},
      {type3 + "[0.001 0 0 -0.001 10 0]", "A", 11.024f},
      {type3 + "[0.001 0 0 0.001 0]", "A", 0.667f, {err::badType3Font}}};
  for (const auto& test : cases) {
    const FontDoc doc(test.entries);
    EXPECT_NEAR(doc.advance(test.text), test.width, 1e-5) << test.entries;
    // The notes count as much as the width: a case without any must be read without complaint.
    EXPECT_EQ(doc.notes(), test.notes) << test.entries;
  }
}

// The first entry that covers a CID wins: in the second case 5 keeps 1 although 3 to 9, 0 to 12
// and a second 5 follow. Ranges are clipped to 0 to 65535, and one that runs backwards, 9 to 8, is
// passed over. What no entry covers gets DW, or 1000 without one. A damaged end leaves a note but
// keeps what was read before it.
TEST(FontWidths, OfCIDs) {
  const struct {
    std::string entries;
    std::vector<std::pair<uint16_t, int>> widths;
    Notes notes = {};
  } cases[] = {
      {"/W[1[500 600]10 20 700]/DW 900", {{0, 900}, {1, 500}, {2, 600}, {3, 900}, {20, 700}, {21, 900}}},
      {"/W[5[1]7[2]3 9 3 0 12 4 5[9]]", {{2, 4}, {4, 3}, {5, 1}, {6, 3}, {7, 2}, {9, 3}, {10, 4}}},
      {"/W[65530 99999 500 -9 0 7 9 8 1]", {{65535, 500}, {0, 7}, {8, 1000}}},
      {"/W[1[null 600]]", {{1, 1000}, {2, 600}}},
      {"/W[1[99999]]", {{1, 32768}}, {err::badFontWidths}},
      {"/W[1[500]2]/DW 300", {{1, 500}, {2, 300}}, {err::badFontWidths}},
      {"/DW2[900]/DW 300/W[2[500]]", {{1, 300}, {2, 500}}, {err::badFontWidths}}};
  for (const auto& test : cases) {
    const FontDoc doc(type0("/Identity-H", "Identity", test.entries));
    // Identity-H takes two bytes a code, high byte first, and the code is the CID.
    for (const auto& [cid, width] : test.widths)
      EXPECT_FLOAT_EQ(doc.advance(std::string{char(cid >> 8), char(cid)}), width / 1000.0f)
          << test.entries << cid;
    EXPECT_EQ(doc.notes(), test.notes) << test.entries;
  }
}

// Even CIDs get width 1 first, so the 80000 full ranges after them can only fill the odd ones with
// 500. That leaves 65536 ranges of one CID each; going through every CID of every range would take
// over five billion steps.
TEST(FontWidths, RangesAreNotExpanded) {
  std::string array;
  for (int cid = 0; cid < 65536; cid += 2) array += std::to_string(cid) + "[1]";
  for (int i = 0; i < 80000; ++i) array += "0 65535 500 ";
  const FontDoc doc(type0("/Identity-H", "Identity", "/W[" + array + "]"));
  EXPECT_FLOAT_EQ(doc.advance("\0\2\0\3"sv), 0.501f);
  EXPECT_EQ(PDFontFindOrMakeWidthsRec(doc.font()).cidFonts()[0].wTable->ranges.size(), 65536u);
}

TEST(FontWidths, FontsShareWhatTheyReadFromOneObjectUntilItChanges) {
  const std::string entries = type0("4 0 R", "Identity", "/W 5 0 R");
  const FontDoc doc(entries, {{4, streamOf("1 begincidrange <00> <FF> 0 endcidrange")},
                              {5, "[1[100]]"},
                              {6, "<<" + entries + ">>"},
                              {7, "<<" + entries + ">>"}});
  const PDFontWidthsRec& first = PDFontFindOrMakeWidthsRec(doc.font());
  const PDFontWidthsRec& second = PDFontFindOrMakeWidthsRec(doc.font(6));
  // Equal pointers, not just equal contents: both fonts name objects 4 and 5, which are read once.
  EXPECT_EQ(first.reader().cmap(), second.reader().cmap());
  EXPECT_EQ(first.cidFonts()[0].wTable, second.cidFonts()[0].wTable);
  // Changes the inner array from 100 to 300 in place. Font 7 has not been asked for widths before,
  // so it shows whether the table read earlier is still handed out.
  KelArrayPut(KelArrayGet(doc.object(5), 1), 0, KelNewInteger(nullptr, false, 300));
  EXPECT_FLOAT_EQ(PDFontFindOrMakeWidthsRec(doc.font(7)).advance("\1"), 0.3f);
}

TEST(FontWidths, ADamagedCMapIsNotReadForEveryString) {
  // Four megabytes of blanks come before the fault. Reading them again for each of the 5000
  // strings would mean some 21 billion bytes, so the failure has to be remembered.
  const FontDoc doc(type0("4 0 R", "Identity"), {{4, streamOf(std::string(1 << 22, ' ') + "endcidrange")}});
  const clock_t start = clock();
  for (int i = 0; i < 5000; ++i) EXPECT_RAISE(err::badCMap, doc.advance("ab"));
  EXPECT_LT(clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST(FontWidths, OnePassGivesCodesCIDsAndVerticalMetrics) {
  const FontDoc doc(type0("/90ms-RKSJ-V", "Japan1", "/W[231 389 500]/W2[843[-700 400 800]]"));
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(doc.font());
  std::string_view text = " \x82\xA0\x82";
  // Each call takes its code off the front of text, so the order of the three matters. The last
  // finds a lead byte without its second half.
  const ShownCode space = widths.next(text), hiragana = widths.next(text), cut = widths.next(text);
  EXPECT_TRUE(text.empty());
  EXPECT_TRUE(space.isSpace());
  EXPECT_EQ(space.cid, 231);
  // Without an entry in W2 the origin is half the horizontal width, 500 / 2, and the default
  // height of 880.
  EXPECT_FLOAT_EQ(space.origin.x, 0.25f);
  EXPECT_FLOAT_EQ(space.origin.y, 0.88f);
  EXPECT_EQ(std::tuple(hiragana.code, hiragana.cid, hiragana.length), std::tuple(0x82A0u, 843, 2));
  EXPECT_FLOAT_EQ(hiragana.width, -0.7f);
  EXPECT_EQ(std::tuple(cut.cid, cut.length), std::tuple(0, 1));
  // The space moves by the default -1 and the hiragana by -0.7; two character spacings of 1 and
  // one word spacing of 10 make 10.3.
  EXPECT_FLOAT_EQ(widths.advance(" \x82\xA0", {.character = 1, .word = 10}), 10.3f);

  /* As a plug-in does it. */
  const PDFontWidthsRec* record = PDFontAcquireWidthsRec(doc.font());
  const PDFontWidthsProcs* procs;
  // The record has to begin with the pointer to its procedures, since clients find them there.
  memcpy(&procs, record, sizeof procs);
  const auto* bytes = reinterpret_cast<const uint8_t*>("A\x82\xA0");
  int32_t length = 3;
  // Each call moves bytes and length past the code it read: one byte for the A, then two.
  EXPECT_FLOAT_EQ(procs->nextHorizontalWidthFloat(record, &bytes, &length), 0.5f);
  EXPECT_EQ(procs->glyphUnitWidth(record, &bytes, &length), -700);
  EXPECT_EQ(length, 0);
}

TEST(FontWidths, AsClientsGetThem) {
  int16_t widths[256];
  const FontDoc simple(
      "/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/FirstChar 32/LastChar 33/Widths[250 1.5]");
  EXPECT_TRUE(PDFontGetWidths(simple.font(), widths));
  // 1.5 is rounded to 2, code 34 lies outside the range and gets 0, and 160, the no-break space,
  // takes the width of the space.
  EXPECT_EQ(std::tuple(widths[33], widths[34], widths[160]), std::tuple(2, 0, 250));
  EXPECT_TRUE(PDFontGetWidths(FontDoc(type0("/H", "Japan1", "/W[34[600]61[700]]")).font(), widths));
  EXPECT_EQ(std::tuple(widths['A'], widths['B'], widths[165], widths[200]), std::tuple(600, 1000, 700, 0));
  EXPECT_FALSE(PDFontGetWidths(FontDoc(type0("/Identity-H", "Identity")).font(), widths));
}

TEST(FontWidths, CIDToGIDMap) {
  // The map holds two bytes a CID, high byte first: 1 leads to 0x0102 = 258. CID 2 lies past its
  // end and gets glyph 0.
  const FontDoc mapped(type0("/Identity-H", "Identity", "/CIDToGIDMap 4 0 R"), {{4, streamOf("\0\1\1\2"sv)}});
  for (const auto& [cid, glyph] : {std::pair{0, 1}, {1, 258}, {2, 0}})
    EXPECT_EQ(PDFontCIDToGID(mapped.font(), cid), glyph);
  EXPECT_EQ(PDFontCIDToGID(FontDoc(type0("/Identity-H", "Identity", "/CIDToGIDMap/Identity")).font(), 9), 9);
}

TEST(FontWidths, FontsShareACIDToGIDMap) {
  const std::string entries = type0("/Identity-H", "Identity", "/CIDToGIDMap 4 0 R");
  const FontDoc doc(entries, {{4, streamOf("\0\1\1\2"sv)}, {5, "<<" + entries + ">>"}});
  for (int number : {3, 5}) EXPECT_EQ(PDFontCIDToGID(doc.font(number), 1), 258);
  // Compared only after both fonts have looked up a glyph; the two must hold the same map, not two
  // equal ones.
  EXPECT_EQ(doc.font(3)->cidToGid.value(), doc.font(5)->cidToGid.value());
}

}  // namespace
