/* Functions, color spaces, patterns, shadings, forms, and what else depends on the device. */
#include <cstring>
#include <sstream>

#include "graphics/color/function.h"
#include "printing.h"
#include "printing/port/functions/functions.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using namespace std::string_literals;

std::string exponential(const std::string& from, const std::string& to, const std::string& exponent = "1") {
  return "<</FunctionType 2/Domain[0 1]/N " + exponent + "/C0[" + from + "]/C1[" + to + "]>>";
}

std::string noise(size_t size) {
  std::string bytes(size, 0);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * i / 5 + 37 * i);
  return bytes;
}

/* Evaluates a function on a grid of inputs, and compares the printer's results with the library's. */
void expectSameResults(const graphics::FunctionRef& function, int level) {
  std::vector<float> expected;
  const Printout printout = ghostscript(jobWriting(level, level == 3, [&](PDPSPrintPortImpl& port) {
    for (int step = -1; step <= 11; ++step) {
      float in[graphics::mostComponents], out[graphics::mostComponents];
      for (int i = 0; i < function->GetDimIn(); ++i) {
        in[i] = i == 0 ? static_cast<float>(step) / 10 : static_cast<float>((step + 1) * (i + 2) % 7) / 6;
        port.out.print("%F ", in[i]);
      }
      function->ApplyFunction(in, out);
      expected.insert(expected.end(), out, out + function->GetDimOut());
      WritePSFunction(port, function, ResKind::tintTransform);
      port.out.print("exec %d array astore {=} forall\n", function->GetDimOut());
    }
  }));
  ASSERT_TRUE(printout.ok) << printout.messages;
  std::istringstream results(printout.messages);
  for (const float value : expected) {
    double result = -99;
    results >> result;
    ASSERT_NEAR(result, value, 0.001) << printout.messages;
  }
}

TEST(PrintFunctions, GiveInThePrinterWhatTheyGiveHere) {
  const Objects functions = {
      {3, "<</FunctionType 2/Domain[0 .9]/Range[0 .5 -1 1]/N 2.5/C0[0 1]/C1[1 -2]>>"},
      {4,
       "<</FunctionType 3/Domain[0 1]/Bounds[.25 .25 .65]/Encode[1 0 0 1 0 1 .5 2]/Functions[3 0 R 3 0 R 3 0 "
       "R 5 0 R]>>"},
      {5, pdfStream("/FunctionType 0/Domain[0 1]/Range[0 1 0 2]/Size[5]/BitsPerSample 4/Decode[1 0 0 3]",
                    noise(5))},
      {6, pdfStream("/FunctionType 0/Domain[0 1 0 1]/Range[0 1]/Size[3 4]/BitsPerSample 12/Encode[2 0 0 9]",
                    noise(18))},
      {7, pdfStream("/FunctionType 0/Domain[0 1]/Range[0 1]/Size[3]/BitsPerSample 32", noise(12))},
      {8, pdfStream("/FunctionType 0/Domain[0 1 0 1 0 1]/Range[0 1 0 1]/Size[33 33 33]/BitsPerSample 8",
                    noise(71874))},
      {9, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 .7]",
                    "{2 copy gt {mul .2} {%\f(RAN)=\n exch} ifelse}")},
      {11, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 2]",
                     "{.5 sub sqrt 1 index 3 -1 roll 2 index atan 90 div add 1 index exch}")},
      {12, pdfStream("/FunctionType 4/Domain[0 1]/Range[-1 1]", "{7 exch ln}")},
      {10, pdfStream("/FunctionType 4/Domain[0 1]/Range[0 9]", "{.5 exch div}")}};
  const TestDoc doc(pagesWith({""}, "", functions));
  for (const auto& [number, text] : functions) {
    SCOPED_TRACE(number);
    const Resource<Function> function(KelDocGetObjByID(PDDocGetKelDoc(doc), static_cast<uint32_t>(number)));
    for (const int level : {1, 3}) expectSameResults(function->function, level);
  }
}

const std::string twoInks =
    pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", "{1 exch sub exch 1 exch sub 1}");
const std::string pink = "[/Separation/Pink/DeviceRGB" + exponential("1 1 1", "1 0 .5") + "]";

