/* The exported ways to draw a page, its annotations, its box and its thumbnail. */
#include "drawn_page.h"
#include "graphics/drawing/pixel_buffer.h"
#include "graphics/interpreter/bounds.h"
#include "graphics/interpreter/port_colors.h"
#include "objects/syntax/peek.h"
#include "optional_content/contexts/visibility.h"
#include "support/atoms.h"
#include "tovk/pd/annotation_handlers.h"
#include "tovk/pd/annotations.h"
#include "tovk/pd/color.h"
#include "tovk/pd/enumeration.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

BXFixedRect fixedRect(double x0, double y0, double x1, double y1) { return toFixedRect({x0, y0, x1, y1}); }

TEST(PageDrawing, TilesGiveThePixelsOfTheWhole) {
  // Marks that could change at the border of two tiles: slanted and very thin lines, translucent
  // and Difference painting, text across the border, and a group.
  DrawnPage marks(
      "/A gs 1 1 m 19 3 l 9 25 2 2 4 18 c B /D gs BT /H 9 Tf 2 7 Td (Tile)Tj ET .01 w 0 9.9 m 20 10.1 l S /X "
      "Do",
      "/ExtGState<</A<</ca .5>>/D<</BM/Difference>>>>/XObject<</X 11 0 R>>",
      {formOf("1 g 7.3 7.3 5 5 re f", "/Group<</S/Transparency/I true>>")});
  /* A pattern, a cell, and the outline of a letter after a form that shows text in another tile. */
  DrawnPage shapes(
      "/Pattern cs /P scn 1 1 18 18 re f .6 g 3.3 4.4 13.3 5.6 re f BT /H 9 Tf 1 12 Td (Tile)Tj ET "
      "/X Do .05 w 2 13 m 6 13 l 4 17 l h S",
      "/Pattern<</P 12 0 R>>/XObject<</X 11 0 R>>",
      {formOf("BT /H 4 Tf 12 2 Td (a)Tj ET",
              "/BBox[12 2 18 8]/Resources<</Font<</H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"),
       streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 1.3 1.3]/XStep 1.3/YStep 1.3"
                "/Resources<<>>",
                ".2 w 0 0 m 1.3 1.3 l S")});
  for (DrawnPage* page : {&marks, &shapes}) {
    // Four tiles of 10 by 10 units go onto one bitmap, at 4 pixels per unit. Each must leave the
    // pixels of the others alone.
    Picture tiled{80};
    for (double x : {0, 10})
      for (double y : {0, 10}) {
        const BXFixedRect tile = fixedRect(x, y, x + 10, y + 10);
        page->drawOn(tiled, kPDDrawBackground, &tile);
      }
    const Picture whole = page->draw(80);
    // The braces make an int, so that a failure prints a number and not a character.
    for (size_t n = 0; n < whole.pixels.size(); ++n)
      EXPECT_EQ(int{tiled.pixels[n]}, whole.pixels[n]) << n % 80 << ", " << n / 80;

    Picture part{50}; /* a bitmap that begins elsewhere on the page */
    constexpr int left = 17, top = 23;
    PDPixelBuffer buffer = part.buffer();
    BXFixedMatrix matrix = whole.matrix();
    // The matrix has 16 fraction bits, hence the shift. Moving the origin puts column 17 and row
    // 23 of the whole at the first pixel of the part; 17 + 50 and 23 + 50 stay below 80.
    matrix.h -= left << 16;
    matrix.v -= top << 16;
    PDPageDrawContentsToWindowEx(page->handle, &buffer, nullptr, false, &matrix, kPDDrawBackground, nullptr,
                                 nullptr, nullptr);
    // Pixel 0 of the part is pixel 23 x 80 + 17 = 1857 of the whole.
    for (int n = 0; n < 2500; ++n)
      EXPECT_EQ(int{part.pixels[n]}, whole.pixels[(n / 50 + top) * 80 + n % 50 + left])
          << n % 50 << ", " << n / 50;
  }
}

/* Ten transparency groups inside each other need more memory than all groups may have, if each covers the
 * whole of a large picture. */
TEST(PageDrawing, LargePicturesHaveTheirTransparencyGroups) {
  std::vector<std::string> forms;
  // Makes objects 11 to 20, each of which draws the next. Just number 20 sets the opacity of .5,
  // so the black of object 21 comes out of all the groups as 128.
  for (int next = 12; next <= 21; ++next)
    forms.push_back(
        formOf(next == 21 ? "/A gs /X Do" : "/X Do",
               "/Group<</S/Transparency/I true>>/Resources<</ExtGState<</A<</ca .5>>>>/XObject<</X " +
                   std::to_string(next) + " 0 R>>>>"));
  forms.push_back(formOf(fillLeft, "/Group<</S/Transparency>>"));
  DrawnPage page("/X Do", "/XObject<</X 11 0 R>>", forms);
  for (const int size : {20, 4100}) {
    const Picture picture = page.draw(size);
    // The heights are spread over the page, so that a large picture drawn in pieces would be
    // probed in several of them.
    for (const double y : {0.5, 7.0, 12.0, 19.5}) {
      EXPECT_NEAR(picture.at(5, y), 128, 1) << size << ", " << y;
      EXPECT_EQ(picture.at(15, y), 255);
    }
  }
  EXPECT_EQ(page.faults, std::vector<BXErrorCode>{});
}

TEST(PageDrawing, TwoPassesDrawXObjectsLastAndTheTextOverThemAgain) {
  /* A path at the top, a gray form on the left, and a bar (the letter I) over each half. */
  DrawnPage page(
      "0 18 20 2 re f /X Do BT /H 20 Tf 1.2 0 0 .5 2 1 Tm (I)Tj ET BT 12 0 0 .1 70 70 Tm (I)Tj ET"
      " q 4 0 0 4 14 2 cm BI /W 1/H 1/IM true ID \x01 EI Q",
      "/XObject<</X 11 0 R>>", {formOf(".5 g 0 0 10 15 re f", "/BBox[0 0 10 15]")});
  // The probes are the path, the form, the letter over the form, and the inline image. The flags
  // do not ask for a background, so the bitmap keeps its 200 where nothing is painted.
  const auto marks = [&](uint32_t flags) {
    const Picture picture = page.draw(80, flags);
    return std::vector{picture.at(15, 19), picture.at(1, 12), picture.at(5.3, 4), picture.at(16, 4)};
  };
  EXPECT_EQ(marks(0), (std::vector{0, 128, 0, 0}));
  EXPECT_EQ(marks(kPDDrawSkipXObjects), (std::vector{0, 200, 0, 0}));
  // The second pass paints the form and repeats the letter over it, but neither the path nor the
  // inline image.
  EXPECT_EQ(marks(kPDDrawXObjectsOnly), (std::vector{200, 128, 0, 200}));
  // Together with the second flag, the first one leaves nothing out.
  EXPECT_EQ(marks(kPDDrawSkipXObjects | kPDDrawIgnorePortError), marks(0));
}

