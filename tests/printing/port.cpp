/* The core of the port: paths, state, bodies, data, and plates. */
#include "printing.h"
#include "printing/port/data_writers.h"
#include "printing/port/print_port.h"
#include "raises.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// Besides dashes, caps and joins, the strings hold cases that must paint nothing: a matrix of
// zeros and an empty clip. The last one also has more Q than q and leaves two q open at its end.
TEST(PrintPort, PaintsPathsAsTheyAreDrawn) {
  expectPrintsAsDrawn(TestDoc(pagesWith({
      "1 0 0 rg 0 0 1 RG 4 w 10 10 30 30 re B q 8 w 0 1 0 RG 60 10 m 90 40 l S Q 60 40 m 70 60 80 60 90 40 c "
      "S",
      "6 w [10 10] 0 d 1 J 10 20 m 90 20 l S [0 0] 0 d 10 50 m 90 50 l S [] 0 d .5 M 10 70 m 50 90 l 90 70 l "
      "S",
      "10 10 80 80 re 30 30 40 40 re W* n .5 g 0 0 100 50 re f q 0 0 0 0 0 0 cm 0 0 99 99 re f Q 0 g 0 60 "
      "100 9 re f",
      "q 2 1 -1 2 50 10 cm 1 0 0 rg 0 0 10 10 re f Q 0 0 10 10 re f q 0 0 0 0 re W n 0 0 99 99 re f Q Q Q q "
      "q",
  })));
}

TEST(PrintPort, WritesAValueOnlyWhenThePrinterLacksIt) {
  const std::string job = jobWriting(2, false, [](PDPSPrintPortImpl& port) {
    port.SetLineWidth(2);
    port.SetLineWidth(2);
    port.writeBody({}, [&] {
      // Written again although the width is already 2, because a body does not rely on the state
      // in which it is defined. After the body the value known before it counts again, so the last
      // call of the job adds nothing.
      port.SetLineWidth(2);
      port.GRestore();
      port.GSave();
      // Called inside the body, yet its text has to come out before the opening brace.
      port.writeAhead([&] { port.out.print("%% ahead\n"); });
    });
    port.SetLineWidth(2);
  });
  EXPECT_EQ(occurrences(job, "exec\r\n2.0 w\r\n\r\n% ahead\r\n{2.0 w\r\nq\r\nQ\r\n}\r\nPDFVars"), 1u);
}

TEST(PrintPort, DropsADamagedDefinitionWhole) {
  const std::string job = jobWriting(2, false, [](PDPSPrintPortImpl& port) {
    // Not a number cannot be written as a line width, so the body is damaged and the call returns
    // false.
    EXPECT_FALSE(port.writeUnlessDamaged([&] { port.writeBody({}, [&] { port.SetLineWidth(NAN); }); }));
    // The function captures itself by reference, so each body opens another one inside it until
    // the port gives up with tooComplex.
    std::function<void()> endless = [&] { port.writeBody({}, endless); };
    EXPECT_RAISE(err::tooComplex, endless());
    // This square prints only if nothing of the two broken bodies is left in the job; an open
    // brace, for one, would swallow it.
    port.RectFill({0, 0, 9, 9});
  });
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_EQ(printout.pages.at(0).at(5, 5)[0], 0);
}

TEST(PrintData, ArriveUnchangedInEveryForm) {
  std::vector<uint8_t> bytes(40000);
  int sum = 0;
  // The cast keeps the low byte, and the sum takes the byte as stored. It stays below 40000 * 255,
  // about ten million, and so fits an int. 40000 bytes also stay below the 65535 that a PostScript
  // string can hold.
  for (size_t i = 0; i < bytes.size(); ++i) sum += bytes[i] = static_cast<uint8_t>(i * i / 7);
  for (const int level : {1, 2, 3})
    for (const bool binary : {false, true}) {
      const Printout printout = ghostscript(jobWriting(level, binary, [&](PDPSPrintPortImpl& port) {
        auto writeString = [&] {
          // The printer adds up the bytes, starting from 0, and prints the sum. The same is done
          // for a string in the job, a string in a body that is then run, and a procedure that
          // delivers the data, hence three sums.
          PSWriteStreamAsString(port.out, bytes);
          port.out.print("0 exch {add} forall =\n");
        };
        writeString();
        port.writeBody({}, writeString);
        port.out.print("exec\n");
        EncodingWriter data(port.out, compressingChain(port.out));
        data.stream().Write(bytes.data(), bytes.size());
        data.PSWriteBufferAsStringProc();
        // A filter makes a file of the procedure, as read needs one. The stack holds the file and
        // the sum; at the end of the data read gives false, the loop ends, the sum is printed and
        // the file dropped.
        port.out.print("0 () /SubFileDecode filter 0 {1 index read {add} {exit} ifelse} loop = pop\n");
      }));
      EXPECT_TRUE(printout.ok) << printout.messages;
      EXPECT_EQ(occurrences(printout.messages, std::to_string(sum) + "\n"), 3u) << level << binary;
    }
}