TEST(PrintColors, OfEverySpaceLookAsTheyAreDrawn) {
  const std::string white = "/WhitePoint[.9505 1 1.089]";
  const std::pair<std::string, std::string> colors[] = {
      {pink, ".8"},
      {"[/Separation/None/DeviceGray" + exponential("1", "0") + "]", "1"},
      {"[/DeviceN[/A/B]/DeviceRGB 3 0 R]", "1 .5"},
      {"[/DeviceN[/A/None]/DeviceRGB 3 0 R]", ".5 1"},
      {"[/Indexed" + pink + "1<00FF>]", "1"},
      {"[/CalGray<<" + white + "/Gamma 2.2>>]", ".5"},
      {"[/CalRGB<<" + white +
           "/Gamma[2.2 2.2 2.2]/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]",
       ".8 .4 .2"},
      {"[/Lab<</WhitePoint[.9642 1 .8249]>>]", "60 30 -30"},
      {"[/Indexed[/Lab<</WhitePoint[.9642 1 .8249]>>]1<000000 A060B0>]", "1"}};
  std::vector<std::string> pages;
  std::string names;
  for (const auto& [space, values] : colors) {
    const std::string name = "/C" + std::to_string(pages.size());
    names += name + space;
    const bool isIndexed = space.starts_with("[/Indexed");
    const std::string samples = isIndexed ? "01" : std::string(2 * (occurrences(values, " ") + 1), 'A');
    pages.push_back("0 1 0 rg 0 0 50 99 re f " + name + " cs " + values +
                    " sc 0 0 99 40 re f 99 0 0 40 0 50 cm " + "BI/W 1/H 1/BPC 8/F/AHx/CS" + name + " ID " +
                    samples + "> EI");
  }
  expectPrintsAsDrawn(TestDoc(pagesWith(pages, "/ColorSpace<<" + names + ">>", {{3, twoInks}})));
}

/* The default spaces have linear curves, for which Little CMS writes broken PostScript. */
TEST(PrintColors, OfDefaultSpacesLookAsTheyAreDrawnInEveryKindOfMark) {
  const color::CalRgb linear = {{.9642f, 1, .8249f},
                                {},
                                {.436f, .2225f, .0139f, .3851f, .7169f, .0971f, .1431f, .0606f, .7141f},
                                {1, 1, 1}};
  const struct {
    std::string family, white, color, samples, ranges;
    color::ProfileRef profile;
  } cases[] = {
      {"Gray", "1", ".4", "f", " 0 1", color::Profile::make(color::CalGray{{.9642f, 1, .8249f}, {}, 1})},
      {"RGB", "1 1 1", ".4 .2 .2", "f33", " 0 1 0 1 0 1", color::Profile::make(linear)}};
  for (const auto& [family, white, color, samples, ranges, profile] : cases) {
    SCOPED_TRACE(family);
    const std::string space = "/Device" + family, icc(profile->data().begin(), profile->data().end());
    const std::string image = " cm BI/W 1/H 1/BPC 8/CS";
    const std::string content =
        space + " cs " + color + " sc 0 0 99 15 re f q 99 0 0 15 0 16" + image + space + " ID " + samples +
        " EI Q q 99 0 0 15 0 32" + image + "/I/F/AHx ID 00> EI Q " +
        "/S cs 1 sc 0 48 99 15 re f q 0 64 99 15 re W n /A sh Q 0 80 99 15 re W n /M sh";
    const std::string resources = "/ColorSpace<</Default" + family + "[/ICCBased 3 0 R]/I[/Indexed" + space +
                                  " 0(" + samples + ")]/S[/Separation/Spot" + space +
                                  exponential(white, color) +
                                  "]>>/Shading<</M 4 0 R/A<</ShadingType 2/Coords[0 0 99 0]/ColorSpace" +
                                  space + "/Function" + exponential(color, color) + ">>>>";
    const Objects objects = {
        {3, pdfStream("/N " + std::to_string(samples.size()), icc)},
        {4, pdfStream("/ShadingType 4/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/ColorSpace" +
                          space + "/Decode[0 300 0 300" + ranges + "]",
                      "\0\0\0"s + samples + "\0\xFF\0"s + samples + "\0\0\xFF"s + samples)}};
    expectPrintsAsDrawn(TestDoc(pagesWith({content}, resources, objects)), {2, 3});
  }
}