/* The background is also the clip, and the text on it is not painted again. */
TEST(PageDrawing, TheSecondPassKeepsWhatTheFirstOneDrew) {
  for (const std::string form : {"", "/X Do "}) {
    SCOPED_TRACE(form);
    DrawnPage page(".8 g 0 0 20 20 re W f 0 g BT /H 20 Tf 1.2 0 0 .5 2 1 Tm (I)Tj ET " + form +
                       "BT 4 Tr 12 0 0 .1 70 70 Tm (I)Tj ET",
                   "/XObject<</X 11 0 R>>", {formOf("1 g 12 0 8 20 re f")});
    Picture picture{80};
    // Both passes go onto the same bitmap, in this order.
    page.drawOn(picture, kPDDrawSkipXObjects, nullptr);
    page.drawOn(picture, kPDDrawXObjectsOnly, nullptr);
    EXPECT_EQ(picture.at(5.3, 4), 0);
    // Without a form the background stays at .8 x 255 = 204; the form puts white over it on the
    // right.
    EXPECT_EQ(picture.at(16, 4), form.empty() ? 204 : 255);
  }
}

TEST(PageDrawing, DropsOnlyClipsNearTheEdgesOfThePageAndOnlyOnRequest) {
  // The point (5, 5) is outside each of the clips tested, so 0 means that the clip was dropped and
  // 200 that it was kept.
  const auto corner = [](const std::string& clip, uint32_t flags) {
    DrawnPage page(clip + " W n 0 0 20 20 re f", "", {}, "/MediaBox[0 0 200 200]");
    return page.draw(20, flags).at(5, 5);
  };
  // This clip leaves 37 units on each side of the page of 200. With 38 on the left it is kept, and
  // also under a changed matrix, although that last clip lies nearer to the edges.
  EXPECT_EQ(corner("37 37 126 126 re", kPDDrawDropPageClips), 0);
  EXPECT_EQ(corner("37 37 126 126 re", 0), 200);
  EXPECT_EQ(corner("38 37 126 126 re", kPDDrawDropPageClips), 200);
  EXPECT_EQ(corner("1 0 0 1 1 0 cm 30 30 140 140 re", kPDDrawDropPageClips), 200);
}

TEST(PageDrawing, APlacedPageDoesNotBlendWithWhatLiesBelow) {
  DrawnPage page("/M gs .5 g" + fillLeft, "/ExtGState<</M<</BM/Multiply>>>>");
  // Multiplied with the 200 of the bitmap, the gray would be 100.
  EXPECT_NEAR(page.draw(20, kPDDrawPlaced).at(5, 10), 128, 1);
}

/* The page is a group of its own, which goes onto the white paper as a whole. */
TEST(PageDrawing, BlendModesDoNotSeeThePaper) {
  for (const auto& [mode, gray] : {std::pair("Multiply", 76), {"Darken", 76}, {"Difference", 153}}) {
    // Black at half opacity is followed by .6. Where the group is still empty, .6 enters as it is,
    // and the rest is blended. Darken gives .5 x .6 + .5 x 0 = .3, or 76; Difference gives .5 x .6
    // + .5 x .6 = .6, or 153. If white paper lay inside the group, Darken would give 128.
    DrawnPage page("/A gs 0 g" + fillLeft + " /M gs .6 g" + fillLeft,
                   "/ExtGState<</A<</ca .5>>/M<</ca 1/BM/" + std::string(mode) + ">>>>");
    EXPECT_NEAR(page.draw().at(5, 10), gray, 2) << mode;
  }
  DrawnPage glyph(
      "BT /T 20 Tf (A)Tj ET", "/Font<</T 11 0 R>>",
      {"<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 65/LastChar 65"
       "/Widths[1]/Encoding<</Differences[65/a]>>/CharProcs<</a 12 0 R>>"
       "/Resources<</ExtGState<</D<</BM/Difference>>>>>>>>",
       streamOf("", "1 0 d0 /D gs .4 g 0 0 1 1 re f")});
  // The gray of .4 alone is 102; its difference from white paper would be .6, or 153.
  EXPECT_NEAR(glyph.draw().at(5, 10), 102, 2);
}

TEST(PageDrawing, AGroupInAKnockoutPageStaysOneObject) {
  DrawnPage page("/X Do", "/XObject<</X 11 0 R>>/ExtGState<</A<</ca .5>>>>",
                 {formOf("/A gs" + fillLeft + fillLeft, "/Group<</S/Transparency>>")},
                 "/Group<</S/Transparency/K true>>");
  // Inside the form the two marks still add up: half of the white, then half of the rest, leaves
  // .25, or 64. If the knockout reached into the form, the second mark would replace the first and
  // leave 128.
  EXPECT_NEAR(page.draw().at(5, 10), 64, 2);
}

TEST(PageDrawing, AGroupInAKnockoutSoftMaskStaysOneObject) {
  DrawnPage page(
      "/A gs" + fillLeft, "/ExtGState<</A<</SMask<</S/Luminosity/G 11 0 R>>>>>>",
      {formOf("/X Do", "/Group<</S/Transparency/K true/CS/DeviceGray>>/Resources<</XObject<</X 12 0 R>>>>"),
       formOf("1 g" + fillLeft + "/H gs 0 g" + fillLeft,
              "/Group<</S/Transparency>>/Resources<</ExtGState<</H<</ca .5>>>>>>")});
  // The inner group paints white and then half black over it, a luminosity of .5. If the second
  // mark replaced the first, no white would be left in the mask and the page would stay 255.
  EXPECT_NEAR(page.draw().at(5, 10), 128, 2);
}

