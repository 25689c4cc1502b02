/* Whole pages: flattened transparency, annotations, and what prepress systems read. */
#include "printing.h"

namespace tovk {
namespace {

// H halves the opacity of fills only, since ca does not touch strokes, and M multiplies fills with
// what lies beneath. Pages pick either one with gs.
const std::string halfOpaque = "/ExtGState<</H<</ca .5>>/M<</BM/Multiply>>>>";
// The tint runs linearly from no ink to C1, so full gold is half magenta with full yellow, and
// tint .5 gives 0 .25 .5 0.
const std::string gold =
    "[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .5 1 0]>>]";
const std::string goldInk = "/ColorSpace<</G" + gold + "/I[/Indexed" + gold + " 1<00FF>]>>";

// The pages cover plain opacity, Multiply, and half-opaque gray over CMYK. They are compared first
// with the default flattener settings, then in tiles.
TEST(PrintTransparency, LooksAsItIsDrawnAlsoInTiles) {
  const TestDoc doc(
      pagesWith({"1 0 0 rg 10 10 60 60 re f q /H gs 0 0 1 rg 30 30 60 60 re f Q 0 g 60 0 9 99 re f",
                 "1 1 0 rg 0 0 70 70 re f /M gs 0 1 1 rg 30 30 70 70 re f",
                 "0 1 0 0 k 0 0 70 70 re f /H gs .5 g 30 30 70 70 re f"},
                halfOpaque));
  expectPrintsAsDrawn(doc);

  FlattenerSettingsRec tiles = FLATTENER_SETTINGS_DEFAULTS;
  tiles.tilingMode = kPDFlattenInTiles;
  tiles.tileSize = 30;
  PrintParamsRec params = paramsFor(2);
  params.flattenerSettings = &tiles;
  const std::string job = printed(doc, params);
  // Every tile ends with a numbered comment, so three occurrences mean that all three pages got as
  // far as tile 9.
  EXPECT_EQ(occurrences(job, "%Tile 9 End"), 3u);
  EXPECT_LT(difference(ghostscript(job).pages.at(0), drawn(doc)), 0.005);
  // The parameters hold a pointer to these settings, so the new size applies to the next job
  // without being assigned again, and the settings must outlive each print. The expected last
  // number, 4096, is 64 by 64.
  tiles.tileSize = 1;
  EXPECT_EQ(occurrences(printed(doc, params), "%Tile 4096 End"), 3u);
}

TEST(PrintTransparency, ShowsNoLineBetweenTiles) {
  // Both rectangles fill the whole page, so the result is one even color and any deviating pixel
  // near a seam is an error.
  const TestDoc doc(pagesWith({"1 0 0 rg 0 0 24 24 re f /H gs 0 0 1 rg 0 0 24 24 re f"}, halfOpaque, {},
                              "/MediaBox[0 0 24 24]"));
  FlattenerSettingsRec tiles = FLATTENER_SETTINGS_DEFAULTS;
  tiles.tilingMode = kPDFlattenInTiles;
  tiles.tileSize = 12;
  PrintParamsRec params = paramsFor(2);
  params.flattenerSettings = &tiles;
  /* The tiles meet between two samples of their images, but inside a pixel of the printer. */
  const Printout printout = ghostscript(printed(doc, params), "-r100");
  ASSERT_EQ(printout.pages.size(), 1u) << printout.messages;
  const Picture& page = printout.pages[0];
  // At 100 dpi the seam at 12 points falls at 12 * 100 / 72 = 16.67, inside pixel 16. Pixels 12 to
  // 19 lie on both sides of it. The first check crosses the vertical seam, the second the
  // horizontal one, and pixel (8, 8) is the reference from the inside of a tile.
  for (int i = 12; i < 20; ++i) {
    EXPECT_EQ(page.at(i, 8), page.at(8, 8)) << i;
    EXPECT_EQ(page.at(8, i), page.at(8, 8)) << i;
  }
}

TEST(PrintTransparency, LeavesAScanBesideItInBlackAndWhite) {
  // The transparent square starts at 80 80 and the scan ends at 40 40, so they do not touch.
  // DefaultGray makes the gray of the scan a calibrated color, yet the image must still go out
  // once with one bit per sample instead of being rendered into the flattened result.
  const TestDoc doc(pagesWith(
      {"q 40 0 0 40 0 0 cm BI/W 8/H 1/BPC 1/CS/G/F/AHx ID 55> EI Q /H gs 80 80 9 9 re f"},
      halfOpaque + "/ColorSpace<</DefaultGray[/CalGray<</WhitePoint[.9505 1 1.089]/Gamma 2.2>>]>>"));
  EXPECT_EQ(occurrences(printed(doc, paramsFor(3)), "/Width 8 /Height 1 /BitsPerComponent 1"), 1u);
}

namespace {

/* Drawing for printing, which expectPrintsAsDrawn compares with, treats colors as printing does. */
void expectPrintsAsOnTheScreen(PDDoc doc) {
  // The document must have exactly one page. A failed ASSERT leaves only this helper, so the
  // calling test goes on.
  const Printout printout = ghostscript(printed(doc, paramsFor(3)));
  ASSERT_EQ(printout.pages.size(), 1u) << printout.messages;
  EXPECT_LE(difference(printout.pages[0], drawn(doc, 0, 0)), 0.005);
}

}  // namespace

TEST(PrintTransparency, HasTheSameSoftMasksAsTheScreen) {
  // The black fill is seen only through the mask, so the page shows the luminosity of the group.
  // Each quarter of the mask takes its color from CMYK, gray or RGB, which have to be converted to
  // the color space of the group.
  for (const std::string space : {"Gray", "RGB"}) {
    const std::string group = "/Subtype/Form/BBox[0 0 99 99]/Group<</S/Transparency/CS/Device" + space + ">>";
    const TestDoc doc(pagesWith(
        {"/S gs 0 g 0 0 99 99 re f"}, "/ExtGState<</S<</SMask<</S/Luminosity/G 3 0 R>>>>>>",
        {{3, pdfStream(group,
                       "0 0 0 .5 k 0 0 50 50 re f .5 .8 .8 .6 k 50 0 50 50 re f .5 g 0 50 50 50 re f "
                       ".5 .2 .7 rg 50 50 50 50 re f")}}));
    expectPrintsAsDrawn(doc);
    expectPrintsAsOnTheScreen(doc);
  }
}

TEST(PrintTransparency, KeepsDarkColorsOfGroupsInSoftMasks) {
  /* The transfer function makes a small difference a large one. */
  const std::string transfer = "/FunctionType 4/Domain[0 1]/Range[0 1]";
  // The two grays, .04 and .08, lie on either side of the threshold .06. The left half must
  // therefore become fully masked and the right half fully visible. An error of little more than
  // .02 in a dark color would flip a whole half of the page. Only the inner group changes its
  // color space; the outer one stays gray.
  for (const std::string space : {"Gray", "RGB"}) {
    // The string stops in the middle of the color space name, so that each form adds its own
    // ending and closes the group dictionary.
    const std::string form = "/Subtype/Form/BBox[0 0 99 99]/Group<</S/Transparency/I true/CS/Device";
    expectPrintsAsOnTheScreen(TestDoc(pagesWith(
        {"/S gs 0 g 0 0 99 99 re f"}, "/ExtGState<</S<</SMask<</S/Luminosity/G 3 0 R/TR 5 0 R>>>>>>",
        {{3, pdfStream(form + "Gray>>/Resources<</XObject<</X 4 0 R>>>>", "/X Do")},
         {4, pdfStream(form + space + ">>", ".04 g 0 0 50 99 re f .08 g 50 0 49 99 re f")},
         {5, pdfStream(transfer, "{.06 gt {1} {0} ifelse}")}})));
  }
}

TEST(PrintTransparency, NestsSoftMasks) {
  const auto usingMask = [](int mask) {
    return "/ExtGState<</S<</SMask<</S/Alpha/G " + std::to_string(mask) + " 0 R>>>>>>";
  };
  const std::string group = "/Subtype/Form/BBox[0 0 99 99]/Group<</S/Transparency/CS/DeviceGray>>";
  Objects masks = {{9, pdfStream(group, "0 0 50 99 re f")}};
  // Mask 3 is drawn through mask 4, and so on until mask 8 is drawn through mask 9. Only mask 9
  // covers less than the full area, so its edge at x = 50 must survive all the levels up to the
  // page.
  for (int mask = 3; mask < 9; ++mask)
    masks[mask] = pdfStream(group + "/Resources<<" + usingMask(mask + 1) + ">>", "/S gs 0 0 99 99 re f");
  expectPrintsAsOnTheScreen(TestDoc(pagesWith({"/S gs 0 0 99 99 re f"}, usingMask(3), masks)));
}

TEST(PrintTransparency, TilesOfAHugePageAreNoFinerThanTheWhole) {
  // With this unit, the square of .3 measures 900 points. The number of images in the job serves
  // as the measure of resolution: finer tiles would need more of them than the page printed as a
  // whole.
  const TestDoc doc(pagesWith({"/H gs 0 g 20 20 .3 .3 re f"}, halfOpaque, {}, "/UserUnit 3000"));
  PrintParamsRec params = paramsFor(3);
  const size_t strips = occurrences(printed(doc, params), "/ImageType");
  FlattenerSettingsRec tiles = FLATTENER_SETTINGS_DEFAULTS;
  tiles.tilingMode = kPDFlattenInTiles;
  tiles.tileSize = 100000;
  params.flattenerSettings = &tiles;
  EXPECT_EQ(occurrences(printed(doc, params), "/ImageType"), strips);
}

TEST(PrintTransparency, MarksOfAKnockoutPageReplaceEachOther) {
  const TestDoc doc(pagesWith({"/H gs 0 g 10 10 60 60 re f 1 0 0 rg 30 30 60 60 re f"}, halfOpaque, {},
                              "/Group<</S/Transparency/K true>>"));
  // Both marks cover (50, 50), but only the red one covers (80, 80). Equal colors show that red
  // replaced the black instead of mixing with it. This checks the drawing itself before it serves
  // as the reference for the print.
  EXPECT_EQ(drawn(doc).at(50, 50), drawn(doc).at(80, 80));
  expectPrintsAsDrawn(doc);

  // The text stands above the square, which ends at y = 70, so it has to stay in the job as a
  // string and not become part of an image.
  const TestDoc text(pagesWith({"BT /F 9 Tf 9 80 Td (Sharp) Tj ET /H gs 0 g 10 10 60 60 re f"},
                               halfOpaque + "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>", {},
                               "/Group<</S/Transparency/K true>>"));
  EXPECT_EQ(occurrences(printed(text, paramsFor(3)), "(Sharp)"), 1u);
}

TEST(PrintTransparency, KeepsEachInkOnItsPlate) {
  // Three bands of black, gold and indexed gold are crossed on their right half by half-opaque
  // cyan.
  const TestDoc doc(pagesWith({"0 g 0 0 100 30 re f /G cs 1 sc 0 40 100 30 re f /I cs 1 sc 0 80 100 20 re f "
                               "/H gs 1 0 0 0 k 50 0 50 100 re f"},
                              halfOpaque + goldInk));
  TestJob job(doc);
  job.params.colorMgmtValue = atoms::DeviceCMYK;
  // The device has to be told of the spot ink before the job starts, or there would be no Gold
  // plate to read.
  const std::map<std::string, Picture> plates =
      ghostscriptPlates("<</SeparationColorNames[/Gold]>> setpagedevice\n" + job.run());
  // A plate is 255 where it has no ink and 0 where it has full ink. Adding 32 rounds to the
  // nearest quarter: 255 gives 32 / 64 = 0, 128 gives 159 / 64 = 2, and 0 gives 287 / 64 = 4.
  auto inksAt = [&](int x, int y) {
    std::vector<int> quarters;
    for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black", "Gold"})
      quarters.push_back((255 - plates.at(ink).at(x, y)[0] + 32) / 64);
    return quarters;
  };
  EXPECT_EQ(inksAt(20, 15), (std::vector{0, 0, 0, 4, 0}));
  // Cyan at half opacity adds half its ink and leaves half of the black below it.
  EXPECT_EQ(inksAt(70, 15), (std::vector{2, 0, 0, 2, 0}));
  for (const int y : {55, 90}) {
    EXPECT_EQ(inksAt(20, y), (std::vector{0, 0, 0, 0, 4})) << y;
    EXPECT_EQ(inksAt(70, y), (std::vector{2, 0, 0, 0, 2})) << y;
  }

  /* A device that lacks the spot ink prints the color in process inks. */
  const std::array<int, 3> mixed = ghostscript(job.text).pages.at(0).at(70, 55);
  // Low red shows the cyan and low blue the yellow part of the gold, so neither color was lost.
  EXPECT_LT(mixed[0], 160);
  EXPECT_LT(mixed[2], 160);
}

TEST(PrintTransparency, MixesSpotColorsThatOverprintAtEachLevel) {
  const TestDoc doc(pagesWith({"1 0 0 0 k 0 0 100 50 re f /O gs /G cs 1 sc 20 20 60 60 re f"},
                              "/ExtGState<</O<</OP true/op true>>>>" + goldInk));
  for (const int level : {2, 3}) {
    PrintParamsRec params = paramsFor(level);
    params.colorMgmtValue = atoms::DeviceCMYK;
    params.simulateOverprint = true;
    const Picture page = ghostscript(printed(doc, params)).pages.at(0);
    // Gold contains no cyan, so red stays high on bare paper. Where gold overprints, the cyan
    // below must remain and keep red low; a gold that knocked it out would look the same in both
    // places.
    EXPECT_GT(page.at(50, 70)[0], 200) << level; /* gold on paper */
    EXPECT_LT(page.at(50, 30)[0], 100) << level; /* gold on cyan */
  }
}

TEST(PrintTransparency, TellsATrappingDeviceOfItsMarksAndOthersSkipThem) {
  const TestDoc doc(pagesWith({"1 0 0 rg 10 10 60 60 re f /H gs 0 0 1 rg 30 30 60 60 re f"}, halfOpaque));
  PrintParamsRec params = paramsFor(3);
  params.trappingHints = true;
  const std::string job = printed(doc, params);
  EXPECT_GE(occurrences(job, "%%Begin XP Trapping Hints"), 1u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  // The hints must not disturb an interpreter that makes no use of them, so the page has to look
  // as drawn.
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.005);
}

TEST(PrintAnnotations, FollowTheModeAndTheirFlags) {
  // Each entry completes a Subtype and may add flags: 4 is Print and 2 is Hidden. The order fixes
  // the columns of the rows expected below.
  const char* kinds[] = {"/Square/F 4", "/Stamp/F 4",     "/Widget/F 4",     "/Square/F 0",
                         "/Watermark",  "/Watermark/F 2", "/PrinterMark/F 4"};
  std::string annots;
  for (int i = 0; const char* kind : kinds) {
    // Annotation i fills the square from 10 * i to 10 * i + 10 at the bottom of the page. All
    // share one appearance of 1 by 1, which is scaled to each Rect.
    annots += "<</Subtype" + std::string(kind) + "/AP<</N 3 0 R>>/Rect[" + std::to_string(i) + "0 0 " +
              std::to_string(i + 1) + "0 10]>>";
    ++i;
  }
  const TestDoc doc(pagesWith({""}, "", {{3, pdfStream("/Subtype/Form/BBox[0 0 1 1]", "0 0 1 1 re f")}},
                              "/Annots[" + annots + "]"));
  auto marks = [&](int16_t mode, int16_t flags = 1) {
    PrintParamsRec params = paramsFor(2);
    params.annotMode = mode;
    params.annotFlagMode = flags;
    const Picture page = ghostscript(printed(doc, params)).pages.at(0);
    std::string row;
    // The middle of each square is sampled, at x = 5, 15, 25 and so on; black there means that the
    // annotation was printed.
    for (int i = 0; i < std::ssize(kinds); ++i) row += page.at(10 * i + 5, 5)[0] == 0 ? 'x' : '.';
    return row;
  };
  // The second Square lacks the Print flag and stays out, while the Watermark prints without it
  // unless it is hidden. The last mode drops ordinary annotations but keeps the Watermark, and its
  // extra flag admits the PrinterMark.
  EXPECT_EQ(marks(kPDPrintAllAnnots), "xxx.x..");
  EXPECT_EQ(marks(kPDPrintStampsAndFields), ".xx.x..");
  EXPECT_EQ(marks(kPDPrintNoAnnots, 1 | kPDPrintPrinterMarkAnnots), "..x...x");
}

TEST(PrintAnnotations, UseTheResourcesOfThePageWithoutOwnOnes) {
  // Neither form has a Resources entry, so C and X can be found only in those of the page. The
  // inner form sets no color and takes the gold from the outer one.
  const TestDoc doc(pagesWith({""},
                              "/ColorSpace<</C[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1"
                              "/C0[1 1 1]/C1[1 .8 0]>>]>>/XObject<</X 4 0 R>>",
                              {{3, pdfStream("/Subtype/Form/BBox[0 0 9 9]", "/C cs 1 scn /X Do")},
                               {4, pdfStream("/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f")}},
                              "/Annots[<</Subtype/Stamp/F 4/Rect[10 10 90 90]/AP<</N 3 0 R>>>>]"));
  const Printout printout = ghostscript(printed(doc, paramsFor(2)));
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc, 0, kPDDrawAnnotations)), 0.005);
}

