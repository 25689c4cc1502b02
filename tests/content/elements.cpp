/* What clients ask of elements and do to them. */
#include "content/writer/write_buffer.h"
#include "graphics/conversion/kel_streams.h"
#include "page.h"
#include "platform/jpx/encoder.h"
#include "support/streams/kinds.h"
#include "tovk/jpx.h"

using namespace tovk;

namespace {

using Sides = std::vector<double>;

// The pointer types of the interface do not protect a caller who casts, so the library looks at
// the object itself: a path passed as a text raises, and so does a null content. Tags with the
// same client and key form a queue: the first one added is seen until a null tag removes it, then
// the second shows.
TEST(Objects, TypesAreCheckedAndTagsQueueUp) {
  const auto path = own(PDEPathCreate());
  EXPECT_RAISE(err::wrongPDEObjectType, PDETextGetNumRuns(reinterpret_cast<PDEText>(path.get())));
  EXPECT_RAISE(err::wrongPDEObjectType, PDEContentGetNumElems(nullptr));
  int one, two;
  PDEAddTag(path.get(), nullptr, 1, &one);
  PDEAddTag(path.get(), nullptr, 1, &two);
  EXPECT_EQ(PDEGetTag(path.get(), nullptr, 1), &one);
  PDEAddTag(path.get(), nullptr, 1, nullptr);
  EXPECT_EQ(PDEGetTag(path.get(), nullptr, 1), &two);
  // The line has its x but lacks its y. The data must be refused, not read beyond the 20 bytes
  // given.
  const int32_t cutOff[] = {kPDEMoveTo, 0, 0, kPDELineTo, 0};
  EXPECT_RAISE(err::badParameter, PDEPathSetData(path.get(), cutOff, sizeof cutOff));
  constexpr int32_t lastOfAnnotations = -2; /* kPDEAfterLast is another number */
  EXPECT_RAISE(err::badParameter, PDEContentAddElem(newContent().get(), lastOfAnnotations, path.get()));
}

TEST(Elements, Boxes) {
  // The sides are left, bottom, right, top. A filled path gets a quarter unit on each side, so 5
  // to 10 becomes 4.75 to 10.25. A stroked one gets half its line width times the miter limit, 1 *
  // 4 = 4. The shading without a clip runs to the limits of a 16.16 number in y, and within the
  // clip it ends where the first of the two ends: at 100 on the right, though the clip goes on to
  // 150.
  const std::pair<const char*, Sides> cases[] = {
      {"10 10 -5 5 re f", {4.75, 9.75, 10.25, 15.25}},
      {"2 w 4 M 0 0 m 10 0 l S", {-4, -4, 14, 4}},
      {"1 0 0 1 5 5 cm /Fm Do", {5, 5, 25, 25}},
      {"/Sh sh", {0, -32768, 100, 32768}},
      {"50 0 100 10 re W n /Sh sh", {49.75, -0.25, 100, 10.25}},
      {"BT /T3 10 Tf 5 5 Td (aa)Tj ET", {5, 5, 15, 10}},
      {"/A BMC 3 0 0 2 1 1 cm /Im Do EMC", {1, 1, 4, 3}},
  };
  for (const auto& [content, expected] : cases)
    EXPECT_EQ(sides(ContentPage(content).parse()->elements[0]->bbox()), expected) << content;
}

TEST(Elements, AMatrixThatIsReadAndSetKeepsItsExactNumbers) {
  // Neither number fits 16.16. The scale 0.00008 is 5.24 steps of 1/65536 and would come back as
  // about 0.000076, and the font size of 150000 is beyond the largest value, just under 32768.
  const ContentPage page("0.00008 0 0 0.00008 0 0 cm BT /F 150000 Tf (a)Tj ET 0 0 1 1 re f");
  const ContentRef content = page.parse();
  const PDEDoubleMatrix before = content->elements[1]->matrix;
  const PDEText text = elementAt<PDETextRec>(content, 0);
  const BXFixedRect box = text->bbox();
  BXFixedMatrix matrix;
  PDEElementGetMatrix(content->elements[1].get(), &matrix);
  matrix.v += fix(5);
  PDEElementSetMatrix(content->elements[1].get(), &matrix);
  // Just the entry that the client changed may be taken from the fixed matrix. The scale must stay
  // the double that it was, or the element would shrink by some 5 percent.
  EXPECT_TRUE(content->elements[1]->matrix == (PDEDoubleMatrix{before.a, 0, 0, before.d, 0, 5}));

  PDETextState state;
  PDETextGetState(text, kPDETextRun, 0, &state, sizeof state);
  // Setting the state that was just read must change nothing, although its font size could not be
  // expressed exactly.
  PDETextRunSetState(text, 0, &state, sizeof state);
  PDETextGetMatrix(text, kPDETextRun, 0, &matrix);
  // The run is moved twice, by 5 upwards through its matrix and by 1 to the right through its text
  // matrix. The box below must show the sum of both and no change in size.
  matrix.v += fix(5);
  PDETextRunSetMatrix(text, 0, &matrix);
  PDETextGetTextMatrix(text, kPDETextRun, 0, &matrix);
  matrix.h += fix(1);
  PDETextRunSetTextMatrix(text, 0, &matrix);
  EXPECT_EQ(sides(text->bbox()),
            sides({box.left + fix(1), box.top + fix(5), box.right + fix(1), box.bottom + fix(5)}));
}

TEST(Elements, APathCanBeMovedWhereTheTranslationIsBeyond16_16) {
  // Both contents draw the same shape on the page. In the first, y = 48900 gives 36800 - 0.75 *
  // 48900 = 125; in the second, x = -9999250000 gives 1000000 - 999925 = 75. Intermediate values
  // leave the 16.16 range, but the results are small.
  for (const char* content : {
           /* far down a long web page */
           "0.75 0 0 -0.75 0 36800 cm 100 48900 50 40 re 200 48900 m 240 48940 l S",
           /* a map in small units */
           "0.0001 0 0 0.0001 1000000 -50000 cm 7500 w -9999250000 500950000 375000 300000 re "
           "-9998500000 501250000 m -9998200000 500950000 l S",
       }) {
    const ElementRef path = ContentPage(content).parse()->elements[0];
    // The shape spans 75 to 180 and 95 to 125. The line is 0.75 wide on the page, and half of it
    // times the miter limit of 10 adds 3.75 on each side.
    EXPECT_EQ(sides(path->bbox()), (std::vector<double>{71.25, 91.25, 183.75, 128.75})) << content;
    BXFixedMatrix matrix;
    PDEElementGetMatrix(path.get(), &matrix);
    matrix.v += fix(5);
    PDEElementSetMatrix(path.get(), &matrix);
    EXPECT_EQ(sides(path->bbox()), (std::vector<double>{71.25, 96.25, 183.75, 133.75})) << content;
  }
}

TEST(Elements, AContentCannotHoldItself) {
  const auto make = [](const ContentRef& content) {
    const auto container = own(PDEContainerCreate(atoms::A, nullptr, false));
    PDEContainerSetContent(container.get(), content.get());
    return container;
  };
  const ContentRef page = newContent();
  // Containment runs from page through outer to inner, so the calls below would close a ring over
  // three levels, over one level, and through a group instead of a container.
  const auto inner = make(nullptr), outer = make(newContent({ElementRef(inner.get())}));
  const auto group = own(PDEGroupCreate());
  PDEContentAddElem(page.get(), kPDEAfterLast, outer.get());
  EXPECT_RAISE(err::badParameter, PDEContainerSetContent(inner.get(), page.get()));
  EXPECT_RAISE(err::badParameter, PDEContentAddElem(outer->content.get(), 0, outer.get()));
  PDEGroupSetContent(group.get(), page.get());
  EXPECT_RAISE(err::badParameter, PDEContentAddElem(page.get(), 0, group.get()));
  // The refused calls must leave the page as it was, with `outer` as its one element.
  EXPECT_EQ(PDEContentGetNumElems(page.get()), 1);

  /* The nesting is limited from the inside out and from the outside in. */
  const auto wrap = [&](ContentRef content) {
    // Puts the content into a new container and that into a new content, so the given one sinks
    // deeper with each round. A check that looks only at the depth above the new element would
    // miss this.
    for (int i = 0; i < 1000; ++i) content = newContent({ElementRef(make(content).get())});
  };
  // Adds an empty container to the innermost content and goes on inside it, so the outermost
  // content stays the same while the tree below it grows. Unlike the wrapping above, this changes
  // the given content itself.
  const auto fill = [&](ContentRef content) {
    for (int i = 0; i < 1000; ++i) {
      const auto next = make(newContent());
      PDEContentAddElem(content.get(), kPDEBeforeFirst, next.get());
      content = next->content;
    }
  };
  EXPECT_RAISE(err::badParameter, wrap(page));
  EXPECT_RAISE(err::badParameter, fill(page));
}

TEST(Elements, HitTestsFollowThePaint) {
  // The second point lies in the triangle's box but beyond its slanted side. The inner square is
  // painted with f and is a hole with f*. A stroke of width 1 covers y = 0.4 but not the middle.
  // With the dash 2 2, x = 3 falls into the gap from 2 to 4. A path that ends with n paints
  // nothing, so it cannot be hit.
  const struct {
    const char* content;
    double x, y;
    bool hit;
  } cases[] = {{"0 0 m 10 0 l 0 10 l f", 2, 2, true},
               {"0 0 m 10 0 l 0 10 l f", 8, 8, false},
               {"0 0 9 9 re 3 3 3 3 re f", 4, 4, true},
               {"0 0 9 9 re 3 3 3 3 re f*", 4, 4, false},
               {"0 0 9 9 re S", 4, 4, false},
               {"0 0 9 9 re S", 4, 0.4, true},
               {"[2 2] 0 d 0 0 m 9 0 l S", 3, 0, false},
               {"0 0 9 9 re n", 4, 4, false},
               {"1 0 0 1 9000 0 cm 0 0 9 9 re f", 9004, 4, true}};
  for (const auto& test : cases) {
    const ElementRef path = ContentPage(test.content).parse()->elements[0];
    EXPECT_EQ(PDEElementIsAtPoint(path.get(), fix(test.x), fix(test.y)) != 0, test.hit) << test.content;
    // A square of 0.4 units around the point, given as left, top, right, bottom. It is small
    // enough to lie fully inside or outside the paint in the misses above, so both tests must
    // agree.
    const BXFixedRect around = {fix(test.x - 0.2), fix(test.y + 0.2), fix(test.x + 0.2), fix(test.y - 0.2)};
    EXPECT_EQ(PDEElementIsAtRect(path.get(), around) != 0, test.hit) << test.content;
  }
}

TEST(Elements, AnExtGStateGivesItsLineParametersToTheStateAndKeepsThem) {
  const ContentPage page("");
  const auto extGState = own(PDEExtGStateCreateNew(page.kel()));
  // The line width is put straight into the dictionary, as a parsed file would have it, because it
  // belongs to the graphic state of an element and not just to the ExtGState.
  KelDictPut(extGState->kelObj(), atoms::LW, KelNewInteger(nullptr, false, 2));
  PDEExtGStateSetOPStroke(extGState.get(), true);
  // With OP set and op missing, filling follows stroking.
  EXPECT_TRUE(PDEExtGStateGetOPFill(extGState.get()));
  // The value is one step of 1/65536 above the largest legal opacity.
  EXPECT_RAISE(err::badParameter, PDEExtGStateSetOpacityFill(extGState.get(), fixedOne + 1));

  const auto path = own(PDEPathCreate()), other = own(PDEPathCreate());
  PDEGraphicState state = defaultGraphicState();
  state.extGState = extGState.get();
  for (const auto& element : {path, other}) PDEElementSetGState(element.get(), &state, sizeof state);
  // Two elements that were given the same state must end up with equal ones, also after the line
  // width has been taken out.
  EXPECT_EQ(path->gstate, other->gstate);
  EXPECT_EQ(path->gstate->lineWidth, fix(2));
  // The element's ExtGState loses LW because its value has moved to lineWidth; left there, it
  // would set the width a second time. The client's own dictionary must not be touched.
  EXPECT_TRUE(KelDictKnown(extGState->kelObj(), atoms::LW));
  EXPECT_FALSE(KelDictKnown(path->gstate->extGState->kelObj(), atoms::LW));
  // A change that the client makes later still reaches the elements, even though their dictionary
  // differs from the client's.
  PDEExtGStateSetOpacityFill(extGState.get(), fix(0.5));
  EXPECT_EQ(PDEExtGStateGetOpacityFill(path->gstate->extGState), fix(0.5));
}

TEST(Clips, ChangingOneLeavesThoseThatShareItsBeginning) {
  // The second path has three clips, the first of which it shares with the first path.
  const ContentPage page("0 0 1 1 re W n 0 0 9 9 re f 0 0 2 2 re W n 0 0 3 3 re W n 0 0 9 9 re f /Im Do");
  const ContentRef content = page.parse();
  const PDEClip clip = content->elements[1]->clip.get();
  const PDEElement last = PDEClipGetElem(clip, 2);
  // Removes the shared clip from the longer chain. The former index 2 becomes 1, and the first
  // path must keep its one clip.
  PDEClipRemoveElems(clip, 0, 1);
  EXPECT_EQ(PDEClipGetElem(clip, 1), last);
  EXPECT_EQ(PDEClipGetNumElems(content->elements[0]->clip.get()), 1);
  // An image cannot serve as a clip.
  EXPECT_RAISE(err::wrongPDEObjectType, PDEClipAddElem(clip, 0, content->elements[2].get()));
  // The index names the element after which the new one goes. With the start mark in front, the 2
  // by 2 square has index 1, so the end mark lands right behind it and before the 3 by 3 square.
  // The expected text shows this order.
  PDEClipAddElem(clip, kPDEBeforeFirst, own(PDEBeginContainerCreate(atoms::A, nullptr, false)).get());
  PDEClipAddElem(clip, 1, own(PDEEndContainerCreate()).get());
  EXPECT_NE(write(content, page.kel()).text().find("Q q /A BMC 0 0 2 2 re W n EMC q 0 0 3 3 re W n"),
            std::string::npos);
}

// Lists the codes run by run with a bar after each, so that an empty run shows as two bars in a
// row.
std::string runsOf(PDEText text) {
  std::string all;
  for (const TextItemRef& item : text->runs) all += std::string(item->codes) + "|";
  return all;
}

TEST(Text, EditingByCharacters) {
  const ContentPage page("BT /F 10 Tf 1 Tc [(ab)-100(cde)]TJ (fg)Tj ET");
  const ContentRef content = page.parse();
  const PDEText text = elementAt<PDETextRec>(content, 0);
  BXFixedMatrix before, after;
  PDETextGetMatrix(text, kPDETextChar, 4, &before);
  // A character is 6 wide at size 10, and Tc adds 1, so four of them take 28. The -100 in the
  // array adds 100/1000 * 10 = 1, which makes 29.
  EXPECT_EQ(before.h, fix(4 * 7 + 1));
  // Splitting changes the runs but must not move a character: the position of the fourth index is
  // the same before and after.
  PDETextSplitRunAt(text, 3);
  PDETextGetMatrix(text, kPDETextChar, 4, &after);
  EXPECT_EQ(after.h, before.h);
  EXPECT_EQ(runsOf(text), "ab|c|de|fg|");

  // A count of 0 removes nothing. The insertion at character 1 falls inside the run ab, which is
  // split around the new one.
  PDETextRemove(text, kPDETextChar, 2, 0);
  PDETextAdd(text, kPDETextChar, 1, "X", 1, PDETextGetFont(text, kPDETextRun, 0), nullptr, 0, nullptr, 0,
             nullptr);
  EXPECT_EQ(runsOf(text), "a|X|b|c|de|fg|");
  // Takes out b, c and d. The first two were runs of their own, and one empty run is expected to
  // stay in their place. In what remains, character 4 is g, which gives way to GHI.
  PDETextRemove(text, kPDETextChar, 2, 3);
  PDETextReplaceChars(text, kPDETextChar, 4, "GHI", 3);
  EXPECT_EQ(runsOf(text), "a|X||e|fGHI|");
  // Seven characters are left, so 6 is the last valid index.
  EXPECT_RAISE(err::badParameter, PDETextGetRunForChar(text, 7));
  EXPECT_RAISE(err::badParameter, PDETextRemove(text, kPDETextChar, 0, -1));
}

TEST(Text, TheStateForUnitSizeLooksTheSame) {
  const ContentPage page("BT /F 12 Tf 1.5 Tc 50 Tz 2 Ts 5 5 Td (ab)Tj ET");
  const ContentRef content = page.parse();
  const PDEText text = elementAt<PDETextRec>(content, 0);
  const Sides before = sides(text->bbox());
  PDETextState state;
  // The text state is the one for font size 1, with the size moved into the matrix: the spacing of
  // 1.5 becomes 1.5 / 12 = 0.125. Setting it back must leave the box as it was.
  PDETextGetTextState(text, kPDETextRun, 0, &state, sizeof state);
  EXPECT_EQ(state.charSpacing, fix(0.125));
  PDETextRunSetTextState(text, 0, &state, sizeof state);
  EXPECT_EQ(sides(text->bbox()), before);
  // The matrix takes up what the state gave: 12 * 50% = 6 across, 12 upwards, and the rise of 2
  // added to y = 5 gives 7.
  EXPECT_NE(write(content, page.kel()).text().find("1 Tf 0.125 Tc 6 0 0 12 5 7 Tm (ab)Tj"),
            std::string::npos);
}

TEST(Text, RunsAreObjectsOfTheirOwn) {
  const ContentPage page("BT /F 10 Tf 1 0 0 rg (ab) Tj /V 10 Tf (ABCD) Tj ET");
  const ContentRef content = page.parse();
  const auto text = elementAt<PDETextRec>(content, 0);
  const PDEFont courier = PDETextItemGetFont(PDETextGetItem(text, 0));
  PDEGraphicState red;
  PDETextGetGState(text, kPDETextChar, 1, &red, sizeof red);
  // The horizontal scale is left at 0 and the render mode asks for clipping too. Read back below,
  // they are 100 percent and plain stroking, mode 1.
  const PDETextState stroked = {.charSpacing = fix(1), .renderMode = 5, .fontSize = fix(10)};
  // A quarter turn to the left at (50, 60): the text runs upwards, so its advances show in the
  // vertical coordinate.
  const BXFixedMatrix turned = {0, fix(1), fix(-1), 0, fix(50), fix(60)};
  const auto item = own(PDETextItemCreate("xyz", 3, courier, nullptr, 0, &stroked, sizeof stroked, &turned));
  // An item made without a graphic state has none to give, and asking for it raises until one is
  // set.
  EXPECT_RAISE(err::badParameter, PDETextItemGetGState(item.get(), &red, sizeof red));
  PDETextItemSetGState(item.get(), &red, sizeof red);
  // The new run lands between the two others. With two, three and two characters there are seven
  // in all, and the last run starts at character 5. Its characters take two bytes each.
  PDETextAddItem(text, 1, item.get());
  EXPECT_EQ(PDETextGetNumChars(text), 7);
  EXPECT_EQ(PDETextRunGetCharOffset(text, 2), 5);
  EXPECT_EQ(PDETextRunGetNumChars(text, 2), 2);
  EXPECT_EQ(PDETextGetNumBytes(text, kPDETextChar, 6), 2);
  EXPECT_EQ(PDETextGetItem(text, -1), nullptr);

  PDETextState state;
  PDETextItemGetTextState(item.get(), &state, sizeof state);
  EXPECT_EQ(std::pair(state.renderMode, state.hScale), std::pair(1, fix(100)));
  BXFixedMatrix matrix;
  PDETextItemGetTextMatrix(item.get(), 2, &matrix);
  // Two characters of 6 + 1 units lie before it: 60 + 14 = 74.
  EXPECT_EQ(matrix.v, fix(74));
  BXFixedPoint advance;
  PDETextGetAdvanceWidth(text, kPDETextRun, 1, &advance);
  // Three advances of 7 are 21, expressed in units of the font size of 10.
  EXPECT_EQ(advance.h, fix(2.1));
  BXFixedQuad quad;
  PDETextGetQuad(text, kPDETextChar, 3, &quad);
  // Character 3 of the text is the y of the new run, from 60 + 7 to 60 + 14.
  EXPECT_EQ(std::pair(quad.p2.v, quad.p3.v), std::pair(fix(67), fix(74)));
  EXPECT_TRUE(PDETextIsAtPoint(text, kPDETextChar, 3, {fix(50), fix(74.5)})); /* half a line width beyond */
  // The rectangle ends at 66. The stroke begins half a line width before 67, at 66.5, so the two
  // do not touch.
  EXPECT_FALSE(PDETextIsAtRect(text, kPDETextChar, 3, {0, fix(66), fix(99), 0}));

  // Replacing from the last character on with three codes lengthens the run to xy123, and removing
  // the first leaves y123. From index 3 on there is just one character, so removing two raises.
  PDETextItemReplaceChars(item.get(), 2, "123", 3);
  PDETextItemRemoveChars(item.get(), 0, 1);
  EXPECT_RAISE(err::badParameter, PDETextItemRemoveChars(item.get(), 3, 2));
  // The dashes show that the copy ends with a zero byte of its own: without it the comparison
  // would run on into them.
  char codes[8] = "-------";
  EXPECT_EQ(PDETextItemCopyText(item.get(), codes, 6), 4);
  EXPECT_STREQ(codes, "y123");
  // The item is shared with the text, so the change of font shows in both. The same four bytes are
  // two characters in the two-byte font.
  PDETextRunSetFont(text, 1, PDETextGetFont(text, kPDETextRun, 2));
  EXPECT_EQ(PDETextRunGetNumChars(text, 1), 2);
  PDETextItemReplaceText(item.get(), "123", 3); /* one and a half of this font's codes */
  EXPECT_EQ(PDETextRunGetNumChars(text, 1), 2);
  EXPECT_EQ(PDETextGetNumBytes(text, kPDETextChar, 3), 1);
  // A count beyond the end removes what there is. The text is then empty and its box is zero, but
  // the item lives on through the reference held here.
  PDETextRemoveItems(text, 0, 99);
  BXFixedRect box;
  PDEElementGetBBox(text, &box);
  EXPECT_EQ(sides(box), std::vector<double>(4, 0));
  EXPECT_EQ(PDETextItemGetTextLen(item.get()), 3);
}

TEST(Text, InAFontWithoutWidthsIsMeasuredAsItIsDrawn) {
  const ContentPage page("BT /Bare 10 Tf (AAA)Tj ET");
  const ContentRef content = page.parse();
  BXFixedPoint advance;
  PDETextGetAdvanceWidth(elementAt<PDETextRec>(content, 0), kPDETextRun, 0, &advance);
  // As above, the advance is in units of the font size, so the size of 10 does not enter: three A
  // of 667 thousandths.
  EXPECT_NEAR(BXFixedToDouble(advance.h), 3 * 0.667, 0.001); /* in Helvetica */
}

TEST(Fonts, AttributesAndWidths) {
  const ContentPage page("");
  // Opens the font anew with each call, so that it sees the changes made to the dictionary below.
  // These build on one another, and the checks of the original font must come first.
  const auto fontOf = [&](int32_t number) {
    const KelObj dict = page.object(number);
    return own(PDEFontCreateFromKelObj(&dict));
  };
  // Sums are in thousandths of the font size: three characters of 600 make 1800. They may be
  // negative, as the -2000 below shows, so a caller cannot treat them as lengths.
  EXPECT_EQ(PDEFontSumWidths(fontOf(ContentPage::font).get(), "abc", 3), 1800);
  EXPECT_EQ(PDEFontSumWidths(fontOf(ContentPage::type3).get(), "aab", 3), 1000);
  EXPECT_EQ(PDEFontSumWidths(fontOf(ContentPage::cidFont).get(), "abc", 3), -2000);
  PDEFontAttrs attrs;
  PDEFontGetAttrs(fontOf(ContentPage::font).get(), &attrs, sizeof attrs);
  EXPECT_EQ(std::tuple(attrs.flags, attrs.fontBBox.right, attrs.fontBBox.top, attrs.ascent, attrs.stemV),
            std::tuple(51u, 639, 803, 627, 51));
  PDEFontGetAttrs(fontOf(ContentPage::cidFont).get(), &attrs, sizeof attrs);
  EXPECT_EQ(atomText(attrs.name), "Tall");
  EXPECT_EQ(attrs.fontBBox.top, 120);
  KelDictPut(page.object(ContentPage::font), atoms::BaseFont, nameObj(atomFromText("Arial,Bold")));
  // Arial,Bold is measured with the widths of Helvetica-Bold, 722 for A and 278 for the space.
  EXPECT_EQ(PDEFontSumWidths(fontOf(ContentPage::font).get(), "A ", 2), 722 + 278);
  KelDictPut(page.object(ContentPage::font), atoms::BaseFont, nameObj(atoms::ZapfDingbats));
  KelDictPut(page.object(ContentPage::font), atoms::Encoding, nameObj(atoms::WinAnsiEncoding));
  // ZapfDingbats keeps its own glyphs despite the WinAnsiEncoding entry: the codes of 4 and l have
  // the widths of its signs there, not of a digit and a letter.
  EXPECT_EQ(PDEFontSumWidths(fontOf(ContentPage::font).get(), "4l ", 3), 846 + 791 + 278);
  KelDictPut(page.object(ContentPage::font), atoms::BaseFont, nameObj(atomFromText("Other")));
  EXPECT_RAISE(err::badParameter, fontOf(ContentPage::font));
}

TEST(Fonts, SymbolicOnesHaveGlyphNamesOfTheirOwn) {
  const ContentPage page("");
  const KelObj dict = page.object(ContentPage::font), encoding = KelNewDict(page.kel(), false, 0),
               differences = KelNewArray(page.kel(), false, 0);
  // In a Differences array a number sets the code and the names after it count up from there, so
  // heart replaces the glyph at B.
  KelArrayPut(differences, 0, KelNewInteger(nullptr, false, 'B'));
  KelArrayPut(differences, 1, nameObj(atomFromText("heart")));
  KelDictPutKeyString(encoding, "Differences", differences);
  KelDictPut(dict, atoms::BaseFont, nameObj(atoms::Symbol));
  KelDictPut(dict, atoms::Encoding, encoding);
  BXAtom names[256];
  PDEFontGetOneByteEncoding(own(PDEFontCreateFromKelObj(&dict)).get(), names);
  // A code that Differences does not mention falls back to the encoding built into Symbol, where a
  // is alpha. A code without a glyph gives .notdef.
  EXPECT_EQ(atomText(names['a']), "alpha");
  EXPECT_EQ(atomText(names['B']), "heart");
  EXPECT_EQ(atomText(names[1]), ".notdef");
}

// Returns the decoded samples. The length is asked first because the buffer must hold all that the
// second call writes.
std::string samplesOf(PDEImage image) {
  std::string samples(static_cast<size_t>(PDEImageGetDataLen(image)), '\0');
  PDEImageGetData(image, 0, samples.data());
  return samples;
}

// Builds the array [low high]. Each number goes to the index equal to the current length, which
// appends it.
KelObj rangeOf(KelDoc doc, int32_t low, int32_t high) {
  const KelObj range = KelNewArray(doc, false, 0);
  for (const int32_t limit : {low, high})
    KelArrayPut(range, lengthOf(range), KelNewInteger(nullptr, false, limit));
  return range;
}

TEST(Images, SixteenBitsAreReadAndReplacedAsEight) {
  const ContentPage page("/Im Do");
  const KelObj stream = page.object(ContentPage::image);
  // The stream has 16 bits per sample, so the mask's limits are 16-bit numbers too.
  KelDictPut(stream, atoms::Mask, rangeOf(page.kel(), 0x4100, 0x42FF)); /* what is masked stays masked */
  const ContentRef content = page.parse();
  EXPECT_EQ(samplesOf(elementAt<PDEImageRec>(content, 0)), "AB");
  // The new data has eight bits, so the limits must shrink with it to their high bytes: 0x4100
  // becomes 0x41 and 0x42FF becomes 0x42. The page is parsed again to show that the stream itself
  // has changed and not just this element.
  PDEImageSetData(elementAt<PDEImageRec>(content, 0), 0, "CD", 0);
  EXPECT_EQ(samplesOf(elementAt<PDEImageRec>(page.parse(), 0)), "CD");
  EXPECT_EQ(KelIntegerValue(KelArrayGet(KelDictGet(stream, atoms::Mask), 0)), 0x41);
  EXPECT_EQ(KelIntegerValue(KelArrayGet(KelDictGet(stream, atoms::Mask), 1)), 0x42);
}

TEST(Images, EveryElementSeesTheNewColors) {
  const ContentPage page("/Im Do /Im Do");
  const ContentRef content = page.parse();
  const PDEImage edited = elementAt<PDEImageRec>(content, 0), other = elementAt<PDEImageRec>(content, 1);
  // The second element has already read the old samples, so what it may have kept must not hide
  // the new ones.
  EXPECT_EQ(samplesOf(other), "AB");
  PDEImageSetColorSpace(edited, colorSpaceNamed(atoms::DeviceRGB).get());
  // Two pixels of three components take six bytes. The color space must be set first, as the
  // length is given as 0 and has to follow from it.
  PDEImageSetData(edited, 0, "RGBrgb", 0);
  EXPECT_EQ(samplesOf(other), "RGBrgb");
}

TEST(Images, ThoseInJPEGOrJBIG2TakeNewSamplesWithoutLoss) {
  const std::pair<BXAtom, int32_t> cases[] = {
      {atoms::DCTDecode, 8}, {atoms::DCT, 8}, {atoms::JBIG2Decode, 1}};
  for (const auto& [filter, bits] : cases) {
    const PDEFilterArray filters = {1, {{.name = filter}}};
    // Two pixels of eight bits or sixteen of one bit: both take the two bytes that are set below.
    const PDEImageAttrs attrs = {
        .flags = kPDEImageExternal, .width = 16 / bits, .height = 1, .bitsPerComponent = bits};
    // The three bytes are no valid data of these filters, so new samples must be accepted without
    // decoding the old. That they come back exactly rules out lossy compression.
    const auto image = own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, kPDEImageEncodedData,
                                          deviceGray(), nullptr, &filters, nullptr, "old", 3));
    PDEImageSetData(image.get(), 0, "CD", 0);
    EXPECT_EQ(samplesOf(image.get()), "CD");
  }
}