/* Printers get other calibrated colors as device colors. */
TEST(PrintColors, ThatAreLinearAreNoDarkerOnPrinters) {
  const std::string white = "/WhitePoint[.9505 1 1.089]",
                    rgb = "[/CalRGB<<" + white +
                          "/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]",
                    spaces = "/G[/CalGray<<" + white + ">>]/C" + rgb + "/I[/Indexed" + rgb +
                             "0<334D66>]/S[/Separation/Spot" + rgb + exponential("1 1 1", ".2 .3 .4") + "]";
  const TestDoc doc(pagesWith({"/G cs .2 sc 0 0 99 20 re f /C cs .2 .3 .4 sc 0 25 99 20 re f "
                               "/I cs 0 sc 0 50 99 20 re f /S cs 1 sc 0 75 99 20 re f"},
                              "/ColorSpace<<" + spaces + ">>"));
  PrintParamsRec params = paramsFor(3);
  params.useColorMgmtMethod = true;
  const Printout printout = ghostscript(printed(doc, params));
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LE(difference(printout.pages.at(0), drawn(doc)), 0.005);
}

/* At LanguageLevel 1, what a mesh of inks is converted to is sent without a profile. */
TEST(PrintColors, OfAMeshOfInksPassThroughTheDefaultSpaceAtEveryLevel) {
  const std::string swapped =
      "[/CalRGB<</WhitePoint[.9505 1 1.089]/Gamma[2.2 2.2 2.2]"
      "/Matrix[.1805 .0722 .9505 .3576 .7152 .1192 .4124 .2126 .0193]>>]";
  const Objects objects = {
      {3, twoInks},
      {4, pdfStream("/ShadingType 4/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/ColorSpace"
                    "[/DeviceN[/A/B]/DeviceRGB 3 0 R]/Decode[0 300 0 300 0 1 0 1]",
                    "\0\0\0\xFF\0\0\xFF\0\xFF\0\0\0\xFF\xFF\0"s)}};
  expectPrintsAsDrawn(TestDoc(
      pagesWith({"/M sh"}, "/ColorSpace<</DefaultRGB" + swapped + ">>/Shading<</M 4 0 R>>", objects)));
}

TEST(PrintColors, OfASpotInkDoNotTintThePageAroundIt) {
  const TestDoc doc(pagesWith({"1 g 0 0 100 100 re f"},
                              "/ExtGState<</T<</CA .5>>>>/ColorSpace<</S[/Separation/Spot/DeviceRGB" +
                                  exponential(".4 .6 .9", "1 0 0") + "]>>"));
  EXPECT_EQ(drawn(doc).at(50, 50), (std::array{255, 255, 255}));
}

TEST(PrintColors, OfASpotInkMatchInPathsAndImagesBesideTransparency) {
  const TestDoc doc(pagesWith({"/S cs 1 sc 0 0 100 40 re f q /T gs 0 0 1 rg 0 90 9 9 re f Q "
                               "100 0 0 40 0 45 cm BI/W 1/H 1/BPC 8/F/AHx/CS/S ID FF> EI"},
                              "/ExtGState<</T<</ca .5>>>>/ColorSpace<</S[/Separation/Spot/DeviceCMYK" +
                                  exponential("0 0 0 0", "0 .5 1 0") + "]>>"));
  for (const int level : {2, 3}) {
    const Picture page = ghostscript(printed(doc, paramsFor(level))).pages.at(0);
    const std::array<int, 3> path = page.at(50, 20), image = page.at(50, 65);
    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(path[i], image[i], 2) << level;
  }
}