/* Each mark covers only the right half; the black one below shows on the left. */
TEST(PageDrawing, InAKnockoutGroupMarksReplaceOnlyWhatTheyCover) {
  // Both ends have the same gray, so the result does not depend on the place.
  const std::string ramp = "/ColorSpace/DeviceGray/Function<</FunctionType 2/Domain[0 1]/N 1/C0[.5]/C1[.5]>>";
  // The axis runs from 10 to 20. Without Extend, /S paints nothing to the left of it; /B extends
  // both ways but is held back by its BBox.
  const std::string axis = "/ShadingType 2/Coords[10 0 20 0]" + ramp,
                    image = "/Subtype/Image/Width 2/Height 1";
  const std::string resources = "/Shading<</S<<" + axis + ">>/B<<" + axis +
                                "/BBox[10 0 20 20]/Extend[true true]>>>>" +
                                "/Pattern<</P 11 0 R>>/XObject<</K 12 0 R/E 13 0 R/M 14 0 R>>";
  // Objects 11 to 14: the pattern, an image with a color key, one with an explicit mask, and the
  // stencil, which also serves as that mask. The first bit of the stencil is 1, which leaves the
  // left half unpainted.
  const std::vector<std::string> objects = {
      streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
               ".5 g" + fillRight),
      streamOf(image + "/BitsPerComponent 8/ColorSpace/DeviceGray/Mask[0 0]", std::string("\0\x80", 2)),
      streamOf(image + "/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 14 0 R", "\x80\x80"),
      streamOf(image + "/ImageMask true", "\x80")};
  for (const std::string mark :
       {"/S sh", "/B sh", "/Pattern cs /P scn 0 0 20 20 re f", "20 0 0 20 0 0 cm /K Do",
        "20 0 0 20 0 0 cm /E Do", ".5 g 20 0 0 20 0 0 cm /M Do"}) {
    SCOPED_TRACE(mark);
    // The black fill comes first, so a mark that knocked out its whole box would show as a change
    // at (5, 10).
    DrawnPage page("0 0 20 20 re f " + mark, resources + "/ExtGState<</A<</ca .5>>>>", objects,
                   "/Group<</S/Transparency/K true>>");
    const Picture picture = page.draw();
    EXPECT_EQ(picture.at(5, 10), 0);
    EXPECT_NEAR(picture.at(15, 10), 128, 1);
  }
}

/* Small cells are drawn once, large ones at each place. */
TEST(PageDrawing, InAKnockoutGroupTranslucentPatternCellsReplaceWhatTheyCover) {
  for (const std::string size : {"20", "400"}) {
    SCOPED_TRACE(size);
    const std::string cell =
        streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 " + size + " 20]/XStep " + size +
                     "/YStep " + size + "/Resources<</ExtGState<</A<</ca .5>>>>>>",
                 "/A gs 0 g" + fillRight);
    DrawnPage page("0 0 20 20 re f /Pattern cs /P scn 0 0 20 20 re f", "/Pattern<</P 11 0 R>>", {cell},
                   "/Group<</S/Transparency/K true>>");
    const Picture picture = page.draw();
    EXPECT_EQ(picture.at(5, 10), 0);
    // The half black replaces the black below it and lets the white page through. If it were added
    // to the fill instead, 0 would remain.
    EXPECT_NEAR(picture.at(15, 10), 128, 1);
  }
}

TEST(PageDrawing, StaysWithinTheCropBoxAndTheUpdateRectangle) {
  DrawnPage page("0 0 20 10 re f", "", {}, "/CropBox[0 0 10 20]");
  const Picture whole = page.draw();
  // Within the crop box lie the mark and the white background; outside it the bitmap keeps its
  // 200.
  EXPECT_EQ((std::vector{whole.at(5, 5), whole.at(5, 15), whole.at(15, 5)}), (std::vector{0, 255, 200}));
  EXPECT_EQ(page.draw(20, 0).at(5, 15), 200);

  Picture none{20};
  PDPixelBuffer buffer = none.buffer();
  // The members left out are zero, the update rectangle among them, so nothing may be painted.
  const PDPageDrawParams params = {sizeof params, nullptr, &buffer, none.matrix(), kPDDrawBackground};
  PDPageDrawContentsWithParams(page.handle, &params);
  EXPECT_EQ(none.pixels, Picture{20}.pixels);

  /* Turned by 45 degrees around its center, the page is a diamond. */
  DrawnPage inner("0 0 20 20 re f", "", {}, "/CropBox[5 5 15 15]");
  Picture turned{20};
  buffer = turned.buffer();
  const BXFixed half = FloatToBXFixed(0.70710678f);
  // A turn by 45 degrees that keeps the middle in place: for (10, 10) the turned y is 14.142136,
  // which the last number moves back to 10.
  const BXFixedMatrix turn = {half, half, -half, half, 10 << 16, FloatToBXFixed(10 - 14.142136f)};
  PDPageDrawContentsToWindowEx(inner.handle, &buffer, nullptr, false, &turn, 0, nullptr, nullptr, nullptr);
  // Half the diagonal of the box is 7.07, so (10, 16) is inside. The point (5, 5) is in the
  // upright square around the diamond but not in the diamond itself.
  EXPECT_EQ((std::vector{turned.at(10, 10), turned.at(10, 16), turned.at(5, 5), turned.at(15, 15)}),
            (std::vector{0, 0, 200, 200}));
}

TEST(PageDrawing, ThePageBlendsWithNothingRatherThanWithPaper) {
  // On the left the result is .5 - .25, on the right .25 over nothing, so both are .25, or 64.
  // With white paper below, the right half would be .75.
  expectHalves({{"difference",
                 ".5 g" + fillLeft + "/D gs .25 g 0 0 20 20 re f",
                 64,
                 64,
                 {},
                 "/ExtGState<</D<</BM/Difference>>>>"}});
}