TEST(Images, JPEGDataKnowsItsSizeBetterThanTheDictionary) {
  const ContentPage page("");
  const KelObj params = KelNewDict(page.kel(), false, 0), dict = KelNewDict(page.kel(), false, 0);
  // The data is encoded with 16 by 2 samples, 32 bytes, while the dictionary claims 4 by 4, which
  // would be 16.
  const std::pair<const char*, int32_t> size[] = {{"Columns", 16}, {"Rows", 2}, {"Colors", 1}};
  for (const auto& [key, value] : size)
    KelDictPutKeyString(params, key, KelNewInteger(nullptr, false, value));
  for (const BXAtom key : {atoms::Width, atoms::Height})
    KelDictPut(dict, key, KelNewInteger(nullptr, false, 4));
  KelDictPut(dict, atoms::ColorSpace, nameObj(atoms::DeviceGray));
  const std::string old(32, 'A'), fresh(32, 'B');
  const KelObj stream = newStream(dict, {{.encodeParms = params, .name = atoms::DCTDecode}},
                                  BXMemReadStmNew(old.data(), old.size()), StreamData::decoded);
  const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  EXPECT_EQ(samplesOf(image.get()).size(), old.size());
  // The length is given as 0, so all 32 bytes are taken only if the size comes from the data. The
  // dictionary's width is corrected along the way.
  PDEImageSetData(image.get(), 0, fresh.data(), 0);
  EXPECT_EQ(samplesOf(image.get()), fresh);
  EXPECT_EQ(KelIntegerValue(KelDictGet(stream, atoms::Width)), 16);
}