/* On each page, half-transparent ink covers a part of the same ink, which must not be seen. */
TEST(PrintColors, OfASpotInkMatchBesideFlattenedImagesWhateverItsAlternateSpace) {
  const std::string ends[][3] = {
      {"/Lab<</WhitePoint[.9642 1 .8249]/Range[-99 99 -99 99]>>", "100 0 0", "17 8 -42"},
      {"/DeviceRGB", "1 1 1", "0 .2 .5"},
      {"/DeviceCMYK", "0 0 0 0", "1 .3 0 .2"}};
  std::vector<std::string> pages;
  std::string spaces;
  for (const auto& [alternate, paper, ink] : ends) {
    const std::string name = "/S" + std::to_string(pages.size());
    spaces += name + "[/Separation" + name + "[" + alternate + "]" + exponential(paper, ink) + "]";
    pages.push_back(
        name + " cs 1 sc 0 0 99 50 re f .4 sc 0 50 99 49 re f /T gs 50 50 49 49 re f 1 sc 50 0 49 50 re f");
  }
  const TestDoc doc(pagesWith(pages, "/ExtGState<</T<</ca .5>>>>/ColorSpace<<" + spaces +
                                         "/DefaultRGB[/CalRGB<</WhitePoint[.9505 1 1.089]>>]>>"));
  for (const char* profile : {"", "Gray Gamma 2.2"}) {
    PrintParamsRec params = paramsFor(3);
    params.colorMgmtValue = *profile ? atoms::DeviceGray : atoms::DeviceCMYK;
    params.useColorMgmtMethod = *profile != 0;
    std::strcpy(params.colorMgmtMethod, profile);
    for (const Picture& page : ghostscript(printed(doc, params)).pages)
      for (const int y : {25, 75})
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(page.at(20, y)[i], page.at(75, y)[i], 2) << profile << y;
  }
}

TEST(PrintColors, LeaveOutNoneWhereTheDeviceHasTheOtherInks) {
  const TestDoc doc(pagesWith(
      {"/N cs 1 .5 sc 0 0 99 30 re f q 0 35 99 30 re W n /S sh Q 99 0 0 30 0 70 cm BI/W 1/H 1/BPC "
       "8/F/AHx/CS/N ID FF80> EI"},
      "/ColorSpace<</N 4 0 R>>/Shading<</S<</ShadingType 2/ColorSpace 4 0 R/Coords[0 0 99 0]/Function" +
          exponential("1 .5", "1 .5") + ">>>>",
      {{3, twoInks}, {4, "[/DeviceN[/None/Magenta]/DeviceRGB 3 0 R]"}}));
  const std::map<std::string, Picture> plates = ghostscriptPlates(printed(doc, paramsFor(3)));
  EXPECT_EQ(plates.size(), 4u);
  for (const int y : {15, 50, 85}) {
    EXPECT_NEAR(plates.at("Magenta").at(50, y)[0], 127, 2) << y;
    EXPECT_EQ(plates.at("Cyan").at(50, y)[0], 255) << y;
  }
}

const std::string cell = "/PatternType 1/TilingType 1/BBox[0 0 20 20]/XStep 25/YStep -25";

TEST(PrintPatterns, LookAsTheyAreDrawn) {
  const std::string inner = "/Resources<</Pattern<</B 4 0 R>>/ColorSpace<</U[/Pattern" + pink + "]>>>>";
  expectPrintsAsDrawn(TestDoc(pagesWith(
      {"/Pattern cs /A scn 5 5 90 60 re f 0 0 1 rg 5 80 90 9 re f",
       "/U cs 1 0 0 /B scn 5 5 90 40 re f /U CS 0 0 1 /B SCN 20 w 5 70 m 95 70 l S",
       "/Pattern cs /C scn 2 0 0 2 0 0 cm 0 0 50 50 re f"},
      "/Pattern<</A 3 0 R/B 4 0 R/C 5 0 R>>/ColorSpace<</U[/Pattern/DeviceRGB]>>",
      {{3, pdfStream(cell + "/PaintType 1/Resources<<>>",
                     "1 0 0 rg 0 0 10 20 re f 10 0 0 10 10 0 cm BI/W 1/H 1/BPC 8/CS/G/F/AHx ID 80> EI")},
       {4, pdfStream(cell + "/PaintType 2/Resources<<>>", "0 1 0 rg 0 0 15 15 re f")},
       {5, pdfStream(cell + "/PaintType 1/Matrix[2 0 0 2 0 0]" + inner, "/U cs 1 /B scn 0 0 20 20 re f")}})));
}

