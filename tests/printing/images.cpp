/* Images: every kind at every level, data that keep their encoding, and separations. */
#include <unistd.h>

#include <fstream>

#include "filters/filters.h"
#include "filters/image_filters.h"
#include "platform/jpx/encoder.h"
#include "printing.h"
#include "printing/error_codes.h"
#include "printing/test_printer.h"
#include "raises.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// Builds small PDF documents around sampled images, prints them, and checks the PostScript in two
// ways: by counting strings in the job text and by letting Ghostscript render it for a comparison
// of pixels. Sample data goes from squares() through an encoder, where one is wanted, into
// image(), and pagesOfImages() then gives each image a page of its own. Those pages share one
// layout, so tests can probe fixed points: a background, the image turned by a quarter, and a
// black mark that appears if the job went on after the image. The later tests do the same for
// separations.
constexpr int side = 80; /* enough samples for the stream to be read on demand */

/* Four squares, each of one pixel repeated. */
std::string squares(const std::array<std::string, 4>& pixels) {
  std::string samples;
  // Rows run from the top, and the integer divisions pick the square: x = 50, y = 10 gives 10 / 40
  // * 2 + 50 / 40 = 1, the upper right one, and x = 10, y = 50 gives 2, the lower left one. The
  // order of the operators matters, as y * 2 / 40 would count quarters of the height.
  for (int y = 0; y < side; ++y)
    for (int x = 0; x < side; ++x)
      samples += pixels[static_cast<size_t>(y / (side / 2) * 2 + x / (side / 2))];
  return samples;
}

using namespace std::string_literals;
// The s suffix keeps the zero bytes; a plain literal would end at the first of them. With three
// bytes a pixel this makes 80 * 80 * 3 = 19200 bytes.
const std::string rgbSquares = squares({"\xFF\0\0"s, "\0\xFF\0"s, "\0\0\xFF"s, "\x80\x80\x80"s});

// The entries follow the height directly, so they must begin with a slash, or their first
// characters would be read as part of the number. Width and height are equal.
std::string image(const std::string& entries, const std::string& data, int size = side) {
  const std::string n = std::to_string(size);
  return pdfStream("/Subtype/Image/Width " + n + "/Height " + n + entries, data);
}

// The samples handed to the encoder are RGB in either case; the color argument is passed on in the
// parameters and defaults to ycc.
std::string jpegOfSquares(bool progressive, DCTColor color = DCTColor::ycc) {
  DCTParams params;
  params.width = params.height = side;
  params.components = 3;
  params.progression = progressive;
  params.color = color;
  return encoded(rgbSquares, [&](IOStm to) { return DCTEncodeFilterNew(to, true, params); });
}

/* Makes the segment that states the color transform, the first one of our files, an unknown one. */
std::string withoutTransform(std::string jpeg) {
  // Bytes 0 and 1 of a JPEG file are its start marker and byte 2 is the FF that opens the next
  // marker, so byte 3 is the code of the first segment. EF makes it an application segment that
  // decoders skip by its length, which stays as it was, so the rest still parses.
  jpeg[3] = '\xEF';
  return jpeg;
}

const std::string rgb = "/ColorSpace/DeviceRGB/BitsPerComponent 8";
// One-bit samples are packed and each row starts on a new byte, so the four rows of four samples
// take four bytes whose lower halves are padding.
const std::string stencil = image("/ImageMask true", "\x30\x90\xC0\x70", 4);

/* A page for each image, which lies on a background and under a last mark. The stencil is object 3. */
Objects pagesOfImages(const std::vector<std::string>& images, const std::string& background = "1 1 0 rg") {
  std::vector<std::string> contents;
  std::string names;
  Objects objects = {{3, stencil}};
  for (const std::string& each : images) {
    // The map already holds the stencil, so its size is 1 for the first image, which becomes
    // object 4, the next one 5, and so on. The number must be taken before the image is stored,
    // because storing it changes the size.
    const std::string number = std::to_string(objects.size() + 3);
    objects[std::stoi(number)] = each;
    names += "/I" + number + " " + number + " 0 R";
    // The matrix sends the image's lower left corner to (90, 10) and its upper left one to (10,
    // 10), so the image covers 10 to 90 both ways, turned by a quarter. The background ends at a
    // height of 60, within the image. Blue is set for the stencils, which are painted in the
    // current color. The black square comes after Q and overlaps the image's corner.
    contents.push_back(background + " 0 0 100 60 re f 0 0 1 rg q 0 80 -80 0 90 10 cm /I" + number +
                       " Do Q 0 g 0 0 20 20 re f");
  }
  return pagesWith(contents, "/XObject<<" + names + ">>", objects);
}

