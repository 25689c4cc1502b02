/* Selections, and the text access and extractors of plug-ins. */
#include "text/access/extractor.h"
#include "text/access/text_access.h"
#include "text/pages.h"
#include "text/selection/selection.h"

using namespace tovk;

namespace {

using HeldSelection = std::unique_ptr<PDTextSelectRec, decltype(&PDTextSelectDestroy)>;
using Extents = std::vector<std::pair<int, int>>;

// Ties a raw selection to PDTextSelectDestroy, so a test that stops at a failed ASSERT still frees
// it. A null result is harmless here, because unique_ptr does not call its deleter on null.
HeldSelection held(PDTextSelect selection) { return {selection, PDTextSelectDestroy}; }

// The enumerator is a parameter because the Unicode, host and UCS variants share one callback
// signature. The bytes are appended by length and not as a C string, since UTF-16 text holds zero
// bytes: "two" arrives as 00 74 00 77 00 6F.
std::string bytesOf(const HeldSelection& selection, decltype(&PDTextSelectEnumText) enumerate) {
  std::string all;
  enumerate(
      selection.get(),
      [](void* data, PDFont, BXFixed, PDColorValue, const char* text, int32_t length) -> BXBool {
        static_cast<std::string*>(data)->append(text, length);
        return true;
      },
      &all);
  return all;
}

// PDTextSelectEnumText delivers big-endian UTF-16, so its bytes must go through toUTF8 before they
// can be compared with a literal.
std::string selectedText(const HeldSelection& selection) {
  return toUTF8(bytesOf(selection, PDTextSelectEnumText));
}

// Keeps the left and right x of each quad in the order of delivery. Heights are dropped, so two
// lines can be told apart only by the order of their extents.
Extents quadsOf(const HeldSelection& selection) {
  Extents extents;
  PDTextSelectEnumQuads(
      selection.get(),
      [](void* data, int32_t, const BXFixedQuad* quad) -> BXBool {
        static_cast<Extents*>(data)->push_back(extentOf(*quad));
        return true;
      },
      &extents);
  return extents;
}

TEST(Selections, Ranges) {
  const TestDoc doc(onePage("(one two, three) Tj (four) '"));
  const AcquiredPDPage page(doc, 0);
  // A range is first word, last word, offset in the first and offset in the last. With letters 6
  // wide from x 100, "two," spans 124 to 148. The range {1, 2, 2, 1} starts at its "o" and ends
  // after the "t" of "three", and words taken in part give one quad per letter. {0, 1, 3, 0}
  // covers just the gap between two words, which has a quad but no text. An offset of -7 counts as
  // the start of the word.
  const struct {
    PDTextSelectRange range;
    const char* text;
    Extents quads;
  } cases[] = {{{0, 1, 0, 255}, "one two,", {{100, 118}, {124, 148}}},
               {{1, 2, 2, 1}, "o, t", {{136, 142}, {142, 148}, {154, 160}}},
               {{0, 1, 3, 0}, "", {{118, 124}}},
               {{2, kPDTextSelectPageEnd, -7, 0}, "three\r\nfour", {{154, 184}, {100, 124}}},
               {{-5, -2, 900, 900}, "", {}}};
  for (const auto& c : cases) {
    const HeldSelection selection = held(PDTextSelectCreateRangesHost(page, &c.range, 1));
    EXPECT_EQ(selectedText(selection), c.text);
    // The words are plain ASCII, so the host bytes equal the expected text without conversion.
    EXPECT_EQ(bytesOf(selection, PDTextSelectEnumTextHost), c.text);
    EXPECT_EQ(quadsOf(selection), c.quads) << c.text;
  }
}

/* The lines of a paragraph are joined, and the paragraphs are not. */
TEST(Selections, TheParagraphsOfATaggedPage) {
  // The page's /StructParents 0 leads to entry 0 of the parent tree, whose array is indexed by
  // MCID. Marked contents 0, 1 and 2 thus belong to three separate paragraphs.
  const TextPageParts tagged = {
      .catalog = "/MarkInfo<</Marked true>>/StructTreeRoot 10 0 R",
      .page = "/StructParents 0",
      .objects = {
          {10,
           "<</Type/StructTreeRoot/K[11 0 R 12 0 R 13 0 R]/ParentTree<</Nums[0[11 0 R 12 0 R 13 0 R]]>>>>"},
          {11, "<</S/P/P 10 0 R/Pg 3 0 R/K 0>>"},
          {12, "<</S/P/P 10 0 R/Pg 3 0 R/K 1>>"},
          {13, "<</S/P/P 10 0 R/Pg 3 0 R/K 2>>"}}};
  // The first paragraph covers four lines. The hyphen after "para" has a soft hyphen as its
  // ActualText, so "para" and "graph" become one word, while the other line ends become spaces.
  // The Hebrew letters are drawn from left to right as U+05D1 U+05D0 and must be read from right
  // to left, as U+05D0 U+05D1.
  const TestDoc doc(
      onePage("/P<</MCID 0>>BDC (the first) Tj (para) ' /Span<</ActualText<FEFF00AD>>>BDC (-) Tj EMC "
              "(graph goes) ' (on) ' EMC "
              "/P<</MCID 1>>BDC /U 10 Tf <05D105D0> ' EMC /P<</MCID 2>>BDC /F 10 Tf (last) ' EMC",
              tagged));
  const AcquiredPDPage page(doc, 0);
  const PDTextSelectRange all = {0, kPDTextSelectPageEnd, 0, 0};
  EXPECT_EQ(selectedText(held(PDTextSelectCreateRanges(page, &all, 1))),
            "the first paragraph goes on\r\n\u05D0\u05D1\r\nlast");
}

TEST(Selections, RectanglesOffsetsAndNumbers) {
  TestDoc doc(onePage("(one two three) Tj (four) '"));
  // The rectangle from 130 to 150 only cuts into "two" (124 to 142) and "three" (148 to 178), yet
  // both are selected whole. That is why the bounding box below goes from 124 to 178.
  BXFixedRect rect = {130 << 16, 703 << 16, 150 << 16, 702 << 16};
  const HeldSelection selection = held(PDDocCreateTextSelect(doc, 0, &rect));
  EXPECT_EQ(selectedText(selection), "two three");
  PDTextSelectGetBoundingRect(selection.get(), &rect);
  EXPECT_EQ(std::pair((rect.left + 0x8000) >> 16, (rect.right + 0x8000) >> 16), std::pair(124, 178));
  // A rectangle that meets no word gives a null selection, not an empty one.
  rect = {0, 10 << 16, 10 << 16, 0};
  EXPECT_EQ(PDDocCreateTextSelect(doc, 0, &rect), nullptr);
  {
    // The block ends the life of the page object before the document is closed below.
    const AcquiredPDPage page(doc, 0);
    // The same entries are read first as character offsets and then as word numbers. As offsets,
    // {3, 9} covers characters 3 to 11, which reach into "three". As numbers, {1, 0} still selects
    // word 1 despite its zero length, and {3, 9} stops at the last word, number 3.
    const PDHiliteEntry entries[] = {{1, 0}, {3, 9}};
    EXPECT_EQ(selectedText(held(PDTextSelectCreatePageHilite(page, entries, 2))), "one two three");
    EXPECT_EQ(selectedText(held(PDTextSelectCreateWordHilite(page, entries, 2))), "two\r\nfour");
    using Create = PDTextSelect(PDPage, PDWordFinder, const uint16_t*, int32_t);
    const HFT coreTool = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0);
    // Offsets may come unsorted, repeated or beyond the end of the page. Here 5 falls in "two", 14
    // in "four", and 999 is ignored.
    const uint16_t offsets[] = {14, 5, 5, 999};
    // A table entry carries no signature, so the cast has to name exactly the one that the
    // function was compiled with; calling it through another type is undefined.
    EXPECT_EQ(selectedText(held(reinterpret_cast<Create*>(coreTool[164])(page, nullptr, offsets, 4))),
              "two\r\nfour");
  }
  // The selection outlives its document: it then reports page -1 and no text, and is still
  // destroyed by its holder afterwards.
  doc.close();
  EXPECT_EQ(PDTextSelectGetPage(selection.get()), -1);
  EXPECT_EQ(selectedText(selection), "");
}