std::vector<std::string> shadingsIn(const std::string& space, const std::string& from,
                                    const std::string& to) {
  const std::string head = "/ColorSpace" + space + "/Background[" + to + "]";
  const std::string ramp = head + "/Function" + exponential(from, to);
  const std::string mesh = "/BitsPerCoordinate 8/BitsPerComponent 4/BitsPerFlag 2/Decode[0 100 0 100 0 1]";
  return {"<</ShadingType 2/Coords[20 20 70 60]/Extend[true false]/BBox[0 9 100 100]/ColorSpace" + space +
              "/Function" + exponential(from, to) + ">>",
          "<</ShadingType 3/Coords[50 50 5 45 50 30]/Extend[false true]" + ramp + ">>",
          "<</ShadingType 3/Coords[25 30 8 70 60 18]/Extend[true false]" + ramp + ">>",
          pdfStream("/ShadingType 4" + mesh + ramp,
                    "\x04\x04\x00\x3C\x04\x3C\x20\x3C\x20\x7C\x3C\x00\x01\x01\x01"s),
          pdfStream("/ShadingType 5/VerticesPerRow 2" + mesh + ramp,
                    "\x10\x10\x00\xF0\x20\xF0\x10\xF0\x80\xE0\xE0\x00\x01\x01\x01"s)};
}

