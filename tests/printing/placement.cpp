/* Where pages, their tiles and their watermarks lie on the paper. */
#include "printing/test_printer.h"

namespace tovk {
namespace {

/* A black frame, with a mark of its own in each corner. */
const std::string corners =
    "2 w 1 1 98 78 re S 1 0 0 rg 4 66 20 10 re f 0 0 1 rg 86 56 10 20 re f 0 1 0 rg 4 4 10 30 re f";

// The displayed size is kept by hand in step with the entries: a quarter turn swaps the sides, so
// 100 by 80 becomes 80 by 100, and a UserUnit of 2 makes 100 by 80 points of a MediaBox of 50 by
// 40. The rotation repeats /Rotate, because the tile test hands it on as tileRotation.
struct PageCase {
  const char* entries;
  int rotation;
  int width, height; /* of the page as it is displayed, in points */
};
const PageCase pageCases[] = {{"/MediaBox[0 0 100 80]", 0, 100, 80},
                              {"/MediaBox[0 0 100 80]/Rotate 90", 90, 80, 100},
                              {"/MediaBox[0 0 100 80]/Rotate 180", 180, 100, 80},
                              {"/MediaBox[0 0 100 80]/Rotate 270", 270, 80, 100},
                              {"/MediaBox[0 0 50 40]/UserUnit 2", 0, 100, 80},
                              {"/MediaBox[-10 -20 150 150]/CropBox[0 0 100 80]", 0, 100, 80}};

// Index of the row with UserUnit 2. It has to change when a row is put in or taken out before that
// one.
constexpr int largeUnits = 4;

// A case is recognized by its address, so the argument must be an element of pageCases itself; a
// copy would not get the scaling. The matrix halves the drawing because a unit of that page is two
// points: the frame 98 units wide shrinks to 49, which are 98 points again.
TestDoc documentOf(const PageCase& test) {
  return TestDoc(pagesWith({(&test == &pageCases[largeUnits] ? ".5 0 0 .5 0 0 cm " : "") + corners}, "", {},
                           test.entries));
}

/* The page as it must look. Drawing leaves it to the caller to apply UserUnit. */
Picture expectedOf(const PageCase& test) {
  // The page with large units is compared with the first row, which shows the same corners on 100
  // by 80 points and has no UserUnit left to apply.
  return drawn(documentOf(&test == &pageCases[largeUnits] ? pageCases[0] : test));
}

TEST(PrintTiles, PutTogetherAreTheWholePage) {
  constexpr int width = 50, height = 40;
  for (const PageCase& test : pageCases) {
    SCOPED_TRACE(test.entries);
    const TestDoc doc = documentOf(test);
    Picture whole = {test.width, test.height};
    // The pixels start as 0, which is black, so an area that no tile covers differs from the
    // mostly white page.
    whole.pixels.resize(size_t{3} * test.width * test.height);
    for (int top = 0; top < test.height; top += height)
      for (int left = 0; left < test.width; left += width) {
        // Negative offsets pull the page left and up across the small medium: the last tile of a
        // 100 by 80 page starts at left 50 and top 40, so its offsets are -50 and -40.
        DeviceMediaRec medium = {.mediaWidth = width,
                                 .mediaHeight = height,
                                 .tileOffsetX = -left,
                                 .tileOffsetY = -top,
                                 .imageableWidth = width,
                                 .imageableHeight = height,
                                 .tileRotation = test.rotation};
        PrintParamsRec params = paramsFor(2);
        params.tileMode = kPDTileAlways;
        params.deviceMedia = &medium;
        const Printout printout = ghostscript(printed(doc, params));
        ASSERT_TRUE(printout.ok && printout.pages.size() == 1) << printout.messages;
        const Picture& tile = printout.pages[0];
        ASSERT_EQ(std::pair(tile.width, tile.height), std::pair(width, height));
        // Tiles at the right and bottom edges may reach beyond the page. At left 50 and top 80 of
        // an 80 by 100 page, 20 rows of 30 pixels are copied; more would run into the next row or
        // past the end of the picture.
        for (int y = 0; y < std::min(height, test.height - top); ++y)
          std::copy_n(&tile.pixels[size_t{3} * y * width], 3 * std::min(width, test.width - left),
                      &whole.pixels[size_t{3} * ((top + y) * test.width + left)]);
      }
    EXPECT_LT(difference(whole, expectedOf(test)), 0.005);
  }
}

TEST(PrintTiles, AreNotMadeOfAPageThatFits) {
  for (const bool turned : {false, true})
    for (const PageCase& test : pageCases) {
      SCOPED_TRACE(std::string(test.entries) + (turned ? ", turned" : ""));
      const TestDoc doc = documentOf(test);
      DeviceMediaRec medium = {.mediaWidth = turned ? test.height : test.width,
                               .mediaHeight = turned ? test.width : test.height};
      PrintParamsRec params = paramsFor(2);
      params.tileMode = kPDTileLargePages;
      params.deviceMedia = &medium;
      params.rotateAndCenter = turned;
      const Printout printout = ghostscript(printed(doc, params));
      ASSERT_TRUE(printout.ok && printout.pages.size() == 1) << printout.messages;
      Picture sheet = printout.pages[0];
      if (turned) {
        /* The page was turned counterclockwise. */
        Picture back = {sheet.height, sheet.width};
        // Rows are stored from the top, but at() counts y from the bottom, hence the loop
        // downward. The page pixel x, y lies on the sheet at width - 1 - y, x: the lower left
        // corner of a 100 by 80 page is read from 79, 0.
        for (int y = back.height - 1; y >= 0; --y)
          for (int x = 0; x < back.width; ++x)
            for (const int value : sheet.at(sheet.width - 1 - y, x))
              back.pixels.push_back(static_cast<uint8_t>(value));
        sheet = back;
      }
      EXPECT_LT(difference(sheet, expectedOf(test)), 0.005);
    }
}

/* Watermarks of 20 by 10 points: red at the top left of the sheet, green at its bottom right. */
const Objects watermarks = {
    {3, pdfStream("/Subtype/Form/BBox[0 0 20 10]", "1 0 0 rg 0 0 20 10 re f")},
    {4, pdfStream("/Subtype/Form/BBox[0 0 20 10]", "0 1 0 rg 0 0 20 10 re f")},
    {5,
     "<</Subtype/Watermark/F 4/Rect[40 40 60 50]/AP<</N 3 0 R>>/FixedPrint<</Matrix[1 0 0 1 5 -15]/V 1>>>>"},
    {6,
     "<</Subtype/Watermark/F 4/Rect[40 40 60 50]/AP<</N 4 0 R>>/FixedPrint<</Matrix[1 0 0 1 -25 5]/H 1>>>>"}};

// Expects a white sheet with one pixel to a point. Red must cover columns 5 to 24, between 5 and
// 15 points below the top edge, and green the same area measured from the opposite corner. The
// count of 400 marked pixels rules out overlap, another scale and stray marks.
void expectWatermarks(const Picture& sheet) {
  int marked = 0;
  for (int y = 0; y < sheet.height; ++y)
    for (int x = 0; x < sheet.width; ++x) marked += sheet.at(x, y) != std::array{255, 255, 255};
  EXPECT_EQ(marked, 2 * 20 * 10);
  EXPECT_EQ(sheet.at(6, sheet.height - 6), (std::array{255, 0, 0}));
  EXPECT_EQ(sheet.at(24, sheet.height - 14), (std::array{255, 0, 0}));
  EXPECT_EQ(sheet.at(sheet.width - 6, 6), (std::array{0, 255, 0}));
  EXPECT_EQ(sheet.at(sheet.width - 24, 14), (std::array{0, 255, 0}));
}

TEST(PrintWatermarks, StayAtTheirPlaceOnThePaper) {
  const ScratchFolder folder;
  const std::string file = folder / "out";
  for (const PageCase& test : pageCases)
    for (const bool transparent : {false, true}) {
      SCOPED_TRACE(std::string(test.entries) + (transparent ? ", transparent" : ""));
      // The transparent variant paints white on white, so the page takes part in transparency
      // without adding a pixel to the count in expectWatermarks.
      const TestDoc doc(pagesWith({transparent ? "/H gs 1 g 0 0 9 9 re f" : ""}, "/ExtGState<</H<</ca .5>>>>",
                                  watermarks, std::string(test.entries) + "/Annots[5 0 R 6 0 R]"));
      PrintParamsRec params = paramsFor(2);
      const Printout ownSheet = ghostscript(printed(doc, params));
      ASSERT_TRUE(ownSheet.ok && ownSheet.pages.size() == 1) << ownSheet.messages;
      expectWatermarks(ownSheet.pages[0]);

      const TOVKPrinterSettings paper = {sizeof paper, false, false, 762, 1016}; /* 216 by 288 points */
      TOVKPrintParamsRec request = {.size = sizeof request, .outputFile = file.c_str(), .devMode = &paper};
      request.firstPage = -1;
      request.printAnnots = true;
      ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
      const Printout printout = ghostscript(contentsOfFile(file));
      ASSERT_TRUE(printout.ok && printout.pages.size() == 1) << printout.messages;
      expectWatermarks(printout.pages[0]);

      request.outputMode = kTOVKPrintAsImage;
      ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
      expectWatermarks(rasterPages(contentsOfFile(file)).at(0));
    }
}

}  // namespace
}  // namespace tovk