/* ActualText may stand for a picture. It is selected between its neighbors, but lies nowhere. */
TEST(Selections, TextWithoutAPlace) {
  const TextPageParts tagged = {
      .catalog = "/MarkInfo<</Marked true>>/StructTreeRoot 10 0 R",
      .page = "/StructParents 0",
      .objects = {{10, "<</Type/StructTreeRoot/K[11 0 R]/ParentTree<</Nums[0[11 0 R]]>>>>"},
                  {11, "<</S/P/P 10 0 R/Pg 3 0 R/K 0>>"}}};
  // "one " ends at 124 and "two" starts at 142. The filled rectangle between them carries the
  // ActualText, so its two words come between the others in reading order but have no quads.
  const TestDoc doc(
      onePage("/P<</MCID 0>>BDC (one ) Tj ET /Span<</ActualText( a heart )>>BDC 9 9 9 9 re f "
              "EMC BT /F 10 Tf 142 700 Td (two) Tj EMC",
              tagged));
  const AcquiredPDPage page(doc, 0);
  const PDTextSelectRange all = {0, kPDTextSelectPageEnd, 0, 0};
  const HeldSelection selection = held(PDTextSelectCreateRanges(page, &all, 1));
  EXPECT_EQ(selectedText(selection), "one a heart two");
  EXPECT_EQ(quadsOf(selection), (Extents{{100, 118}, {142, 160}}));
  BXFixedRect box;
  PDTextSelectGetBoundingRect(selection.get(), &box);
  // If words without a place counted as lying at the origin, the box would start at 0 instead of
  // 100. The corner rectangle below would likewise hit them.
  EXPECT_EQ((box.left + 0x8000) >> 16, 100);
  const BXFixedRect corner = {0, 1 << 16, 1 << 16, 0};
  EXPECT_EQ(PDDocCreateTextSelect(doc, 0, &corner), nullptr);
  // An empty range in front of word 3, "two". Its neighbor on the left has no place, so there is
  // no gap to draw, unlike between two placed words.
  const PDTextSelectRange gap = {3, 3, 0, 0};
  EXPECT_EQ(quadsOf(held(PDTextSelectCreateRanges(page, &gap, 1))), Extents{});
  const Finder finder(doc);
  // The vector is a temporary, so the pointer into it is good only until the end of this
  // statement. The selection has to be made and read within it.
  EXPECT_EQ(selectedText(held(PDWordCreateTextSelect(page, &finder.words().back(), 1))), "two");
}

