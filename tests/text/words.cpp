/* What a word tells, and the life of finders and their lists. */
#include <algorithm>
#include <fstream>
#include <iterator>

#include "fonts/cmaps/named.h"
#include "fonts/small_font.h"
#include "fonts/state.h"
#include "support/thread_block.h"
#include "text/finder/finder.h"
#include "text/pages.h"

using namespace tovk;

namespace {

TEST(Words, PlacesOffsetsAndStyles) {
  // The second word is c, d, the ligature, a hyphen and, on the next line, e. The hyphen at the
  // end of the line is left out of the text and the ligature becomes "oe", so letters, bytes and
  // character codes all count differently below.
  const TestDoc doc(onePage("(ab c) Tj 1 0 0 rg (d\\234-) Tj (e) '"));
  const Finder finder(doc);
  const std::vector<PDWord> words = finder.words();
  ASSERT_EQ(words.size(), 2u);
  const PDWord word = words[1];
  EXPECT_EQ(textOf(word), "cdoee");
  EXPECT_EQ(PDWordGetAttrEx(words[0], 1) & (kPDWordIrregularOffsets | kPDWordTwoBytesPerChar),
            kPDWordTwoBytesPerChar);

  BXFixedQuad quad;
  ASSERT_EQ(PDWordGetNumQuads(word), 2);
  PDWordGetNthQuad(word, 0, &quad);
  // The hyphen is missing from the text but not from the quad: c starts at 118, and four
  // characters later the hyphen ends at 142.
  EXPECT_EQ(extentOf(quad), std::pair(118, 142));
  // The text has 10 bytes, so 11 is out of range. The call returns false and still fills in the
  // quad of the last letter, the "e" at 100.
  EXPECT_FALSE(PDWordGetCharQuad(word, 11, &quad));
  EXPECT_EQ(extentOf(quad), std::pair(100, 106));

  uint32_t bytes, offsets;
  // Byte 4 is the "o" of the ligature, which is character 5 of the page, after "ab cd". It
  // accounts for 4 bytes of text but a single character code.
  EXPECT_EQ(PDWordGetCharOffsetEx(word, 4, &bytes, &offsets), 5u);
  EXPECT_EQ(std::pair(bytes, offsets), std::pair(4u, 1u));
  EXPECT_EQ(PDWordGetNumHiliteChar(word), 5u);
  // Highlight characters count the codes, hyphen included, so there are 5. Number 3 is the hyphen,
  // which has no bytes, and so gives byte 8, where the "e" begins.
  EXPECT_EQ(PDWordGetByteIdxFromHiliteChar(word, 3), 8u);

  uint16_t changes[4];
  ASSERT_EQ(PDWordGetStyleTransition(word, changes, 4), 2);
  // The style changes at byte 2, the "d", where the red starts.
  EXPECT_EQ(changes[1], 2);
  const PDStyle style = PDWordGetNthCharStyle(finder, word, 3);
  PDColorValueRec color;
  PDStyleGetColor(style, &color);
  EXPECT_EQ(color.space, kPDDeviceRGB);
  // Colors and sizes are 16.16 fixed point, so 0x10000 is 1.
  EXPECT_EQ(color.components[0], 0x10000);
  EXPECT_EQ(PDStyleGetFontSize(style), 10 << 16);
  EXPECT_EQ(PDFontGetSubtype(PDStyleGetFont(style)), BXAtomFromString("Type1"));
}

TEST(Words, TheLettersOfASlantedWordLieSideBySide) {
  // The matrix is a pure rotation, as 0.8² + 0.6² = 1, so lengths on the page stay those of the
  // font. The second word is Hebrew, to cover text that reads from right to left.
  const TestDoc doc(onePage("0.8 0.6 -0.6 0.8 100 100 Tm (abc) Tj /U 10 Tf <05D005D1> '"));
  const Finder finder(doc);
  const auto distance = [](BXFixedPoint a, BXFixedPoint b) {
    return std::hypot(a.h - b.h, a.v - b.v) / 65536;
  };
  for (const PDWord word : finder.words()) {
    BXFixedQuad whole, letter;
    PDWordGetNthQuad(word, 0, &whole);
    BXFixedPoint top = whole.p0, bottom = whole.p2;
    // The length is in bytes of UTF-16, two for each of these letters.
    const int letters = PDWordGetLength(word) / 2;
    for (int n = 0; n < letters; ++n) {
      EXPECT_TRUE(PDWordGetCharQuad(word, 2 * n, &letter));
      // Each letter has to begin on the edge where the one before it ended, the first on the p0
      // and p2 side of the whole word. Gaps, overlaps or upright boxes would all show as a
      // distance.
      EXPECT_LT(distance(letter.p0, top) + distance(letter.p2, bottom), 0.01);
      EXPECT_NEAR(distance(letter.p0, letter.p1), distance(whole.p0, whole.p1) / letters, 0.01);
      top = letter.p1;
      bottom = letter.p3;
    }
  }
}

/* The box may be that of a few low letters. */
TEST(Words, QuadsReachTheFontsAscentAndDescent) {
  // The quad takes the farther of the box and the ascent or descent, in thousandths of the size of
  // 10: 928 gives 9.28, while in the second case the box wins with 1100. In the third, 5000 and
  // -5000 are held to 1000 and -250. Without both entries the box alone counts.
  const struct {
    const char* extent;
    double top, bottom;
  } cases[] = {{"/FontBBox[0 -14 700 560]/Ascent 928/Descent -235", 9.28, -2.35},
               {"/FontBBox[0 -300 700 1100]/Ascent 700/Descent -200", 11, -3},
               {"/FontBBox[0 -14 700 560]/Ascent 5000/Descent -5000", 10, -2.5},
               {"/FontBBox[0 -14 700 560]", 5.6, -0.14}};
  for (const auto& [extent, top, bottom] : cases) {
    const TestDoc doc(onePage("/S 10 Tf (oh) Tj",
                              {.fonts = "/S<</Type/Font/Subtype/TrueType/BaseFont/S/Encoding/WinAnsiEncoding"
                                        "/FontDescriptor<</Type/FontDescriptor/FontName/S/Flags 32"
                                        "/MissingWidth 600" +
                                        std::string(extent) + ">>>>"}));
    const Finder finder(doc);
    BXFixedQuad quad;
    PDWordGetNthQuad(finder.words()[0], 0, &quad);
    // 700 is the baseline from onePage, so top and bottom are measured from there.
    EXPECT_NEAR(BXFixedToFloat(quad.p0.v), 700 + top, 0.01) << extent;
    EXPECT_NEAR(BXFixedToFloat(quad.p2.v), 700 + bottom, 0.01) << extent;
  }
}

TEST(Words, HostTextAndAClientsEncoding) {
  const TestDoc doc(onePage("(\\351\\200) Tj /U 10 Tf <00E9> '"));
  // The filler shows how far a call writes.
  char bytes[4] = "xxx";
  const Finder host(doc, 0, {}, false);
  EXPECT_EQ(PDWordGetString(host.words()[0], bytes, -1), 0);
  // With room for 2 bytes, the call writes two characters and no terminating zero, so the third
  // byte is still an "x".
  EXPECT_EQ(PDWordGetString(host.words()[0], bytes, 2), 2);
  EXPECT_STREQ(bytes, "\xE9\x80x");

  PDSetHostEncoding(204, 0); /* the Cyrillic code page has no accents, and its euro sign elsewhere */
  const Finder cyrillic(doc, 0, {}, false);
  PDWordGetString(cyrillic.words()[0], bytes, 4);
  // The host encoding is global, so it is set back before the check and does not reach the finders
  // made below or in later tests.
  PDSetHostEncoding(0, 0);
  EXPECT_STREQ(bytes, "e\x88");

  // The index is the code and the string the glyph it stands for, so this client can express just
  // "e", as code 1. The "é" falls back to it, and the euro sign becomes a space with the flag
  // kPDCharReplaced.
  const char* names[256] = {nullptr, "e"};
  const PDWordFinder own = PDDocCreateWordFinder(doc, nullptr, names, nullptr, 0, 0x1000, nullptr);
  PDWord word;
  PDWordFinderAcquireWordList(own, 0, &word, nullptr, nullptr, nullptr);
  uint32_t flags[2];
  PDWordGetCharEncFlags(word, flags, 2);
  PDWordGetString(word, bytes, 4);
  EXPECT_STREQ(bytes, "\x01 ");
  EXPECT_EQ(flags[1], uint32_t{kPDCharReplaced});
  // The client's list is released before the finder that owns its words is destroyed.
  PDWordFinderReleaseWordList(own);
  PDWordFinderDestroy(own);
}

TEST(Words, AClientsEncodingBeyondLatin1) {
  // Maps the digits 1 to 5 to a, a right quote, alpha, an en dash and the euro sign, four of which
  // lie outside Latin-1.
  const std::string toUnicode =
      "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 5 beginbfchar <31> <0061> <32> <2019> "
      "<33> <03B1> <34> <2013> <35> <20AC> endbfchar endcmap";
  const TestDoc doc(onePage("/Q 10 Tf (12345) Tj /F 10 Tf /Span<</ActualText<FEFF00612019>>>BDC (x) ' EMC",
                            {.fonts = "/Q<</Type/Font/Subtype/Type1/BaseFont/Q/ToUnicode 10 0 R>>",
                             .objects = {{10, streamOf(toUnicode)}}}));
  // There is a straight quote but no curly one, and no euro sign. The curly quote therefore takes
  // code 2 and the euro sign a space, and the quote from ActualText must be encoded in the same
  // way.
  const char* names[256] = {nullptr, "a", "quotesingle", "alpha", "endash"};
  const PDWordFinder finder = PDDocCreateWordFinder(doc, nullptr, names, nullptr, 0, 0, nullptr);
  std::string text;
  PDWordFinderEnumWords(
      finder, 0,
      [](PDWordFinder, PDWord word, int32_t, void* data) -> BXBool {
        char bytes[9];
        PDWordGetString(word, bytes, sizeof bytes);
        // The codes are appended by the length of the word; the buffer of 9 is enough for its
        // words of 5 and 2 bytes.
        static_cast<std::string*>(data)->append(bytes, PDWordGetLength(word));
        return true;
      },
      &text);
  EXPECT_EQ(text, "\x01\x02\x03\x04 \x01\x02");
  PDWordFinderDestroy(finder);
}

/* Some programs encode the bitmap fonts of TeX anew, and name each glyph after the code that it had. */
TEST(Words, GlyphsNamedAfterFormerCodes) {
  // The names 68 and 97 are decimal codes, for "D" and "a". The name 2 would be a control
  // character, so code 67 keeps its own meaning, "C".
  const std::string font =
      "/B<</Type/Font/Subtype/Type3/FontBBox[0 0 500 700]/FontMatrix[.001 0 0 .001 0 0]/CharProcs<<>>"
      "/FirstChar 65/LastChar 67/Widths[500 500 500]/Encoding<</Differences[65/68/97/2]>>>>";
  const TestDoc doc(onePage("/B 10 Tf (ABC) Tj", {.fonts = font}));
  EXPECT_EQ(Finder(doc).text(), "DaC");
}

TEST(Words, GlyphNamesOfMathematicalFonts) {
  // Such names may end in a size, as in integraldisplay, unionmultitext or floorleftBigg. The
  // ending must not hide the character, which is that of the name without it.
  const std::string font =
      "/M<</Type/Font/Subtype/Type1/BaseFont/M/FirstChar 1/LastChar 5/Widths[500 500 500 500 500]"
      "/Encoding<</Differences[1/lscript/integraldisplay/unionmultitext/floorleftBigg/vextendsingle]>>>>";
  const TestDoc doc(onePage("/M 10 Tf <01> Tj <02> ' <03> ' <04> ' <05> '", {.fonts = font}));
  EXPECT_EQ(Finder(doc).text(), "\u2113\n\u222B\n\u228E\n\u230A\n\u23D0");
}

/* Only codes that the program gives no name are taken for ASCII. */
TEST(Words, GlyphNamesOfAnEmbeddedProgram) {
  // Code "a" has no glyph name and is read as ASCII, while "b" and "c" follow their names. G41
  // names no known character, so "d" stays "d" and does not turn into the "A" that hexadecimal 41
  // would suggest.
  const std::vector<uint8_t> program =
      makeFont(false, {".notdef", "eacute", "angbracketleft", "G41"}); /* b, c, d */
  const TestDoc doc(onePage(
      "/E 10 Tf (abcd) Tj",
      {.fonts = "/E<</Type/Font/Subtype/Type1/BaseFont/E/FirstChar 12/LastChar 127/FontDescriptor 10 0 R>>",
       .objects = {{10, "<</Type/FontDescriptor/FontName/E/Flags 4/FontBBox[0 0 900 900]/FontFile3 11 0 R>>"},
                   {11, streamOf({program.begin(), program.end()}, "/Subtype/Type1C")}}}));
  EXPECT_EQ(Finder(doc).text(), "aé|\u27E8|d");
}

TEST(Words, CIDsOfFontsThatAreNotEmbedded) {
  const auto font = [](const std::string& name, const std::string& ordering) {
    return "<</Type/Font/Subtype/Type0/BaseFont/" + name +
           "/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/" + name +
           "/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering + ")/Supplement 0>>>>]>>";
  };
  // The Identity font has no character collection, so its codes are glyph numbers, read by the
  // usual glyph order of Arial: 0x24 is "A" and 0x48 is "e". In the Japanese font, 0x34B is a CID
  // of its collection.
  const TestDoc doc(onePage("/A 10 Tf <00240048> Tj /J 10 Tf <034B> ' /K 10 Tf <0400> '",
                            {.fonts = "/A" + font("ArialMT", "Identity") + "/J" + font("Arial", "Japan1") +
                                      "/K" + font("K", "Korea1")}));
  block().fonts->cmaps["Adobe-Korea1-UCS2"] = nullptr; /* as if the file were missing */
  const std::string text = Finder(doc).text();
  // Drops the null entry before the checks, so that later tests look for the file again.
  CMapFileCacheFree();
  // Only the start is compared, since the Korean text has no mapping to compare with. What counts
  // for it is the noted error below.
  EXPECT_TRUE(text.starts_with("Ae\nあ\n")) << text;
  EXPECT_EQ(PDDoc(doc)->notedErrors.back().code, err::needsKorean);
}