TEST(Images, JPEGDataKnowsItsComponentsBetterThanTheDictionary) {
  const ContentPage page("");
  // Makes a JPEG stream of 8 by 2 pixels with the given number of components. `space` is what the
  // dictionary claims and may contradict the data.
  const auto make = [&](int32_t colors, BXAtom space) {
    const KelObj params = KelNewDict(page.kel(), false, 0), dict = KelNewDict(page.kel(), false, 0);
    const std::pair<const char*, int32_t> size[] = {{"Columns", 8}, {"Rows", 2}, {"Colors", colors}};
    for (const auto& [key, value] : size)
      KelDictPutKeyString(params, key, KelNewInteger(nullptr, false, value));
    KelDictPut(dict, atoms::Width, KelNewInteger(nullptr, false, 8));
    KelDictPut(dict, atoms::Height, KelNewInteger(nullptr, false, 2));
    KelDictPut(dict, atoms::ColorSpace, nameObj(space));
    const std::string samples(static_cast<size_t>(16 * colors), 'A');
    return newStream(dict, {{.encodeParms = params, .name = atoms::DCTDecode}},
                     BXMemReadStmNew(samples.data(), samples.size()), StreamData::decoded);
  };
  const std::pair<int32_t, BXAtom> cases[] = {
      {1, atoms::DeviceRGB}, {3, atoms::DeviceGray}, {4, atoms::DeviceRGB}};
  for (const auto& [colors, space] : cases) {
    const KelObj stream = make(colors, space);
    const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
    const std::string fresh(static_cast<size_t>(16 * colors), 'B');
    // The color space follows the data: one component under DeviceRGB gives a space with one, so
    // 16 samples are expected and not 48.
    EXPECT_EQ(PDEColorSpaceGetNumComps(PDEImageGetColorSpace(image.get())), colors);
    EXPECT_EQ(samplesOf(image.get()).size(), fresh.size());
    PDEImageSetData(image.get(), 0, fresh.data(), 0);
    // A second image opened from the same stream must agree with the first, so the correction has
    // to be in the stream and not just in the element that was edited.
    const auto again = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
    EXPECT_EQ(samplesOf(again.get()), fresh);
  }
  /* New data replaces the color space of the old, also through a copy. */
  const auto open = [](const KelObj& stream) {
    // Asks for the color space at once, so that the one belonging to the old data is already known
    // when new data arrives.
    const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
    PDEImageGetColorSpace(image.get());
    return image;
  };
  const KelObj copied = make(1, atoms::DeviceRGB);
  // The copy is made from an image that is released right away, but both use the same stream.
  // Opened anew, it must deliver the 16 gray samples set through the copy.
  const ElementRef copy = own(PDEElementCopy(open(copied).get(), 0));
  PDEImageSetData(PDEObjectAs<PDEImageRec>(copy.get()), 0, "0123456789abcdef", 0);
  EXPECT_EQ(samplesOf(open(copied).get()), "0123456789abcdef");
  const auto replaced = open(make(1, atoms::DeviceRGB)), colored = open(make(3, atoms::DeviceRGB));
  // Takes over the encoded data of an image with three components. The space with one component,
  // worked out for the old data, must go.
  PDEImageSetDataStm(replaced.get(), kPDEImageEncodedData, nullptr,
                     PDEImageGetDataStm(colored.get(), kPDEImageEncodedData));
  EXPECT_EQ(PDEColorSpaceGetNumComps(PDEImageGetColorSpace(replaced.get())), 3);
  /* A client may describe new data before it has read the old. */
  const KelObj stream = make(1, atoms::DeviceGray);
  KelDictPut(stream, atoms::ColorSpace, nameObj(atoms::DeviceRGB));
  KelDictPut(stream, atoms::Width, KelNewInteger(nullptr, false, 1));
  KelDictPut(stream, atoms::Height, KelNewInteger(nullptr, false, 1));
  const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  // The dictionary now says one RGB pixel, but the old data is still 8 by 2 gray. Nothing has read
  // that data yet, so the dictionary counts and three bytes are expected.
  PDEImageSetDataStm(image.get(), 0, nullptr, BXMemStmRdOpen("RGB", 3));
  EXPECT_EQ(samplesOf(image.get()), "RGB");
}

