/* Jobs for real printers, and the previews of EPS files. */
#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "fonts/realization/realized_font.h"
#include "platform/printer/error_codes.h"
#include "printing/printers/raster_page.h"
#include "printing/test_printer.h"
#include "raises.h"
#include "tovk/notifications.h"
#include "tovk/pd/drawing.h"
#include "tovk/tovk.h"

namespace tovk {
namespace {

// The marks differ in color, shape and place, so a page that is turned, mirrored or shifted does
// not match its drawing.
constexpr const char* marks =
    "1 0 0 rg 20 20 30 20 re f 0 0 1 rg 60 50 20 30 re f BT /F 30 Tf 0 g 15 55 Td (Hi) Tj ET";
constexpr const char* translucent = "0 1 0 rg 20 20 40 40 re f /Half gs 1 0 0 rg 40 40 40 40 re f";
// Serves both contents above: F is the font of the first and Half the opacity of the second.
constexpr const char* resources =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>/ExtGState<</Half<</ca 0.5>>>>";

/* Raster pages are centered on the printable area. The center of the test printer's printable area lies
 * this many points above the center of its sheet. */
constexpr int unevenMargins = 15;

/* The page of 100 by 100 points in the middle of a sheet. */
Picture middleOf(const Picture& sheet, int raised) {
  // Expects a sheet at 72 pixels per inch that measures at least 100 each way; nothing checks the
  // range. Rows are stored from the top, so a page that lies higher starts at a smaller row: on a
  // sheet of 612 by 792 raised by 15, the cut begins at row 346 - 15 = 331 and column 256.
  Picture middle = {100, 100};
  for (int y = 0; y < 100; ++y) {
    const auto row = sheet.pixels.begin() +
                     (((sheet.height - 100) / 2 - raised + y) * sheet.width + (sheet.width - 100) / 2) * 3;
    middle.pixels.insert(middle.pixels.end(), row, row + 300);
  }
  return middle;
}

// The title contains a line end and parentheses, which have a meaning in PostScript comments and
// strings, so the jobs also show that a title cannot upset them. A first page of -1 asks for the
// whole document. The record keeps the caller's pointers, so both strings must outlive it.
TOVKPrintParamsRec requestFor(const char* printer, const char* outputFile = nullptr) {
  return {.size = sizeof(TOVKPrintParamsRec),
          .docName = "A\n(test) print",
          .outputFile = outputFile,
          .deviceName = printer,
          .firstPage = -1};
}

void expectSheets(const std::vector<Picture>& sheets, PDDoc doc, const std::vector<int>& pages,
                  int raised = 0) {
  // The list names, for each sheet in order, the page expected on it, counted from 0, so reversed
  // and repeated pages can be described too. If the numbers differ, this returns before a sheet is
  // indexed, but the calling test goes on.
  ASSERT_EQ(sheets.size(), pages.size());
  for (size_t i = 0; i < pages.size(); ++i)
    EXPECT_LT(difference(middleOf(sheets[i], raised), drawn(doc, pages[i])), 0.02) << "sheet " << i;
}

TEST(Printers, APostScriptPrinterGetsPostScript) {
  const TestPrinter printer("application/postscript");
  TestDoc doc(pagesWith({marks, translucent}, resources));
  TOVKPrintParamsRec request = requestFor(printer.address());
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  ASSERT_EQ(printer.jobs().size(), 1u);
  const std::string job = printer.jobs()[0];
  EXPECT_EQ(occurrences(job, "\n%%Page: "), 2u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  expectSheets(printout.pages, doc, {0, 1});

  /* This printer accepts no raster, so pages in image mode are PostScript images. */
  const ScratchFolder folder;
  const std::string file = folder / "out";
  // The printer's capabilities still decide the form of the job, although it goes into a file.
  request = requestFor(printer.address(), file.c_str());
  request.outputMode = kTOVKPrintAsImage;
  request.firstPage = request.lastPage = 0;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  const Printout images = ghostscript(contentsOfFile(file));
  ASSERT_TRUE(images.ok) << images.messages;
  // Images are centered on the printable area, unlike the PostScript pages above, hence the shift.
  expectSheets(images.pages, doc, {0}, unevenMargins);
}

TEST(Printers, PrintOnTheirOwnPaper) {
  const struct {
    TestPrinter (*start)();
    int width, height;
  } cases[] = {{TestPrinter::withA4, 595, 842},
               {TestPrinter::withLabels, 288, 360},
               {TestPrinter::withRoll, 612, 792}};
  TestDoc doc(pagesWith({marks}, resources));
  for (const auto& [start, width, height] : cases) {
    // The request names no paper, so the sheet size has to come from the printer alone. Each case
    // starts a printer of its own, whose list of jobs is therefore empty.
    const TestPrinter printer = start();
    TOVKPrintParamsRec request = requestFor(printer.address());
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    ASSERT_EQ(printer.jobs().size(), 1u);
    const Printout printout = ghostscript(printer.jobs()[0]);
    ASSERT_EQ(printout.pages.size(), 1u) << printout.messages;
    EXPECT_EQ(printout.pages[0].width, width);
    EXPECT_EQ(printout.pages[0].height, height);
  }
}

TEST(Printers, StartANewSheetOnlyForAnotherSize) {
  const auto expectWidths = [](const std::string& job, const std::vector<int>& widths, size_t newSheets) {
    // A procedure in userdict is found before the operator in systemdict, so each request for a
    // sheet is reported before it is carried out. Jobs that ask again for the size they already
    // have show up as extra lines.
    const Printout printout = ghostscript(
        "userdict /setpagedevice { (new sheet) = systemdict /setpagedevice get exec } put\n" + job);
    EXPECT_EQ(occurrences(printout.messages, "new sheet"), newSheets) << printout.messages;
    ASSERT_EQ(printout.pages.size(), widths.size());
    for (size_t i = 0; i < widths.size(); ++i) EXPECT_EQ(printout.pages[i].width, widths[i]);
  };
  TestDoc doc(pagesWith({marks, marks, marks}, resources));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  // 1050 tenths of a millimeter are 105 mm, or 297.6 points, which appear as 298 pixels.
  const TOVKPrinterSettings a6 = {sizeof a6, false, false, 1050, 1480};
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  request.devMode = &a6;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  expectWidths(contentsOfFile(file), {298, 298, 298}, 1);

  /* The sizes of the pages themselves. Ghostscript starts with the first. */
  PDPageSetMediaBox(AcquiredPDPage(doc, 2), {0, 50 << 16, 50 << 16, 0});
  PrintParamsRec params = paramsFor(2);
  expectWidths(printed(doc, params), {100, 100, 50}, 1);
  // The request still names the small paper, but with these parameters the pages keep their own
  // sizes, just as in the job written directly.
  request.params = &params;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  expectWidths(contentsOfFile(file), {100, 100, 50}, 1);
}

TEST(Printers, KeepUprightPagesUprightOnLandscapePaper) {
  // The crop box of 90 by 100 is higher than wide, but only slightly, so a wrong decision to turn
  // the page shows as a difference between the jobs.
  TestDoc doc(pagesWith({marks}, resources, {}, "/CropBox[0 0 90 100]"));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  for (const bool ownSize : {false, true}) {
    PrintParamsRec params = paramsFor(2);
    params.autoRotate = true;
    params.setPageSize = ownSize;
    TOVKPrinterSettings settings = {sizeof settings};
    TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
    request.params = &params;
    // The request refers to the settings and does not need to be rebuilt: the first job is printed
    // on upright paper, then landscape is switched on for the second.
    request.devMode = &settings;
    std::string jobs[2];
    for (std::string& job : jobs) {
      ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
      job = contentsOfFile(file);
      settings.landscape = true;
    }
    EXPECT_LT(difference(ghostscript(jobs[0]).pages.at(0), ghostscript(jobs[1]).pages.at(0)), 0.0001);
  }
}

TEST(Printers, GetBackSidesTurnedAsTheyWant) {
  const TestPrinter printer = TestPrinter::withDuplexer();
  TestDoc doc(pagesWith({marks, marks, marks}, resources));
  TOVKPrintParamsRec request = requestFor(printer.address());
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  std::vector<Picture> sheets = rasterPages(printer.jobs().at(0));
  ASSERT_EQ(sheets.size(), 3u);
  std::vector<uint8_t>& back = sheets[1].pixels;
  // The second page is on the back of the first sheet and arrives turned by 180 degrees. Reversing
  // all bytes turns it back, as the rows have no padding, but also reverses the three channels in
  // each pixel, which the next loop repairs.
  std::ranges::reverse(back);
  for (size_t i = 0; i < back.size(); i += 3) std::swap(back[i], back[i + 2]); /* BGR to RGB */
  expectSheets(sheets, doc, {0, 1, 2});
}

TEST(Printers, TakePaperOfSizesThatTheyDoNotList) {
  const struct {
    int32_t width, length; /* in tenths of a millimeter */
    int widthInPoints;
  } cases[] = {{2000, 2500, 566}, {1480, 2100, 419}};
  TestDoc doc(pagesWith({marks}, resources));
  for (const auto& [width, length, widthInPoints] : cases) {
    // A new printer for each case, so that job 0 and the ticket belong to the size at hand.
    const TestPrinter printer = TestPrinter::withDuplexer();
    const TOVKPrinterSettings paper = {sizeof paper, false, false, width, length};
    TOVKPrintParamsRec request = requestFor(printer.address());
    request.devMode = &paper;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    // The ticket counts in hundredths of a millimeter, the settings in tenths: 1480 becomes 14800.
    EXPECT_EQ(printer.ticketEntry("IPP_MEDIA_COL"), "{media-size={x-dimension=" + std::to_string(width * 10) +
                                                        " y-dimension=" + std::to_string(length * 10) + "}}");
    // The width in pixels is rounded down: 200 mm are 566.9 points and give 566, 148 mm are 419.5
    // and give 419.
    EXPECT_EQ(rasterPages(printer.jobs().at(0)).at(0).width, widthInPoints);
  }
}

TEST(Printers, AnOutputFileIsReplacedOnlyByACompleteJob) {
  const ScratchFolder folder;
  const std::string file = folder / "out";
  std::ofstream(file) << "old";
  TestDoc doc(pagesWith({marks}, resources));
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  rlimit before = {};
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit goes to 0. An ordinary process could not raise the hard limit again.
  const rlimit none = {0, before.rlim_max};
  // Writing beyond the limit sends SIGXFSZ, which would end the test program. Ignored, it lets the
  // write fail with an error that the library can report.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &none);
  const BXErrorCode error = TOVKPrintDoc(doc, &request);
  // Limit and handler are put back before anything is checked, as both apply to the whole process
  // and would affect its other output.
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_NE(error, 0u);
  EXPECT_EQ(contentsOfFile(file), "old");
  // The same request now succeeds and replaces the old content; a single end comment shows that
  // just one job is in the file.
  EXPECT_EQ(TOVKPrintDoc(doc, &request), 0u);
  EXPECT_EQ(occurrences(contentsOfFile(file), "%%EOF"), 1u);
}

TEST(Printers, AreToldIfThePagesMustStayInOrder) {
  const ScratchFolder folder;
  const std::string file = folder / "out";
  TestDoc doc(pagesWith({marks, marks}, resources));
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  PrintParamsRec params = paramsFor(3);
  request.params = &params;
  for (const bool keepsFonts : {false, true}) {
    params.useGlobalVM = keepsFonts; /* a page then needs the fonts of earlier ones */
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    // This comment tells programs that handle the job not to rearrange its pages. The line end
    // before it restricts the count to lines that begin with it.
    EXPECT_EQ(occurrences(contentsOfFile(file), "\n%%PageOrder: Special"), keepsFonts ? 1u : 0u);
  }
}

TEST(Printers, AnyOtherGetsRaster) {
  const TestPrinter printer("image/pwg-raster");
  TestDoc doc(pagesWith({marks, translucent}, resources));
  TOVKPrintParamsRec request = requestFor(printer.address());
  request.reverseOrder = true;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  ASSERT_EQ(printer.jobs().size(), 1u);
  // Page 1 has to come first because of the reversed order. Raster is centered on the printable
  // area, so the cut is raised.
  expectSheets(rasterPages(printer.jobs()[0]), doc, {1, 0}, unevenMargins);
}

TEST(Printers, AreToldThePaperAndThatAJobIsGray) {
  const TestPrinter printer("image/pwg-raster");
  TestDoc doc(pagesWith({marks}, resources));
  // The third value asks for gray, which the ticket must show as monochrome. The size, 148 by 210
  // mm, is one the printer knows by name, so the ticket carries that name and not the
  // measurements.
  const TOVKPrinterSettings a5 = {sizeof a5, false, true, 1480, 2100};
  TOVKPrintParamsRec request = requestFor(printer.address());
  request.devMode = &a5;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  EXPECT_EQ(printer.ticketEntry("IPP_MEDIA"), "iso_a5_148x210mm");
  EXPECT_EQ(printer.ticketEntry("IPP_PRINT_COLOR_MODE"), "monochrome");
}

TEST(Printers, OfSingleSidedSheetsGetNoBlankOneBetweenCopies) {
  TestDoc doc(pagesWith({marks}, resources));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  PrintParamsRec params = paramsFor(2);
  params.copies = 3;
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  request.params = &params;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  // Exactly three sheets with the same page: a blank back side inserted between copies would
  // change the count.
  expectSheets(ghostscript(contentsOfFile(file)).pages, doc, {0, 0, 0});
}

TEST(Printers, LeaveOutTheLayersThatTheClientTurnsOff) {
  Objects objects = pagesWith({"/OC /Layer BDC 0 0 50 50 re f EMC"}, "/Properties<</Layer 3 0 R>>",
                              {{3, "<</Type/OCG/Name(a)>>"}});
  // Object 1 is the catalog. It is replaced as a whole to declare the layer, and still refers to
  // the page tree in object 2.
  objects[1] = "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R]/D<<>>>>>>";
  TestDoc doc(objects);
  const ScratchFolder folder;
  const std::string file = folder / "out";
  PrintParamsRec params = paramsFor(2);
  for (const bool on : {true, false}) {
    // The parameters receive a bare pointer to this context, so the holder has to live until both
    // jobs of this round are written.
    const OCContextHolder layers(PDOCContextNewWithInitialState(doc));
    const Owned<PDOCG> groups(PDDocGetOCGs(doc));
    PDOCGSetCurrentState(groups.get()[0], layers.get(), on);
    params.ocContext = layers.get();
    TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
    request.params = &params;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    // The point lies inside the layer's square of 50 by 50, black if the layer prints and paper
    // white if not. The image job below must follow the same context.
    EXPECT_EQ(middleOf(ghostscript(contentsOfFile(file)).pages.at(0), 0).at(25, 25)[0], on ? 0 : 255);
    request.outputMode = kTOVKPrintAsImage;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    EXPECT_EQ(middleOf(rasterPages(contentsOfFile(file)).at(0), 0).at(25, 25)[0], on ? 0 : 255);
  }
}

TEST(Printers, AFaxGetsBlackAndWhite) {
  const TestPrinter printer("image/pwg-raster", false, "WinFax");
  TestDoc doc(pagesWith({"10 10 30 30 re f 0.5 g 50 50 40 40 re f"}));
  TOVKPrintParamsRec request = requestFor(printer.address());
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  const Picture page = middleOf(rasterPages(printer.jobs().at(0)).at(0), 0);
  // No channel may have a value in between, so gray has to be dithered.
  EXPECT_TRUE(std::ranges::all_of(page.pixels, [](uint8_t value) { return value == 0 || value == 255; }));
  // Three zero bytes make one black pixel. The solid square gives 900, and the half gray one about
  // 1600 / 2 = 800, so some 1700 are expected, give or take 300.
  EXPECT_NEAR(std::ranges::count(page.pixels, 0) / 3, 30 * 30 + 40 * 40 / 2, 300);
}

TEST(Printers, OfOneBitGetGraysDithered) {
  const auto recorded = TAVMake<graphics::DisplayListPort>();
  // A gray of .75 leaves a quarter of the pixels black. The rectangle has 80 * 40 = 3200 pixels,
  // so dithering must set exactly 800.
  recorded->SetColorServer(
      graphics::ConstantPaint::make(graphics::ColorSpace::device(graphics::ColorSpace::gray), {0.75}), {},
      false);
  recorded->Rectangle(0, 0, 80, 40);
  recorded->Fill();
  Vector<uint8_t> job;
  printer::writePostScriptImage(*BXVectorWriteStmNew(job),
                                {printer::Paper::borderless(100, 100), 72, 72, 1, *recorded, {}});
  // The writer leaves the page open, so showpage is added to make Ghostscript deliver it.
  const Printout printout = ghostscript(std::string(job.begin(), job.end()) + "showpage");
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_EQ(std::ranges::count(printout.pages.at(0).pixels, 0) / 3, 80 * 40 / 4);
}

TEST(Printers, OfOneBitGetRasterInWhichASetBitIsBlack) {
  const auto recorded = TAVMake<graphics::DisplayListPort>();
  recorded->Rectangle(0, 0, 80, 40);
  recorded->Fill();
  Vector<uint8_t> job;
  {
    // The inner block ends the writer's life before the job is read, so whatever it still has to
    // write is in the vector by then.
    printer::PWGRasterWriter writer(BXVectorWriteStmNew(job));
    writer.write({printer::Paper::borderless(144, 144), 72, 72, 1, *recorded, {}});
  }
  const Picture page = rasterPages({job.begin(), job.end()}).at(0);
  EXPECT_EQ(page.width, 144);
  EXPECT_EQ(page.pixels[0], 0);
  // Confusing black and white would give the rest of the sheet instead: 144 * 144 - 3200 = 17536
  // pixels.
  EXPECT_EQ(std::ranges::count(page.pixels, 0) / 3, 80 * 40);
}

TEST(Printers, QualitySaysHowMuchOfATranslucentPageBecomesPixels) {
  // The opaque triangle near the upper edge lies apart from the translucent squares.
  TestDoc doc(pagesWith({std::string(translucent) + " 0 g 5 90 m 95 95 l 5 95 l f"}, resources));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  for (const int32_t quality : {1, 3, 5}) {
    SCOPED_TRACE(quality);
    TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
    request.quality = quality;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    const std::string job = contentsOfFile(file);
    // Quality 1, 3 and 5 stand for the flattener levels 1, 50 and 100, which the job mentions
    // once. The picture has to remain the same at each level.
    EXPECT_EQ(occurrences(job, quality == 1 ? "Level: 1 " : quality == 3 ? "Level: 50 " : "Level: 100 "), 1u);
    expectSheets(ghostscript(job).pages, doc, {0});

    // The same request is then printed through the raster path directly, over the same file, as
    // quality must not harm that kind of job either.
    WinPrintRec raster;
    ASSERT_TRUE(WinPrintOpenDC(doc, request, raster));
    WinRasterPrintPages(raster);
    expectSheets(rasterPages(contentsOfFile(file)), doc, {0});
  }
}

TEST(Printers, TakeNoEPSWhateverTheParametersSay) {
  TestDoc doc(pagesWith({marks, marks}, resources));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  PrintParamsRec params = paramsFor(2);
  // Would ask for EPS files. The job must ignore it and still contain both pages.
  params.separationsEPS = true;
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  request.params = &params;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  EXPECT_EQ(occurrences(contentsOfFile(file), "EPSF"), 0u);
  expectSheets(ghostscript(contentsOfFile(file)).pages, doc, {0, 1});
}

TEST(Printers, BothKindsOfJobPlaceAPageAlike) {
  const struct {
    const char* what;
    const char* entries;
    bool landscape;
    int scale;
  } cases[] = {{"turned", "/Rotate 90", false, 100},
               {"wider than high", "/CropBox[0 10 100 90]", false, 100},
               {"large units", "/UserUnit 2", false, 100},
               {"on landscape paper", "/Rotate 180/CropBox[0 10 100 90]", true, 100},
               {"scaled", "", false, 50}};
  const ScratchFolder folder;
  const std::string file = folder / "out";
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    TestDoc doc(pagesWith({"1 0 0 rg 20 20 30 20 re f 0 0 1 rg 60 50 20 30 re f"}, "", {}, test.entries));
    // Neither the position nor the scale is computed here; the two jobs only have to agree on the
    // whole sheet. The last value is a percentage.
    const TOVKPrinterSettings settings = {sizeof settings, test.landscape, false, 762, 1016,
                                          test.scale}; /* 216 by 288 points */
    TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
    request.devMode = &settings;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    const Printout printout = ghostscript(contentsOfFile(file));
    request.outputMode = kTOVKPrintAsImage;
    ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
    const std::vector<Picture> raster = rasterPages(contentsOfFile(file));
    ASSERT_TRUE(printout.ok && printout.pages.size() == 1 && raster.size() == 1) << printout.messages;
    EXPECT_LT(difference(printout.pages[0], raster[0]), 0.001);
    // Two blank sheets would agree as well. Red and blue pixels have two zero channels each, so
    // the marks, 600 pixels apiece, give 2400 zeros at full size and about 600 at half scale.
    EXPECT_GT(std::ranges::count(raster[0].pixels, 0), 400);
  }
}

TEST(Printers, AnAbortedJobPrintsNothing) {
  const TestPrinter printer("application/postscript");
  TestDoc doc(pagesWith({marks, marks, marks}, resources));
  // Counts finished pages in the variable whose address is registered with it.
  const BXNotifyDocDidPrintPageProc countPage = [](PDDoc, int32_t, BXStm, BXErrorCode, void* count) {
    ++*static_cast<int*>(count);
  };
  for (int outputMode : {0, int{kTOVKPrintAsImage}}) {
    int pages = 0;
    // The counter belongs to one round of the loop, so the registration has to be withdrawn with
    // the same procedure and address before the round ends.
    BWExtensionMgrRegisterNotification(kBXNotifyDocDidPrintPage, nullptr,
                                       reinterpret_cast<BXProcedure>(countPage), &pages);
    TOVKPrintParamsRec request = requestFor(printer.address());
    request.outputMode = outputMode;
    // Asks to stop as soon as one page is done. The job is thus under way when it ends, and the
    // printer must still not receive a part of it.
    request.abortProc = [](PDDoc, void* count) -> BXBool { return *static_cast<int*>(count) == 1; };
    request.abortData = &pages;
    EXPECT_EQ(TOVKPrintDoc(doc, &request), err::userCanceled);
    BWExtensionMgrUnregisterNotification(kBXNotifyDocDidPrintPage, nullptr,
                                         reinterpret_cast<BXProcedure>(countPage), &pages);
    EXPECT_EQ(pages, 1);
  }
  EXPECT_TRUE(printer.jobs().empty());
}

TEST(Printers, AJobThatDoesNotArriveFailsAndLeavesThemFree) {
  std::string noise; /* more than fits through the broken connection */
  // Noise hardly compresses, so the image stays large in the job. There is a byte for each of its
  // 200 * 200 pixels. The product stays below 65521 * 48271, about 3.2 billion, and does not
  // overflow 32 bits.
  for (uint32_t n = 0, value = 1; n < 40000; ++n)
    noise += static_cast<char>((value = value * 48271 % 65521) >> 4);
  TestDoc doc(pagesWith(
      {"100 0 0 100 0 0 cm /I Do"}, "/XObject<</I 3 0 R>>",
      {{3,
        pdfStream("/Subtype/Image/Width 200/Height 200/BitsPerComponent 8/ColorSpace/DeviceGray", noise)}}));
  // The length announced matches the nine bytes of each answer below. Those contain zero bytes, so
  // their strings are built with an explicit count. Sent alone, as on the unfinished connection,
  // the header promises a rest that does not come.
  const std::string header = "HTTP/1.1 200 OK\r\nContent-Type: application/ipp\r\nContent-Length: 9\r\n\r\n";
  /* IPP responses with the status server-error-device-error and successful-ok. */
  const std::string refusal = header + std::string("\2\0\5\4\0\0\0\1\3", 9),
                    consent = header + std::string("\2\0\0\0\0\0\0\1\3", 9);
  for (const char* format : {"application/postscript", "image/pwg-raster"}) {
    const TestPrinter printer(format);
    TOVKPrintParamsRec request = requestFor(nullptr);
    const BrokenConnection cut(printer, false), refusing(printer, true, refusal), silent(printer, true),
        unfinished(printer, true, header);
    // A connection that breaks and a printer that refuses the job must look the same to the
    // caller.
    for (const BrokenConnection* connection : {&cut, &refusing}) {
      request.deviceName = connection->address();
      EXPECT_EQ(TOVKPrintDoc(doc, &request), err::writeError) << format;
    }

    /* The client cancels while it waits for the answer, or for the rest of it. */
    for (const BrokenConnection* connection : {&silent, &unfinished}) {
      request.deviceName = connection->address();
      // The clock counts whole seconds, so cancelling begins when it has advanced by two. The
      // library therefore has to keep calling the abort procedure while it waits. The procedure
      // only reads the time, which is why the cast does no harm.
      const time_t start = time(nullptr);
      request.abortProc = [](PDDoc, void* from) -> BXBool {
        return time(nullptr) > *static_cast<time_t*>(from) + 1;
      };
      request.abortData = const_cast<time_t*>(&start);
      EXPECT_EQ(TOVKPrintDoc(doc, &request), err::userCanceled) << format;
    }

    // After four failed jobs the printer itself has to accept one, so none of them may have left
    // it occupied.
    request = requestFor(printer.address());
    EXPECT_EQ(TOVKPrintDoc(doc, &request), 0u) << format;

    /* The printer's word counts, however slowly it comes. */
    const BrokenConnection agreeing(printer, true, consent);
    request = requestFor(agreeing.address());
    EXPECT_EQ(TOVKPrintDoc(doc, &request), 0u) << format;
  }
}

TEST(Printers, ABusyOneGetsTheNextJobWhenItIsDone) {
  const TestPrinter printer("application/postscript", true, "Plain", 2);
  TestDoc doc(pagesWith({marks}, resources));
  TOVKPrintParamsRec request = requestFor(printer.address());
  EXPECT_EQ(TOVKPrintDoc(doc, &request), 0u);
  // Sent directly after the first one, without a pause. It has to wait for the printer instead of
  // failing.
  EXPECT_EQ(TOVKPrintDoc(doc, &request), 0u);
  EXPECT_EQ(printer.jobs().size(), 2u);
}

TEST(Printers, ErrorsAreReturned) {
  TestDoc doc(pagesWith({marks}, resources));
  // No printer answers at this port, and the folder in the second request does not exist, so one
  // failure concerns the printer and the other the file.
  TOVKPrintParamsRec request = requestFor("ipp://localhost:1/ipp/print");
  EXPECT_EQ(TOVKPrintDoc(doc, &request), err::noSuchPrinter);
  request = requestFor(nullptr, "/nowhere/out");
  EXPECT_NE(TOVKPrintDoc(doc, &request), 0u);
}

TEST(Printers, TheDocumentSaysHowWellItMayBePrinted) {
  // Static, so that the handler's procedures, which are plain function pointers without captures,
  // can read it.
  static int32_t forbiddenUpTo;
  static const PDPermHandlerRec handler = {
      sizeof handler, [](PDDoc, KelObj) -> BXBool { return true; },
      [](PDDoc, int32_t, int32_t operation, const void*) -> int32_t {
        // Denies the operations from high quality printing up to the chosen one. With the limit at
        // kPDPermOprPrintLow both kinds of printing are denied, with kPDPermOprPrintHigh just the
        // better one.
        return operation >= kPDPermOprPrintHigh && operation <= forbiddenUpTo ? kPDPermDenied
                                                                              : kPDPermGranted;
      }};
  ignoreErrors([] { PDRegisterPermHandler("PrinterTest", &handler); });
  Objects objects = pagesWith({"0.5 g 10 10 10.1 80 re f"});
  // The entry in Perms names the handler, so the library asks it about this document.
  objects[1] = "<</Type/Catalog/Pages 2 0 R/Perms<</PrinterTest<<>>>>>>";
  TestDoc doc(objects);
  const ScratchFolder folder;
  const std::string file = folder / "out";
  TOVKPrintParamsRec request = requestFor(nullptr, file.c_str());
  const TOVKPrinterContext context = {sizeof context, nullptr, file.c_str()};
  const TOVKPrintRangeRec all = {sizeof all};

  forbiddenUpTo = kPDPermOprPrintLow;
  // Both ways to print must refuse, and before they create the output file.
  EXPECT_EQ(TOVKPrintDoc(doc, &request), err::notPermitted);
  EXPECT_RAISE(1, PDDocPrintPagesToDC(doc, &context, &all));
  EXPECT_FALSE(std::filesystem::exists(file));

  forbiddenUpTo = kPDPermOprPrintHigh;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  // The request did not ask for images, yet the file holds raster pages: with only low quality
  // allowed, the page is rendered, at the 150 dots per inch checked below.
  expectSheets(rasterPages(contentsOfFile(file)), doc, {0});
  WinPrintRec job;
  WinPrintOpenDC(doc, request, job);
  EXPECT_EQ(WinChooseRenderResolution(job).x, 150);
}

TEST(Printers, PlugInsPrintPagesAsLargeAsTheyFit) {
  TestDoc doc(pagesWith({"", "", "1 0 0 rg 0 0 100 100 re f"}));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  const TOVKPrinterContext context = {sizeof context, nullptr, file.c_str()};
  // Pages count from 0, so a document of three ends with 2. The first range lies wholly behind it;
  // the second is cut down to pages 1 and 2, which make the two sheets.
  const int32_t behindTheEnd[] = {3, 7}, lastTwo[] = {1, 99};
  TOVKPrintRangeRec range = {sizeof range, behindTheEnd};
  // In both calls the result equals the first page of the range, even if nothing of it exists.
  EXPECT_EQ(PDDocPrintPagesToDC(doc, &context, &range), 3);
  range.pages = lastTwo;
  EXPECT_EQ(PDDocPrintPagesToDC(doc, &context, &range), 1);
  const std::vector<Picture> sheets = rasterPages(contentsOfFile(file));
  ASSERT_EQ(sheets.size(), 2u);
  // The square page is enlarged to the width of the sheet, so red reaches column 3 at mid-height.
  // The sheet is higher than wide, which leaves a white band at the bottom, where row 80 lies.
  EXPECT_EQ(sheets[1].at(3, 400), (std::array{255, 0, 0}));
  EXPECT_EQ(sheets[1].at(3, 80), (std::array{255, 255, 255}));
}

TEST(Printers, TextLooksTheSameInTemporaryFonts) {
  std::string widths;
  // One width for each code from 32 to 126, in keeping with FirstChar and LastChar of the font C,
  // which has no font file.
  for (int code = 32; code < 127; ++code) widths += "600 ";
  const std::string fonts =
      "/Font<</A<</Type/Font/Subtype/Type1/BaseFont/Own/Encoding/WinAnsiEncoding/FontDescriptor<</Flags "
      "32/FontFile 3 0 R>>>>"
      "/B<</Type/Font/Subtype/TrueType/BaseFont/OwnToo/Encoding/WinAnsiEncoding/FontDescriptor<</Flags "
      "32/FontFile2 4 0 R>>>>"
      "/C<</Type/Font/Subtype/Type1/BaseFont/Missing/FirstChar 32/LastChar 126/Widths[" +
      widths + "]/FontDescriptor<</Flags 34/StemV 80>>>>>>";
  TestDoc doc(pagesWith(
      {"BT /A 25 Tf 5 70 Td (Type1) Tj /B 25 Tf 0 -30 Td (True) Tj /C 25 Tf 0 -30 Td (Faux) Tj ET"}, fonts,
      {{3, pdfStream("", contentsOfFile("/usr/share/fonts/type1/urw-base35/C059-Bold.t1"))},
       {4, pdfStream("", contentsOfFile("/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf"))}}));
  const ScratchFolder folder;
  const std::string file = folder / "out";
  std::vector<Picture> sheets;
  // The page is printed twice and differs only in these flags: first with the usual fonts, then
  // with built and embedded ones turned off, so that temporary fonts have to do the work.
  for (uint32_t flags : {0u, uint32_t{kPDDrawNoBuiltFonts | kPDDrawNoEmbeddedFonts}}) {
    WinPrintRec job;
    WinPrintOpenDC(doc, requestFor(nullptr, file.c_str()), job);
    // The printer is driven by hand because the flags are given to WinRenderPage. Document and
    // page have to be opened before it and closed after it, and the file is read only after
    // endDoc.
    job.printer->startDoc("fonts", printer::Printer::Pages::asMarks);
    job.printer->startPage();
    WinRenderPage(job, AcquiredPDPage(doc, 0), {.flags = flags | kPDDrawForPrinting});
    job.printer->endPage();
    job.printer->endDoc();
    sheets.push_back(middleOf(rasterPages(contentsOfFile(file)).at(0), 0));
  }
  // Equal pictures would mean that the flags changed nothing, and the closeness checked next would
  // then be worthless.
  EXPECT_NE(sheets[0], sheets[1]) << "the temporary fonts were not used";
  EXPECT_LT(difference(sheets[0], sheets[1]), 0.002);
  EXPECT_LT(difference(sheets[0], drawn(doc)), 0.03);
}

TEST(Printers, TemporaryFontsAreRealFilesThatGoWithTheirThread) {
  const ScratchFolder folder;
  const std::string out = folder / "out";
  const Objects objects =
      pagesWith({"BT /F 25 Tf 5 70 Td (Faux) Tj ET"}, "/Font<</F 3 0 R>>",
                {{3, "<</Type/Font/Subtype/Type1/BaseFont/Missing/FontDescriptor<</Flags 34/StemV 80>>>>"}});
  // Printing comes first because the font is realized on the way; only then does object 3 lead to
  // a file. Returns an empty path if there is no temporary font.
  const auto printAndFindFont = [&](PDDoc doc) {
    const TOVKPrinterContext context = {sizeof context, nullptr, out.c_str()};
    const TOVKPrintRangeRec all = {sizeof all};
    PDDocPrintPagesToDC(doc, &context, &all);
    const PDRealizedFont* font = PDFontFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), 3))->realized;
    return font && font->winFont ? font->winFont->file.path() : std::string();
  };
  const TestDoc doc(objects);
  const std::string ours = printAndFindFont(doc);
  std::string theirs;
  std::thread([&] {
    // The thread starts the library for itself and ends it again. The inner block closes its
    // document before TOVKTerm.
    TOVKInitRec start = {.size = sizeof start};
    ASSERT_EQ(TOVKInit(&start), 0u);
    {
      const TestDoc other(objects);
      theirs = printAndFindFont(other);
      // Asked while the thread still owns the file: another program must be able to read it as a
      // font and find the family name.
      EXPECT_EQ(std::system(("fc-query " + theirs + " | grep -q 'family: \"ZTR'").c_str()), 0);
    }
    TOVKTerm();
  }).join();
  // After join the folder of the ended thread must be gone, while the file of the thread that
  // still runs remains.
  EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(theirs).parent_path()));
  EXPECT_TRUE(std::filesystem::exists(ours));
}