TEST(Words, SortedByPlace) {
  // Drawn from the bottom up: c at 600, d at 588, then 112 higher a at 700 and b at 688. The order
  // of drawing is c, d, a, b, so just the table sorted by place gives "abcd".
  const TestDoc doc(onePage("0 -100 Td (c) Tj (d) ' 0 112 Td (a) Tj (b) '"));
  for (const int16_t version : {2, 3}) {
    const Finder finder(doc, version);
    std::string text;
    for (const PDWord word : finder.words(true)) text += textOf(word);
    EXPECT_EQ(text, "abcd");
  }
}

TEST(Finders, ClientTablesAndStrings) {
  // An expansion is the character, here a surrogate pair, then its replacement and a zero. The
  // class table gives a first and last character and their class, here "x" alone.
  const uint16_t expansions[] = {0xD83D, 0xDE00, 'h', 'a', 0}, classes[] = {'x', 'x', 0x8010};
  const Finder finder(nullptr, 0,
                      {.decompositionTable = expansions,
                       .decompositionTableBytes = sizeof expansions,
                       .charTypeTable = classes,
                       .charTypeTableBytes = sizeof classes});
  const std::u16string_view text = u"a😀 \uFB01xb";
  std::string words;
  // The length is in bytes, hence twice the number of UTF-16 units. No document is needed to read
  // a string.
  PDWordFinderEnumWordsStr(finder, reinterpret_cast<const uint16_t*>(text.data()), 2 * text.size(), 0,
                           appendWord, &words);
  // The emoji becomes "ha" and the ligature "fi". The class given to "x" ends the word after it,
  // so "b" stands alone and touches its neighbor.
  EXPECT_EQ(words, "aha fix|b|");
  // 8 bytes cut off the closing zero, so the entry has no end and the table is refused.
  EXPECT_RAISE(err::badParameter,
               Finder(nullptr, 0, {.decompositionTable = expansions, .decompositionTableBytes = 8}));
  EXPECT_RAISE(err::badParameter, Finder(nullptr, 5));
}

