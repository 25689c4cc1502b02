/* The frame of a job: its records, pages, comments and placement. */
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "document/error_codes.h"
#include "document/pages/page.h"
#include "printing.h"
#include "printing/error_codes.h"
#include "printing/job/page_sequence.h"
#include "printing/job/resource_tree.h"
#include "printing/port/print_port.h"
#include "printing/test_printer.h"
#include "raises.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"
#include "tovk/notifications.h"
#include "tovk/pd/resources.h"

namespace tovk {
namespace {

using Color = std::array<int, 3>;
// Prints small documents and checks what surrounds the page marks: which pages are chosen, when
// the client is called, which comments are written and where the page lands. Many tests set
// procedures in the client record of a TestJob; these find their job again through TestJob::of()
// and add words to its log, so one string shows the order of the calls. The written text is
// searched directly or rendered by Ghostscript. A procedure can also end a job by its result or by
// raising an error, and the tests tell apart a cancelled job, one that stops early but is finished
// properly, and one that fails.
constexpr Color black = {0, 0, 0}, white = {255, 255, 255};
// Twice as high as it is wide and lying in a corner, so a page that is turned, mirrored or moved
// can be told from its pixels.
const std::string corner = "0 0 10 20 re f";

// The client procedures are lambdas without captures, so the record is their way to the job. An
// entry ends with a space, and a negative number is left out: "p" with 2 logs "p2 ", while "end"
// alone logs "end ".
void note(PrintClientRec* client, const char* what, int32_t page = -1) {
  TestJob::of(client).log += what + (page < 0 ? "" : std::to_string(page)) + " ";
}

void logProcedures(TestJob& job) {
  job.client.afterPageProc = [](BXStm, int32_t page, BXBool last, PrintClientRec* c) {
    note(c, last ? "last" : "p", page);
  };
  job.client.endJobProc = [](BXStm, PrintClientRec* c) { note(c, "end"); };
  job.client.cancelledProc = [](PrintClientRec* c) { note(c, "cancelled"); };
}

TEST(PrintRanges, AreCutToTheDocumentAndTheirParity) {
  const struct {
    std::vector<PrintPageRange> ranges;
    // Pages count from 0 but parity from 1, so the odd pages of five are 0, 2 and 4. A first page
    // of -1 means the whole document, whatever the second number is. Ranges keep their order and
    // are not merged or sorted: {3, 99} and {-7, 0} give 3, 4, 0.
    PrintPageList pages;
  } cases[] = {{{{-1, -1, PrintRangeAll}}, {0, 1, 2, 3, 4}},
               {{{-1, -1, PrintRangeOdd}}, {0, 2, 4}},
               {{{-1, 1, PrintRangeEven}}, {1, 3}},
               {{{2, 2, PrintRangeEven}, {3, 3, PrintRangeEven}}, {3}},
               {{{3, 99, PrintRangeAll}, {-7, 0, PrintRangeAll}}, {3, 4, 0}},
               {{{1, 3}}, {1, 2, 3}}, /* the code is left 0 */
               {{{1, 4, 7}}, {1, 3}},
               {{{INT32_MAX, INT32_MAX, PrintRangeOdd}}, {}}};
  // Each case is copied, because the ranges are normalized in place and the table is constant.
  for (auto test : cases) {
    // The last page is 4. The function returns how many ranges are left, and those past that
    // number are cut off before the pages are listed; a range that lies wholly beyond the end
    // leaves none.
    test.ranges.resize(PrintPageRangesNormalize(test.ranges.data(), std::ssize(test.ranges), 4));
    EXPECT_EQ(pagesOfRanges(test.ranges), test.pages);
  }
}

TEST(PrintJob, RefusesIncompleteRecordsBeforeItWrites) {
  const TestDoc doc(pagesWith({corner}));
  const std::function<void(TestJob&)> faults[] = {
      [](TestJob& job) { job.client.size = 0; },
      [](TestJob& job) { job.client.size = offsetof(PrintClientRec, writeProc); },
      [](TestJob& job) { job.client.params = nullptr; },
      [](TestJob& job) { job.params.size = 65537; },
      [](TestJob& job) { job.params.tileMode = kPDTileAlways; },
      [](TestJob& job) { job.separate(std::vector<const char*>(33, "Ink")); }};
  for (const auto& fault : faults) {
    // A new job for each case keeps the errors from adding up. The empty text shows that the
    // records are checked before the first byte goes out.
    TestJob job(doc);
    fault(job);
    EXPECT_RAISE(err::badParameter, job.run());
    EXPECT_EQ(job.text, "");
  }
  // Printing to a file is asked for without an output stream. The C function reports this by its
  // result and does not raise.
  TOVKPrintParamsRec noStream = {.size = sizeof noStream, .printToFile = 1};
  EXPECT_EQ(TOVKPrintDoc(doc, &noStream), err::badParameter);
}

TEST(PrintJob, RepeatsCollatedCopiesAndCountsThem) {
  const TestDoc doc(pagesWith({corner, "", ""}));
  TestJob job(doc);
  logProcedures(job);
  job.params.copies = 2;
  job.params.reverseOrder = true;
  const Printout printout = ghostscript(job.run());
  // Seven calls are logged for six printed pages, because the blank sheet after the odd number of
  // pages is reported as a second p0. In reverse order each copy ends with page 0.
  EXPECT_EQ(job.log, "p2 p1 p0 p0 p2 p1 last0 end "); /* with a blank sheet offered after the first copy */
  EXPECT_EQ(occurrences(job.text, "%%Pages: 6\r"), 1u);
  // The sixth page printed is the document's first, so its label is 1 and its ordinal 6.
  EXPECT_EQ(occurrences(job.text, "%%Page: 1 6\r"), 1u);
  ASSERT_TRUE(printout.ok && printout.pages.size() == 6) << printout.messages;
  // Page 0 alone has the mark, and in reverse order it is third in each copy, at the indices 2 and
  // 5.
  for (size_t i = 0; i < 6; ++i) EXPECT_EQ(printout.pages[i].at(5, 5), i % 3 == 2 ? black : white);
}

TEST(PrintJob, EndsEarlyAsTheClientAsks) {
  // The first page also shows text in a font that is not embedded, which gives the cases about
  // fonts something to send.
  const TestDoc doc(pagesWith({corner + " BT /F 9 Tf (a) Tj ET", corner},
                              "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const struct {
    // Changes the client record after the logging procedures are set, so a case sets just what it
    // needs.
    std::function<void(PrintClientRec&)> arrange;
    const char* log;
  } cases[] = {
      {[](PrintClientRec& c) {
         c.progressProc = [](int32_t position, auto...) -> BXBool { return position == 2; };
       },
       "p0 cancelled "},
      {[](PrintClientRec& c) {
         // The result 2 at 100 percent ends the job after the last page without a call of either
         // closing procedure, whereas a result of true at position 2 has the client told of a
         // cancellation.
         c.progressProc = [](int32_t, int32_t, float percent, auto...) -> BXBool {
           return percent == 100 ? 2 : 0;
         };
       },
       "p0 last1 "},
      {[](PrintClientRec& c) { c.cancelQueryProc = [](PrintClientRec*) -> BXBool { return 5; }; },
       "cancelled "},
      /* raised while the page is drawn */
      {[](PrintClientRec& c) {
         // The log stays empty until the page setup is over, so the query raises no sooner than
         // while the marks are drawn. The error then has to pass through the drawing code and
         // still end as a cancellation.
         c.pageSetupEndProc = [](BXStm, int32_t, PrintClientRec* client) { note(client, "draws"); };
         c.cancelQueryProc = [](PrintClientRec* client) -> BXBool {
           require(TestJob::of(client).log.empty(), kPDPrintRaiseToCancel);
           return false;
         };
       },
       "draws cancelled "},
      {[](PrintClientRec& c) {
         c.params->fontPolicyBase13 = kPDSendAtFirstUse; /* flushes the output before the font */
         c.pageSetupEndProc = [](BXStm, int32_t, PrintClientRec* client) { note(client, "draws"); };
         // Accepts each block until the page is being drawn and then raises, so the error starts
         // inside a write and not in a query.
         c.writeProc = [](const char*, int32_t count, PrintClientRec* client) {
           require(TestJob::of(client).log.empty(), kPDPrintRaiseToCancel);
           return count;
         };
       },
       "draws cancelled "},
      {[](PrintClientRec& c) { c.pageSetupEndProc = [](auto...) { BXRaise(kPDPrintRaiseToCancel); }; },
       "cancelled "},
      /* raised while the text is written */
      {[](PrintClientRec& c) {
         c.params->fontPolicyBase13 = kPDSendAtFirstUse;
         c.downloadFontProc = [](auto...) -> BXBool { BXRaise(kPDPrintRaiseToCancel); };
       },
       "cancelled "},
      {[](PrintClientRec& c) {
         // Raising this code as page 1 begins stops the job between two pages. What was printed is
         // complete, so the end procedure is called and the trailer is written, unlike after a
         // cancellation.
         c.pageSetupBeginProc = [](BXStm, int32_t page, auto...) { require(page == 0, kPDPrintRaiseToStop); };
       },
       "p0 end "}};
  for (const auto& test : cases) {
    TestJob job(doc);
    logProcedures(job);
    test.arrange(job.client);
    // None of these cases lets an error out of run(); the codes for cancelling and stopping are
    // caught within.
    job.run();
    EXPECT_EQ(job.log, test.log);
    // The text has its last line exactly when the end procedure was called, so a client can tell a
    // whole job from a broken one.
    EXPECT_EQ(job.text.ends_with("%%EOF\r\n"), job.log.ends_with("end "));
  }
}

TEST(PrintJob, EndsWithTheErrorThatTheCancelQueryRaises) {
  const TestDoc doc(pagesWith({corner, corner}));
  TestJob job(doc);
  logProcedures(job);
  job.client.pageSetupEndProc = [](BXStm, int32_t, PrintClientRec* c) { note(c, "draws"); };
  job.client.cancelQueryProc = [](PrintClientRec* c) -> BXBool {
    // Raises once the page setup is logged. An ordinary error code is passed on to the caller, and
    // neither the cancelled nor the end procedure is called.
    require(TestJob::of(c).log.empty(), err::badParameter);
    return false;
  };
  EXPECT_RAISE(err::badParameter, job.run());
  EXPECT_EQ(job.log, "draws ");
}

TEST(PrintJob, EndsWithoutAnErrorIfCancelledWhileAResourceIsWritten) {
  // Both pages use the form, and the form contains the image, so a query can fall while a resource
  // is being written, outside the marks of a page.
  const TestDoc doc(
      pagesWith({"/X Do", "/X Do"}, "/XObject<</X 3 0 R>>",
                {{3, pdfStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</I 4 0 R>>>>", "/I Do")},
                 {4, pdfStream("/Subtype/Image/Width 1/Height 600/BitsPerComponent 8/ColorSpace/DeviceGray",
                               std::string(600, 'a'))}}));
  for (const uint16_t policy : {kPDSendInSetup, kPDSendInPageSetup}) {
    TestJob job(doc);
    logProcedures(job);
    job.params.collectResources = true;
    job.params.resourcePolicy = policy;
    job.client.resourceBeginProc = [](BXStm, BXAtom, const char*, KelObj, PrintClientRec* c) {
      note(c, "form");
    };
    // Answers true as soon as the form has been announced, so the cancellation arrives after its
    // start and before its definition is finished, as the absent defineRes shows.
    job.client.cancelQueryProc = [](PrintClientRec* c) -> BXBool { return !TestJob::of(c).log.empty(); };
    job.client.progressProc = [](auto...) -> BXBool { return false; };
    job.run();
    EXPECT_EQ(job.log, "form cancelled ");
    EXPECT_EQ(occurrences(job.text, "/Form defineRes"), 0u);
  }
}

TEST(PrintJob, DropsTheParsedContentsOfThePagesItPrinted) {
  const TestDoc doc(pagesWith({corner, corner}));
  // Both pages are held during the job, so their records are still there to be compared
  // afterwards. The range takes in just the second page, and its stamp alone may change.
  const AcquiredPDPage first(doc, 0), second(doc, 1);
  PrintPageRange range = {1, 1, PrintRangeAll};
  PrintParamsRec params = paramsFor(2);
  params.pageRanges = &range;
  params.numPageRanges = 1;
  printed(doc, params);
  EXPECT_EQ(static_cast<PDPage>(first)->contentStamp, 0u);
  EXPECT_EQ(static_cast<PDPage>(second)->contentStamp, 1u);
}

/* A notification handler that writes a comment line with the text in its last argument, the client data. */
template <class... Arguments>
struct Tagger {
  static void write(PDDoc, Arguments... arguments, void* tag) {
    // The stream is picked by its type, so it may stand before or after a page number, but the
    // arguments must contain exactly one BXStm. The format gives a single percent sign and then
    // the tag, which makes the line a PostScript comment.
    StmPrintf(*std::get<BXStm>(std::tuple(arguments...)), "%%%s\r\n", static_cast<const char*>(tag));
  }
  // The cast drops the signature, so the compiler cannot check it. The template arguments must be
  // those with which the selector's notification is sent, without the document and the client
  // data.
  static BXProcedure procedure() { return reinterpret_cast<BXProcedure>(write); }
};

TEST(PrintJob, LetsNotificationHandlersWriteIntoEachSection) {
  const BXProcedure ofJob = Tagger<BXStm>::procedure(), ofPage = Tagger<int32_t, BXStm>::procedure();
  const struct {
    int32_t selector;
    BXProcedure handler;
    // The tag must be found between the first places of these two strings, which mark the section
    // that the notification belongs to.
    const char *tag, *after, *before;
  } cases[] = {
      {kBXNotifyPSEmitHeaderComments, ofJob, "Header", "%%Pages:", "%%EndComments"},
      {kBXNotifyPSEmitProlog, ofJob, "Prolog", "%%BeginProlog", "%%EndProlog"},
      {kBXNotifyPSEmitSetupBegin, ofJob, "Setup", "%%BeginSetup", "%ZMOPrintSettings"},
      {kBXNotifyPSEmitPrintSettings, ofJob, "Settings", "%ZMOPrintSettings", "%%BeginResource"},
      {kBXNotifyPSEmitDocSetup, Tagger<BXStm, int32_t>::procedure(), "Doc", "/NamespacePop", "%%EndSetup"},
      {kBXNotifyPSEmitSetupEnd, ofJob, "End", "/NamespacePop", "%%EndSetup"},
      {kBXNotifyPSEmitPageSetup, ofPage, "Page", "%%BeginPageSetup", "/pgsave save"},
      {kBXNotifyPSEmitPageTrailer, ofPage, "After", "%%PageTrailer", "%%Trailer"},
      {kBXNotifyPSEmitTrailer, ofJob, "Last", "%%Trailer", "%%EOF"}};
  const TestDoc doc(pagesWith({corner}));
  for (const auto& test : cases) {
    SCOPED_TRACE(test.tag);
    const std::string tag = std::string("Tag") + test.tag;
    // The handler gets this pointer during the job, so the string must live until the handler is
    // unregistered. Unregistering names the same selector, procedure and data as registering did.
    void* data = const_cast<char*>(tag.c_str());
    BWExtensionMgrRegisterNotification(test.selector, nullptr, test.handler, data);
    const std::string job = printed(doc, paramsFor(2));
    BWExtensionMgrUnregisterNotification(test.selector, nullptr, test.handler, data);
    EXPECT_EQ(occurrences(job, tag), 1u);
    EXPECT_LT(job.find(test.after), job.find(tag));
    EXPECT_LT(job.find(tag), job.find(test.before));
  }
}

TEST(PrintJob, CarriesTheMetadataOfTheDocument) {
  // The properties stand as attributes here but are sought between angle brackets in the job, so
  // they must have been written again as elements and not copied with the packet.
  const std::string packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description"
      " xmlns:pdf='http://ns.adobe.com/pdf/1.3/' pdf:Producer='Maker' xmlns:own='http://example.org/' "
      "own:a='Own'"
      " xmlns:dc='http://purl.org/dc/elements/1.1/' dc:format='application/pdf' dc:source='Source'"
      " xmlns:xmpMM='http://ns.adobe.com/xap/1.0/mm/' xmpMM:DocumentID='Parent' xmpMM:VersionID='Old'"
      " xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='2'/></rdf:RDF>";
  // Object 1 replaces the usual catalog, because the metadata must be referred to from there.
  const TestDoc doc(pagesWith(
      {corner}, "", {{1, "<</Type/Catalog/Pages 2 0 R/Metadata 6 0 R>>"}, {6, pdfStream("", packet)}}));
  const std::string job = printed(doc, paramsFor(2));
  // The format is replaced by that of PostScript, while the source, the unknown property and the
  // parent's identifier are carried over.
  for (const char* kept : {">Source<", ">Own<", ">Parent<", "application/postscript"})
    EXPECT_EQ(occurrences(job, kept), 1u) << kept;
  for (const char* dropped : {"Maker", "application/pdf", ">Old<", "pdfaid"})
    EXPECT_EQ(occurrences(job, dropped), 0u) << dropped;
  EXPECT_TRUE(ghostscript(job).ok);
}

TEST(PrintJob, StatesThePageBoxesInPoints) {
  const TestDoc doc(pagesWith({corner}, "", {}, "/TrimBox[5 10 40 45]/UserUnit 2"));
  // The trim box is multiplied by the UserUnit: 5 10 40 45 times 2 is 10 20 80 90.
  EXPECT_EQ(occurrences(printed(doc, paramsFor(2)), "%%PageCropBox: 10.0 20.0 80.0 90.0\r"), 1u);
}

TEST(PrintJob, ReportsAWriteThatFailsAtTheLastByte) {
  const TestDoc doc(pagesWith({corner}));
  TestJob job(doc);
  // Takes one byte less than offered from the block that ends the job. No later write could show
  // the loss, so the result of this last one must be checked too.
  job.client.writeProc = [](const char* bytes, int32_t count, PrintClientRec*) {
    return std::string_view(bytes, count).ends_with("%%EOF\r\n") ? count - 1 : count;
  };
  EXPECT_RAISE(err::writeError, job.run());
}

TEST(PrintJob, ReplacesAFileOnlyByACompleteOne) {
  const std::string name = testing::TempDir() + "printed-" + std::to_string(getpid());
  std::ofstream(name) << "old";
  const BXPathName path = BXPathFromPlatformPath(name.c_str());
  // The inline image is a single RGB pixel of the three bytes abc. It cannot be separated, so the
  // job fails once the options below refuse such images.
  const TestDoc doc(pagesWith({corner + " BI /W 1/H 1/BPC 8/CS/RGB ID abc EI"}));
  PrintParamsRec params = paramsFor(1);
  params.separationsEPS = params.refuseUnseparableImages = true;
  EXPECT_RAISE(err::imageWillNotSeparate, TOVKPrintDocToFile(doc, path, &params));
  EXPECT_EQ(contentsOfFile(name), "old");
  params.refuseUnseparableImages = false;
  // Pages count from 0 and the document has one, so this range is empty and there is nothing to
  // print. The file must survive this error as well.
  PrintPageRange beyondTheEnd = {1, 1, PrintRangeAll};
  params.pageRanges = &beyondTheEnd;
  params.numPageRanges = 1;
  EXPECT_RAISE(err::badParameter, TOVKPrintDocToFile(doc, path, &params));
  EXPECT_EQ(contentsOfFile(name), "old");
  // With no ranges the whole document is printed, and the old contents give way to a complete job.
  params.numPageRanges = 0;
  TOVKPrintDocToFile(doc, path, &params);
  EXPECT_TRUE(contentsOfFile(name).ends_with("%%EOF\r\n"));

  /* A file that is open may be the document's own. */
  std::ofstream(name) << "old";
  // While this handle is open the file must not be replaced. It is closed before the contents are
  // read again and before the next job.
  const File open = File::Open(PathName(path, nullptr), kBXFileRead);
  EXPECT_RAISE(err::fileInUse, TOVKPrintDocToFile(doc, path, &params));
  open->Close();
  EXPECT_EQ(contentsOfFile(name), "old");

  // A copy of the default file system without its two ways to put one file in the place of
  // another, so the job must reach its name by some other means. It is static and so lives as long
  // as the library may refer to it.
  static BXFileSysRec withoutRename = *BXGetDefaultFileSys();
  withoutRename.replace = nullptr;
  withoutRename.rename = nullptr;
  BXSetTempFileSys(&withoutRename);
  // Puts the usual file system back when the test ends, even if the job raises an error, so that
  // later tests do not run with the reduced one.
  const auto restore = onExit([] { BXSetTempFileSys(nullptr); });
  TOVKPrintDocToFile(doc, path, &params);
  EXPECT_TRUE(contentsOfFile(name).ends_with("%%EOF\r\n"));
  BXFileSysReleasePathName(nullptr, path);
  std::remove(name.c_str());
}

// Two equal pages with two fonts and a spot ink, none of the fonts embedded. The font F must stay
// object 3, because the test of the client's calls approves the download by that number.
Objects pagesWithFontsAndAnInk() {
  const std::string text = "/S cs 1 sc BT /F 9 Tf (a) Tj /H 9 Tf (a) Tj ET";
  return pagesWith({text, text}, "/Font<</F 3 0 R/H 4 0 R>>/ColorSpace<</S 5 0 R>>",
                   {{3, "<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>"},
                    {4, "<</Type/Font/Subtype/Type1/BaseFont/Optima/Encoding/WinAnsiEncoding>>"},
                    {5, "[/Separation/A/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]"}});
}

TEST(PrintJob, ReportsAnyWriteThatFailsAndAnyErrorOfAFontProcedure) {
  const TestDoc doc(pagesWithFontsAndAnInk());
  static int blocksLeft;
  // Each turn lets one more block through before a write fails, so the failure visits every block
  // of the job in turn, the first and the last included.
  for (int failing = 0;; ++failing) {
    TestJob job(doc);
    blocksLeft = failing;
    job.client.writeProc = [](const char*, int32_t count, PrintClientRec*) {
      // With failing = 2 the first two blocks are taken, the third sees 0 and is refused, and the
      // counter goes to -1. The counter is static because the lambda cannot capture.
      return blocksLeft-- ? count : 0;
    };
    const BXErrorCode error = attempt([&] { job.run(); });
    // A counter that is not below zero means that no write was refused: the job needed no more
    // blocks than were allowed, and the loop is done.
    if (blocksLeft >= 0) break;
    EXPECT_EQ(error, err::writeError) << "block " << failing;
  }
  TestJob job(doc);
  job.params.fontPolicyType1 = kPDSendAtFirstUse;
  job.client.fontDownloadQueryProc = [](auto...) -> BXBool { BXRaise(err::badParameter); };
  EXPECT_RAISE(err::badParameter, job.run());
  job.client.fontDownloadQueryProc = nullptr;
  // The same code that ends a job quietly between pages comes out as an error here.
  job.client.downloadFontProc = [](auto...) -> BXBool { BXRaise(kPDPrintRaiseToStop); };
  EXPECT_RAISE(kPDPrintRaiseToStop, job.run()); /* a page that ends among its marks is not complete */
}

TEST(PrintJob, CallsTheClientAtEveryStage) {
  const TestDoc doc(pagesWithFontsAndAnInk());
  TestJob job(doc, 2);
  PrintPageRange first = {0, 0, PrintRangeAll};
  job.params.pageRanges = &first;
  job.params.numPageRanges = 1;
  PrintClientRec& c = job.client;
  using Client = PrintClientRec*;
  logProcedures(job);
  c.fontDownloadQueryProc = [](PDFont font, Client c) -> BXBool {
    note(c, "ask");
    // Approves the font F alone, so the log shows two questions but one font sent, and the other
    // font is named for the printer to supply.
    return KelObjGetID(PDFontGetKelObj(font)) == 3;
  };
  c.beginJobProc = [](const PrintPageRange*, int32_t count, BXStm, int32_t, Client c) {
    note(c, "job", count);
  };
  c.docSetupProc = [](const PrintPageRange*, int32_t, BXStm, Client c) -> BXBool {
    note(c, "setup");
    return true;
  };
  // With this procedure set, supplying the procsets is left to the client: the numbers are logged
  // and the job contains no procset of its own.
  c.procsetProc = [](BXStm, int32_t id, Client c) { note(c, "#", id); };
  c.fontSetupProc = [](BXStm, PDFont, Client c) { note(c, "font"); };
  c.encodingQueryProc = [](PDFont, Client) -> int16_t { return kPDFontTranslateCodes; };
  c.encodingEndProc = [](BXStm, PDFont, Client c) { note(c, "encoded"); };
  c.endDocSetupProc = [](BXStm, Client c) { note(c, "/setup"); };
  c.beginPageProc = [](int32_t page, Client c) { note(c, "page", page); };
  c.pageSetupBeginProc = [](BXStm, int32_t, int32_t, Client c) { note(c, "place"); };
  // The height comes before the width, and both are fixed-point numbers with 16 bits of fraction,
  // so 200 << 16 is 200.0. The page size in the job gives the width first.
  c.mediaSizeProc = [](Client, BXFixed* height, BXFixed* width) {
    *height = 300 << 16;
    *width = 200 << 16;
  };
  c.resourceBeginProc = [](BXStm, BXAtom category, const char*, KelObj, Client c) {
    note(c, BXAtomGetString(category));
  };
  c.pageSetupEndProc = [](BXStm, int32_t, Client c) { note(c, "/place"); };
  c.fontResourceBeginProc = [](BXStm, PDFont, Client c) { note(c, "send"); };
  c.releaseFontProc = [](BXStm, PDFont, BXBool emit, Client c) -> BXBool {
    note(c, "release", emit);
    return true;
  };
  c.endPageContentProc = [](BXStm, int32_t, Client c) { note(c, "/marks"); };
  static std::string prolog;
  // The prolog and setup go to this procedure and the other text to the ordinary one, so prolog
  // has to be joined with job.text wherever the whole job is searched. It is static because the
  // lambda cannot capture.
  c.writePrologProc = [](const char* bytes, int32_t count, Client) {
    prolog.append(bytes, static_cast<size_t>(count));
    return count;
  };
  job.run();
  // The order matters to clients: fonts are asked about before the job begins, the procsets come
  // in the setup, and the font is sent among the marks of the page and released before the marks
  // end.
  EXPECT_EQ(job.log,
            "ask ask job1 setup #2 font font #3 #4 #6 #18 #7 #101 #102 #13 encoded /setup "
            "page0 place ColorSpace /place send encoded release1 /marks last0 end ");
  EXPECT_TRUE(prolog.starts_with("%%BeginProlog") && prolog.ends_with("%%EndSetup\r\n"));
  EXPECT_EQ(occurrences(prolog, "%%IncludeResource: font Optima\r") + occurrences(prolog, "/N4/Optima -2 TZ"),
            2u);
  EXPECT_EQ(occurrences(prolog + job.text, "%%BeginResource: procset"), 0u);
  EXPECT_EQ(occurrences(job.text, "/PageSize [200.0 300.0]"), 1u);
  EXPECT_EQ(occurrences(job.text, "%%DocumentNeededResources:\r\n%%+ font Optima\r"), 1u);
}

TEST(PrintJob, LeavesOutTheFontsThatThePrinterIsSaidToHave) {
  const TestDoc doc(pagesWithFontsAndAnInk());
  Vector<uint8_t> bytes;
  const IOStm stream = BXVectorWriteStmNew(bytes);
  // The list may contain null entries; the name after one must still be found.
  const char* const names[] = {nullptr, "Optima"};
  TOVKPrintParamsRec print = {.size = sizeof print,
                              .printToFile = 1,
                              .outStream = stream.get(),
                              .numResidentFonts = 2,
                              .residentFonts = names};
  ASSERT_EQ(TOVKPrintDoc(doc, &print), 0u);
  const std::string job(bytes.begin(), bytes.end());
  // One font program is in the job, that of ZapfDingbats. Optima, said to be resident, is referred
  // to by name and listed among the needed resources.
  EXPECT_EQ(occurrences(job, "/FontType 1 "), 1u);
  EXPECT_EQ(occurrences(job, "/N4/Optima 1 TZ"), 1u);
  // The header defers the list to the end of the job, where the font's name then follows.
  EXPECT_EQ(occurrences(job, "%%DocumentNeededResources: (atend)"), 1u);
  EXPECT_EQ(occurrences(job, "%%DocumentNeededResources:\r\n%%+ font Optima\r"), 1u);
}

/* Queues fit the pages' bounding boxes to their paper by a matrix in front of each page. */
TEST(PrintJob, CanBeScaledByAPrintQueue) {
  const TestDoc doc(pagesWith({corner, corner}));
  Vector<uint8_t> bytes;
  const IOStm stream = BXVectorWriteStmNew(bytes);
  TOVKPrintParamsRec print = {
      .size = sizeof print, .printToFile = 1, .outStream = stream.get(), .pageWidth = 200, .pageHeight = 300};
  ASSERT_EQ(TOVKPrintDoc(doc, &print), 0u);
  std::string job(bytes.begin(), bytes.end());
  EXPECT_EQ(occurrences(job, "%%PageBoundingBox: 0 0 200 300\r"), 2u);
  const std::string box = "%%PageBoundingBox", scaling = ".5 .5 scale\n";
  // The insertion moves the comment on by the length of the scaling, so the search goes on behind
  // both; otherwise it would find the same comment again and never end.
  for (size_t at = 0; (at = job.find(box, at)) != std::string::npos; at += scaling.size() + box.size())
    job.insert(at, scaling);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok && printout.pages.size() == 2) << printout.messages;
  // Two blank pages would be equal as well, so some dark pixel must be there before the comparison
  // means anything.
  EXPECT_LT(std::ranges::min(printout.pages[0].pixels), 128);
  // Were the scaling of the first page still in force on the second, its mark would come out at a
  // quarter of the size instead of half.
  EXPECT_EQ(printout.pages[0].pixels, printout.pages[1].pixels);
}

TEST(PrintJob, OfAnEncryptedDocumentNeedsItsPermission) {
  auto printWith = [](const char* password) {
    // The password travels as the client data of the open call, since a lambda without captures is
    // needed there.
    auto authorize = [](PDDoc doc, void* word) -> BXBool {
      return PDDocAuthorize(doc, 3, static_cast<char*>(word)) != 0;
    };
    // The path is relative, so the test depends on the directory it is run from.
    BXPathName path = BXPathFromPlatformPath("../document/data/aes-128.pdf");
    PDDoc doc = PDDocOpenEx(path, nullptr, authorize, const_cast<char*>(password), false);
    BXFileSysReleasePathName(nullptr, path);
    // Closes the document also when printing raises an error, which is what happens with the
    // user's password.
    auto close = onExit([&] { PDDocClose(doc); });
    const Printout printout = ghostscript(printed(doc, paramsFor(3)));
    ASSERT_TRUE(printout.ok) << printout.messages;
    EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.005);
  };
  printWith("owner");
  EXPECT_RAISE(err::notPermitted, printWith("user"));
}

TEST(PrintJob, IsCalledByTheTitleInASCII) {
  // The title is UTF-16 behind its byte order mark. The no-break space 00A0 becomes a plain space,
  // and the euro sign 20AC, which has no ASCII form, a question mark.
  const TestDoc doc(pagesWith({corner}, "", {{5, "<</Title<FEFF 0050 0072 0069 0078 00A0 003A 20AC>>>"}}),
                    "/Info 5 0 R");
  EXPECT_EQ(occurrences(TestJob(doc).run(), "%%Title: (Prix :?)"), 1u);
}

TEST(PrintJob, RunsNoCodeOfTheDocument) {
  // The line break would end a comment line, and what follows would then be run and print RAN. The
  // long text puts the same words behind 64 bytes that are not ASCII.
  const std::string code = "\n(RAN) = \n", longText = std::string(64, '\xE9') + "(RAN) =";
  // In a PDF name # and two hexadecimal digits stand for a byte, so this is the letter A, a line
  // break, (RAN)= and another line break: the same ink that is asked for below when separating.
  const std::string name = "/A#0A#28RAN#29#3D#0A";
  const TestDoc doc(
      pagesWith(
          {"/S cs 1 sc 50 50 9 9 re f /X Do 0 g " + corner}, "/ColorSpace<</S 7 0 R>>/XObject<</X 8 0 R>>",
          {{1, "<</Type/Catalog/Pages 2 0 R/Metadata 6 0 R/PageLabels<</Nums[0<</P(" + code + ")>>]>>>>"},
           {5, "<</Title(" + longText + ")/Author(" + code + ")>>"},
           {6, pdfStream("", "broken")},
           {7, "[/Separation" + name + "/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>]"},
           {8, pdfStream("/Subtype/Form/BBox[0 0 1 1]/OPI<</1.3<</F(" + code + ")/ID(" + code +
                             ")/Size[1 1]/Position[0 0 0 1 1 1 1 0]>>>>",
                         "")}},
          "/SeparationInfo<</DeviceColorant/Cyan>>/PlateColor(" + code + ")"),
      "/Info 5 0 R");
  TestJob composite(doc), separated(doc);
  separated.separate({"Black", "A\n(RAN)=\n"});
  separated.run();
  for (const std::string& job : {composite.run(), separated.plateTexts[0]}) {
    const Printout printout = ghostscript(job);
    ASSERT_TRUE(printout.ok) << printout.messages;
    // Shows that the form's OPI comments were written, so the file name and identifier in them
    // were really put to the test.
    EXPECT_EQ(occurrences(job, "%ALDImageID: "), 1u);
    EXPECT_EQ(occurrences(printout.messages, "RAN"), 0u);
    EXPECT_EQ(printout.pages.at(0).at(5, 5), black);
  }
}

TEST(PrintPlacement, PutsThePageWhereTheSettingsSay) {
  const struct {
    const char* entries;
    std::function<void(PrintParamsRec&)> arrange;
    int width, height;
    // Left, bottom, right and top, with y counted from the bottom and the last two outside the
    // mark. Turned by 90, the mark of 10 by 20 lies at the top left of a page of 100 by 60: 0, 50,
    // 20, 60. At a scale of 50 the centered page starts at 25, so the mark runs from 25, 25 to 30,
    // 35.
    std::array<int, 4> mark; /* the box in which the page's black corner is printed */
  } cases[] = {
      {"/MediaBox[0 0 60 100]/Rotate 90", [](auto&) {}, 100, 60, {0, 50, 20, 60}},
      {"/MediaBox[-10 -10 40 40]/UserUnit 2", [](auto&) {}, 100, 100, {20, 20, 40, 60}},
      {"", [](auto& p) { p.scale = 50; }, 100, 100, {25, 25, 30, 35}},
      {"", [](auto& p) { p.mirrorMode = kPDMirrorBoth; }, 100, 100, {90, 80, 100, 100}},
      {"/MediaBox[0 0 50 50]", [](auto& p) { p.setPageSize = p.center = false; }, 100, 100, {0, 50, 10, 70}},
      {"/MediaBox[0 0 200 200]",
       [](auto& p) {
         // The page of 200 is halved to fit the 100 of the paper, so the mark becomes 5 by 10. In
         // the next case a page of 50 is doubled, and the mark becomes 20 by 40.
         p.setPageSize = false;
         p.shrinkToFit = true;
       },
       100,
       100,
       {0, 0, 5, 10}},
      {"/MediaBox[0 0 50 50]",
       [](auto& p) {
         p.setPageSize = false;
         p.shrinkToFit = p.expandToFit = true;
       },
       100,
       100,
       {0, 0, 20, 40}},
      {"/MediaBox[0 0 100 200]",
       [](auto& p) {
         // The parameters keep a pointer to this record after the lambda has returned, so it must
         // be static.
         static DeviceMediaRec tile = {.mediaWidth = 100,
                                       .mediaHeight = 100,
                                       .tileOffsetY = -100,
                                       .imageableWidth = 100,
                                       .imageableHeight = 100};
         p.tileMode = kPDTileLargePages;
         p.deviceMedia = &tile;
       },
       100,
       100,
       {0, 0, 10, 20}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.entries);
    PrintParamsRec params = paramsFor(2);
    test.arrange(params);
    const Printout printout =
        ghostscript(printed(TestDoc(pagesWith({corner}, "", {}, test.entries)), params));
    ASSERT_TRUE(printout.ok) << printout.messages;
    Picture expected{test.width, test.height};
    // Rows are stored from the top down while the mark is measured from the bottom, hence the
    // falling y. Each step appends the three equal components of one pixel.
    for (int y = test.height - 1; y >= 0; --y)
      for (int x = 0; x < test.width; ++x)
        expected.pixels.insert(
            expected.pixels.end(), 3,
            x >= test.mark[0] && x < test.mark[2] && y >= test.mark[1] && y < test.mark[3] ? 0 : 255);
    EXPECT_EQ(difference(printout.pages.at(0), expected), 0);
  }
}

TEST(PrintJob, HasNoLineTooLongForASpooler) {
  // Twenty functions stitched into one make a text far longer than a line may be. It serves both a
  // shading and a tint transform, which must each be broken into lines.
  std::string stitching = "<</FunctionType 3/Domain[0 1]/Functions[", bounds, encode;
  constexpr int parts = 20;
  for (int i = 0; i < parts; ++i) {
    stitching += "3 0 R ";
    encode += "0 1 ";
    // A stitching function has one bound fewer than it has parts, as the ends come from the
    // domain. The twenty parts so get nineteen bounds, from 0.05 to 0.95.
    if (i > 0) bounds += std::to_string(1.0 * i / parts) + " ";
  }
  stitching += "]/Bounds[" + bounds + "]/Encode[" + encode + "]>>";
  const TestDoc doc(
      pagesWith({"/S sh /C cs 1 scn 0 0 9 9 re f"},
                "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 99 0]/Function 4 0 R>>>>"
                "/ColorSpace<</C[/Separation/Gold/DeviceRGB 4 0 R]>>",
                {{3, "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[1 .5 0]>>"}, {4, stitching}}));
  constexpr size_t longest = 255; /* in the Document Structuring Conventions */
  for (const int level : {1, 2, 3}) {
    std::istringstream job(printed(doc, paramsFor(level)));
    // Lines are split at the line feed, so a carriage return before it counts towards the length.
    for (std::string line; std::getline(job, line);) EXPECT_LE(line.size(), longest) << line;
  }
}

/* Ghostscript has every operator, so `where` is redefined to hide those that LanguageLevel 1 lacks. */
TEST(PrintProcsets, DoWhatTheJobExpectsOfThem) {
  const std::string oldPrinter =
      "/later [/xshow /yshow /xyshow /selectfont /undef /setglobal /pdfmark /languagelevel] def\n"
      "/where {false later {2 index eq or} forall {pop false} {//systemdict /where get exec} ifelse} def\n";
  // Writes a PostScript file of checks into the job, where it runs with the procsets that the
  // level brings along.
  const auto check = [](PDPSPrintPortImpl& port) { port.out.write(contentsOfFile("data/procsets.ps")); };
  for (const int level : {1, 2, 3}) {
    const Printout printout = ghostscript((level == 1 ? oldPrinter : "") + jobWriting(level, false, check));
    // The messages must match as a whole, so an error or a stray line from the interpreter fails
    // the test too.
    EXPECT_EQ(printout.messages, "checked\nstacks 0 3\n") << "level " << level;
  }
}

TEST(PrintEPS, HasItsMarksInsideItsBoundingBox) {
  const TestDoc doc(
      pagesWith({"-99 -99 999 999 re f", ""}, "", {}, "/MediaBox[-10 -20 50 80]/Rotate 270/UserUnit 2"));
  DeviceMediaRec medium = {
      .mediaWidth = 100, .mediaHeight = 100, .imageableWidth = 90, .imageableHeight = 90};
  for (const int level : {1, 3}) {
    PrintParamsRec params = paramsFor(level);
    params.epsMode = kPDPrintEPS;
    // Tiling is asked for at level 3, with a medium smaller than the page, and must have no
    // effect: the box is the same and there is still one page.
    params.tileMode = level == 1 ? kPDTileNever : kPDTileAlways;
    params.deviceMedia = &medium;
    const std::string job = printed(doc, params);
    // Twice the media box is -20 -40 100 160, which is 120 wide and 200 high. Turned by 270 it is
    // 200 by 120 with the same lower left corner, hence -20 -40 180 80. The second page of the
    // document is left out.
    EXPECT_EQ(occurrences(job, "%%BoundingBox: -20 -40 180 80\r"), 1u);
    EXPECT_EQ(occurrences(job, "%%PageTrailer"), 1u);
    // The marks are moved by 100 each way onto larger paper, so the box found is 80 60 280 180.
    // The fill reaches far beyond the page, and a missing clip would show as a larger box.
    const Printout printout = ghostscript(
        "<</PageSize[400 400]>>setpagedevice 100 100 translate\n" + job + "showpage", "-sDEVICE=bbox -r720");
    EXPECT_TRUE(printout.ok);
    EXPECT_NE(printout.messages.find("%%BoundingBox: 80 60 280 180"), std::string::npos) << printout.messages;
  }
}

TEST(PrintComments, ListTheInks) {
  const std::string tint = "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .5 1 0]>>";
  const TestDoc doc(pagesWith({"0 0 0 1 k " + corner}, "/ColorSpace<</A[/Separation/Spot#20Red/DeviceCMYK" +
                                                           tint + "]/B[/Separation/Cyan/DeviceCMYK" + tint +
                                                           "]>>"));
  const std::string job = printed(doc, paramsFor(3));
  // The comment states the ink at full tint, which is C1 of its function, and the escaped name
  // appears with its space.
  EXPECT_EQ(occurrences(job,
                        "%%DocumentCustomColors:\r\n%%+ (Spot Red)\r\n%%CMYKCustomColor:\r\n%%+ 0.0 0.5 1.0 "
                        "0.0 (Spot Red)"),
            1u);
  // A separation called Cyan counts as the process ink and not as a custom color; black comes from
  // the fill of the page.
  EXPECT_EQ(occurrences(job, "%%DocumentProcessColors: Cyan Black\r"), 1u);
}

TEST(ResourceTree, KnowsWhatLiesInsideASharedForm) {
  // The form lists itself among its own resources, so a walk through the resources must notice
  // what it has already met, or it would not end.
  const TestDoc doc(
      pagesWith({"", "", ""}, "/XObject<</X 5 0 R>>",
                {{5, pdfStream("/Subtype/Form/Resources<</Font<</F 6 0 R>>/XObject<</Self 5 0 R>>>>", "")},
                 {6, "<</Type/Font/Subtype/Type1/BaseFont/Courier>>"}}));
  CPDResTree tree;
  // The pages are added out of order on purpose: the first and last user below are 2 and 0, the
  // order of adding and not that of the page numbers.
  for (const int page : {2, 0}) tree.AddPage(AcquiredPDPage(doc, page));
  ASSERT_EQ(tree.ofPage(0).size(), 2u);
  // The font comes before the form that contains it, so what a resource needs can be written ahead
  // of it.
  const CPDRes& font = *tree.all()[0];
  EXPECT_EQ(std::tuple(font.kind, font.firstUser, font.lastUser, font.singlePage),
            std::tuple(ResKind::font, 2, 0, false));
  // The kind is part of the search, so the form's object is not found when an image is asked for.
  EXPECT_EQ(tree.Find(tree.all()[1]->object, ResKind::image), nullptr);

  std::vector<BXAtom> categories;
  PDDocEnumResources(
      doc, 0, 2, BXAtomNull,
      [](KelObj, BXAtom category, void* list) -> BXBool {
        static_cast<std::vector<BXAtom>*>(list)->push_back(category);
        return true;
      },
      &categories);
  // The three pages share the resources, and still each is listed once, the font ahead of its
  // form.
  EXPECT_EQ(categories, (std::vector<BXAtom>{atoms::Font, atoms::XObject}));
}

}  // namespace
}  // namespace tovk