// Maps one tint to three components, linearly because N is 1: 0 gives white, 1 gives [1 0 .5], and
// .25 gives [1 .75 .875].
const std::string tint = "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 .5]>>";

TEST(PrintImages, OfEveryKindLookAsTheyAreDrawn) {
  // The highest index is 2 although two bits can hold 3, so a sample may lie beyond the palette.
  const std::string palette = "/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 2<FF0000 00FF00 0000FF>]";
  // The image after withoutTransform() has its transform stated by the dictionary's
  // /ColorTransform 0 instead of the file. The last image has 9600 of its 19200 bytes, so its data
  // end halfway down, and the print must still agree with the drawing.
  expectPrintsAsDrawn(TestDoc(pagesOfImages({
      image(rgb, rgbSquares),
      image(rgb + "/Decode[1 0 0 1 0 .5]/Filter/Fl", deflated(rgbSquares)),
      image(rgb + "/Filter/DCTDecode", jpegOfSquares(false)),
      image(rgb + "/Filter/DCTDecode", jpegOfSquares(true)),
      image(rgb + "/Filter/DCTDecode/DecodeParms<</ColorTransform 0>>",
            withoutTransform(jpegOfSquares(true, DCTColor::plain))),
      image("/ColorSpace/DeviceGray/BitsPerComponent 16", "\0\0\x80\0\xC0\0\x40\0"s, 2),
      image("/ColorSpace/DeviceGray/BitsPerComponent 1/Decode[1 0]", "\x40\x80", 2),
      image("/ColorSpace/DeviceRGB/BitsPerComponent 1/Decode[0 1 0 1 1 0]", "\x8C\x54", 2),
      image("/ColorSpace[/Lab<</WhitePoint[.96 1 .82]/Range[-80 80 -80 80]>>]/BitsPerComponent 4",
            "\xA3\xCA\x3C\x4B\x84\xB8", 2),
      image(palette, "\x10\xB0", 2),
      image("/BitsPerComponent 8/ColorSpace[/Indexed[/Separation/Pink/DeviceRGB" + tint + "]1<40FF>]",
            "\0\1\1\0"s, 2),
      stencil,
      image("/ImageMask true/Decode[1 0]", "\x40\x80", 2),
      image(rgb + "/Mask 3 0 R", rgbSquares),
      image(rgb + "/Mask 3 0 R/Filter/DCTDecode", jpegOfSquares(false)),
      image(rgb + "/Mask[0 9 250 255 0 9]", rgbSquares),
      image(palette + "/Mask[1 1]", "\x10\xB0", 2),
      image(rgb, rgbSquares.substr(0, rgbSquares.size() / 2)),
  })));
}

TEST(PrintImages, KeepTheirBytesWhereThePrinterCanDecodeThem) {
  const std::string jpeg = jpegOfSquares(false), flate = deflated(rgbSquares);
  // The second image names its filter by the abbreviation /Fl, so a count of the full name in the
  // job finds what the printing code wrote and not a copy of the entry.
  const TestDoc doc(
      pagesOfImages({image(rgb + "/Filter/DCTDecode", jpeg), image(rgb + "/Filter/Fl", flate)}));
  for (const int level : {2, 3}) {
    // The job is asked for in binary, since an ASCII encoding around the data would keep the JPEG
    // bytes from being found as they are.
    const std::string job = printed(doc, paramsFor(level, true));
    EXPECT_EQ(occurrences(job, jpeg), 1u);
    // PostScript has FlateDecode from LanguageLevel 3 on, so a level 2 job must carry these
    // samples in another form, while DCTDecode exists at both levels.
    EXPECT_EQ(occurrences(job, "/FlateDecode"), level == 3 ? 1u : 0u);
  }
}

