/* The passes that make a document smaller. */
#include "editing/optimize/optimizing.h"

#include <gtest/gtest.h>

#include "editing/optimize/font_merging.h"
#include "editing/small_documents.h"
#include "fonts/cff/merge.h"
#include "fonts/cff/writer.h"
#include "fonts/sfnt/truetype.h"
#include "fonts/small_font.h"
#include "graphics/conversion/kel_streams.h"
#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/type_tests.h"
#include "platform/fonts/font.h"

namespace tovk {
namespace {

/* The number of the object that the keys lead to from the page. */
int numberAt(PDDoc doc, std::initializer_list<const char*> keys) {
  // The walk starts at page 0, so whatever a test looks up here has to hang from the first page.
  // Each key is looked up in the dictionary that the key before it led to.
  KelObj object = PDDocGetPageObjByNum(doc, 0);
  for (const char* key : keys) object = KelDictGet(object, BXAtomFromString(key));
  return KelObjGetID(object);
}

// The map is taken by value and its entries 1 to 3 are overwritten, so callers number their own
// objects from 4. The resources text holds only entries, because the brackets around it are added
// here.
std::map<int, std::string> pageWith(const std::string& resources, std::map<int, std::string> objects) {
  objects[1] = "<</Type/Catalog/Pages 2 0 R>>";
  objects[2] = "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>";
  objects[3] = "<</Type/Page/Parent 2 0 R/Resources<<" + resources + ">>>>";
  return objects;
}

// A and B agree in dictionary and data. Data differs from A in one byte at equal length, and
// Decode in one dictionary entry with equal data, so a comparison that looks at only one of the
// two parts would join too much. Loop names itself in its own resources, so a comparison that
// follows references has to notice the way back or it would not end.
TEST(Optimizing, OnlyEqualResourcesBecomeOne) {
  const std::string image = "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
  TestDoc doc(pageWith("/XObject<</A 4 0 R/B 5 0 R/Data 6 0 R/Decode 7 0 R/Loop 8 0 R>>",
                       {{4, streamOf(image, "ab")},
                        {5, streamOf(image, "ab")},
                        {6, streamOf(image, "ac")},
                        {7, streamOf(image + "/Decode[1 0]", "ab")},
                        {8, streamOf("/Subtype/Form/Resources<</XObject<</X 8 0 R>>>>", "/X Do")}}));
  PDDocRemoveDuplicateObjects(doc, {});
  // A number that is still the one given above shows that the page's entry was not redirected to
  // another object.
  const auto number = [&](const char* name) { return numberAt(doc, {"Resources", "XObject", name}); };
  EXPECT_EQ(number("A"), number("B"));
  EXPECT_EQ(number("Data"), 6);
  EXPECT_EQ(number("Decode"), 7);
  EXPECT_EQ(number("Loop"), 8);
}

// In a Differences array a number sets the code for the next name, and further names take the
// codes after it. So [1/a/b] and [1/a 2/b] both put a at 1 and b at 2, while [1/b/a] swaps them. A
// comparison of the written arrays would miss the first match, and one of the mere set of names
// would wrongly join the third.
TEST(Optimizing, FontsShareAnEncodingOnlyWhenItIsTheSame) {
  const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding ";
  TestDoc doc(pageWith("/Font<</A 4 0 R/B 5 0 R/C 6 0 R>>", {{4, font + "7 0 R>>"},
                                                             {5, font + "8 0 R>>"},
                                                             {6, font + "9 0 R>>"},
                                                             {7, "<</Differences[1/a/b]>>"},
                                                             {8, "<</Differences[1/a 2/b]>>"},
                                                             {9, "<</Differences[1/b/a]>>"}}));
  PDDocMergeFontsForSave(doc, {});
  const auto encoding = [&](const char* name) {
    return numberAt(doc, {"Resources", "Font", name, "Encoding"});
  };
  EXPECT_EQ(encoding("A"), encoding("B"));
  EXPECT_EQ(encoding("C"), 9);
}

// The forms 12 and 13 are equal in operators and differ only in what /I means: image 14 through
// resources 10, or image 15 through resources 11. The resources also name the form that uses them,
// so the comparison runs in a circle, 12 to 10 to 12. The arrays 16 and 17 hold the same numbers
// in the same order and differ only in nesting.
TEST(Optimizing, FormsWithTheSameOperatorsKeepTheirOwnImages) {
  const auto image = [](const char* pixel) { return streamOf("/Subtype/Image", pixel); };
  const TestDoc doc(withPages(
      "", {"/Resources 10 0 R", "/Resources 11 0 R", "/Resources<</ColorSpace<</A 16 0 R/B 17 0 R>>>>"},
      {{10, "<</XObject<</F 12 0 R/I 14 0 R>>>>"},
       {11, "<</XObject<</F 13 0 R/I 15 0 R>>>>"},
       {12, streamOf("/Subtype/Form/Resources 10 0 R", "/I Do")},
       {13, streamOf("/Subtype/Form/Resources 11 0 R", "/I Do")},
       {14, image("a")},
       {15, image("b")},
       {16, "[[1] 2]"},
       {17, "[[1 2]]"}}));
  PDDocRemoveDuplicateObjects(doc, {});
  // If this led to form 12, the second page would show the image "a" in place of its own "b".
  EXPECT_EQ(KelObjGetID(onPage(doc, 1, "Resources/XObject/F")), 13);
  EXPECT_EQ(KelObjGetID(onPage(doc, 2, "Resources/ColorSpace/B")), 17);
}

TEST(Optimizing, ADocumentMergedWithItselfIsLittleLarger) {
  std::string noise;
  // The top byte of a linear congruential generator gives the same noise on each run, and unsigned
  // arithmetic lets the state wrap at 32 bits. Noise hardly compresses, so a stream left over in
  // the file adds nearly its full 40000 bytes.
  for (uint32_t state = 1; noise.size() < 40000; state = state * 1664525 + 1013904223)
    noise += char(state >> 24);
  // Five streams carry the noise, reached through contents, an image, an embedded font, a Type 3
  // glyph and a CID font. Those with the same dictionary end in different words. If they were
  // equal, the passes could join them with each other, and the saving would hide a copy that was
  // left behind.
  const TestDoc doc(withPages(
      "", {"/Contents[10 0 R 10 0 R]/Resources<</XObject<</I 11 0 R>>/Font<</F 12 0 R/T 15 0 R/C 17 0 R>>>>"},
      {{10, streamOf("", noise)},
       {11, streamOf("/Subtype/Image", noise + "image")},
       {12, "<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+X/FontDescriptor 13 0 R>>"},
       {13, "<</Type/FontDescriptor/FontName/ABCDEF+X/FontFile 14 0 R>>"},
       {14, streamOf("", noise + "font")},
       {15, "<</Type/Font/Subtype/Type3/CharProcs<</a 16 0 R>>>>"},
       {16, streamOf("", noise + "glyph")},
       {17, "<</Type/Font/Subtype/Type0/Encoding/Identity-H/DescendantFonts[18 0 R]>>"},
       {18, "<</Type/Font/Subtype/CIDFontType2/BaseFont/ABCDEF+Y/FontDescriptor 19 0 R>>"},
       {19, "<</Type/FontDescriptor/FontName/ABCDEF+Y/FontFile2 20 0 R>>"},
       {20, streamOf("", noise + "CID font")}}));
  // The size to compare with is taken before the pages are added and without optimizations.
  const size_t before = savedBytes(doc).size();
  // Source and target are the same document, and the first page is appended ten times.
  for (int i = 0; i < 10; ++i) insertPages(doc, doc, 0, 1);
  const uint32_t all = kPDSaveMergeFonts | kPDSaveRemoveDuplicates | kPDSaveConsolidateBackgrounds;
  // Removing duplicates has to be enough alone, and the other passes must not undo it. With about
  // 200000 bytes before, the allowance of a twentieth is about 10000, a quarter of one noise
  // stream, so a single leftover copy fails the test.
  for (const uint32_t passes : {uint32_t{kPDSaveRemoveDuplicates}, all})
    EXPECT_LT(savedBytes(doc, passes).size(), before + before / 20);
}

TEST(Optimizing, ContentsGetFlate) {
  const std::string hex = "/Filter/ASCIIHexDecode";
  // Stream 10 decodes from 2050 hex digits to 1025 bytes, and stream 11 from 7120 to the two bytes
  // "q ", so one is long enough to be shared and the other is not. Object 99 does not exist, which
  // a reader must take as null and pass over. The last two pages are cases whose contents have to
  // stay.
  const TestDoc doc(
      withPages("",
                {"/Contents 10 0 R", "/Contents[10 0 R 11 0 R 99 0 R]", "/Contents[11 0 R]",
                 "/Contents 10 0 R/Annots[<</Subtype/TrapNet/Rect[0 0 1 1]>>]", "/Contents 12 0 R"},
                {{10, streamOf(hex, std::string(2050, '2') + ">")},
                 {11, streamOf(hex, "7120>")},
                 {12, streamOf("/F(/etc/passwd)", "")}}));
  PDDocConsolidatePageBackgrounds(doc, 100, {});
  EXPECT_EQ(show(onPage(doc, 0, "Contents/Filter")), "FlateDecode");
  // Page 0 names the stream directly and page 1 in an array, yet both must end up with the same
  // object.
  EXPECT_TRUE(KelObjEqual(onPage(doc, 0, "Contents"), onPage(doc, 1, "Contents/0")));
  EXPECT_FALSE(KelObjEqual(onPage(doc, 2, "Contents"), onPage(doc, 1, "Contents/1")))
      << "short ones are not shared";
  // The two decoded bytes stand right behind the end of the dictionary, not the hex digits they
  // came from.
  EXPECT_TRUE(Description(onPage(doc, 2, "Contents")).text.ends_with(">>q "));
  // A trap network is made for particular page contents, so this page keeps its stream although
  // the first page had the same one replaced.
  EXPECT_EQ(KelObjGetID(onPage(doc, 3, "Contents")), 10);
  // The F entry places the data in a file outside the document, and the page keeps this stream as
  // it was.
  EXPECT_EQ(KelObjGetID(onPage(doc, 4, "Contents")), 12);

  // The second page has a number where a stream belongs. The call raises, and the sound first page
  // must still have its old contents, so an error may not leave the document half changed.
  const TestDoc damaged(withPages("", {"/Contents 10 0 R", "/Contents[5]"}, {{10, streamOf("", "q")}}));
  EXPECT_RAISE(err::badParameter, PDDocConsolidatePageBackgrounds(damaged, 0, {}));
  EXPECT_EQ(KelObjGetID(onPage(damaged, 0, "Contents")), 10);
}

/* A page with one Type 0 font. */
Objects pageWithCIDFont(const std::string& entries, const std::string& descriptor = "/FontFile2 7 0 R") {
  // The first argument adds entries to the CIDFont, object 5, and the second to its descriptor,
  // object 6. The tests depend on these numbers: a font that is still number 5 after a merge is
  // the target's own.
  return pageWith(
      "/Font<</F 4 0 R>>",
      {{4, "<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[5 0 R]>>"},
       {5,
        "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(A)/Ordering(B)/Supplement 0>>"
        "/FontDescriptor 6 0 R" +
            entries + ">>"},
       {6, "<</Type/FontDescriptor/FontName/X" + descriptor + ">>"},
       {7, streamOf("", "program")}});
}

// Widths are compared by CID, not as written. In the first case CID 11 is 600 in both fonts, so
// the lists join and CID 12 extends the run. A missing DW counts as 1000, which is why "/DW 1000"
// merges with nothing and "/DW 500" does not. In "/W[10 20 500]" the range covers CID 15, which
// the other font sets to 501, so one shared list would move text.
TEST(Optimizing, CIDFontsMergeOnlyWhenTheirTextStaysInPlace) {
  const struct {
    const char *first, *second, *key, *merged; /* null: they stay apart */
    const char* secondDescriptor = "/FontFile2 7 0 R";
  } cases[] = {
      {"/W[10[500 600]]", "/W[11[600]12[700.25]20 99 5]", "W", "[10 [500 600 700.25] 20 99 5]"},
      {"/W2[10[-1000 500 880]]", "/W2[11 11 -1000 500 880 13[-1000 500 880]]", "W2",
       "[10 11 -1000 500 880 13 13 -1000 500 880]"},
      {"/DW 1000", "", "DW", "1000"},
      {"/DW 500", "", "", nullptr},
      {"", "/DW2[880 -900]", "", nullptr},
      {"/W[10 20 500]", "/W[15[501]]", "", nullptr},
      {"/W[10[500]]", "/W[11(x)]", "", nullptr},
      {"/CIDToGIDMap/Identity", "/CIDToGIDMap 7 0 R", "", nullptr},
      {"", "", "", nullptr, "/FontFile2 7 0 R/Flags 4"},
      {"", "", "", nullptr, ""},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.first) + " " + test.second + " " + test.secondDescriptor);
    const TestDoc target(pageWithCIDFont(test.first));
    insertPages(target, TestDoc(pageWithCIDFont(test.second, test.secondDescriptor)));
    const KelObj font = onPage(target, 1, "Resources/Font/F/DescendantFonts/0");
    // The inserted page comes second. Its font is object 5 exactly when it was redirected to the
    // font that the target already had.
    EXPECT_EQ(KelObjGetID(font) == 5, test.merged != nullptr);
    if (!test.merged) continue;
    EXPECT_EQ(show(at(font, test.key)), test.merged);
  }
}