/* The lines cross in the middle of the page. Upright lines are 4 units wide, the others 1 unit. */
TEST(PageDrawing, AStretchedPenDrawsUprightAndLevelLinesOfDifferentWidths) {
  // The matrix flattens the pen of 4 units to 1 in height. The upright line thus covers 8 to 12
  // and the level one 9.5 to 10.5; the probes lie just inside and just outside these edges. The
  // second content swaps the axes for the same picture. The dash of the third has its gap at a
  // height of 15, away from the probes.
  for (const std::string content : {"1 0 0 .25 0 0 cm 4 w 10 0 m 10 80 l 0 40 m 20 40 l S",
                                    "0 .25 1 0 0 0 cm 4 w 0 10 m 80 10 l 40 0 m 40 20 l S",
                                    "1 0 0 .25 0 0 cm 4 w [60 1] 0 d 10 0 m 10 80 l 0 40 m 20 40 l S"}) {
    SCOPED_TRACE(content);
    DrawnPage page(content);
    const Picture picture = page.draw(80);
    EXPECT_EQ((std::vector{picture.at(8.2, 5), picture.at(11.7, 5), picture.at(7.7, 5), picture.at(12.2, 5)}),
              (std::vector{0, 0, 255, 255}));
    EXPECT_EQ((std::vector{picture.at(2, 9.7), picture.at(2, 10.2), picture.at(2, 9.2), picture.at(2, 10.7)}),
              (std::vector{0, 0, 255, 255}));
  }
}

TEST(PageDrawing, AQuarterTurnNeedNotBeExact) {
  // Begins with the last two numbers of the matrix, so it has to follow the first four directly.
  const std::string frame = " 20 0 cm .3 w 3.1 2.2 12.2 9.1 re S";
  EXPECT_EQ(DrawnPage(".00000000001 1 -1 .00000000001" + frame).draw(80).pixels,
            DrawnPage("0 1 -1 0" + frame).draw(80).pixels);
}

TEST(PageDrawing, PartsOfAPathThatTouchHaveNoSeam) {
  // The shared edge at 10.5 cuts through the middle of pixel 10. If the parts were blended one
  // after the other, each covering half of that pixel, a quarter of the white would remain.
  const std::string left = "4 4 m 10.5 4 l 10.5 16 l 4 16 l h ",
                    right = "10.5 4 m 10.5 16 l 16 16 l 16 4 l h ";
  // Runs against the direction of `left`, so both fill rules leave it open.
  const std::string hole = "6 6 m 6 14 l 9 14 l 9 6 l h ";
  // 5.1 + 6.4 and 16.4 - 4.9 are both 11.5, but in binary the two can overlap by a rounding error,
  // and f* takes an overlap for a hole.
  const std::string overlapByRounding = "5.1 4 6.4 12 re 16.4 4 -4.9 12 re ";
  for (const char* fill : {"f", "f*"}) {
    EXPECT_EQ(DrawnPage(left + right + fill).draw().at(10.5, 10), 0) << fill;
    EXPECT_EQ(DrawnPage(overlapByRounding + fill).draw().at(11.5, 10), 0) << fill;
    EXPECT_EQ(DrawnPage(left + hole + fill).draw().at(7.5, 10), 255) << fill;
  }
}

/* All lines of an "H" are upright or level, as those of a table are, but it must look like the letters beside
 * it. */
TEST(PageDrawing, StrokedLettersKeepTheirWeight) {
  for (const char* letter : {"O", "H"}) {
    const Picture picture =
        DrawnPage("BT /H 20 Tf 1 Tr .1 w 2 3 Td (" + std::string(letter) + ")Tj ET").draw(60);
    // At 3 pixels per unit the line is .3 of a pixel wide, so its darkest pixel is about .7 x 255
    // = 178. Lines widened to a full pixel would reach 0.
    EXPECT_NEAR(*std::ranges::min_element(picture.pixels), 170, 30) << letter;
  }
}

TEST(PageDrawing, OverprintShowsOnlyInItsPreview) {
  // With OPM 1, components that are 0 leave the ink below alone, so in the preview the black stays
  // under the yellow. Without the preview the light yellow replaces it.
  DrawnPage page("0 0 0 1 k 0 0 20 20 re f /O gs 0 0 .2 0 k" + fillLeft,
                 "/ExtGState<</O<</op true/OPM 1>>>>");
  EXPECT_GT(page.draw().at(5, 10), 200);
  EXPECT_LT(page.draw(20, kPDDrawBackground | kPDDrawOverprintPreview).at(5, 10), 60);
}

TEST(PageDrawing, CancellingEndsWithinThePage) {
  DrawnPage page(fillLeft);
  Picture picture{20};
  // Cancels at the first question. The background has been painted by then, the fill has not, and
  // the page can still be drawn in full afterwards.
  page.drawOn(picture, kPDDrawBackground, nullptr, [](void*) -> BXBool { return true; });
  EXPECT_EQ(picture.at(5, 10), 255);
  EXPECT_EQ(page.draw().at(5, 10), 0);
}

TEST(PageDrawing, WhatTheCancelCallbackRaisesReachesTheCaller) {
  constexpr BXErrorCode own = 0x40000777;
  // BXRaise does not return, so the lambda needs no return statement.
  const BXCancelProc raises = [](void*) -> BXBool { BXRaise(own); };
  DrawnPage page(fillLeft + "/X Do", "/XObject<</X 11 0 R>>", {formOf(fillRight)});
  Picture picture{20};
  for (const uint32_t flags : {uint32_t{kPDDrawBackground}, uint32_t{kPDDrawForPrinting}})
    EXPECT_RAISE(own, page.drawOn(picture, flags, nullptr, raises));
  // The error belongs to the caller and must not be reported as a fault of the page or of its
  // form.
  EXPECT_TRUE(page.faults.empty());
  EXPECT_EQ(page.draw().at(5, 10), 0);
}

/* A viewer handles events in its cancel callback: it may draw the same page again, or close everything. What
 * is painted twice would come out too dark. */