TEST(Finders, AStringDoesNotGetTheStyleOfAPage) {
  const TestDoc doc(onePage("(page) Tj"));
  const Finder finder(doc);
  // The page is read first on purpose, so that the finder has a font and size that could leak into
  // the string.
  EXPECT_EQ(finder.text(), "page");
  const auto check = [](PDWordFinder owner, PDWord word, int32_t, void* count) -> BXBool {
    const PDStyle style = PDWordGetNthCharStyle(owner, word, 0);
    EXPECT_EQ(PDStyleGetFont(style), nullptr);
    EXPECT_EQ(PDStyleGetFontSize(style), 0);
    // The count after the increment is above zero, so it also serves as the true that keeps the
    // enumeration going.
    return ++*static_cast<int*>(count);
  };
  int count = 0;
  const uint16_t text[] = {'o', 'w', 'n'};
  EXPECT_TRUE(PDWordFinderEnumWordsStr(finder, text, sizeof text, 0, check, &count));
  EXPECT_EQ(count, 1);
}

TEST(Finders, LayersDecideWhatIsVisible) {
  // "0 0 Td" goes back to the start of the line, so both layers draw "same" in the same place. The
  // visible one must survive, though it looks like a second print of the hidden one.
  const TestDoc doc(
      onePage("/OC/Off BDC (same off) Tj EMC 0 0 Td /OC/On BDC (same on) Tj EMC (plain) '", twoLayers));
  const Finder finder(doc);
  EXPECT_EQ(finder.text(), "same on\nplain");
  // Word 1 is the "off" of the hidden layer. Making it visible turns on its whole layer, so "same"
  // comes back with it.
  const PDWord hidden = finder.words()[1];
  EXPECT_FALSE(PDWordIsCurrentlyVisible(hidden, 0, nullptr));
  EXPECT_TRUE(PDWordMakeVisible(hidden, 0, nullptr));
  EXPECT_EQ(finder.text(), "same off same on\nplain");
}