/* A page with a CFF font that has these glyphs. */
Objects pageWithSubset(const std::string& tag, std::initializer_list<const char*> names,
                       const std::string& glyphs) {
  // The same tag goes into the program's name, the BaseFont and the FontName.
  FontTopDict top;
  top.FDArray.resize(1);
  top.name = (tag + "+X").c_str();
  CffWrite writer(false);
  writer.CffWriteMergeFDs(top.FDArray);
  for (const char* name : names) {
    FontGlyphInfo info;
    info.name = name;
    GlyphCallbacks& glyph = writer;
    glyph.Begin(info);
    glyph.Width(500);
    glyph.Move({0, 0});
    // The line ends at the code of the name's first letter, 97 for a and 98 for b. A glyph
    // therefore has the same outline in each subset that holds it, and different letters have
    // different outlines.
    glyph.Line({double(name[0]), 9});
    glyph.End();
  }
  const Vector<uint8_t> program = writer.Write(std::move(top));
  return pageWith(
      "/Font<</F 4 0 R>>",
      {{4, "<</Type/Font/Subtype/Type1/BaseFont/" + tag + "+X/FontDescriptor 5 0 R>>"},
       {5, "<</Type/FontDescriptor/FontName/" + tag + "+X/FontFile3 6 0 R/CharSet(" + glyphs + ")>>"},
       {6, streamOf("/Subtype/Type1C", std::string(program.begin(), program.end()))}});
}

