/* Adding strings and glyphs to text elements. */
#include "content/new_text.h"

using namespace std::literals;

namespace tovk {
namespace {

// Gives the point where the run or character at the index begins, rounded for comparison with
// decimal numbers. The vertical offset goes in as the fourth field and comes back as the second
// number.
std::pair<double, double> originOf(const PDERef<PDETextRec>& text, uint32_t flags, int32_t index) {
  BXFixedMatrix matrix;
  PDETextGetMatrix(text.get(), flags, index, &matrix);
  const std::vector<double> rounded = sides({matrix.h, 0, 0, matrix.v});
  return {rounded[0], rounded[1]};
}

/* Glyphs by their codes, each with the indices of its characters. */
struct Shaped {
  // Glyphs and record point into the vectors of the same object, so record is filled last, when
  // glyphs has stopped growing. A plain copy would point to the memory of its source: build a new
  // one from given and characters instead.
  Shaped(std::vector<std::pair<uint32_t, std::vector<int16_t>>> list, std::u32string_view text)
      : given(std::move(list)), characters(text.begin(), text.end()) {
    for (const auto& [code, indices] : given)
      glyphs.push_back({code, indices.data(), static_cast<int32_t>(indices.size())});
    record = {glyphs.data(), static_cast<int32_t>(glyphs.size()), characters.data(),
              static_cast<int32_t>(characters.size())};
  }
  // The text is still empty when a test calls this, so index 99 lies past its end. The numbers
  // expected below follow from size 10 at the point 100, 200.
  void addTo(const PDERef<PDETextRec>& text, const FontRef& font) const {
    const BXFixedMatrix matrix = {fix(10), 0, 0, fix(10), fix(100), fix(200)};
    PDETextAddGlyphs(text.get(), kPDETextRun, 99, &record, font.get(), nullptr, 0, nullptr, 0, &matrix);
  }
  // Writes each cluster as four numbers without a gap, readable while each has one digit: "1211 "
  // is glyph 1, two glyphs, character 1, one character. No list gives an empty text. The call also
  // leaves the characters in the font.
  std::string clustersIn(const FontRef& font) const {
    std::string text;
    PDEGlyphClusterList* list = PDEFontAddGlyphs(font.get(), &record);
    for (int32_t i = 0; list && i < list->count; ++i) {
      const PDEGlyphCluster& c = list->clusters[i];
      for (int32_t value : {c.firstGlyph, c.numGlyphs, c.firstCharacter, c.numCharacters})
        text += std::to_string(value);
      text += ' ';
    }
    PDEReleaseSpan(list);
    return text;
  }