TEST(PrintOPI, CommentsEncloseTheProxyAndHoldNoCode) {
  // The name contains a line break. Written unchanged into a comment, its second line would be
  // PostScript that prints RAN, which the check of the messages below would find.
  const std::string name = "/F(a.tif\n(RAN) = )";
  const std::string image = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
  // The red set before both proxies is used again after them, so the last strip also shows that
  // the graphics state survives the OPI comments.
  const TestDoc doc(pagesWith(
      {"1 0 0 rg q 40 0 0 40 0 0 cm /A Do Q q 40 0 0 40 50 0 cm /B Do Q 0 50 99 9 re f"},
      "/XObject<</A 3 0 R/B 4 0 R>>",
      {{3, pdfStream(image + "/OPI<</1.3<</Version 1.3" + name +
                         "/ID(x\n(RAN) =)/Size[8 9]/CropRect[0 0 8 9]/Position[0 0 0 1 1 1 1 0]>>>>",
                     "A")},
       {4,
        pdfStream(image + "/OPI<</2.0<</Version 2.0" + name + "/Inks[/monochrome(One)1(Two).5]>>>>", "B")}}));
  TestJob job(doc);
  const Printout printout = ghostscript(job.run());
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_EQ(occurrences(printout.messages, "RAN"), 0u);
  EXPECT_EQ(difference(printout.pages.at(0), drawn(doc)), 0);
  // One image uses OPI 1.3 and the other 2.0, so each of these comments must appear exactly once.
  // The list of inks continues on a second line with %%+.
  for (const char* comment : {"%ALDImageDimensions: 8 9\r\n", "%%EndObject\r\n", "%%EndOPI\r\n",
                              "%%ImageInks: monochrome 2 (One) 1.0\r\n%%+ (Two) 0.5\r\n"})
    EXPECT_EQ(occurrences(job.text, comment), 1u) << comment;

  TestJob declined(doc);
  // The lambda captures nothing, so it can serve as a plain callback, and it reaches the job
  // through its last argument. It is asked once per image; returning true leaves out the comments
  // while the proxies print as before.
  declined.client.opiProc = [](const PDOPIInfo*, BXStm, void* test) -> BXBool {
    static_cast<TestJob*>(test)->log += "asked ";
    return true;
  };
  EXPECT_EQ(ghostscript(declined.run()).pages.at(0), printout.pages[0]);
  EXPECT_EQ(declined.log, "asked asked ");
  EXPECT_EQ(occurrences(declined.text, "ImageFileName"), 0u);
}