TEST(Images, NewDataFitsTheSizeThatAClientHasPutIntoTheDictionary) {
  const ContentPage page("");
  for (const BXAtom filter : {atoms::FlateDecode, atoms::DCTDecode}) {
    const PDEFilterArray filters = {1, {{.name = filter}}};
    const PDEImageAttrs attrs = {.flags = kPDEImageExternal, .width = 4, .height = 2, .bitsPerComponent = 8};
    const auto image = own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, kPDEImageEncodedData,
                                          deviceGray(), nullptr, &filters, nullptr, "old", 3));
    // The data cannot be decoded, so the length comes from the stated 4 by 2 pixels.
    EXPECT_EQ(PDEImageGetDataLen(image.get()), 8);
    const KelObj dict = KelStreamDict(image->kelObj());
    // The client changes the size in the dictionary without telling the image. The next data must
    // be measured by the new size of two bytes, not by the eight asked for above.
    KelDictPut(dict, atoms::Width, KelNewInteger(nullptr, false, 2));
    KelDictPut(dict, atoms::Height, KelNewInteger(nullptr, false, 1));
    PDEImageSetDataStm(image.get(), 0, nullptr, BXMemStmRdOpen("CD", 2));
    EXPECT_EQ(samplesOf(image.get()), "CD");
  }
}