TEST(PrintData, BehindAnEarlyEndMarkNeverRun) {
  for (const bool binary : {false, true}) {
    const Printout printout = ghostscript(jobWriting(2, binary, [](PDPSPrintPortImpl& port) {
      EncodingWriter data(port.out, {.own = {{atoms::ASCIIHexDecode}}});
      // The first four digits are the hexadecimal codes of OK, and the > after them ends the data
      // for the decoder. What follows imitates the ends of other wrappings; if the printer took it
      // for program text, RAN would appear between OK and stacks.
      const std::string hostile = "4F4B>" + std::string(9000, ' ') + "\n%%EndData\n~>\n(RAN) = ";
      data.stream().Write(hostile.data(), hostile.size());
      data.PSWriteBufferAsFilteredData();
      data.PSWriteStreamWithBeginData("2 string pdf_readstring");
      port.out.print("=\n");
    }));
    EXPECT_TRUE(printout.ok) << printout.messages;
    EXPECT_TRUE(printout.messages.starts_with("OK\nstacks")) << printout.messages;
  }
}

TEST(PrintPlates, OfTheHostAgreeWithThoseOfADevice) {
  const TestDoc doc(
      pagesWith({"1 1 0 0 k 0 0 100 50 re f 0 0 0 1 k 0 20 10 60 re f /M0 gs 0 .5 1 0 k 20 20 10 60 re f "
                 "/M1 gs 40 20 10 60 re f 0 0 0 0 k 60 20 10 60 re f 1 0 1 0 k 80 20 10 60 re f"},
                "/ExtGState<</M0<</op true/OPM 0>>/M1<</op true/OPM 1>>>>"));
  TestJob host(doc), device(doc);
  const std::vector<const char*> inks = {"Cyan", "Magenta", "Yellow", "Black"};
  host.separate(inks);
  host.run();
  const std::map<std::string, Picture> plates = ghostscriptPlates(device.run());
  // Both lists follow the order of inks. On a plate 0 is full ink and 255 is none, and the two
  // ways must agree to the last pixel.
  for (size_t i = 0; i < inks.size(); ++i) {
    const Printout printout = ghostscript(host.plateTexts[i]);
    ASSERT_TRUE(printout.ok) << printout.messages;
    EXPECT_EQ(difference(printout.pages.at(0), plates.at(inks[i])), 0) << inks[i];
  }
  EXPECT_EQ(plates.at("Cyan").at(25, 30)[0], 255); /* mode 0 paints the zero, and mode 1 does not */
  EXPECT_EQ(plates.at("Cyan").at(45, 30)[0], 0);
}

TEST(PrinterMarks, StandOutsideThePageOnEveryPlate) {
  const TestDoc doc(pagesWith({""}, "", {}, "/MediaBox[0 0 600 600]/CropBox[90 90 510 510]"));
  for (const uint16_t style : {0, 1}) {
    TestJob job(doc);
    job.separate({"Cyan", "Gold", "Magenta"});
    job.params.printerMarks = 0x3F;
    job.params.printerMarksStyle = style;
    job.run();
    for (size_t plate = 0; plate < job.plates.size(); ++plate) {
      const Printout printout = ghostscript(job.plateTexts[plate]);
      ASSERT_TRUE(printout.ok) << printout.messages;
      const Picture& page = printout.pages.at(0);
      EXPECT_EQ(page.at(300, 300)[0], 255);
      EXPECT_EQ(page.at(127, 547)[0], 0);                               /* the first gray patch */
      EXPECT_EQ(page.at(81, 349)[0], plate == 0 ? 0 : 255);             /* the strip of Cyan */
      EXPECT_EQ(page.at(347, 547)[0], plate == 2 ? 0 : 255);            /* the color patch of Magenta */
      // The mark runs along the page edge at x = 90, so its line may darken the pixel column on
      // either side; the darker of the two counts.
      EXPECT_LT(std::min(page.at(89, 75)[0], page.at(90, 75)[0]), 128); /* a corner mark */
    }
  }
}

}  // namespace
}  // namespace tovk