TEST(Finders, ReadTextInFontsThatAreNotAmongTheResources) {
  // In the first case the page has no resources, and neither /F nor /G can be found. In the
  // second, /G sets the font through a graphics state, with no /Font entry on the page.
  for (const char* resources : {"", "/Resources<</ExtGState<</G<</Font[7 0 R 10]>>>>>>"}) {
    Objects objects = onePage("/G gs (word) Tj");
    objects[3] =
        std::string("<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R") + resources + ">>";
    EXPECT_EQ(Finder(TestDoc(objects)).text(), "word") << resources;
  }
}

TEST(Finders, SeeEditsAndOutliveTheirDocument) {
  const std::string appearance = "/Subtype/Form/BBox[0 0 50 20]/Resources<</Font<</F 7 0 R>>>>";
  // The first annotation has a stream with an unknown filter. It yields no text, and must not keep
  // the finder from reading the second.
  TestDoc doc(onePage("(page) Tj", {.page = "/Annots[11 0 R 10 0 R]",
                                    .objects = {{10, "<</Subtype/Stamp/Rect[10 10 60 30]/AP<</N 12 0 R>>>>"},
                                                {11, "<</Subtype/Stamp/Rect[10 10 60 30]/AP<</N 13 0 R>>>>"},
                                                {12, streamOf("BT/F 10 Tf(note)Tj ET", appearance)},
                                                {13, streamOf("BT", appearance + "/Filter/Unknown")}}}));
  const Finder finder(doc);
  EXPECT_EQ(finder.text(), "page\nnote");
  EXPECT_EQ(Finder(doc, 0, {.contentsOnly = true}).text(), "page");
  {
    const AcquiredPDPage page(doc, 0);
    // Index 1 is the stamp with "note", the second in /Annots. The same finder has to notice this
    // and the edit of the content below.
    PDPageRemoveAnnot(page, 1);
    EXPECT_EQ(finder.text(), "page");
    PDEContentRemoveElem(PDPageAcquirePDEContent(page, nullptr), 0);
    PDPageSetPDEContent(page, nullptr);
    PDPageReleasePDEContent(page, nullptr);

    EXPECT_EQ(finder.text(), "");
  }
  doc.close();
  // No callback runs once the document is closed, so the null data pointer is never used by
  // appendWord.
  EXPECT_FALSE(PDWordFinderEnumWords(finder, 0, appendWord, nullptr));
  EXPECT_RAISE(err::notLocked, PDWordFinderReleaseWordList(finder));
}