TEST(Images, KeepTheirStatedSizeWhenJPEGDataCannotBeOpened) {
  const ContentPage page("");
  const PDEFilterArray filters = {1, {{.name = atoms::DCTDecode}}};
  const PDEImageAttrs attrs = {.flags = kPDEImageExternal, .width = 2, .height = 1, .bitsPerComponent = 8};
  const auto image = own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, kPDEImageEncodedData,
                                        deviceGray(), nullptr, &filters, nullptr, "old", 3));
  const KelObj names = KelNewArray(KelObjGetDoc(image->kelObj()), false, 0);
  // The JPEG data now lies behind a filter that is not known, so it cannot be reached to ask for
  // its size. The stated 2 by 1 pixels must still give a length of 2.
  KelArrayPut(names, 0, nameObj(BXAtomFromString("Unknown")));
  KelArrayPut(names, 1, nameObj(atoms::DCTDecode));
  KelDictPut(KelStreamDict(image->kelObj()), atoms::Filter, names);
  EXPECT_EQ(PDEImageGetDataLen(image.get()), 2);
}

TEST(Images, NewOnesAreWrittenAndReadBack) {
  const ContentPage page("");
  const PDEFilterArray hex = {1, {{.name = atoms::ASCIIHexDecode}}};
  for (const uint32_t place : {0u, uint32_t{kPDEImageExternal}}) {
    for (const uint32_t form : {0u, uint32_t{kPDEImageEncodedData}}) {
      const PDEImageAttrs attrs = {.flags = place, .width = 2, .height = 1, .bitsPerComponent = 8};
      // The same two bytes are given either plain or already in hexadecimal, where 41 and 42 are A
      // and B. Together with the place of the image this makes four combinations with one result.
      const auto image = own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, form, deviceGray(), nullptr,
                                            &hex, nullptr, form ? "4142>" : "AB", 5));
      const ContentRef content = newContent({ElementRef(image.get())});
      const Written written = write(content, page.kel());
      EXPECT_EQ(samplesOf(elementAt<PDEImageRec>(parse(written.stream, written.resources), 0)), "AB");
      // The rest applies to the inline image that was given plain samples.
      if (place || form) continue;
      // In RGB the two pixels need six bytes, but there are two. The error comes with the writing,
      // not with the change of the color space.
      PDEImageSetColorSpace(image.get(), colorSpaceNamed(atoms::DeviceRGB).get());
      EXPECT_RAISE(err::lessImageData, write(content, page.kel()));
    }
  }
}