TEST(Selections, HostAndUnicodeCreatorsAgree) {
  const TestDoc doc(onePage("(one two three) Tj"));
  const AcquiredPDPage page(doc, 0);
  const BXFixedRect rect = {130 << 16, 703 << 16, 132 << 16, 702 << 16};
  // Host offsets count bytes of host text, and 255 reaches past the end of the word. Unicode
  // offsets count bytes of UTF-16, so the three letters of "two" end at 6.
  const PDTextSelectRange ofHost = {1, 1, 0, 255}, ofUnicode = {1, 1, 0, 6};
  // Character 5 is the "w" of "two", whose characters are 4 to 6, and "two" is also word 1. The
  // rectangle from 130 to 132 lies inside the same word, so all seven selections must agree.
  const PDHiliteEntry offset = {5, 1}, number = {1, 1};
  const HeldSelection selections[] = {held(PDDocCreateTextSelectHost(doc, 0, &rect)),
                                      held(PDTextSelectCreateRanges(page, &ofUnicode, 1)),
                                      held(PDTextSelectCreateRangesEx(page, &ofHost, 1)),
                                      held(PDTextSelectCreatePageHiliteHost(page, &offset, 1)),
                                      held(PDTextSelectCreatePageHiliteEx(page, &offset, 1, 2)),
                                      held(PDTextSelectCreateWordHiliteHost(page, &number, 1)),
                                      held(PDTextSelectCreateWordHiliteEx(page, &number, 1, 2))};
  for (const HeldSelection& selection : selections) {
    SCOPED_TRACE(&selection - selections);
    // This must be an ASSERT, because the next line dereferences the range.
    ASSERT_EQ(PDTextSelectGetRangeCount(selection.get()), 1);
    EXPECT_EQ(PDTextSelectGetRange(selection.get(), 0, nullptr)->first, 1);
    EXPECT_EQ(PDTextSelectGetRange(selection.get(), 1, nullptr), nullptr);
    BXFixedRect box;
    PDTextSelectGetBoundingRectHost(selection.get(), &box);
    EXPECT_EQ(std::pair((box.left + 0x8000) >> 16, (box.right + 0x8000) >> 16), std::pair(124, 142));
    EXPECT_EQ(bytesOf(selection, PDTextSelectEnumTextHost), "two");
    EXPECT_EQ(toUTF8(bytesOf(selection, PDTextSelectEnumTextUCS)), "two");
  }
}