  std::vector<std::pair<uint32_t, std::vector<int16_t>>> given;
  std::vector<uint32_t> characters;
  std::vector<PDEGlyphRun> glyphs;
  PDEGlyphText record;
};

FontRef byGlyphIDs() {
  return newFont(installed("DejaVuSans"), cmapEncoding("Identity-H"), searchableSubset);
}

// A code that already stands for one character cannot stand for another: the third glyph of the
// third case reuses code 5 for c and gives "2121 ". Characters out of order are joined, as in
// "0303 ". A character without a glyph gives "1011 ", a glyph without a character "2130 ".
TEST(GlyphRuns, OnlyWhatACMapCannotTellIsACluster) {
  const struct {
    Shaped shaped;
    /* For each: first glyph, number of glyphs, first character, number of characters. */
    const char* clusters;
  } cases[] = {{{{{5, {0}}, {6, {1, 2}}}, U"afi"}, ""},
               {{{{5, {0}}, {6, {1}}, {7, {1}}, {8, {2}}}, U"aéb"}, "1211 "},
               {{{{5, {0}}, {6, {1}}, {5, {2}}}, U"abc"}, "2121 "},
               {{{{5, {2}}, {6, {1}}, {7, {0}}}, U"abc"}, "0303 "},
               {{{{5, {0}}, {6, {2}}, {7, {}}}, U"a\u00ADb"}, "1011 2130 "},
               {{{{5, {0}}, {6, {}}, {7, {0, 1}}}, U"ab"}, "0302 "},
               {{{{5, {}}}, U""}, ""}};
  // Each case needs a new font, since a font remembers the characters of its codes and code 6
  // changes its meaning between cases.
  for (const auto& [shaped, clusters] : cases) EXPECT_EQ(shaped.clustersIn(byGlyphIDs()), clusters);
}

TEST(GlyphRuns, AddedGlyphsAreEmbeddedInEveryDocumentWithTheirCharacters) {
  const FontRef font = byGlyphIDs();
  Shaped({{36, {0, 1}}, {37, {2}}}, U"fi😀").clustersIn(font);
  for (int round = 0; round < 2; ++round) {
    const NewDocument doc;
    PDEFontSubsetNow(font.get(), doc.kel);
    const FontRef read = asRead(PDEDocFontCopy(*font, doc.kel));
    EXPECT_EQ(unicodeOf(read, "\0\x24\0\x25"sv), u"fi😀");
    EXPECT_EQ(PDEFontSumWidths(read.get(), "\0\x24", 2), 684);
  }
}

TEST(GlyphRuns, ClustersAreWrittenWithActualTextWhereTheClientPutThem) {
  Shaped shaped({{36, {0}}, {37, {1, 2, 3}}, {38, {1, 2, 3}}, {39, {4}}}, U"AxyzD");
  // The record points to these elements, so a place set after construction still counts. It is
  // written as (150 - 100) / 10 = 5 and (210 - 200) / 10 = 1, the operands of Td.
  shaped.glyphs[2].x = 150;
  shaped.glyphs[2].y = 210;
  const auto text = own(PDETextCreate());
  shaped.addTo(text, byGlyphIDs());
  ASSERT_EQ(PDETextGetNumRuns(text.get()), 3);
  EXPECT_EQ(NewDocument().write(text).text(),
            "BT /C2_0 1 Tf 10 0 0 10 100 200 Tm <0024>Tj /Span<</ActualText<FEFF00780079007A>>> BDC <0025>Tj "
            "5 1 Td <0026>Tj EMC <0027>Tj ET");
  EXPECT_EQ(originOf(text, kPDETextChar, 2), std::pair(150.0, 210.0));
  // The last glyph has no place of its own and follows glyph 38, which is 6.98 wide at size 10:
  // 150 + 6.98.
  EXPECT_EQ(originOf(text, kPDETextRun, 2), std::pair(156.98, 210.0));
  BXFixedRect box;
  PDETextGetBBox(text.get(), kPDETextRun, 1, &box);
  EXPECT_EQ(sides(box)[2], 156.98);

  PDETextSplitRunAt(text.get(), 2);
  EXPECT_EQ(originOf(text, kPDETextRun, 2), std::pair(150.0, 210.0));
}

// A glyph without characters joins the span of the glyph before it, or of the next one if it comes
// first. In the last case the characters are also out of order, so one span holds BA for three
// glyphs.
TEST(GlyphRuns, WithoutCharactersShareTheActualTextOfTheirNeighbor) {
  const struct {
    Shaped shaped;
    const char* shown;
  } cases[] = {{{{{36, {0}}, {37, {1}}, {38, {}}, {39, {2}}}, U"ABD"},
                "10 0 0 10 100 200 Tm <0024>Tj /Span<</ActualText<FEFF0042>>> BDC <00250026>Tj EMC <0027>Tj"},
               {{{{38, {}}, {36, {0, 1}}, {38, {}}, {39, {2}}}, U"fiD"},
                "/Span<</ActualText<FEFF00660069>>> BDC 10 0 0 10 100 200 Tm <002600240026>Tj EMC <0027>Tj"},
               {{{{38, {}}, {36, {1}}, {37, {0}}, {39, {2}}}, U"BAD"},
                "/Span<</ActualText<FEFF00420041>>> BDC 10 0 0 10 100 200 Tm <002600240025>Tj EMC <0027>Tj"}};
  for (const auto& [shaped, shown] : cases) {
    const auto text = own(PDETextCreate());
    shaped.addTo(text, byGlyphIDs());
    EXPECT_EQ(NewDocument().write(text).text(), "BT /C2_0 1 Tf " + std::string(shown) + " ET");
  }
}

TEST(GlyphRuns, KeepTheirLayoutWhenTheyAreChanged) {
  Shaped shaped({{36, {0}}, {37, {1}}, {38, {2}}, {39, {3}}}, U"ABCD");
  shaped.glyphs[0].x = 150;
  shaped.glyphs[0].y = 210;
  shaped.glyphs[2].x = 200;
  shaped.glyphs[2].y = 220;
  const auto text = own(PDETextCreate());
  shaped.addTo(text, byGlyphIDs());
  ASSERT_EQ(PDETextGetNumRuns(text.get()), 1);

  // Places are kept relative to the first glyph, in units of the matrix: (200 - 150) / 10 = 5 and
  // (220 - 210) / 10 = 1. The third glyph therefore comes to 10 + 5 * 20 = 110 and 20 + 1 * 20 =
  // 40.
  const BXFixedMatrix twiceTheSize = {fix(20), 0, 0, fix(20), fix(10), fix(20)};
  PDETextRunSetMatrix(text.get(), 0, &twiceTheSize);
  EXPECT_EQ(originOf(text, kPDETextRun, 0), std::pair(10.0, 20.0));
  EXPECT_EQ(originOf(text, kPDETextChar, 2), std::pair(110.0, 40.0));

  // The rise of 1 lifts the run by 20. The larger font size widens the glyphs but leaves the
  // distance of 100 between the first and the third.
  const PDETextState raised = {.fontSize = fix(2), .textRise = fix(1)};
  PDETextRunSetState(text.get(), 0, &raised, sizeof raised);
  BXFixedMatrix matrix;
  PDETextGetTextMatrix(text.get(), kPDETextRun, 0, &matrix);
  PDETextRunSetTextMatrix(text.get(), 0, &matrix);
  EXPECT_EQ(originOf(text, kPDETextRun, 0), std::pair(10.0, 40.0));
  EXPECT_EQ(originOf(text, kPDETextChar, 2), std::pair(110.0, 60.0));

  PDETextReplaceChars(text.get(), kPDETextChar, 2, "\0\x25", 2);
  EXPECT_EQ(originOf(text, kPDETextChar, 2), std::pair(110.0, 60.0));
  // The glyph after the removed one moves to the start of the run, while the one with a place of
  // its own stays.
  PDETextRemove(text.get(), kPDETextChar, 0, 1);
  EXPECT_EQ(originOf(text, kPDETextChar, 0), std::pair(10.0, 40.0));
  EXPECT_EQ(originOf(text, kPDETextChar, 1), std::pair(110.0, 60.0));
  // Replacing the whole run drops the places, so the second glyph follows the width of the first:
  // 10 + 0.684 * 2 * 20 = 37.36.
  PDETextReplaceChars(text.get(), kPDETextRun, 0, "\0\x24\0\x24", 4);
  EXPECT_EQ(originOf(text, kPDETextChar, 0), std::pair(10.0, 40.0));
  EXPECT_EQ(originOf(text, kPDETextChar, 1), std::pair(37.36, 40.0));
}

TEST(GlyphRuns, BadOnesAddNothing) {
  const FontRef simple = newFont(installed("Helvetica"), {}, 0);
  const auto text = own(PDETextCreate());
  // The first case begins with a good glyph and fails at code 256, which does not fit in one byte,
  // so checking must be finished before anything is added.
  for (const Shaped& bad : {Shaped({{'a', {0}}, {256, {0}}}, U"a"), Shaped({{'a', {1}}}, U"a"),
                            Shaped({{'a', {-1}}}, U"a"), Shaped({{'a', {0}}}, U"\x200000")}) {
    const Shaped copy(bad.given, std::u32string(bad.characters.begin(), bad.characters.end()));
    EXPECT_RAISE(err::badParameter, copy.addTo(text, simple));
    EXPECT_RAISE(err::badParameter, copy.clustersIn(simple));
  }
  EXPECT_RAISE(err::badParameter, Shaped({{1 << 16, {}}}, U"").addTo(text, byGlyphIDs()));
  EXPECT_EQ(PDETextGetNumRuns(text.get()), 0);
}

TEST(AddedText, TwoByteFontsTakeTheirEncodingAndStoreGlyphs) {
  const FontRef font = newFont(installed("DejaVuSans"), {}, kPDEFontCreateTwoByteCodes);
  // The client gives one byte for each character, while the run stores two-byte glyph numbers,
  // 0x0024 for A.
  EXPECT_EQ(newText(font, "AB")->runs[0]->codes, "\0\x24\0\x25"sv);
  EXPECT_EQ(PDEFontGetNumCodeBytes(font.get(), "AB", 2), 1);
  const auto text = own(PDETextCreate());
  Shaped({{'A', {0}}}, U"A").addTo(text, font);
  EXPECT_EQ(text->runs[0]->codes, "\0\x24"sv);
}

TEST(AddedText, AVerticalFontWithAHorizontalEncodingStacksItsGlyphs) {
  const SysFontRef upright = PDSysFontNew(atomFromText("Tall"), installed("DroidSansFallback")->gvFont, true);
  const FontRef font = newFont(upright.get(), codePage(932), 0);
  const auto text = newText(font, "\x81\x75\x93\xFA");
  ASSERT_EQ(PDETextGetNumRuns(text.get()), 2);
  EXPECT_EQ(originOf(text, kPDETextRun, 0), std::pair(95.0, 191.2));
  EXPECT_EQ(originOf(text, kPDETextRun, 1), std::pair(95.0, 181.2));
  BXFixedPoint advance;
  PDETextGetAdvance(text.get(), kPDETextRun | kPDETextPageSpace, 0, &advance);
  EXPECT_EQ(advance.v, fix(-10));
  // The first character is a corner bracket, and the run must hold the glyph of its vertical form.
  EXPECT_EQ(text->runs[0]->codes, codeBytes(upright->gvFont->glyphOfCharacter(U'﹁'), 2));
  // Identity-H takes two bytes for a code, so three bytes leave half of one over.
  EXPECT_RAISE(err::badParameter, newText(newFont(upright.get(), cmapEncoding("Identity-H"), 0), "odd"));
}

TEST(AddedText, ACompositeFontGivesARunForEachComponent) {
  const gv::ComponentFonts parts = {{installed("DejaVuSans")->gvFont},
                                    {installed("DejaVuSerif")->gvFont, {0.5, 0, 0, 0.5, 0, 0}}};
  const SysFontRef both =
      sysFontOver(GVFontDictNewCompositeFont(gv::GVFindCMap("Identity-H"), parts, {}, {}));
  const FontRef font = newFont(both.get(), cmapEncoding("Identity-H"), searchableSubset);
  // The first two bytes of a code choose the component, the last two its glyph. The first two
  // codes name the same component and share a run, which leaves three runs for four codes.
  const std::string_view codes = "\0\0\0\x24\0\0\0\x24\0\1\0\x24\0\0\0\x25"sv;
  const auto text = newText(font, codes);
  ASSERT_EQ(PDETextGetNumRuns(text.get()), 3);
  EXPECT_EQ(atomText(text->runs[1]->font->name()), "DejaVuSerif");
  EXPECT_EQ(text->runs[1]->placement.textMatrix.a, 5);
  // Two glyphs of 6.84 come before it: 100 + 13.68. It is itself halved and takes only 3.61, which
  // puts the next run at 117.29.
  EXPECT_EQ(originOf(text, kPDETextRun, 1), std::pair(113.68, 200.0));
  EXPECT_EQ(originOf(text, kPDETextRun, 2), std::pair(117.29, 200.0));
  EXPECT_RAISE(err::badParameter, newText(font, "ab"));

  const NewDocument doc;
  doc.finish(font, codes);
  EXPECT_EQ(unicodeOf(asRead(PDEDocFontCopy(*text->runs[0]->font, doc.kel)), "\0\x24\0\x25"sv), u"AB");
  EXPECT_TRUE(PDEFontIsEmbedded(asRead(PDEDocFontCopy(*text->runs[1]->font, doc.kel)).get()));

  const KelObj dict = PDEKelCopyRecursive(doc.kel, font->kelObj(), false);
  EXPECT_RAISE(err::badParameter, newText(own(PDEFontCreateFromKelObj(&dict)), codes));
}

}  // namespace
}  // namespace tovk