TEST(PrintImages, WithHostileDataNeitherRunCodeNorStopTheJob) {
  // The tail holds the comments that close pass-through data and the mark that ends ASCII85 data,
  // then PostScript that prints RAN if an interpreter ever gets to run it. The 9000 spaces put
  // some distance between the image's own data and these marks.
  const std::string code = std::string(9000, ' ') + "\n%%EndOfPassThruData\n%%EndData\n~>\n(RAN) = ";
  const std::string flate = deflated(rgbSquares);
  const TestDoc doc(pagesOfImages({
      image(rgb + "/Filter/DCTDecode", jpegOfSquares(false) + code),
      image(rgb + "/Filter/FlateDecode", flate + code),
      image(rgb + "/Filter/FlateDecode", flate.substr(0, 20) + code),
      image(rgb + "/Filter/LZWDecode", code),
      image(rgb + "/Filter/FlateDecode/DecodeParms<</Predictor 2/Colors 0/CloseSource true>>", flate),
      image(rgb + "/F(%pipe%echo RAN)", ""),
  }));
  for (const bool binary : {false, true}) {
    PrintParamsRec params = paramsFor(3, binary);
    // Both settings are turned on so that the image whose file name is a pipe is tried where
    // external files are allowed, and the closing comments in the data are tried where such
    // comments are in use.
    params.externalData = params.delimitPassThrough = true;
    const std::string job = printed(doc, params);
    const Printout printout = ghostscript(job);
    ASSERT_TRUE(printout.ok) << printout.messages;
    // The counts are unsigned, so their sum is 0 only if both are: nothing printed RAN, and the
    // pipe's name did not get into the job.
    EXPECT_EQ(occurrences(printout.messages, "RAN") + occurrences(job, "pipe"), 0u);
    ASSERT_EQ(printout.pages.size(), 6u);
    // The point lies in the black square drawn after the image, so it is black only if the page
    // went on past the image's data.
    for (const Picture& page : printout.pages) EXPECT_EQ(page.at(5, 5)[0], 0);
  }
}

TEST(PrintImages, InJPEG2000AreReducedToTwiceThePrintersResolution) {
  jpx::EncoderOptions options{
      .width = side, .height = side, .components = 3, .bits = 8, .lossless = true, .levels = 3};
  const std::string data =
      encoded(rgbSquares, [&](IOStm to) { return JPEG2000EncodeFilterNew(to, true, options); });
  const TestDoc doc(pagesOfImages({image(rgb + "/Filter/JPXDecode", data)}));
  for (const bool whole : {false, true}) {
    PrintParamsRec params = paramsFor(2);
    // At 16 dots to the inch the image's 80 points cover about 17.8 dots, and twice that is 35.6
    // samples. Halving 80 once leaves 40, which is enough, and halving again would leave 20, which
    // is not. With decodedJPEG2000 set the width stays 80.
    params.rasterResolution = 16;
    params.decodedJPEG2000 = whole;
    const std::string job = printed(doc, params);
    EXPECT_EQ(occurrences(job, whole ? "/Width 80 " : "/Width 40 "), 1u);
    EXPECT_LT(difference(ghostscript(job).pages.at(0), drawn(doc)), 0.06);
  }
}

/* The padding gives the document a budget that the image does not exceed. */
TEST(PrintImages, InJPEG2000ThatAreTooLargeToDecodeAreReportedAfterTheJob) {
  // This is 16000 as a big-endian number of four bytes, the same as the width and height in the
  // dictionary. The length is given because the string starts with zero bytes. At a byte a sample
  // the image would decode to 256 million bytes.
  const std::string huge("\0\0\x3E\x80", 4);
  const std::string coded = "\xFF\x4F\xFF\x51\0\x29\0\0"s + huge + huge + std::string(8, 0) + huge + huge +
                            "\0\0\0\0\0\0\0\0\0\1\7\1\1"s + "\xFF\x52\0\x0C\0\0\0\1\0\0\4\4\0\1"s +
                            "\xFF\x5C\0\4\x40\x40"s + "\xFF\x90\0\x0A\0\0\0\0\0\x0F\0\1\xFF\x93\0\xFF\xD9"s;
  const std::string entries =
      "/Subtype/Image/Width 16000/Height 16000/BitsPerComponent 8/ColorSpace/DeviceGray";
  // This variable hides the function image(), so the stream is built directly, with a dictionary
  // of its own.
  const std::string image = pdfStream(entries + "/Filter/JPXDecode", coded + std::string(200000, 0));
  const std::string transparency = "/ExtGState<</H<</ca .5>>>>";
  const TestPrinter printer("image/pwg-raster");
  // The first page has no transparency, the second lists a translucent state in its resources
  // without using it, and the third sets it before the image. The error must come out alike in the
  // three cases.
  for (const auto& [state, resources] : {std::pair{"", ""s}, {"", transparency}, {"/H gs ", transparency}}) {
    const TestDoc doc(pagesWith({state + "q 90 0 0 90 0 0 cm /I Do Q"s, "95 95 5 5 re f"},
                                "/XObject<</I 3 0 R>>" + resources, {{3, image}}));
    TestJob job(doc);
    EXPECT_RAISE(err::drawingFailed, job.run());
    // The small square is on the second page, so the text written before the error was raised goes
    // on past the page whose image failed.
    EXPECT_EQ(ghostscript(job.text).pages.at(1).at(97, 97)[0], 0);

    // The printer keeps its jobs from one turn of the loop to the next, so the count is compared
    // with the one before. The C function returns the error as a code, yet one job with both pages
    // has arrived.
    const size_t earlier = printer.jobs().size();
    TOVKPrintParamsRec request = {.size = sizeof request, .deviceName = printer.address(), .firstPage = -1};
    EXPECT_EQ(TOVKPrintDoc(doc, &request), err::drawingFailed);
    ASSERT_EQ(printer.jobs().size(), earlier + 1);
    EXPECT_EQ(rasterPages(printer.jobs().back()).size(), 2u);
  }
}