TEST(Selections, PartsOfHostTextReadAsUnicode) {
  const TestDoc doc(onePage("(one of\\234e) Tj (\\351toile) '"));
  const AcquiredPDPage page(doc, 0);
  // In host text, word 1 is "of", the ligature and "e". Offset 1 drops the "o", and the ligature,
  // one host byte, reads as the two letters "oe". The end offset 3 keeps three bytes of the next
  // word, "éto". In the Unicode range, 4 bytes are the two letters "on".
  const PDTextSelectRange ofHost = {1, 2, 1, 3}, ofUnicode = {0, 0, 0, 4};
  const HeldSelection selection = held(PDTextSelectCreateRangesHost(page, &ofHost, 1));
  // Read twice to show that an enumeration leaves the selection and its host offsets as they were.
  for (int time = 0; time < 2; ++time)
    EXPECT_EQ(toUTF8(bytesOf(selection, PDTextSelectEnumTextUCS)), "foee\r\néto");
  const HeldSelection merged = held(PDTextSelectCreateRangesHost(page, &ofHost, 1));
  // Joins a selection with Unicode offsets to one with host offsets; each part must keep its own
  // way of counting. The second goes in as a bare pointer, and the test goes on to hold only the
  // merged one.
  PDTextSelectMerge(merged.get(), PDTextSelectCreateRanges(page, &ofUnicode, 1));
  EXPECT_EQ(selectedText(merged), "on foee\r\néto");
}

TEST(Selections, TheLastWordOfADensePage) {
  std::string content = "/F 1 Tf 1.2 TL (x)' ", line;
  for (int n = 0; n < 200; ++n) line += "a ";
  // 400 lines of 200 words, with "x" before and "last" after them, make 80002 words. Both the word
  // numbers and the character offsets exceed 16 bits.
  for (int n = 0; n < 400; ++n) content += "(" + line + ")' ";
  const TestDoc doc(onePage(content + "/F 10 Tf 0 -20 Td (last) Tj"));
  const Finder finder(doc);
  const std::vector<PDWord> words = finder.words();
  EXPECT_EQ(words.size(), 80002u);
  // The offset stops at 0xFFFF instead of wrapping around. Many words share that value, so the
  // selection below cannot find its word by offset.
  EXPECT_EQ(PDWordGetCharOffset(words.back()), 0xFFFF);
  const HeldSelection selection = held(PDWordCreateTextSelect(AcquiredPDPage(doc, 0), &words.back(), 1));
  EXPECT_EQ(selectedText(selection), "last");
  EXPECT_EQ(quadsOf(selection), (Extents{{100, 124}}));

  /* The ranges of plug-ins do not reach so far. */
  const PDDocTextObj object = CoreToolTextAccessNew(doc, nullptr, 0, nullptr, 0);
  const PDTextWordList list = CoreToolTextAccessNewForObj(object, 0, 0, 0);
  const RangeList ranges(PDTextRangeListNew());
  PDTextRangeListAddWord(ranges.get(), list->words.back());
  EXPECT_EQ(PDDocTextObjMakeSelection(object, ranges.get(), nullptr), nullptr);
  PDTextWordListRelease(list);
  PDDocTextObjRelease(object);
}