TEST(Images, NewOnesAreAsTheStandardWantsThem) {
  const auto create = [](PDEImageAttrs attrs, BXAtom space) {
    return own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, 0, colorSpaceNamed(space).get(), nullptr,
                              nullptr, nullptr, "AaBb", 0));
  };
  for (const uint32_t place : {0u, uint32_t{kPDEImageExternal}}) {
    const PDEImageAttrs deep = {.flags = place, .width = 2, .height = 1, .bitsPerComponent = 16};
    // Of each 16-bit sample the high byte is kept: Aa gives A and Bb gives B.
    EXPECT_EQ(samplesOf(create(deep, atoms::DeviceGray).get()), "AB");
    EXPECT_RAISE(err::badParameter, create(deep, atoms::Pattern));
    // The width is not given and is therefore 0.
    EXPECT_RAISE(err::badParameter, create({.flags = place, .height = 1, .bitsPerComponent = 8}, atoms::RGB));
  }
}

TEST(Images, SamplesThatTheFilterCannotEncodeAreRefused) {
  const std::tuple<BXAtom, BXAtom, int32_t, bool> cases[] = {
      {atoms::DCTDecode, atoms::DeviceGray, 8, true},
      {atoms::DCTDecode, atoms::DeviceGray, 16, false},
      {atoms::DCTDecode, atoms::DeviceGray, 4, false},
      {atoms::CCITTFaxDecode, atoms::DeviceGray, 1, true},
      {atoms::CCITTFaxDecode, atoms::DeviceGray, 8, false},
      {atoms::JBIG2Decode, atoms::DeviceGray, 1, true},
      {atoms::JBIG2Decode, atoms::DeviceRGB, 1, false}};
  const ContentPage page("");
  const KelObj params = KelNewDict(page.kel(), false, 0);
  // One dictionary serves the three filters, so it states the size under both pairs of names.
  const std::pair<BXAtom, int32_t> numbers[] = {
      {atoms::Columns, 16}, {atoms::Rows, 8}, {atoms::Colors, 1}, {atoms::Width, 16}, {atoms::Height, 8}};
  for (const auto& [key, value] : numbers) KelDictPut(params, key, KelNewInteger(nullptr, false, value));
  // 256 bytes are enough for the largest case, 16 by 8 gray samples of two bytes. A refusal thus
  // comes from the format and not from a lack of data.
  const std::string samples(16 * 8 * 2, 'a');
  for (const auto& [filter, space, bits, isEncodable] : cases) {
    const PDEFilterArray filters = {1, {{.encodeParms = params, .name = filter}}};
    const PDEImageAttrs attrs = {
        .flags = kPDEImageExternal, .width = 16, .height = 8, .bitsPerComponent = bits};
    // Catches the error and gives its code, or 0 if nothing was raised, so that one check serves
    // both outcomes.
    const int32_t code = attempt([&] {
      own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, 0, colorSpaceNamed(space).get(), nullptr,
                         &filters, nullptr, samples.data(), 0));
    });
    EXPECT_EQ(code, isEncodable ? 0 : err::badParameter) << bits;
  }
}