// The subsets overlap in b, which must appear once in the union: .notdef, a, b and c make the four
// glyphs expected below. The source's CharSet is out of order, so the sorted result shows that the
// list is built anew.
TEST(Optimizing, SubsetsShareOneProgram) {
  const TestDoc target(pageWithSubset("AAAAAA", {".notdef", "a", "b"}, "/a/b"));
  const TestDoc source(pageWithSubset("BBBBBB", {".notdef", "b", "c"}, "/c/b"));
  insertPages(target, source);
  const KelObj font = onPage(target, 1, "Resources/Font/F");
  const KelObj program = at(font, "FontDescriptor/FontFile3");
  EXPECT_EQ(show(font),
            "<BaseFont=AAAAAA+X FontDescriptor=<CharSet=(/a/b/c) FontFile3=stream FontName=AAAAAA+X>>");
  // The buffer is larger than the program, and shrinking it to the count that Read returns leaves
  // just the font's bytes.
  Vector<uint8_t> bytes(1000);
  bytes.resize(KelStreamGetDataStm(program, KelStmModeDecoded)->Read(bytes.data(), bytes.size()));
  EXPECT_EQ(CffReadStartFont(bytes)->glyphs.size(), 4u);
  // The program already has all glyphs of this source, so a second insertion must lead to the same
  // object.
  insertPages(target, source);
  EXPECT_TRUE(KelObjEqual(onPage(target, 2, "Resources/Font/F/FontDescriptor/FontFile3"), program));

  // Purging memory makes the document's record of merged fonts go away after some rounds. The
  // limit of 100 ends the loop if it does not, and the next line then reports it.
  for (int round = 0; round < 100 && PDDocHasMergedFontRec(target); ++round) BXMemoryPurgeRound(1);
  EXPECT_FALSE(PDDocHasMergedFontRec(target));
  // Without the record, the merge has to find the target's font again from the document itself,
  // and page 3 gets descriptor 5.
  insertPages(target, source);
  EXPECT_EQ(KelObjGetID(onPage(target, 3, "Resources/Font/F/FontDescriptor")), 5);
}

