/* One document on every way to paper. */
#include <cstring>

#include "printing/test_printer.h"
#include "tovk/pd/drawing.h"

namespace tovk {
namespace {

/* On a page of 100 by 100 points: a field in press colors, a spot color, soft shadows in groups that blend in
 * CMYK and in RGB, a layer that is on and one that is off, and a watermark with a fixed place on the paper.
 */
TestDoc everything() {
  const auto shadowed = [](const std::string& space, const std::string& field, const std::string& shadow) {
    return pdfStream("/Subtype/Form/BBox[0 0 40 40]/Group<</S/Transparency/I true/CS/" + space +
                         ">>/Resources<</ExtGState<</S<</SMask<</S/Luminosity/G 5 0 R>>>>>>>>",
                     field + " 0 0 40 40 re f /S gs " + shadow + " 8 8 24 24 re f");
  };
  Objects objects = {
      {3, "<</Type/OCG/Name(on)>>"},
      {4, "<</Type/OCG/Name(off)>>"},
      {5,
       pdfStream("/Subtype/Form/BBox[0 0 40 40]/Group<</S/Transparency/CS/DeviceGray>>/Resources<</Shading<<"
                 "/X<</ShadingType 3/ColorSpace/DeviceGray/Coords[20 20 0 20 20 12]/Extend[true true]"
                 "/Function<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>>>>>>>",
                 "/X sh")},
      {6, shadowed("DeviceCMYK", "0 1 1 rg", "1 0 0 rg")},
      {7, shadowed("DeviceRGB", "1 0 0 0 k", "0 1 1 0 k")},
      {8, pdfStream("/Subtype/Form/BBox[0 0 20 6]", "0 .5 0 rg 0 0 20 6 re f")},
      {9,
       "<</Subtype/Watermark/F 4/Rect[77 3 97 9]/AP<</N 8 0 R>>/FixedPrint<</Matrix[1 0 0 1 -23 3]/H 1>>>>"}};
  objects = pagesWith({".6 .1 0 0 k 0 0 100 100 re f /Orange cs 1 scn 5 50 20 45 re f "
                       "/OC /On BDC 0 .9 .8 0 k 30 50 10 45 re f EMC /OC /Off BDC 0 g 45 50 50 45 re f EMC "
                       "q 1 0 0 1 5 5 cm /CMYK Do Q q 1 0 0 1 50 50 cm /RGB Do Q"},
                      "/ColorSpace<</Orange[/Separation/Orange/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1"
                      "/C0[0 0 0 0]/C1[0 .6 1 0]>>]>>/Properties<</On 3 0 R/Off 4 0 R>>"
                      "/XObject<</CMYK 6 0 R/RGB 7 0 R>>",
                      objects, "/Annots[9 0 R]");
  objects[1] = "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R 4 0 R]/D<</OFF[4 0 R]>>>>>>";
  return TestDoc(objects);
}

/* Returns the colors of the picture's points, which tell more than `difference` if they are wrong. */
std::string colorsOf(const Picture& picture) {
  std::string colors;
  for (const auto& [x, y] : {std::pair{2, 2},
                             {15, 70},
                             {35, 70},
                             {47, 70},
                             {7, 7},
                             {15, 15},
                             {25, 25},
                             {52, 52},
                             {60, 60},
                             {70, 70},
                             {87, 6}}) {
    for (const int value : picture.at(x, y)) colors += std::to_string(value) + " ";
    colors += "| ";
  }
  return colors;
}

TEST(PrintedDocument, LooksTheSameOnEveryWay) {
  const TestDoc doc = everything();
  const Picture screen = drawn(doc, 0, kPDDrawAnnotations);
  const auto expectAlike = [&](const char* way, const Picture& picture, int slack = 12) {
    EXPECT_LT(difference(picture, screen, slack), 0.005) << way << "\n"
                                                         << colorsOf(screen) << "on the screen\n"
                                                         << colorsOf(picture);
  };
  for (const int level : {2, 3}) {
    const Printout printout = ghostscript(printed(doc, paramsFor(level)));
    ASSERT_TRUE(printout.ok && printout.pages.size() == 1) << printout.messages;
    expectAlike(level == 2 ? "LanguageLevel 2" : "LanguageLevel 3", printout.pages[0]);
  }
  PrintParamsRec params = paramsFor(2);
  params.epsMode = kPDPrintEPSWithPreview;
  const std::string eps = printed(doc, params);
  uint32_t header[3]; /* the third number is the length of the PostScript */
  memcpy(header, eps.data(), sizeof header);
  expectAlike("EPS", ghostscript(eps.substr(eps.find("%!PS"), header[2]), "-dEPSCrop").pages.at(0));
  expectAlike("preview", previewOf(eps), 30); /* which has 256 colors */

  const TestPrinter printer("image/pwg-raster");
  const TOVKPrinterSettings paper = {sizeof paper, false, false, 353, 353}; /* 100 points */
  TOVKPrintParamsRec request = {.size = sizeof request, .deviceName = printer.address(), .devMode = &paper};
  request.firstPage = -1;
  request.printAnnots = true;
  ASSERT_EQ(TOVKPrintDoc(doc, &request), 0u);
  expectAlike("raster", rasterPages(printer.jobs().at(0)).at(0));
}

}  // namespace
}  // namespace tovk