TEST(PrintPages, EachPrintsAloneWhenCutOutByTheComments) {
  const std::string text = "BT /F 30 Tf 5 40 Td ";
  // The pages share the letter b, the font and the spot color, so the second would fail or look
  // different alone if it relied on anything the first had set up.
  const TestDoc doc(pagesWith({"/G cs 1 sc " + text + "(ab) Tj ET", "/G cs .5 sc " + text + "(bc) Tj ET"},
                              goldInk + "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>"));
  for (const int level : {2, 3}) {
    std::string job = printed(doc, paramsFor(level));
    EXPECT_EQ(occurrences(job, "%%PageOrder: "), 0u);
    const Picture second = ghostscript(job).pages.at(1);
    const size_t first = job.find("%%Page: ");
    // This removes the first page up to the start of the second and keeps the prolog. The search
    // starts one character later so as not to find the same comment again.
    job.erase(first, job.find("%%Page: ", first + 1) - first);
    const Printout alone = ghostscript(job);
    ASSERT_TRUE(alone.ok) << alone.messages;
    EXPECT_EQ(alone.pages, std::vector{second});

    /* With these settings, a page defines what later pages use. */
    PrintParamsRec once = paramsFor(level), global = paramsFor(level);
    once.resourcePolicy = kPDSendInPageSetup;
    global.useGlobalVM = true;
    // Each copy changes a single setting, so each one must bring about the special page order by
    // itself.
    for (const PrintParamsRec& params : {once, global})
      EXPECT_EQ(occurrences(printed(doc, params), "%%PageOrder: Special\r"), 1u);
  }
}

}  // namespace
}  // namespace tovk