/* A page with a subset of a TrueType font: these glyphs, and these Unicode or Macintosh codes. */
Objects pageWithTrueType(const std::string& tag, const Vector<uint16_t>& glyphs, const CodeMap& codes,
                         bool macintosh = false) {
  // The codes go into one of the two subtables and the other stays empty. The subset is cut from a
  // complete font that already has this table.
  CmapTable cmap;
  (macintosh ? cmap.macintosh : cmap.windows) = codes;
  (macintosh ? cmap.macintoshFormat : cmap.windowsEncoding) = macintosh ? 0 : 1;
  const std::vector<uint8_t> whole = makeTrueType(cmap);
  const Vector<uint8_t> program = TrueTypeSubset(SfntReadStartFont(whole), glyphs);
  return pageWith("/Font<</F 4 0 R>>",
                  {{4, "<</Type/Font/Subtype/TrueType/BaseFont/" + tag + "+X/FontDescriptor 5 0 R>>"},
                   {5, "<</Type/FontDescriptor/FontName/" + tag + "+X/FontFile2 6 0 R>>"},
                   {6, streamOf("", std::string(program.begin(), program.end()))}});
}

// The first bit of a CIDSet is the highest of its byte. C0 stands for CIDs 0 and 1, and A0 01 for
// 0, 2 and 15, so the union is E0 01. The sets differ in length, and the shorter one must count as
// zeros beyond its end.
TEST(Optimizing, MergedCIDFontsListTheCIDsOfBoth) {
  const auto pageWithCIDs = [](const Vector<uint16_t>& glyphs, const std::string& bits) {
    Objects objects = pageWithCIDFont("", "/FontFile2 7 0 R/CIDSet 8 0 R");
    // A real TrueType program replaces the placeholder text, since two subsets can only be joined
    // if they can be parsed.
    objects[7] = pageWithTrueType("AAAAAA", glyphs, {})[6];
    objects[8] = streamOf("", bits);
    return objects;
  };
  const TestDoc target(pageWithCIDs({1}, "\xC0"));
  insertPages(target, TestDoc(pageWithCIDs({2}, "\xA0\x01")));
  const KelObj merged = onPage(target, 1, "Resources/Font/F/DescendantFonts/0/FontDescriptor/CIDSet");
  EXPECT_EQ(ReadDecodedData(merged, 9), (Vector<uint8_t>{0xE0, 1}));
}