/* For each shading a page that it fills, and one where it is the color of a path and of a stencil. */
Objects pagesOfShadings(const std::vector<std::string>& shadings, const std::string& background) {
  Objects objects = {{3, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", "{1 index}")}};
  std::vector<std::string> pages;
  std::string names, patterns;
  for (const std::string& shading : shadings) {
    const std::string n = std::to_string(objects.size() + 3);
    objects[std::stoi(n)] = shading;
    names += "/S" + n + " " + n + " 0 R";
    patterns += "/P" + n + "<</PatternType 2/Matrix[.9 0 0 .9 5 0]/Shading " + n + " 0 R>>";
    pages.push_back(background + " 0 0 99 50 re f q 5 5 90 90 re W n /S" + n + " sh Q 0 0 9 9 re f");
    pages.push_back("/Pattern cs /P" + n +
                    " scn 5 5 90 45 re f 90 0 0 45 5 50 cm BI/W 2/H 1/IM true/F/AHx ID 40> EI");
  }
  return pagesWith(pages, "/Shading<<" + names + ">>/Pattern<<" + patterns + ">>", objects);
}

TEST(PrintPatterns, ThatPagesShareAreDefinedOnce) {
  const std::string cell = "/PatternType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>";
  const std::string fills = "/Pattern cs /C scn 0 0 40 99 re f /U cs 0 1 0 /N scn 60 0 40 99 re f";
  const TestDoc doc(
      pagesWith({"9 w " + fills, fills, "6 w /F Do"},
                "/Pattern<</C 3 0 R/N 4 0 R>>/ColorSpace<</U[/Pattern/DeviceRGB]>>/XObject<</F 5 0 R>>",
                {{3, pdfStream(cell + "/PaintType 1", "1 0 0 RG 0 10.5 m 20 10.5 l S")},
                 {4, pdfStream(cell + "/PaintType 2", "1 0 0 rg 0 0 10 10 re f")},
                 {5, pdfStream("/Subtype/Form/BBox[0 0 99 99]", fills)}}));
  expectPrintsAsDrawn(doc, {2, 3});
  /* The form's cells begin with a line width of their own. */
  const std::string job = printed(doc, paramsFor(2));
  EXPECT_EQ(occurrences(job, "/N3 /PatternPrototype findRes"), 2u);
  EXPECT_EQ(occurrences(job, "/PatternType 1"), 4u);
}

TEST(PrintShadings, OfTouchingCirclesGetABackgroundOnlyAsPatterns) {
  const TestDoc doc(pagesWith({"/Pattern cs /P scn 0 0 100 100 re f", "/S sh"},
                              "/Pattern<</P<</PatternType 2/Shading 3 0 R>>>>/Shading<</S 3 0 R>>",
                              {{3,
                                "<</ShadingType 3/ColorSpace/DeviceGray/Coords[0 50 0 20 50 20]/Domain[0 .5]"
                                "/Extend[true true]/Function" +
                                    exponential("0", "1") + ">>"}}));
  const std::string job = printed(doc, paramsFor(3));
  EXPECT_EQ(occurrences(job, "/Background [0.5 ]"), 1u);
  const Printout printout = ghostscript(job);
  for (int page = 0; page < 2; ++page) EXPECT_LT(difference(printout.pages.at(page), drawn(doc, page)), 0.02);
}

TEST(PrintShadings, LookAsTheyAreDrawn) {
  std::vector<std::string> shadings = shadingsIn("/DeviceRGB", "1 0 0", "0 .5 1");
  shadings.push_back(shadingsIn(pink, ".2", "1")[0]);
  shadings.push_back("<</ShadingType 1/ColorSpace/DeviceRGB/Matrix[60 20 0 60 20 9]/Function 3 0 R>>");
  shadings.push_back("<</ShadingType 2/ColorSpace/DeviceGray/Coords[9 9 9 9]/Function" +
                     exponential("0", "1") + ">>");
  shadings.push_back(pdfStream(
      "/ShadingType 6/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8"
      "/Decode[0 100 0 100 0 1]",
      "\0\x20\x20\x10\x60\x30\xA0\x20\xE0\x60\xF0\xA0\xD0\xE0\xE0\xF0\xA0\xD0\x60\xE0\x20\xA0\x10\x60\x30\0\x40\xC0\x80\1\2"s));
  expectPrintsAsDrawn(TestDoc(pagesOfShadings(shadings, "0 1 0 rg")), {1, 2, 3}, 0.01);
}

TEST(PrintShadings, OnThePlatesOfTheHostAreThoseOfADevice) {
  const std::vector<const char*> inks = {"Cyan", "Magenta", "Yellow", "Black", "Gold"};
  const std::vector<std::string> shadings =
      shadingsIn("[/Separation/Gold/DeviceCMYK" + exponential("0 0 0 0", "0 .5 1 0") + "]", ".2", "1");
  for (const std::string& shading :
       {shadings[0], shadings[3], shadingsIn("/DeviceCMYK", "1 0 0 0", "0 1 0 .5")[1]}) {
    Objects objects = pagesOfShadings({shading}, "1 0 0 0 k");
    objects[2] = "<</Type/Pages/MediaBox[0 0 100 100]/Kids[100 0 R]/Count 1>>";
    objects[101] = pdfStream(
        "", "1 0 0 0 k 0 0 99 70 re f q 0 0 99 45 re W n /S4 sh Q /Pattern cs /P4 scn 5 50 90 45 re f");
    const TestDoc doc(objects);
    const std::map<std::string, Picture> plates = ghostscriptPlates(TestJob(doc).run());
    for (const int level : {2, 3}) {
      TestJob host(doc, level);
      host.separate(inks);
      host.run();
      for (size_t i = 0; i < inks.size(); ++i) {
        if (!plates.contains(inks[i])) continue;
        const Printout printout = ghostscript(host.plateTexts[i]);
        ASSERT_TRUE(printout.ok) << printout.messages;
        EXPECT_LT(difference(printout.pages.at(0), plates.at(inks[i])), 0.01) << inks[i] << level << shading;
      }
    }
  }
}

TEST(PrintShadings, OfAPatternAreAPlaceholderOnThePlatesThatTheyOverprint) {
  const std::string gold = "[/Separation/Gold/DeviceCMYK" + exponential("0 0 0 0", "0 .5 1 0") + "]";
  const TestDoc doc(pagesWith(
      {"1 0 0 0 k 0 0 99 99 re f /Pattern cs /P scn q /O gs 0 0 40 40 re f BT /F 99 Tf 5 45 Td (.) Tj ET Q "
       "50 0 40 40 re f"},
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>/ExtGState<</O<</op true>>>>"
      "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/Coords[0 0 99 0]/ColorSpace" +
          gold + "/Function" + exponential("1", "1") + ">>>>>>"));
  TestJob job(doc, 3);
  job.separate({"Cyan", "Gold"});
  job.run();
  const struct {
    bool hasPlaceholder;
    int overprinted, text, knockedOut;
  } plates[] = {{true, 0, 0, 255}, {false, 0, 0, 0}};
  for (size_t i = 0; i < std::size(plates); ++i) {
    EXPECT_EQ(occurrences(job.plateTexts[i], "[ 100 200 500 200]") > 0, plates[i].hasPlaceholder);
    const Printout printout = ghostscript(job.plateTexts[i]);
    ASSERT_TRUE(printout.ok) << printout.messages;
    const Picture& page = printout.pages.at(0);
    EXPECT_EQ(page.at(20, 20)[1], plates[i].overprinted);
    EXPECT_EQ(page.at(35, 49)[1], plates[i].text);
    EXPECT_EQ(page.at(70, 20)[1], plates[i].knockedOut);
  }
}

TEST(PrintForms, AreDefinedOnceUnlessTheyTakeTheirCallersColor) {
  const TestDoc doc(pagesWith({"/F Do 1 0 0 1 30 0 cm /F Do", "/F Do 0 0 1 rg 1 0 0 1 0 50 cm /F Do"},
                              "/XObject<</F 3 0 R>>",
                              {{3, pdfStream("/Subtype/Form/BBox[0 0 20 40]/Resources<<>>",
                                             "0 0 23 20 re f 1 0 0 rg 0 20 30 30 re f")}}));
  PrintParamsRec params = paramsFor(2);
  params.collectResources = true;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "/Form findRes execform"), 3u);
  EXPECT_EQ(occurrences(job, "23.0 20.0 re"), 2u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (const int page : {0, 1}) EXPECT_EQ(difference(printout.pages.at(page), drawn(doc, page)), 0);
}

TEST(PrintForms, AreDrawnWhereTheyAreUsedIfTheyAreTooLongForAProcedure) {
  std::string zigzag = "0 0 m ";
  for (int i = 0; i < 110000; ++i) zigzag += i % 2 ? "0 0 l " : "40 40 l ";
  const TestDoc doc(pagesWith({"/F Do 1 0 0 1 30 0 cm /F Do"}, "/XObject<</F 3 0 R>>",
                              {{3, pdfStream("/Subtype/Form/BBox[0 0 50 50]/Resources<<>>", zigzag + "S")}}));
  PrintParamsRec params = paramsFor(2);
  params.collectResources = true;
  const Printout printout = ghostscript(printed(doc, params));
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.01);
}