/* The limit is met in the midst of an operator, after which no printer could go on. */
TEST(PrintFunctions, BeyondALimitEndTheJobOnAFlattenedPageToo) {
  // A function has 2049 * 2049 = 4,198,401 samples, and the four together have about 16.8 million.
  // Being equal bytes, they deflate to little.
  const std::string samples = deflated(std::string(2049 * 2049, '\0'));
  const std::string function = pdfStream(
      "/FunctionType 0/Domain[0 1 0 1]/Range[0 1]/Size[2049 2049]/BitsPerSample 8/Filter/FlateDecode",
      samples);
  std::string marks, shadings;
  Objects functions;
  // The same stream is stored as objects 3 to 6, so each shading refers to a function object of
  // its own.
  for (int i = 3; i < 7; ++i) {
    const std::string number = std::to_string(i);
    marks += "/S" + number + " sh ";
    shadings += "/S" + number + "<</ShadingType 1/ColorSpace/DeviceGray/Function " + number + " 0 R>>";
    functions[i] = function;
  }
  const TestDoc doc(pagesWith({marks}, "/ExtGState<</H<</ca .5>>>>/Shading<<" + shadings + ">>", functions));
  EXPECT_RAISE(err::tooComplex, TestJob(doc).run());
}

TEST(PrintImages, InExternalFilesAreReadByThePrinterOnlyWhenItMay) {
  // The process number keeps test runs that go on at the same time from sharing the file.
  const std::string path = testing::TempDir() + "external-samples-" + std::to_string(getpid());
  // The stream is a temporary that closes at the end of this statement, so the samples are
  // complete on disk before anything reads them.
  std::ofstream(path, std::ios::binary) << deflated(rgbSquares);
  const TestDoc doc(pagesOfImages({image(rgb + "/F(" + path + ")/FFilter/FlateDecode", "")}));
  PrintParamsRec params = paramsFor(3);
  EXPECT_EQ(occurrences(printed(doc, params), path), 0u);
  params.externalData = true;
  // Ghostscript opens the file itself while it runs the job, so it needs leave to read this path,
  // and the file can be removed only afterwards.
  const Printout printout = ghostscript(printed(doc, params), "--permit-file-read=" + path);
  std::remove(path.c_str());
  EXPECT_EQ(difference(printout.pages.at(0), drawn(TestDoc(pagesOfImages({image(rgb, rgbSquares)})))), 0);
}

/* Ghostscript has every operator, so `where` is redefined to hide those that LanguageLevel 1 lacks. */
TEST(PrintImages, AndColorsNeedNoOperatorThatALevel1PrinterLacks) {
  const TestDoc doc(pagesOfImages({image(rgb, rgbSquares)}, "0 1 1 0 k"));
  // The new `where` compares its key with the names in the list: /rectfill gives false, while
  // /moveto is passed on to the operator in systemdict. That one is fetched by //systemdict, since
  // a plain `where` here would call the procedure itself.
  const std::string oldPrinter =
      "/later [/colorimage /setcmykcolor /rectfill /rectclip /setoverprint /currentoverprint /execform "
      "/undef\n"
      "/sethalftone /currenthalftone /setcolortransfer /currentcolortransfer /setstrokeadjust "
      "/languagelevel] def\n"
      "/where {false later {2 index eq or} forall {pop false} {//systemdict /where get exec} ifelse} def\n";
  const Printout printout = ghostscript(oldPrinter + printed(doc, paramsFor(1)));
  ASSERT_TRUE(printout.ok) << printout.messages;
  const Picture& page = printout.pages.at(0);
  // This point is right of the image and inside the background, whose ink values 0 1 1 0 make red
  // even without setcmykcolor.
  EXPECT_EQ(page.at(95, 5), (std::array{255, 0, 0}));
  // Without colorimage the squares come out gray by the usual weights: red gives .3 * 255 = 76,
  // green .59 * 255 = 150 and blue .11 * 255 = 28. The quarter turn puts the upper right square at
  // (30, 70) and the lower left one at (70, 30).
  for (const auto& [x, y, gray] : {std::array{30, 30, 76}, {30, 70, 150}, {70, 30, 28}})
    EXPECT_NEAR(page.at(x, y)[1], gray, 2);
}