/* The embedded program may be a subset, although its name has no tag. */
TEST(Optimizing, AFontWithoutAProgramDoesNotTakeThatOfAnother) {
  const auto pageWithFont = [](const std::string& program) {
    return pageWith("/Font<</F 4 0 R>>",
                    {{4, "<</Type/Font/Subtype/TrueType/BaseFont/X/FontDescriptor 5 0 R>>"},
                     {5, "<</Type/FontDescriptor/FontName/X" + program + ">>"},
                     {6, streamOf("", "program")}});
  };
  const std::string embedded = "/FontFile2 6 0 R";
  // Both orders are tried, because either the target's font or the inserted one may lack the
  // program. The expectation holds for the page that came with it and fails for the other.
  for (const bool isFirst : {true, false}) {
    const TestDoc target(pageWithFont(isFirst ? embedded : ""));
    insertPages(target, TestDoc(pageWithFont(isFirst ? "" : embedded)));
    for (const int page : {0, 1})
      EXPECT_EQ(KelDictKnown(onPage(target, page, "Resources/Font/F/FontDescriptor"), atoms::FontFile2),
                isFirst == (page == 0));
  }
}

// B to glyph 2 adds to A to glyph 1 without conflict, so the second font joins the first. The
// third maps A to glyph 2, which one table cannot hold beside glyph 1. The fourth agrees in code
// and glyph but has a Macintosh table, and it stays apart too.
TEST(Optimizing, TrueTypeSubsetsShareOneProgramIfTheirCodesAgree) {
  const TestDoc target(pageWithTrueType("AAAAAA", {1}, {{'A', 1}}));
  insertPages(target, TestDoc(pageWithTrueType("BBBBBB", {2}, {{'B', 2}})));
  insertPages(target, TestDoc(pageWithTrueType("CCCCCC", {2}, {{'A', 2}})));
  insertPages(target, TestDoc(pageWithTrueType("DDDDDD", {1}, {{'A', 1}}, true)));
  for (const auto& [page, name] : {std::pair{1, "AAAAAA+X"}, {2, "CCCCCC+X"}, {3, "DDDDDD+X"}})
    EXPECT_EQ(show(onPage(target, page, "Resources/Font/F/BaseFont")), name);

  const KelObj program = onPage(target, 0, "Resources/Font/F/FontDescriptor/FontFile2");
  Vector<uint8_t> bytes(1000);
  bytes.resize(KelStreamGetDataStm(program, KelStmModeDecoded)->Read(bytes.data(), bytes.size()));
  // Length1 is the decoded length of the program, so it has to be updated when glyphs are added.
  EXPECT_EQ(asInteger(entryOf(program, atoms::Length1)), std::ssize(bytes));
  const gv::FontRef font = gv::Font::fromBytes({bytes.begin(), bytes.end()}, {});
  // A came with the first subset and B with the second. Both must be reachable by character and
  // have their outlines, since an empty glyph would have no height.
  for (char32_t letter : {U'A', U'B'}) EXPECT_EQ(font->box(font->glyphOfCharacter(letter)).height(), 0.5);
}

}  // namespace
}  // namespace tovk