TEST(EPS, ThePreviewShowsThePageThatWasPrinted) {
  TestDoc doc(pagesWith({"", marks}, resources, {}, "/Rotate 90/CropBox[0 0 100 90]"));
  // Ranges count from 0, so this is the second page. The first is empty, and a preview of the
  // wrong page would be blank.
  PrintPageRange second = {1, 1, PrintRangeAll};
  PrintParamsRec params = paramsFor(2);
  params.epsMode = kPDPrintEPSWithPreview;
  params.pageRanges = &second;
  params.numPageRanges = 1;
  const std::string eps = printed(doc, params);
  uint32_t header[7];
  // Read in the byte order of the machine, so the comparison with the mark expects a little-endian
  // one. Elements 1 and 2 are start and length of the PostScript, 5 and 6 those of the preview.
  memcpy(header, eps.data(), sizeof header);
  ASSERT_EQ(header[0], 0xC6D3D0C5);
  // The preview starts at a multiple of four and reaches exactly to the end of the file.
  EXPECT_EQ(header[5] % 4, 0u);
  EXPECT_EQ(header[5] + header[6], eps.size());
  const Printout printout = ghostscript(eps.substr(header[1], header[2]), "-dEPSCrop");
  ASSERT_EQ(printout.pages.size(), 1u) << printout.messages;
  EXPECT_LT(difference(printout.pages[0], drawn(doc, 1)), 0.02);

  EXPECT_LT(difference(previewOf(eps), drawn(doc, 1)), 0.02);
}