/* "one two" on the first page, "other" on the second. */
Objects twoPages() {
  Objects objects = onePage("(one two) Tj");
  // Pages now has two children and a MediaBox, which the new page inherits. Objects 8 and 9 are
  // free, because onePage uses 1 to 7 and its callers add theirs from 10 on.
  objects[2] = "<</Type/Pages/MediaBox[0 0 600 800]/Kids[3 0 R 8 0 R]/Count 2>>";
  objects[8] = "<</Type/Page/Parent 2 0 R/Contents 9 0 R/Resources<</Font<</F 7 0 R>>>>>>";
  objects[9] = streamOf("BT/F 10 Tf 100 700 Td (other) Tj ET");
  return objects;
}

/* Selections read other pages with the document's own finder. */
TEST(Selections, LeaveAcquiredWordsAlone) {
  const TestDoc doc(twoPages());
  const PDWordFinder finder = PDDocGetWordFinder(doc, 0);
  PDWord first;
  // Keeps the list of the first page acquired while the selection below needs the words of the
  // second page.
  PDWordFinderAcquireWordList(finder, 0, &first, nullptr, nullptr, nullptr);
  const PDWord second = PDWordFinderGetNthWord(finder, 1);

  const PDHiliteEntry number = {0, 1};
  EXPECT_EQ(selectedText(held(PDTextSelectCreateWordHilite(AcquiredPDPage(doc, 1), &number, 1))), "other");
  EXPECT_EQ(tovk::textOf(second), "two");
  EXPECT_EQ(PDWordFinderGetNthWord(finder, 1), second);
  PDWordFinderReleaseWordList(finder);
  // The first release succeeds and the second raises, so making and reading the selection has
  // neither given up the caller's lock nor added one.
  EXPECT_RAISE(err::notLocked, PDWordFinderReleaseWordList(finder));
}

TEST(Selections, AChainGoesAcrossPages) {
  const TestDoc doc(twoPages());
  const auto wordOn = [&](int32_t page, int32_t number) {
    // The range ends at offset 0 of the following word, so it takes in the gap after its own word.
    // For "one" that gives the quad from 118 to 124.
    const PDTextSelectRange range = {number, number + 1, 0, 0};
    return PDTextSelectCreateRanges(AcquiredPDPage(doc, page), &range, 1);
  };
  const HeldSelection chain = held(wordOn(0, 0));
  PDTextSelectMerge(chain.get(), wordOn(1, 0));
  // Merged last, but read before the text of the second page: the chain follows the order of
  // pages, not that of merging.
  PDTextSelectMerge(chain.get(), wordOn(0, 1));
  EXPECT_EQ(PDTextSelectGetRangeCount(chain.get()), 2);
  EXPECT_EQ(selectedText(chain), "one two\r\nother");
  EXPECT_EQ(quadsOf(chain), (Extents{{100, 118}, {118, 124}, {124, 142}, {100, 130}}));
}

TEST(Selections, FollowTheirPageUntilItIsDeleted) {
  const TestDoc doc(twoPages());
  const PDTextSelectRange all = {0, kPDTextSelectPageEnd, 0, 0};
  const HeldSelection first = held(PDTextSelectCreateRanges(AcquiredPDPage(doc, 0), &all, 1));
  const HeldSelection second = held(PDTextSelectCreateRanges(AcquiredPDPage(doc, 1), &all, 1));
  // After page 0 is gone, its selection is empty, while the one on page 1 must now report page 0
  // and keep its text.
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  EXPECT_EQ(PDTextSelectGetPage(first.get()), -1);
  EXPECT_EQ(selectedText(first), "");
  EXPECT_EQ(PDTextSelectGetPage(second.get()), 0);
  EXPECT_EQ(selectedText(second), "other");
}