TEST(PrintDeviceFunctions, ReachThePrinter) {
  const std::string screen = "<</HalftoneType 1/Frequency 33/Angle 45/SpotFunction/Line>>";
  const std::string report =
      "currenthalftone dup /HalftoneType get = (Pale Gold) cvn known = "
      ".25 currenttransfer exec = 1 currentblackgeneration exec =";
  const TestDoc doc(pagesWith({"/A gs 1 0 0 rg 0 0 9 9 re f /P Do", "/B gs 1 0 0 rg 0 0 9 9 re f /P Do",
                               "/C gs 1 0 0 rg 0 0 9 9 re f /P Do"},
                              "/XObject<</P 3 0 R>>/ExtGState<</A<</HT" + screen + "/TR" +
                                  exponential("1", "0") + "/BG" + exponential("0", ".5") +
                                  ">>/B<</HT<</HalftoneType 5/Default 4 0 R/Pale#20Gold" + screen +
                                  ">>>>/C<</HT 5 0 R>>>>",
                              {{3, pdfStream("/Subtype/PS", "(P)print " + report)},
                               {4, pdfStream("/HalftoneType 6/Width 2/Height 2", "\x20\x60\xA0\xE0")},
                               {5, pdfStream("/HalftoneType 16/Width 2/Height 1", "\x20\x60\xA0\xE0")}}));
  PrintParamsRec params = paramsFor(3);
  params.emitHalftones = params.emitPSXObjects = true;
  const Printout printout = ghostscript(printed(doc, params));
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (const char* expected : {"P1\nfalse\n0.75\n0.5\n", "P5\ntrue\n", "P16\n"})
    EXPECT_EQ(occurrences(printout.messages, expected), 1u) << printout.messages;
}

}  // namespace
}  // namespace tovk