TEST(Images, UnreadableJPEG2000DataCanBeReplaced) {
  const ContentPage page("");
  const KelObj dict = KelNewDict(page.kel(), false, 0);
  KelDictPut(dict, atoms::Width, KelNewInteger(nullptr, false, 2));
  KelDictPut(dict, atoms::Height, KelNewInteger(nullptr, false, 1));
  KelDictPut(dict, atoms::ColorSpace, nameObj(atoms::DeviceGray));
  const KelObj stream =
      newStream(dict, {{.name = atoms::JPXDecode}}, BXMemReadStmNew("junk", 4), StreamData::encoded);
  const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  // The bytes are no JPEG 2000 data, and asking for the length has to look into them. Replacing
  // them must work all the same, with the size taken from the dictionary.
  EXPECT_RAISE(err::badParameter, PDEImageGetDataLen(image.get()));
  PDEImageSetData(image.get(), 0, "AB", 0);
  EXPECT_EQ(samplesOf(image.get()), "AB");
}

TEST(Images, AllKindsTellTheirDecodeArray) {
  const ContentPage page("BI /W 1 /H 1 /BPC 8 /CS /G /D [1 0] ID A EI");
  // Copies the references, so the image outlives the content that was parsed here. It is joined by
  // two new images, one inline and one external.
  Vector<ElementRef> images = page.parse()->elements;
  for (const uint32_t place : {0u, uint32_t{kPDEImageExternal}}) {
    const PDEImageAttrs attrs = {.flags = place | kPDEImageHaveDecode,
                                 .width = 1,
                                 .height = 1,
                                 .bitsPerComponent = 8,
                                 .decode = {fixedOne, 0}};
    // The new image comes with a reference of its own, which is taken over here and not counted
    // once more.
    images.push_back(ElementRef::adopt(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, 0, deviceGray(),
                                                      nullptr, nullptr, nullptr, "A", 0)));
  }
  for (const ElementRef& image : images) {
    BXFixed values[] = {-1, -1, -1};
    // There is room for three numbers, but gray has one component and so two limits. The third
    // must keep its -1.
    EXPECT_EQ(PDEImageGetDecodeArray(static_cast<PDEImage>(image.get()), values, 3), 2);
    EXPECT_TRUE(std::ranges::equal(values, std::array{fixedOne, 0, -1}));
  }
}

TEST(Images, JPEG2000KeepsPaletteIndexes) {
  const ContentPage page("");
  const KelObj params = KelNewDict(page.kel(), false, 0);
  for (BXAtom side : {atoms::Width, atoms::Height})
    KelDictPut(params, side, KelNewInteger(nullptr, false, 32));
  // The quality asks for lossy compression. With a palette the samples are indexes, and one that
  // is off by a little would point to an unrelated color, so they must come back exactly.
  KelDictPut(params, atoms::Quality, KelNewInteger(nullptr, false, 50));
  const PDEFilterArray filters = {1, {{.encodeParms = params, .name = atoms::JPXDecode}}};
  const std::string table(768, 'a');
  const PDEIndexedData indexed = {0, colorSpaceNamed(atoms::DeviceRGB).get(), 255, table.data(), 768};
  PDEColorSpaceData data;
  data.indexed = &indexed;
  const auto space = own(PDEColorSpaceCreate(atoms::Indexed, &data));
  const PDEImageAttrs attrs = {.flags = kPDEImageExternal, .width = 32, .height = 32, .bitsPerComponent = 8};
  std::string samples;
  // The low byte of i * i varies from pixel to pixel, so a loss would show.
  for (int i = 0; i < 32 * 32; ++i) samples += static_cast<char>(i * i);
  const auto image = own(PDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, 0, space.get(), nullptr,
                                        &filters, nullptr, samples.data(), 0));
  EXPECT_EQ(samplesOf(image.get()), samples);
  EXPECT_FALSE(KelDictKnown(params, atoms::EncodeLosslessly)); /* the client's dictionary stays as it is */
}

TEST(Images, DeepJPEG2000DataIsDeliveredInEightBits) {
  const ContentPage page("");
  const KelObj params = KelNewDict(page.kel(), false, 0);
  const std::pair<BXAtom, int32_t> numbers[] = {
      {atoms::Width, 2}, {atoms::Height, 1}, {atoms::BitsPerComponent, 16}};
  for (const auto& [key, value] : numbers) KelDictPut(params, key, KelNewInteger(nullptr, false, value));
  KelDictPut(params, atoms::EncodeLosslessly, KelNewBoolean(nullptr, false, true));
  const KelObj stream =
      newStream(KelNewDict(page.kel(), false, 0), {{.encodeParms = params, .name = atoms::JPXDecode}},
                BXMemReadStmNew("AABB", 4), StreamData::decoded);
  KelDictPut(stream, atoms::ColorSpace, nameObj(atoms::DeviceGray));
  const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  EXPECT_EQ(samplesOf(image.get()), "AB");

  const PDEImageJPX view = PDEImageAcquireImageJPX(image.get());
  PDEImageJPXAttrs attrs;
  PDEImageJPXGetAttrs(view, &attrs, sizeof attrs);
  PDERelease(reinterpret_cast<PDEObject>(view));
  EXPECT_EQ(attrs.width, 2);
  // The view describes the data as it is stored, so it still tells 16 bits although the samples
  // are delivered in eight.
  EXPECT_EQ(attrs.depths[0], 16);

  // Without an entry in the dictionary the color space must come from the data itself, which has
  // one component.
  KelDictRemove(stream, atoms::ColorSpace);
  const auto selfDescribed = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  EXPECT_EQ(PDEColorSpaceGetNumComps(PDEImageGetColorSpace(selfDescribed.get())), 1);
  EXPECT_EQ(samplesOf(selfDescribed.get()).size(), 2u);

  KelDictPut(stream, atoms::Decode,
             rangeOf(page.kel(), 1, 0)); /* ignored, as the data defines its own colors */
  KelDictPut(stream, atoms::SMaskInData, KelNewInteger(nullptr, false, 1));
  PDEImageSetData(selfDescribed.get(), 0, "CD", 0);
  EXPECT_EQ(samplesOf(selfDescribed.get()), "CD");
  EXPECT_FALSE(KelDictKnown(stream, atoms::SMaskInData)); /* the new data has no alpha channel */
  EXPECT_FALSE(KelDictKnown(stream, atoms::Decode));      /* it would count now */
}