TEST(PageDrawing, TheCancelCallbackMayDrawAndClose) {
  struct Viewer {
    // Held by a pointer, so that the callback can destroy the page while it is being drawn.
    std::unique_ptr<DrawnPage> page =
        std::make_unique<DrawnPage>("/A gs /X Do", "/XObject<</X 11 0 R>>/ExtGState<</A<</ca .5>>>>",
                                    std::vector{formOf(fillRight), formOf("/A gs" + fillLeft)},
                                    "/Annots[<</Subtype/Ink/Rect[0 0 20 20]/AP<</N 12 0 R>>>>]");
    int calls = 0, complete = 0;
    int closesAt = 0; /* the call that closes everything */
  } viewer;
  const auto handleEvents = [](void* data) -> BXBool {
    // The names are bound in the order of the members of Viewer, so a change there must be
    // repeated here.
    auto& [page, calls, complete, closesAt] = *static_cast<Viewer*>(data);
    // In the first run `closesAt` is 0, which the count cannot equal, so that run draws the page
    // anew at each call.
    if (++calls == closesAt) {
      page.reset();
    } else if (closesAt == 0) {
      const Picture again = page->draw();
      // Black at half opacity on white: the right side comes from the form, the left side from the
      // appearance of the annotation.
      complete += again.at(5, 10) == 127 && again.at(15, 10) == 127;
    }
    return false;
  };
  const auto draw = [&] {
    Picture picture{20};
    viewer.page->drawOn(picture, kPDDrawAnnotations, nullptr, handleEvents, &viewer);
    // Without a background, half of the 200 in the bitmap is 100; a mark painted twice would leave
    // 50.
    EXPECT_EQ((std::vector{picture.at(5, 10), picture.at(15, 10)}), (std::vector{100, 100}));
  };
  draw();
  EXPECT_GE(viewer.calls, 3) << "also from within the appearance";
  EXPECT_EQ(viewer.complete, viewer.calls);
  // The second run closes the page at the last call of the first run, for example at the fifth of
  // five, and counts from 0 again.
  viewer.closesAt = std::exchange(viewer.calls, 0);
  draw();
  // Proves that the closing call was reached.
  EXPECT_FALSE(viewer.page);
}

/* A client may draw a page while it walks over the content of one of its forms. */
TEST(PageDrawing, ACallbackOfAWalkMayDrawThePage) {
  DrawnPage page("/X Do", "/XObject<</X 11 0 R>>", {formOf(fillLeft)});
  // Static, so that the callback can use it without a capture, which a plain function pointer does
  // not allow.
  static std::vector<int> seen;
  ContentEnumMonitor monitor = {};
  monitor.size = sizeof monitor;
  monitor.pathProc = [](PDPath, void* data) -> BXBool {
    seen.push_back(static_cast<DrawnPage*>(data)->draw().at(5, 10));
    return true;
  };
  PDPageEnumContents(page.handle, &monitor, &page);
  // One path is met, and the drawing made from within the walk is complete.
  EXPECT_EQ(seen, std::vector{0});
}

TEST(PageDrawing, AWalkThatStartsItselfAgainEndsWithAnError) {
  DrawnPage page("/X Do", "/XObject<</X 11 0 R>>", {formOf(fillLeft)});
  // Static, so that the callback can pass on its own monitor. Each path starts another walk;
  // without a limit this would go on until the stack is full.
  static ContentEnumMonitor monitor = {.size = sizeof monitor};
  monitor.pathProc = [](PDPath, void* data) -> BXBool {
    PDPageEnumContents(static_cast<PDPage>(data), &monitor, data);
    return true;
  };
  EXPECT_RAISE(err::badNestedContent, PDPageEnumContents(page.handle, &monitor, page.handle));
}

TEST(PageDrawing, AnEditIsSeenAtOnce) {
  DrawnPage page("/X Do", "/XObject<</X 11 0 R>>", {formOf(fillLeft), formOf(fillRight)});
  // This drawing has to come before the edit: whatever it keeps of the old form must not show
  // afterwards.
  EXPECT_EQ(page.draw().at(15, 10), 255);
  KelDictPut(KelDictGet(PDPageGetKelResources(page.handle), atoms::XObject), BXAtomFromString("X"),
             page.object(12));
  EXPECT_EQ(page.draw().at(15, 10), 0);
}

TEST(PageDrawing, WhichAnnotationsAreDrawn) {
  constexpr uint32_t screen = kPDDrawAnnotations, print = kPDDrawForPrinting;
  // In /F, 2 means hidden, 4 print and 32 no view, so 36 is for paper and not for the screen.
  const struct {
    const char* entries;
    uint32_t flags;
    bool drawn;
  } cases[] = {{"/Subtype/Square", screen, true},
               {"/Subtype/Square", 0, false},
               {"/Subtype/Square/F 2", screen, false},
               {"/Subtype/Square/F 36", screen, false},
               {"/Subtype/Square/F 36", screen | print, true},
               {"/Subtype/Square", screen | print, false},
               {"/Subtype/Widget/F 4", print, true},
               {"/Subtype/Stamp/F 4", print, false},
               {"/Subtype/Stamp/F 4", print | kPDDrawStamps, true},
               {"/Subtype/PrinterMark", screen, false},
               {"/Subtype/PrinterMark", screen | kPDDrawPrinterMarks, true}};
  for (const auto& test : cases) {
    // The annotation under test comes last, after a number in place of a dictionary and an
    // annotation with a broken appearance; neither may stop it. The corners of its Rect are
    // swapped. The fill of object 11 begins at -50, but the box cuts it off, so (5, 10) stays
    // white.
    DrawnPage page(
        "", "", {formOf("-50 0 99 20 re f"), formOf("Q /Nothing Do")},
        std::string(
            "/Annots[7 <</Subtype/Ink/Rect[0 0 5 5]/AP<</N 12 0 R>>>><</Rect[20 20 10 0]/AP<</N 11 0 R>>") +
            test.entries + ">>]");
    const Picture picture = page.draw(20, test.flags | kPDDrawBackground);
    EXPECT_EQ(picture.at(15, 10), test.drawn ? 0 : 255) << test.entries << " " << test.flags;
    EXPECT_EQ(picture.at(5, 10), 255);
  }
}

TEST(PageDrawing, AnAppearanceHasItsBoxAndTheResourcesOfItsPage) {
  // The matrix turns the box into a diamond, which is fitted into Rect: its middle is painted, the
  // corner at (2, 2) is not. The form has no /A in its own entries, so it must find that of the
  // page.
  DrawnPage page("", "/ExtGState<</A<</ca .5>>>>",
                 {formOf("/A gs -50 -50 99 99 re f", "/Matrix[1 1 -1 1 0 0]")},
                 "/Annots[<</Subtype/Ink/Rect[0 0 20 20]/AP<</N 11 0 R>>>>]");
  const Picture picture = page.draw();
  EXPECT_NEAR(picture.at(10, 10), 128, 1);
  EXPECT_EQ(picture.at(2, 2), 255);
}