TEST(Finders, ACallbackMayCloseTheDocument) {
  struct Reader {
    TestDoc doc{onePage("(one two) Tj")};
    std::string text;
  } reader;
  const auto closeAndRead = [](PDWordFinder finder, PDWord word, int32_t page, void* data) {
    Reader& r = *static_cast<Reader*>(data);
    // Closes the document at the first word only. The second call must still get a word with its
    // text, though the document behind it is gone.
    if (r.doc) r.doc.close();
    return appendWord(finder, word, page, &r.text);
  };
  PDWordFinderEnumWords(PDDocGetWordFinder(reader.doc, 0), kPDAllPages, closeAndRead, &reader);
  EXPECT_EQ(reader.text, "one two\n");
}

TEST(Finders, ThoseOfADocument) {
  const TestDoc doc(onePage("(one) Tj"));
  const PDWordFinder finder = PDDocGetWordFinder(doc, 0);
  // A finder that belongs to the document survives this call, as the next line gets the same one
  // back. Version 0 and version 3 share it.
  PDWordFinderDestroy(finder);
  EXPECT_EQ(PDDocGetWordFinder(doc, 3), finder);
  PDWord word;
  PDWordFinderAcquireWordList(finder, 0, &word, nullptr, nullptr, nullptr);
  // Another version is refused while a list is held. After the release it is given, and the
  // earlier finder still works and reports version 3.
  EXPECT_EQ(PDDocGetWordFinder(doc, 2), nullptr);
  PDWordFinderReleaseWordList(finder);
  EXPECT_EQ(PDWordFinderGetLatestAlgVersion(PDDocGetWordFinder(doc, 2)), 2);
  EXPECT_EQ(PDWordFinderGetLatestAlgVersion(finder), 3);
}