TEST(Selections, AreMeasuredAgainWhenTheFileHasChanged) {
  const auto withText = [](const std::string& text) { return makePDF(onePage("(" + text + ") Tj")); };
  MemoryFile file(withText("one"));
  const PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
  const PDTextSelectRange all = {0, kPDTextSelectPageEnd, 0, 0};
  const HeldSelection selection = held(PDTextSelectCreateRanges(AcquiredPDPage(doc, 0), &all, 1));
  // Asks for the box anew on each call, so that a measure kept from before the change would show.
  const auto right = [&] {
    BXFixedRect box;
    PDTextSelectGetBoundingRect(selection.get(), &box);
    return (box.right + 0x8000) >> 16;
  };
  EXPECT_EQ(right(), 118);
  // The selection holds a range of words and not the text "one". After the sync the same range
  // covers "longer", whose six letters end at 136 instead of 118.
  file.write(withText("longer"));
  PDDocSync(doc);
  EXPECT_EQ(right(), 136);
  PDDocClose(doc);
}

TEST(TextAccess, FromWordsToASelection) {
  const TestDoc doc(onePage("(one two) Tj"));
  const PDDocTextObj object = CoreToolTextAccessNew(doc, nullptr, kPDTextInXYOrder, nullptr, 0);
  const PDTextWordList list = CoreToolTextAccessNewForObj(object, 0, kPDTextAllKinds, kPDTextAllParts);
  ASSERT_EQ(list->words.size(), 2u);
  EXPECT_EQ(PDTextWordListFindOffset(list, 0, 0, 5, nullptr), list->words[1]);

  const RangeList ranges(PDTextRangeListNew());
  // Offset 5 with no length lies within "two", and the range grows to the whole word, characters 4
  // to 6.
  PDTextRangeListAdd(object, ranges.get(), 0, 0, 0, 5, 0);
  EXPECT_EQ(std::pair(+ranges->first, +ranges->last), std::pair(4, 6));
  BXAtom type;
  EXPECT_EQ(
      selectedText(held(static_cast<PDTextSelect>(PDDocTextObjMakeSelection(object, ranges.get(), &type)))),
      "two");

  // A rotation leaves the words of the page as they are, so the object stays current. The crop box
  // does not: its right edge at 120 leaves out "two", which starts at 124.
  PDPageSetRotate(AcquiredPDPage(doc, 0), 90);
  EXPECT_FALSE(PDDocTextObjCheckStale(object, kPDTextAllKinds));
  PDPageSetCropBox(AcquiredPDPage(doc, 0), {0, 800 << 16, 120 << 16, 0});
  EXPECT_TRUE(PDDocTextObjCheckStale(object, kPDTextAllKinds));
  const PDTextWordList cropped = CoreToolTextAccessNewForObj(object, 0, 0, 0);
  EXPECT_EQ(cropped->words.size(), 1u);
  PDTextWordListRelease(cropped);
  PDDocTextObjRelease(object);
  // The first list still has both words, though the page was cropped and the object is released. A
  // list therefore needs its own release.
  EXPECT_EQ(list->words[1]->text.size(), 3u);
  PDTextWordListRelease(list);
}

TEST(Extractor, DeliversWordsAsTheyEnd) {
  // The change of color splits "two" between two runs of the same text element.
  const TestDoc doc(onePage("(one tw) Tj 1 0 0 rg (o three) Tj"));
  const AcquiredPDPage page(doc, 0);
  std::u16string words;
  // Appends up to the terminating zero and ignores the length argument. The bar marks where each
  // call ended.
  const auto take = [](void* data, const char16_t* text, int32_t, PDWord, void*) -> BXBool {
    static_cast<std::u16string*>(data)->append(text).append(u"|");
    return true;
  };
  const PDWordExtractor extractor = PDWordExtractorNew(page, 1, take, &words, nullptr, nullptr);
  const auto text = reinterpret_cast<PDEText>(PDEContentGetElem(PDPageAcquirePDEContent(page, nullptr), 0));
  PDWordAccessControl control;
  PDWordExtractorAddRun(extractor, text, 0, nullptr, &control);
  // "one" is delivered since a space follows it. "tw" is held back, as the next run may go on with
  // it.
  EXPECT_EQ(words, u"one|");
  // Without this hint "three" would also wait for a further run, as no space follows it.
  control.hint = PDWordAccessControl::breakAfter;
  PDWordExtractorAddRun(extractor, text, 1, nullptr, &control);
  EXPECT_EQ(words, u"one|two|three|");
  PDWordExtractorDestroy(extractor);
  PDPageReleasePDEContent(page, nullptr);
}

}  // namespace