TEST(EPS, ThePreviewFillsTheBoundingBox) {
  PrintParamsRec params = paramsFor(2);
  params.epsMode = kPDPrintEPSWithPreview;
  // Coordinates are 16.16 fixed-point numbers, hence the shifts. The box is 40 points wide and 30
  // high, which the preview has to match pixel for point.
  params.boundingBox = {.left = 20 << 16, .top = 80 << 16, .right = 60 << 16, .bottom = 50 << 16};
  BXFixedRect leftPart = {.left = 0, .top = 100 << 16, .right = 40 << 16, .bottom = 0};
  params.pageArea = &leftPart;
  // In the preview, x starts at 20 and y at 50 of the page. The mark begins at x = 30, and the
  // page area ends at 40, so black fills columns 10 to 19: 5 is white, 15 black and 30 white
  // again.
  const Picture preview = previewOf(printed(TestDoc(pagesWith({"30 0 70 70 re f"})), params));
  ASSERT_EQ(std::pair(preview.width, preview.height), std::pair(40, 30));
  /* White left of the mark, the mark, and white beyond the page area. */
  for (const auto& [x, white] : {std::pair{5, true}, {15, false}, {30, true}})
    EXPECT_EQ(preview.at(x, 10)[0], white ? 255 : 0) << x;
  // This row is y = 75 on the page, above the mark, which ends at 70.
  EXPECT_EQ(preview.at(15, 25)[0], 255);
}