TEST(PageDrawing, LinksAreLoadedOnlyWhenOneHasAnAppearance) {
  for (const bool hasAppearance : {false, true}) {
    DrawnPage page(
        "", "",
        {formOf(fillLeft), "<</Subtype/Link/Rect[0 0 9 9]>>",
         std::string("<</Subtype/Link/Rect[0 0 20 20]") + (hasAppearance ? "/AP<</N 11 0 R>>>>" : ">>")},
        "/Annots[12 0 R 13 0 R]");
    EXPECT_EQ(page.draw().at(5, 10), hasAppearance ? 0 : 255);
    ObjTree tree;
    // The first link has no appearance in either case; whether it has been loaded depends on the
    // second one.
    EXPECT_EQ(KelObjPeek(PDPageGetAnnot(page.handle, 0), tree), !hasAppearance);
  }
}

// C linkage carries no parameter types, so the linker does not notice if this declaration differs
// from the definition.
extern "C" void PDPageDrawContentsAndAnnots(PDPage, void*, const PDDrawProcs*, BXFixed, uint32_t,
                                            const BXFixedRect*, BXCancelProc, void*, PDOCContext, uint32_t,
                                            uint32_t, void*, void*);

TEST(PageDrawing, IntoAPortOfTheCaller) {
  DrawnPage page("0 0 20 10 re f", "", {formOf("0 0 20 20 re f")},
                 "/Annots[<</Subtype/Ink/Rect[0 10 20 20]/AP<</N 11 0 R>>>>]");
  struct Counting : PDDrawProcs {
    // Mutable, because willDraw gets a pointer to const. The count that it returns is not 0, so
    // the drawing goes on.
    mutable int runs = 0;
  } procs = {
      {.willDraw = [](const PDDrawProcs* self) { return ++static_cast<const Counting*>(self)->runs; }}};
  Picture picture{20};
  // The port writes straight into the pixels of the picture, so corners() shows what all drawings
  // so far have left there.
  const CQELPort port = newMemoryPort({picture.pixels.data(), {0, 0, 20, 20}, 20, qel::ColorSpace::gray});
  port->Concat(toMatrix(picture.matrix()));
  auto corners = [&] {
    return std::vector{picture.at(5, 5), picture.at(5, 15), picture.at(15, 5), picture.at(15, 15)};
  };

  // Passed for its clip, the left half of the page.
  const CQELDisplayListPort leftHalf = newRecordingPort();
  clipToRect(*leftHalf, {0, 0, 10, 20});
  PDPageDrawContentsAndAnnots(page.handle, port.get(), &procs, 0x10000, kPDDrawAnnotations, nullptr, nullptr,
                              nullptr, nullptr, 0, 0, leftHalf.get(), nullptr);
  // The page fills the lower half and the annotation the upper one, both cut to the left.
  EXPECT_EQ(corners(), (std::vector{0, 0, 200, 200}));
  // Once for the page and once for the annotation.
  EXPECT_EQ(procs.runs, 2);
  PDPageDrawContentsPlaced(page.handle, port.get(), &procs, 0x10000, 0, nullptr, nullptr, nullptr);
  // Now the lower right is added, since there is no clip; the upper right stays as it was, since
  // there are no annotations.
  EXPECT_EQ(corners(), (std::vector{0, 0, 0, 200}));
  EXPECT_EQ(procs.runs, 3);
  PDPageDrawContentsPlacedEx(page.handle, nullptr, &procs, 0x10000, 0, nullptr, nullptr, nullptr, nullptr);
  // Without a port nothing is drawn, and willDraw is not asked.
  EXPECT_EQ(procs.runs, 3);
}

TEST(PageDrawing, WithAContextOfTheCaller) {
  DrawnPage page("/OC/L BDC" + fillLeft + "EMC", "/Properties<</L 11 0 R>>", {"<</Type/OCG/Name(off)>>"}, "",
                 "/OCProperties<</OCGs[11 0 R]/D<</OFF[11 0 R]>>>>");
  const OCContextHolder everything(PDOCContextNewWithOCDisabled(page));
  // Without a context the group is off, as the document says; the other context shows it all the
  // same.
  for (const PDOCContext context : {PDOCContext{}, everything.get()}) {
    Picture ofPage{20}, ofObject{20};
    PDPixelBuffer buffer = ofPage.buffer();
    PDPageDrawParams params = {sizeof params, &buffer, nullptr, ofPage.matrix(), 0, fixedRect(0, 0, 20, 20)};
    params.ocContext = context;
    PDPageDrawContentsPlacedWithParams(page.handle, &params);
    // `params` points to `buffer`, so this assignment sends the second drawing to the other
    // picture.
    buffer = ofObject.buffer();
    PDDrawKelObjWithParams(page.page(), &params);
    EXPECT_EQ(ofPage.at(5, 10), context ? 0 : 200);
    EXPECT_EQ(ofObject.pixels, ofPage.pixels);
  }
}

TEST(PageDrawing, FormatsOfPixelBuffers) {
  DrawnPage page("1 0 0 rg 0 0 20 20 re f");
  const BXFixedMatrix matrix = Picture{1}.matrix();
  const uint8_t palette[] = {0, 0, 0, 250, 9, 9, 255, 255, 255};
  uint8_t pixel[4] = {}, table[768];
  PDPixelBuffer buffer = {sizeof buffer, pixel, 1, 1, 4, kPDPixelsBGRX, palette, 3};
  auto draw = [&] {
    PDPageDrawContentsToWindow(page.handle, &buffer, nullptr, false, &matrix, nullptr, nullptr, nullptr);
  };
  draw();
  // Red in the order blue, green, red; the fourth byte is filled with 255.
  EXPECT_EQ(std::vector<int>(pixel, pixel + 4), (std::vector{0, 0, 255, 255}));
  EXPECT_FALSE(PDPageGetPalette(nullptr, &buffer, table));
  buffer.format = kPDPixelsIndexed;
  draw();
  // The color nearest to red is entry 1 of the palette, 250 9 9.
  EXPECT_EQ(pixel[0], 1);
  // Entry 1 begins at byte 3. The table has room for 256 colors, and its last byte, far beyond the
  // three given, is 255.
  EXPECT_TRUE(PDPageGetPalette(nullptr, &buffer, table) && table[3] == 250 && table[767] == 255);
  buffer.rowBytes = 0;
  EXPECT_RAISE(err::noRasterPort, draw());
}