const std::string cmykImage = "/ColorSpace/DeviceCMYK/BitsPerComponent 8";
const std::string inkSquares = squares({"\xFF\0\0\0"s, "\0\xFF\0\0"s, "\0\0\xFF\x80"s, "\0\0\0\xFF"s});
// Begins with the alternate space, so it can be put straight after a colorant's name. Full tint
// gives half magenta and full yellow.
const std::string orange = "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .5 1 0]>>";

TEST(PrintImages, OnThePlatesOfTheHostAreThoseOfADevice) {
  for (const std::string& each : {image(cmykImage, inkSquares), image(cmykImage + "/Mask 3 0 R", inkSquares),
                                  image("/ColorSpace/DeviceGray/BitsPerComponent 8", "\0\x80\xFF\x40"s, 2)}) {
    const TestDoc doc(pagesOfImages({each}, "1 0 0 0 k"));
    // The host job writes a text for each ink, while the device job is one composite text that
    // Ghostscript separates. The ink names both order the host's plates and look up the device's,
    // so the two must be spelled alike.
    TestJob host(doc), device(doc);
    const std::vector<const char*> inks = {"Cyan", "Magenta", "Yellow", "Black"};
    host.separate(inks);
    host.run();
    device.params.colorMgmtValue = atoms::DeviceCMYK;
    const std::map<std::string, Picture> plates = ghostscriptPlates(device.run());
    for (size_t i = 0; i < inks.size(); ++i) {
      const Printout printout = ghostscript(host.plateTexts[i]);
      ASSERT_TRUE(printout.ok) << printout.messages;
      EXPECT_EQ(difference(printout.pages.at(0), plates.at(inks[i])), 0) << inks[i] << each.substr(0, 90);
    }
  }
}

TEST(PrintImages, UseTheSeparationOperatorsInALevel1EPSFile) {
  const std::string tints = "\0\x80\xFF\x40"s;
  struct Case {
    std::string image, op;
    // The expected color at (70, 30) on the page, where the quarter turn puts the lower left
    // sample, the third in the data.
    std::array<int, 3> thirdSample;
  };
  const std::string duotone = "[/Indexed[/DeviceN[/Cyan/Gold]/DeviceCMYK 5 0 R]0<00FF>]";
  // For the duotone, palette entry 0 is no cyan and full gold. Its function leaves both tints and
  // adds two zeros, so gold lands in the magenta place and the result is 255, 0, 255. The CMYK
  // square of full yellow and half black gives 127, 127, 0.
  const Case cases[] = {
      {image("/ColorSpace/DeviceGray/BitsPerComponent 8/Decode[1 0]", tints, 2), "image", {0, 0, 0}},
      {image(cmykImage, inkSquares), "paintimage", {127, 127, 0}},
      {image("/BitsPerComponent 8/ColorSpace[/Separation/All" + orange + "]", tints, 2),
       "separationimage",
       {0, 0, 0}},
      {image("/BitsPerComponent 8/ColorSpace[/Separation/Gold" + orange + "]", tints, 2),
       "customcolorimage",
       {255, 127, 0}},
      {image("/BitsPerComponent 8/ColorSpace" + duotone, "\0\0\0\0"s, 2), "customcolorimage", {255, 0, 255}}};
  PrintParamsRec params = paramsFor(1);
  params.separationsEPS = params.refuseUnseparableImages = true;
  for (const Case& each : cases) {
    Objects objects = pagesOfImages({each.image});
    // With a single image the page uses objects 3 and 4, so 5 is free for the function that the
    // duotone refers to.
    objects[5] = pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{0 0}");
    const std::string job = printed(TestDoc(objects), params);
    EXPECT_GE(occurrences(job, " Hex Lines\r\n" + each.op), 1u);
    // The showpage is added here so that Ghostscript puts out the page of the EPS file.
    const Printout printout = ghostscript(job + "\nshowpage\n");
    ASSERT_TRUE(printout.ok) << printout.messages;
    for (size_t c = 0; c < 3; ++c)
      EXPECT_NEAR(printout.pages.at(0).at(70, 30)[c], each.thirdSample[c], 2) << each.op;
  }
  EXPECT_RAISE(err::imageWillNotSeparate, printed(TestDoc(pagesOfImages({image(rgb, rgbSquares)})), params));
}

}  // namespace
}  // namespace tovk