TEST(Finders, FormsCannotMultiplyTextWithoutEnd) {
  std::string calls;
  for (int n = 0; n < 300; ++n) calls += "/X Do ";
  // The calls stand outside of text objects, so the text is closed before them and opened again
  // for the ET that onePage adds. 300 calls of 10001 letters come to 3000300 characters out of a
  // small file.
  const TestDoc doc(onePage("ET " + calls + "BT",
                            {.resources = "/XObject<</X 10 0 R>>",
                             .objects = {{10, streamOf("BT/F 1 Tf(" + std::string(10001, 'a') + ")Tj ET",
                                                       "/Subtype/Form/BBox[0 0 9 9]")}}}));
  EXPECT_RAISE(err::tooComplex, Finder(doc).text());
}

TEST(Finders, AProgressProcedureCancelsButCannotDestroy) {
  const TestDoc doc(onePage("(one) Tj (two) '"));
  const PDWordFinder finder = PDDocCreateWordFinderUCS(doc, 0, 0, nullptr);
  const auto cancel = [](uint32_t, void* data) -> BXBool {
    // Destroying the finder from within its own reading must have no effect, since the reading
    // still uses it. Returning false cancels.
    PDWordFinderDestroy(static_cast<PDWordFinder>(data));
    return false;
  };
  finder->progress = {cancel, finder};
  std::string text;
  PDWordFinderEnumWords(finder, 0, appendWord, &text);
  EXPECT_EQ(text, "");
  finder->progress = {};
  // The canceled attempt must not be kept as an empty page: without the procedure, the same finder
  // reads both words.
  EXPECT_TRUE(PDWordFinderEnumWords(finder, 0, appendWord, &text));
  EXPECT_EQ(text, "one\ntwo\n");
  PDWordFinderDestroy(finder);
}

TEST(Finders, AListOfTheVisibleWords) {
  // The last matrix turns the text by 45 degrees, which makes "up2" a rotated word.
  const TestDoc doc(onePage("/OC/Off BDC (off) Tj EMC (level) ' 1 1 -1 1 100 100 Tm (up2) Tj", twoLayers));
  const PDWordFinder finder = PDDocGetWordFinderHost(doc, 0);
  PDWord first;
  int32_t count;
  PDWordFinderAcquireVisibleWordList(finder, 0, nullptr, &first, nullptr, nullptr, &count);
  ASSERT_EQ(count, 2);
  // "off" is missing from the list, but its three characters still count, so "level" keeps the
  // offset that it has on the page.
  EXPECT_EQ(PDWordGetCharOffset(first), 3);
  EXPECT_FALSE(PDWordIsRotated(first));
  const PDWord second = PDWordFinderGetNthWord(finder, 1);
  // This finder gives host text, with one byte for each letter.
  EXPECT_EQ(PDWordGetLength(second), 3);
  EXPECT_TRUE(PDWordIsRotated(second));
  EXPECT_EQ(PDWordGetAttr(second) & ~PDWordGetAttr(first) & kPDWordHasDigit, kPDWordHasDigit);
  EXPECT_EQ(PDWordFinderGetNthWord(finder, 2), nullptr);
  PDWordFinderReleaseWordList(finder);
}