TEST(PageDrawing, FollowsTheWorkingSpacesAsSoonAsTheyChange) {
  const BRCalGray linearGray = {{0.95f, 1, 1.09f}, {}, 1};
  BRProfile usual, wide, linear;
  ASSERT_EQ(BRMonitorProfile(&usual, 0), 0u);
  ASSERT_EQ(BRProfileFromCode(&wide, fourCharacters("rRGB")), 0u);
  ASSERT_EQ(BRMakeCalGray(&linear, &linearGray, 0, 0), 0u);
  // The working RGB space belongs to the process, so it is put back however the rest of the test
  // ends.
  const auto restore = onExit([&] {
    PDPrefSetWorkingRGB_UMV(usual);
    PDClearCaches();
    for (const BRProfile profile : {usual, wide, linear}) BRUnReferenceProfile(profile);
  });

  DrawnPage page(".2 .6 .4 rg" + fillLeft + ".5 g" + fillRight);
  const auto expectLeft = [&](int gray) {
    const Picture picture = page.draw();
    EXPECT_NEAR(picture.at(5, 5), gray, 2);
    EXPECT_EQ(picture.at(15, 5), 128); /* DeviceGray is not converted */
  };
  expectLeft(134);
  // No cache is cleared here: the change by itself must reach the next drawing.
  EXPECT_EQ(PDPrefSetWorkingRGB_UMV(wide), 0u);
  expectLeft(147);
  EXPECT_EQ(PDPrefSetWorkingRGB_UMV(nullptr), 0u);
  expectLeft(134);
  EXPECT_EQ(PDPrefSetWorkingGray_UMV(linear), 0u);
  // In linear gray, the 134 of the usual space is about .24 of full light, or 61.
  expectLeft(62);
}

TEST(PageDrawing, ICCSpacesCanBeSuppressedAtAnyTime) {
  const CQELColorProfile linear =
      QELNewRGBProfile({{0.9505f, 1, 1.089f},
                        {},
                        {0.4124f, 0.2126f, 0.0193f, 0.3576f, 0.7152f, 0.1192f, 0.1805f, 0.0722f, 0.9505f},
                        {1, 1, 1}});
  DrawnPage page("/C cs .5 .5 .5 sc" + fillLeft, "/ColorSpace<</C[/ICCBased 11 0 R]>>",
                 {streamOf("/N 3", {linear->data().begin(), linear->data().end()})});
  const auto restore = onExit([] { PDPrefSetSuppressICCSpaces(3, false); });
  // Back and forth, because a result kept from the state before would show.
  for (const bool suppressed : {false, true, false}) {
    PDPrefSetSuppressICCSpaces(3, suppressed);
    // Linear .5 is about .735 in the usual encoding, or 188. Suppressed, the numbers count as
    // device colors and give 128.
    EXPECT_NEAR(page.draw().at(5, 5), suppressed ? 128 : 188, 2);
  }
}

TEST(PageDrawing, ToMemory) {
  DrawnPage page(fillLeft);
  const BXFixedMatrix matrix = Picture{20}.matrix();
  auto draw = [&](BXAtom space, int32_t bits, BXFixedRect rect, void* buffer = nullptr, int32_t size = 0) {
    return PDPageDrawContentsToMemory(page.handle, kPDDrawBackground, &matrix, nullptr, 0, space, bits, &rect,
                                      buffer, size, nullptr, nullptr);
  };
  // Without a buffer the call returns the size needed: 100 x 50 x 3 bytes.
  EXPECT_EQ(draw(atoms::DeviceRGB, 8, fixedRect(0, 0, 100, 50)), 15000);
  // A row of 33 pixels at 1 bit takes 5 bytes, filled up to 8, and there are two rows. The corners
  // are given the other way round here.
  EXPECT_EQ(draw(atoms::DeviceGray, 1, fixedRect(33, 2, 0, 0)), 16);
  EXPECT_RAISE(err::badParameter, draw(atoms::DeviceRGB, 16, fixedRect(0, 0, 1, 1)));
  EXPECT_RAISE(err::badParameter, draw(atoms::DeviceGray, 24, fixedRect(0, 0, 1, 1)));
  EXPECT_RAISE(err::badParameter, draw(atoms::DeviceRGB, 8, fixedRect(0.1, 0, 0.4, 1)));
  // 64000 x 64000 x 4 bytes are more than an int32_t can return.
  EXPECT_RAISE(err::badParameter, draw(atoms::DeviceCMYK, 8, fixedRect(-32000, -32000, 32000, 32000)));

  uint8_t row[4];
  // Two rows of 4 bytes do not fit into a buffer for one.
  EXPECT_RAISE(err::badParameter, draw(atoms::DeviceGray, 8, fixedRect(8, 3, 12, 5), row, sizeof row));
  draw(atoms::DeviceGray, 8, fixedRect(8, 3, 12, 4), row, sizeof row);
  EXPECT_EQ(std::vector<int>(row, row + 4), (std::vector{0, 0, 255, 255}));
  draw(atoms::DeviceGray, 1, fixedRect(4, 3, 20, 4), row, sizeof row);
  // Columns 4 to 9 are black and 10 to 19 white: six 0 bits, then ten 1 bits.
  EXPECT_EQ(std::vector<int>(row, row + 2), (std::vector{0x03, 0xFF}));
}