TEST(Images, ListTheColorSpecificationsAndThePaletteOfJPEG2000) {
  const ContentPage page("");
  jpx::EncoderOptions options = {.width = 1, .height = 1, .lossless = true};
  const std::array<uint32_t, 7> lab = {100, 1, 170, 2, 200, 3, jpx::temperatureMark | 5000};
  // The specifications are expected by falling precedence and not in the order of the file: the
  // ICC profile with 2, Lab with 1, and last sRGB, which states none.
  options.header.colors = {{.space = jpx::sRgbSpace},
                           {.method = jpx::ColorMethod::anyIcc, .precedence = 2, .icc = {1, 2, 3}},
                           {.precedence = 1, .space = jpx::labSpace, .lab = lab}};
  // The colors are given component by component, but the table is expected entry by entry with the
  // high byte first: 0102 0304 0506, then 0708 090A 0B0C. Two entries of three components with two
  // bytes each make 12 bytes.
  options.header.palette =
      jpx::Palette{2, {16, 16, 16}, {{0x0102, 0x0708}, {0x0304, 0x090A}, {0x0506, 0x0B0C}}};
  jpx::Encoder encoder(options);
  encoder.CompressTile(std::array<uint8_t, 1>{1});
  const std::vector<uint8_t> file = encoder.EncodeImage();
  KelObj stream = QELBytesToKelStream(
      page.kel(), file, FilterList::FromAtoms(page.kel(), std::array<BXAtom, 1>{atoms::JPXDecode}));
  KelDictPut(stream, atoms::Subtype, nameObj(atoms::Image));
  KelDictPut(stream, atoms::ColorSpace, nameObj(atoms::DeviceRGB));
  for (BXAtom key : {atoms::Width, atoms::Height})
    KelDictPut(stream, key, KelNewInteger(page.kel(), false, 1));
  const auto image = own(PDEImageCreateFromKelObj(&stream, &fixedIdentity, nullptr, nullptr));
  const PDEImageJPX view = PDEImageAcquireImageJPX(image.get());

  const JPXColorSpace first = PDEImageJPXAcquireJPXColorSpace(view), second = JPXColorSpaceAcquireNext(first),
                      third = JPXColorSpaceAcquireNext(second);
  uint8_t profile[2];
  // Without a buffer the full size is returned, and with a smaller one the number of bytes copied.
  // A profile has no enumerated attributes.
  EXPECT_EQ(JPXColorSpaceGetProfile(first, nullptr, 0), 3);
  EXPECT_EQ(JPXColorSpaceGetProfile(first, profile, sizeof profile), 2);
  JPXCSEnumAttrs attrs;
  EXPECT_FALSE(JPXColorSpaceGetEnumAttrs(first, &attrs));
  ASSERT_TRUE(JPXColorSpaceGetEnumAttrs(second, &attrs));
  // The illuminant is given as a color temperature, so the number comes back with its mark and
  // does not count as a standard one.
  EXPECT_EQ(attrs.illuminant, lab.back());
  EXPECT_FALSE(attrs.isStandardIlluminant);
  EXPECT_EQ(JPXColorSpaceGetType(third), kJPXColorSpaceEnumerated);
  EXPECT_EQ(JPXColorSpaceAcquireNext(third), nullptr);

  const JPXPalette palette = PDEImageJPXAcquirePalette(view);
  int32_t size = 0, depths[24] = {};
  EXPECT_EQ(JPXPaletteGetNumEntries(palette), 2);
  EXPECT_EQ(JPXPaletteGetNumComponents(palette), 3);
  EXPECT_EQ(JPXPaletteGetBitDepths(palette, depths), 3);
  EXPECT_EQ(depths[2], 16);
  const BXStm table = JPXPaletteGetTable(palette, &size);
  // The thirteenth byte stays 0 and ends the string. The comparison works because none of the
  // twelve bytes is 0 itself.
  char entries[13] = {};
  BXStmRead(entries, 1, 12, table);
  BXStmClose(table);
  EXPECT_EQ(size, 12);
  EXPECT_STREQ(entries, "\1\2\3\4\5\6\7\10\11\12\13\14");
  // What was acquired above carries a reference of its own, which must be given back here. `image`
  // releases itself.
  for (void* object : std::initializer_list<void*>{palette, third, second, first, view})
    PDERelease(static_cast<PDEObject>(object));
}

TEST(Colors, NewSpacesAndTheirColorsInSRGB) {
  const ContentPage page("/Spot cs 0 0 1 1 re f");
  const auto rgbOf = [](const PDEColorSpec& color) {
    // A rectangle merely serves to hold three numbers, so that `sides` can turn them into doubles.
    // Its top is not set, which is why the fourth value below is 0.
    BXFixedRect rgb = {};
    PDEColorSpecTosRGBValues(color, &rgb.left, &rgb.bottom, &rgb.right);
    return sides(rgb);
  };
  EXPECT_EQ(rgbOf(page.parse()->elements[0]->gstate->fill), (Sides{1, 0.5, 0, 0}));
  // A gray of 2 is limited to 1, which is white. CMYK without ink is white as well.
  EXPECT_EQ(rgbOf({deviceGray(), {{fix(2)}}}), (Sides{1, 1, 1, 0}));
  EXPECT_EQ(rgbOf({colorSpaceNamed(atoms::DeviceCMYK).get(), {}}), (Sides{1, 1, 1, 0}));

  // The table has two RGB entries, black and red. The zero byte that ends the literal is the
  // sixth.
  const PDEIndexedData indexed = {0, colorSpaceNamed(atoms::DeviceRGB).get(), 1, "\0\0\0\xFF\0", 6};
  const PDEColorSpaceData data = {.indexed = &indexed};
  const auto space = own(PDEColorSpaceCreate(atoms::Indexed, &data));
  // Index 9 is beyond the highest index of 1 and is taken as 1, hence red.
  EXPECT_EQ(rgbOf({space.get(), {{fix(9)}}}), (Sides{1, 0, 0, 0}));
  uint8_t table[6];
  PDEColorSpaceGetCTable(space.get(), table);
  EXPECT_EQ(table[3], 0xFF);
  // The base of an Indexed space must not be Indexed itself.
  const PDEIndexedData twice = {0, space.get(), 0, "", 1};
  const PDEColorSpaceData forbidden = {.indexed = &twice};
  EXPECT_RAISE(err::badParameter, PDEColorSpaceCreate(atoms::Indexed, &forbidden));
}

TEST(WriteBuffer, SpillsWithoutLosingBytes) {
  const CountedPointer<PDEWriteBuf> buffer(new PDEWriteBuf(10000));
  // Three times the limit of 10000 is written, so the data cannot stay in memory. The pattern
  // repeats after 251 bytes, a prime, so a lost or swapped block of a round size would not go
  // unnoticed.
  for (int i = 0; i < 30000; ++i) buffer->PutByte(static_cast<uint8_t>(i % 251));
  const IOStm data = buffer->PDEWriteBufOpenReadStm();
  EXPECT_FALSE(buffer->PDEWriteBufIsInMemory());
  for (int i = 0; i < 30000; ++i) ASSERT_EQ(data->GetByte(), i % 251);
  // After the last byte the stream must end, so nothing was added either.
  EXPECT_EQ(data->GetByte(), -1);
}

}  // namespace