TEST(EPS, ThePreviewShowsTheLayersThatPrint) {
  Objects objects = pagesWith({"/OC /Paper BDC 0 0 50 100 re f EMC /OC /Screen BDC 50 0 50 100 re f EMC"},
                              "/Properties<</Paper 3 0 R/Screen 4 0 R>>",
                              {{3, "<</Type/OCG/Name(a)/Usage<</Print<</PrintState/ON>>>>>>"},
                               {4, "<</Type/OCG/Name(b)/Usage<</Print<</PrintState/OFF>>>>>>"}});
  // Goes in right behind the opening brackets of the catalog. By default layer 3 is off and 4 is
  // on; the print event reverses both according to their Usage. The left half is black only if the
  // preview follows the print states.
  objects[1].insert(2,
                    "/OCProperties<</OCGs[3 0 R 4 0 R]/D<</OFF[3 0 "
                    "R]/AS[<</Event/Print/Category[/Print]/OCGs[3 0 R 4 0 R]>>]>>>>");
  PrintParamsRec params = paramsFor(2);
  params.epsMode = kPDPrintEPSWithPreview;
  const Picture preview = previewOf(printed(TestDoc(objects), params));
  EXPECT_EQ(preview.at(25, 50)[0], 0);
  EXPECT_EQ(preview.at(75, 50)[0], 255);
}

}  // namespace
}  // namespace tovk