TEST(PageDrawing, AFormByItself) {
  DrawnPage page("", "",
                 {streamOf("/Subtype/Form/BBox[0 0 18 20]", fillRight), streamOf("/BBox[0 0 1]", "")});
  Picture picture{20};
  PDPixelBuffer buffer = picture.buffer();
  const BXFixedMatrix matrix = picture.matrix();
  auto draw = [&](int number, const BXFixedRect* area = nullptr) {
    PDDrawKelObjToWindow(page.object(number), &buffer, nullptr, false, &matrix, area, nullptr, nullptr);
  };
  const BXFixedRect lowerHalf = fixedRect(0, 0, 20, 8);
  draw(11, &lowerHalf);
  // The area ends at a height of 8, so (15, 10) keeps its 200.
  EXPECT_EQ((std::vector{picture.at(15, 5), picture.at(15, 10)}), (std::vector{0, 200}));
  draw(11);
  // The box of the form ends at 18, before the fill does.
  EXPECT_EQ((std::vector{picture.at(5, 10), picture.at(15, 10), picture.at(19, 10)}),
            (std::vector{200, 0, 200}));
  EXPECT_NE(attempt([&] { draw(12); }), 0u);
}

TEST(PageDrawing, AHandlerThatFailsCostsItsAnnotation) {
  DrawnPage page(fillLeft, "", {formOf(fillRight)},
                 "/Annots[<</Subtype/TEST_Fails/F 4/Rect[0 0 20 20]/AP<</N 11 0 R>>>>]");
  static const BXErrorCode ownCode = BXRegisterErrorString(4, "The plug-in has no license.");
  // Static, because the handler stays registered after the test has ended.
  static PDAnnotHandler handler = {.size = sizeof handler};
  handler.GetType = [](PDAnnotHandler*) { return atomFromText("TEST_Fails"); };
  handler.GetAppearance = [](PDAnnotHandler*, PDAnnot, const BXFixedRect*, uint32_t) -> KelObj {
    BXRaise(ownCode);
  };
  PDRegisterAnnotHandler(&handler);
  const Picture picture = page.draw();
  // The page itself is drawn in full; just the annotation is missing.
  EXPECT_EQ(picture.at(5, 10), 0);
  EXPECT_EQ(picture.at(15, 10), 255);
}

TEST(PageDrawing, BoxesOfMarks) {
  DrawnPage page("q 2 3 4 4 re W n 0 0 9 5 re f Q /OC/L BDC 10 10 30 2 re f EMC", "/Properties<</L 12 0 R>>",
                 {formOf(""), "<</Type/OCG/Name(off)>>"},
                 "/Annots[<</Subtype/Ink/Rect[1 1 2 19]/AP<</N 11 0 R>>>>]",
                 "/OCProperties<</OCGs[12 0 R]/D<</OFF[12 0 R]>>>>");
  BXFixedRect box;
  PDPageGetBBox(page.handle, &box);
  // Clip and fill overlap from (2, 3) to (6, 5). The mark in the group that is off counts here as
  // well, cut at the edge of the page at 20.
  EXPECT_EQ(toRect(box), (graphics::Rect{2, 3, 20, 12}));
  PDPageGetVisibleBBox(page.handle, nullptr, false, &box);
  EXPECT_EQ(toRect(box), (graphics::Rect{2, 3, 6, 5}));
  PDPageGetBBoxWithAnnots(page.handle, &box);
  EXPECT_EQ(toRect(box), (graphics::Rect{1, 1, 20, 19}));
  // A path that ends with n paints nothing, so the box is empty.
  PDPageGetBBox(DrawnPage("0 0 5 5 re n").handle, &box);
  EXPECT_EQ(toRect(box), graphics::Rect{});
  const DrawnPage turned("", "", {formOf("")},
                         "/Rotate 90/Annots[<</Subtype/Text/F 16/Rect[1 1 3 9]/AP<</N 11 0 R>>>>]");
  PDPageGetBBoxWithAnnots(turned.handle, &box); /* that of an upright note */
  // /F 16 keeps the note upright on the turned page. It turns about its upper left corner, (1, 9),
  // so 2 wide and 8 high become 8 wide and 2 high.
  EXPECT_EQ(toRect(box), (graphics::Rect{1, 9, 9, 11}));
}

TEST(PageDrawing, Thumbnails) {
  DrawnPage page(fillLeft, "", {}, "/CropBox[0 0 20 .01]");
  // Index 0 is white and index 1 black.
  const uint8_t lookup[] = {255, 0};
  PDThumbCreationRec creation = {sizeof creation, atoms::DeviceGray, 1, 2, lookup};
  auto create = [&] { PDDocCreateThumbs(page, 0, 0, &creation, nullptr, nullptr, nullptr, nullptr); };
  // An index of 2 does not fit into 1 bit.
  EXPECT_RAISE(err::badParameter, create());
  creation.hival = 1;
  create();

  const KelObj thumb = KelDictGet(page.page(), atoms::Thumb);
  // The page is so flat that it has far less than a pixel of height, yet the thumbnail gets one
  // row.
  EXPECT_EQ(KelIntegerValue(KelDictGet(thumb, atoms::Height)), 1);
  const BXStm data = KelStreamOpenStm(thumb, KelStmModeDecoded);
  char bits[20];
  // The buffer has more room than needed, so the count is the true length of the data.
  EXPECT_EQ(BXStmRead(bits, 1, sizeof bits, data), 14);
  BXStmClose(data);
  // The left half is black, which is index 1, so its bits are set; the right half has index 0.
  EXPECT_TRUE(bits[0] == '\xFF' && bits[12] == 0);

  creation = {sizeof creation, atoms::DeviceGray, 4, 0, nullptr}; /* black is 0, and white is 15 */
  create();
  const PDThumb gray = PDPageAcquireThumb(page.handle);
  const BXStm levels = PDThumbGetImageData(gray, nullptr, nullptr, nullptr, nullptr);
  char row[60];
  // At 4 bits two pixels share a byte: a row of 105 or 106 pixels takes 53 bytes, and 14 at 1 bit.
  EXPECT_EQ(BXStmRead(row, 1, sizeof row, levels), 53);
  BXStmClose(levels);
  PDThumbRelease(gray);
  EXPECT_TRUE(row[0] == 0 && row[52] == '\xFF');

  PDDocDeleteThumbs(page, 0, 0, nullptr, nullptr);
  EXPECT_FALSE(PDPageHasThumb(page.handle));
  PDPageSetThumb(page.handle, thumb);
  EXPECT_TRUE(PDPageHasThumb(page.handle));
}

}  // namespace
}  // namespace tovk