TEST(Finders, OneStringCannotMultiplyTextWithoutEnd) {
  // Each "a" maps to 400 hexadecimal digits, or 100 UTF-16 units, so a string of a million letters
  // would grow to 100 million units. The limit has to work within a single string and not just
  // between strings.
  const std::string map = "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <61> <" +
                          std::string(400, '4') + "> endbfchar endcmap";
  const TestDoc doc(onePage("/M 1 Tf(" + std::string(1000000, 'a') + ")Tj",
                            {.fonts = "/M<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode 10 0 R>>",
                             .objects = {{10, streamOf(map)}}}));
  EXPECT_RAISE(err::tooComplex, Finder(doc).text());
}

TEST(Finders, CodesThatToUnicodeLacksAreReadByTheirNames) {
  // The range claims 256 codes but lists two values, for codes 0 and 1. Code 1 gives "B", and the
  // letters of "word" must fall back to their names in the font.
  const std::string map =
      "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfrange <00> <FF> "
      "[<0041><0042>] endbfrange endcmap";
  const TestDoc doc(onePage("/M 10 Tf(\\001word)Tj",
                            {.fonts = "/M<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode 10 0 R>>",
                             .objects = {{10, streamOf(map)}}}));
  EXPECT_EQ(Finder(doc).text(), "Bword");
}

/* A page whose embedded text font /M has the encoding `names` in its program, and `entries` in its
 * dictionary. */
TestDoc withOwnEncoding(const std::string& names, const std::string& entries, const std::string& shown) {
  std::ifstream source("/usr/share/fonts/type1/urw-base35/C059-Bold.t1", std::ios::binary);
  // The extra parentheses keep this from being parsed as the declaration of a function. If the
  // font file cannot be read, the search below finds nothing and replace throws std::out_of_range,
  // so the test fails there.
  std::string program((std::istreambuf_iterator<char>(source)), {});
  const std::string usual = "/Encoding StandardEncoding def";
  // Fills the array with .notdef before the given names are put in, so every code that they leave
  // out has no glyph in the program.
  program.replace(program.find(usual), usual.size(),
                  "/Encoding 256 array 0 1 255 {1 index exch /.notdef put} for\n" + names + "\nreadonly def");
  return TestDoc(
      onePage(shown, {.fonts = "/M<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+C059-Bold/FontDescriptor<</Type"
                               "/FontDescriptor/FontName/ABCDEF+C059-Bold/Flags 32/FontFile 10 0 R>>" +
                               entries + ">>",
                      .objects = {{10, streamOf(program)}}}));
}

TEST(Finders, CodesOfWhiteSpaceMayBeLetters) {
  const std::string map =
      "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 4 beginbfchar <00><0041> <09><004A> "
      "<0A><004B> <0D><004E> endbfchar endcmap";
  const std::string font = "/M<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding/WinAnsiEncoding";
  // The codes are 0, a, tab, b, carriage return and line feed. With the map they read as A, a, J,
  // b, N and K; without it the control codes only separate the words.
  const std::string shown = "/M 10 Tf(\\000a\\tb\\r\\n)Tj";
  const TestDoc letters(
      onePage(shown, {.fonts = font + "/ToUnicode 10 0 R>>", .objects = {{10, streamOf(map)}}}));
  EXPECT_EQ(Finder(letters).text(), "AaJbNK");
  EXPECT_EQ(Finder(TestDoc(onePage(shown, {.fonts = font + ">>"}))).text(), "a b");

  // The names of the program make letters of codes 0 and 9 as well. Codes 13 and 10 remain .notdef
  // and add nothing.
  EXPECT_EQ(
      Finder(withOwnEncoding("dup 0 /A put dup 9 /J put dup 97 /a put dup 98 /b put", "", shown)).text(),
      "AaJb");
}

TEST(Finders, TextFontsWithoutEncodingAreReadWithThatOfTheirProgram) {
  const std::string names = "dup 97 /W put dup 98 /o put dup 99 /r put dup 100 /G64 put",
                    shown = "/M 10 Tf(abcd)Tj";
  // The dictionary can override the program in part or in full. Differences alone changes code 98
  // and leaves the others to the program, giving "Ward", while a named encoding replaces them all.
  // G64 names no letter, so code 100 is read as "d".
  EXPECT_EQ(Finder(withOwnEncoding(names, "", shown)).text(), "Word");
  EXPECT_EQ(Finder(withOwnEncoding(names, "/Encoding<</Differences[98/a]>>", shown)).text(), "Ward");
  EXPECT_EQ(Finder(withOwnEncoding(names, "/Encoding/WinAnsiEncoding", shown)).text(), "abcd");
}

TEST(Finders, SymbolicTrueTypeFontsAreReadByTheirGlyphNames) {
  constexpr int fi = 192, endash = 178; /* in the standard Macintosh glyph order */
  const auto docWith = [](const std::vector<uint8_t>& program) {
    return onePage("/M 10 Tf(\\034t\\025)Tj",
                   {.fonts = "/M<</Type/Font/Subtype/TrueType/BaseFont/A/FontDescriptor<</Type"
                             "/FontDescriptor/FontName/A/Flags 4/FontFile2 10 0 R>>>>",
                    .objects = {{10, streamOf({program.begin(), program.end()})}}});
  };
  // The octal codes 034 and 025 in the text are 0x1C and 0x15, which lead to glyphs 1 and 2. The
  // "t" has no glyph and is read by its code.
  const CmapTable codes = {.macintosh = {{0x1C, 1}, {0x15, 2}}, .macintoshFormat = 0};
  std::vector<uint8_t> program = makeTrueType(codes, {0, fi, endash});
  const TestDoc doc(docWith(program));
  EXPECT_EQ(Finder(doc).text(), "fit\u2013");
  EXPECT_EQ(Finder(doc, 2).text(), "\034t\025"); /* the legacy engine keeps its words */

  // Indexes from 258 on point to the font's own names, each preceded by its length of 7. They name
  // private characters, which tell nothing, so the codes stay as they are.
  const TestDoc symbols(docWith(makeTrueType(codes, {0, 258, 259}, "\7uniF01C\7uniF015")));
  EXPECT_EQ(Finder(symbols).text(), "\034|t|\025");

  /* Format 1 of the table stands for all names of the standard order, which this subset does not have. */
  constexpr std::string_view tag = "post";
  const auto entry = std::search(program.begin(), program.end(), tag.begin(), tag.end());
  // In a table directory entry the offset is in bytes 8 to 11, and its low half suffices for so
  // small a font. The second byte of the table holds the major version, so this turns format 2
  // into format 1. It must come after the documents above have used the program unchanged.
  program.at(static_cast<size_t>(entry[10] << 8 | entry[11]) + 1) = 1;
  EXPECT_EQ(Finder(TestDoc(docWith(program))).text(), "\034|t|\025");
}

TEST(Filters, StripAndSplit) {
  char out[32];
  // Punctuation around a word is removed and a word of nothing else vanishes. A dot between
  // letters and the minus of a number stay.
  EXPECT_TRUE(PDWordFilterString(nullptr, out, "a, ((b)) -- c.d -5"));
  EXPECT_STREQ(out, "a b c.d -5");
  // Returns the number of splits. The dot in "end.Next" gets a space after it, while that of 3.14
  // does not.
  EXPECT_EQ(PDWordSplitString(nullptr, out, "end.Next 3.14", sizeof out), 1);
  EXPECT_STREQ(out, "end. Next 3.14");

  const TestDoc doc(onePage("(\\(1,000.\\) --) Tj"));
  const Finder finder(doc, 2, {}, false);
  uint16_t length;
  EXPECT_TRUE(PDWordFilterWord(finder.words()[0], out, sizeof out, &length));
  EXPECT_STREQ(out, "1,000");
  EXPECT_TRUE(PDWordFilterWord(finder.words().back(), out, sizeof out, &length));
  // A word of punctuation alone is still a success, with length 0.
  EXPECT_EQ(length, 0);

  PDSetHostEncoding(128, 0);
  const TestDoc japanese(onePage("/Span<</ActualText<FEFF6F22>>>BDC (x) Tj EMC"));
  // Returns false for this word, whose host text is one character of two bytes, but the buffer
  // still receives it.
  EXPECT_FALSE(PDWordFilterWord(Finder(japanese, 0, {}, false).words()[0], out, sizeof out, &length));
  PDSetHostEncoding(0, 0);
  EXPECT_STREQ(out, "\x8A\xBF");
}

}  // namespace
