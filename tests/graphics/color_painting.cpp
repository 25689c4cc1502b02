/* Colors, ExtGStates, patterns, shadings and soft masks, run on a page of 20 by 20 pixels. */
#include "graphics/conversion/shading_to_object.h"
#include "graphics/interpreter/machine.h"
#include "graphics/resources/ext_gstate.h"
#include "graphics/resources/halftone.h"
#include "graphics/resources/shading.h"
#include "image_page.h"
#include "tovk/pd/color.h"

namespace tovk {
namespace {

// Runs small pieces of page content through the interpreter and compares the pixels and the
// reported faults with what is expected. Most cases are rows of a table passed to check, which
// builds a document, draws it into an image of 20 by 20 pixels and looks at one pixel on the left
// and one on the right. Other tests draw whole pictures at several sizes, or read a resource
// directly to see which error it raises or which values it yields. The strings and helpers at the
// top are shared by the tables, and their shapes are chosen so that the two pixels differ.
const std::string fillAll = " 0 0 20 20 re f";
// Linear in its input: 0 gives red, 1 gives blue, and .125 gives DF0020.
const std::string redToBlue = "<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[0 0 1]>>";
// Encode sends the whole lower half to input 0 and the whole upper half to input 1, so this is a
// hard step from red to blue at .5: .375 gives red and .75 gives blue.
const std::string steps =
    "<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 0 1 1]/Functions[" + redToBlue + redToBlue + "]>>";
// Has no Extend entry, so it paints nothing before x = 0 or beyond x = 20 of its own space.
const std::string axial = "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 20 0]/Function " + steps + ">>";

/* A cell of 10 by 10, whose left half is painted. */
std::string tiling(const std::string& entries, const std::string& content) {
  // The rectangle is appended after the content, so the content can set its color or add shapes
  // below it. With cells that start at 0, x = 2 is inside the painted half, while x = 17 is at 7
  // in its cell and stays unpainted.
  return streamOf("/PatternType 1/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10" + entries,
                  content + " 0 0 5 10 re f");
}

// The box covers the left half of the page, so x = 2 lies inside the group and x = 17 outside it.
std::string group(const std::string& entries, const std::string& content) {
  return streamOf("/Subtype/Form/BBox[0 0 10 20]/Group<</S/Transparency" + entries + ">>", content);
}

// Colors are written as RRGGBB. The faults must match in number and order, so a case that names
// none also checks that none is reported.
struct PaintingCase {
  const char* name;
  std::string resources, content;
  std::vector<std::string> objects; /* numbered from 11 */
  uint32_t left, right;             /* the colors at x = 2 and at x = 17 */
  std::vector<BXErrorCode> faults = {};
  std::string catalog = "";
};

void check(const PaintingCase& test) {
  SCOPED_TRACE(test.name);
  std::vector<std::string> objects = test.objects;
  // The content goes in front as object 10, which moves the objects of the case to the numbers
  // from 11 on.
  objects.insert(objects.begin(), streamOf("", test.content));
  const ObjectsDoc doc(objects, "/Contents 10 0 R/Resources<<" + test.resources + ">>", test.catalog);
  qel::Image::Parts parts;
  parts.space = deviceColorSpace(3)->space;
  parts.bounds = {0, 0, 20, 20};
  // Three bytes a pixel, which the index 3 * x + c below relies on.
  parts.bitsPerPixel = 24;
  const CQELImage image = QELNewImage(parts);
  const CQELRasterPort port = QELNewImagePort(image);
  port->Erase();

  std::vector<BXErrorCode> faults;
  IPMachine machine(IPParser::make(doc.page()), DrawingContext(port));
  // The callback is a plain function without captures and gets the list through errorData. Both
  // must be set before Draw, since faults are reported while the content runs.
  machine.callbacks.errorData = &faults;
  machine.callbacks.errorProc = [](void* list, BXErrorCode code, const char*) {
    static_cast<std::vector<BXErrorCode>*>(list)->push_back(code);
  };
  machine.Draw();
  EXPECT_EQ(faults, test.faults);
  // Each channel is shifted out of the expected color, red first: 0xDF0020 gives 223, 0 and 32.
  // Row 10 is in the middle of the image, away from its upper and lower edges.
  for (const auto& [x, expected] : {std::pair(2, test.left), std::pair(17, test.right)})
    for (int c = 0; c < 3; ++c)
      EXPECT_NEAR(image->row(10)[3 * x + c], expected >> (16 - 8 * c) & 255, 3) << x;
}

// A fault costs as little as possible here. Of three operands for a gray the first is used, a
// missing space leaves the color red, and an ExtGState with a bad miter limit still applies its
// other keys. There, half opaque green multiplied onto red gives 800000, and onto white 80FF80.
TEST(ColorPainting, Colors) {
  // A Separation space starts at full tint, so the spot ink is blue without any sc. The short
  // table has 4 of the 6 bytes it needs; its second entry, FF, is filled up with zeros to red. The
  // CalGray spaces have no Gamma and are therefore linear, which turns .5 into BC where DeviceGray
  // gives 80.
  const PaintingCase cases[] = {
      {"restored by Q", "", "1 0 0 rg q 0 1 0 rg 0 0 10 20 re f Q 10 0 10 20 re f", {}, green, red},
      {"fill, then stroke", "", "1 0 0 rg 0 0 1 RG 20 w 0 0 10 20 re f 20 0 m 20 20 l S", {}, red, blue},
      {"a spot ink called Red",
       "/ColorSpace<</C[/Separation/Red/DeviceRGB " + redToBlue + "]>>",
       "/C cs" + fillAll,
       {},
       blue,
       blue},
      {"None",
       "/ColorSpace<</C[/Separation/None/DeviceRGB " + redToBlue + "]>>",
       "/C cs" + fillAll,
       {},
       white,
       white},
      {"too many operands", "", ".5 1 1 sc" + fillAll, {}, 0x808080, 0x808080, {err::wrongColorOperandCount}},
      {"missing space", "", "1 0 0 rg /C cs" + fillAll, {}, red, red, {err::colorSpaceNotFound}},
      {"short table",
       "/ColorSpace<</C[/Indexed/DeviceRGB 1<00FF00FF>]>>",
       "/C cs 0 0 10 20 re f 1 sc 10 0 10 20 re f",
       {},
       green,
       red,
       {err::expectedEndOfColorSpace}},
      {"a default space ends with its form",
       "/XObject<</F 11 0 R>>",
       "/F Do .5 g 10 0 10 20 re f",
       {streamOf("/Subtype/Form/BBox[0 0 10 "
                 "20]/Resources<</ColorSpace<</DefaultGray[/CalGray<</WhitePoint[.95 1 1.09]>>]>>>>",
                 ".5 g" + fillAll)},
       0xBCBCBC,
       0x808080},
      {"a default space for an uncolored pattern",
       "/ColorSpace<</DefaultGray[/CalGray<</WhitePoint[.95 1 1.09]>>]/U[/Pattern/DeviceGray]>>/Pattern<</P "
       "11 0 "
       "R>>",
       "/U cs .5 /P scn 0 0 10 20 re f .5 g 10 0 10 20 re f",
       {streamOf("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10/Resources<<>>",
                 fillAll)},
       0xBCBCBC,
       0xBCBCBC},
      {"a bad key costs only itself",
       "/ExtGState<</G<</ML 0/ca .5/BM[/Foo/Multiply]>>>>",
       "1 0 0 rg 0 0 10 20 re f /G gs 0 1 0 rg" + fillAll,
       {},
       0x800000,
       0x80FF80,
       {err::numberOutOfRange}},
      {"transfer",
       "/ExtGState<</G<</TR<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>>>>>",
       "/G gs 1 1 0 rg" + fillAll,
       {},
       blue,
       blue},
  };
  for (const PaintingCase& test : cases) check(test);
}

TEST(ColorPainting, OnlyTheFirstOutputIntentOfAStandardCounts) {
  // A gamma of 1 makes the profile linear, so .5 comes out as BC through it and as 80 without it.
  // The pixels thus tell whether the profile was used.
  const CQELColorProfile linear =
      QELNewRGBProfile({{0.9505f, 1, 1.089f},
                        {},
                        {0.4124f, 0.2126f, 0.0193f, 0.3576f, 0.7152f, 0.1192f, 0.1805f, 0.0722f, 0.9505f},
                        {1, 1, 1}});
  const std::string profile = streamOf("/N 3", {linear->data().begin(), linear->data().end()});
  // The left half is painted in DeviceRGB, the right half in DeviceGray. A profile of three
  // components can only stand for the first, so the right half stays 808080 in every case.
  const std::string content = ".5 .5 .5 rg 0 0 10 20 re f .5 g 10 0 10 20 re f";
  const std::string intent = "<</S/GTS_PDFA/DestOutputProfile 11 0 R>>";
  // The intent of another standard comes first in the array and must be passed over, not taken for
  // the one that counts.
  for (const std::string name : {"GTS_PDFX", "GTS_PDFA", "GTS_PDFA1"})
    check({name.c_str(),
           "",
           content,
           {profile},
           0xBCBCBC,
           0x808080,
           {},
           "/OutputIntents[<</S/Other>><</S/" + name + "/DestOutputProfile 11 0 R>>]"});
  // The first intent has no profile. The one after it does, but is not used in its place, so both
  // halves keep their device colors.
  check({"behind one that yields nothing",
         "",
         content,
         {profile},
         0x808080,
         0x808080,
         {},
         "/OutputIntents[<</S/GTS_PDFX>>" + intent + "]"});
  // This preference outlasts the test, so it is switched back on below. The checks in between do
  // not leave the test when they fail.
  PDPrefSetUseOutputIntents(false);
  check({"turned off", "", content, {profile}, 0x808080, 0x808080, {}, "/OutputIntents[" + intent + "]"});
  PDPrefSetUseOutputIntents(true);
}

// The first cs reports the Lab space without a white point and then the function that is only a
// name. The second cs repeats just the error that made the space unusable: three faults in all,
// where a second reading would give four.
TEST(ColorPainting, ADamagedResourceIsReadOnceInARun) {
  /* The first fault is forgiven, the second is not. */
  check({"",
         "/ColorSpace<</C[/Separation/Ink[/Lab<<>>]/Other]>>",
         "/C cs /C cs",
         {},
         white,
         white,
         {err::expectedArray, err::invalidFunction, err::invalidFunction}});
}

TEST(ColorPainting, PreferredColorsReplaceThePaperAndBlackLines) {
  // A white area over the whole page, a black line around x = .1 and a red line around x = .9,
  // each .2 wide, on a page that measures 1 by 1.
  const std::string content = "1 g 0 0 1 1 re f .2 w 0 G .1 0 m .1 1 l S 1 0 0 RG .9 0 m .9 1 l S";
  for (const bool allColors : {false, true}) {
    ImagePage page({"null"}, content);
    page.draw({0, 0, ImagePage::size, ImagePage::size}, [&](IPMachine& machine) {
      // Blue is the color for the paper and green the one for lines. The second value decides
      // whether lines that are not black are replaced too.
      machine.drawingContext.replacement = {true, allColors, true, {0, 0, 1}, {0, 1, 0}};
      machine.drawingContext.deviceBounds = {0, 0, ImagePage::size, ImagePage::size};
    });
    page.expectNear(10, 10, blue);
    page.expectNear(2, 10, green);
    // The red line is the only one of the three places that depends on allColors.
    page.expectNear(18, 10, allColors ? green : red);
  }
}

// A pattern is anchored to the page or form whose resources it belongs to, not to the matrix in
// force when it is painted. On the page, a cm of 5 leaves x = 2 red. In a form moved by 5, x = 2
// is at 7 in its cell and white, while x = 17 is at 2 and red.
TEST(ColorPainting, PatternsAndShadings) {
  // P is the first object of a case. C has a base space, which an uncolored pattern needs to be
  // given its color; plain /Pattern has none.
  const std::string pattern = "/Pattern<</P 11 0 R>>/ColorSpace<</C[/Pattern/DeviceRGB]>>";
  const std::string colored = tiling("/PaintType 1/Resources<<>>", "1 0 0 rg");
  // The cells without a seam are 5 pixels wide and start at 2.5, so their edges cross both tested
  // pixels. The mesh looks its indexes up at the corners and blends the colors: at 2.5 of 20 it is
  // one eighth of the way from red to blue, DF0020. Blending the indexes would pass through green.
  // In the last case the first sh covers -5 to 5 and is blue at 2.5, where its axis is at .75; the
  // second starts at 10 and is red at 17.5, at .375.
  const PaintingCase cases[] = {
      {"fixed to the page",
       pattern,
       "1 0 0 1 5 0 cm /Pattern cs /P scn -5 0 20 20 re f",
       {colored},
       red,
       white},
      {"fixed to its form",
       "/XObject<</F 12 0 R>>",
       "/F Do",
       {colored, streamOf("/Subtype/Form/BBox[-5 0 15 20]/Matrix[1 0 0 1 5 0]/Resources<<" + pattern + ">>",
                          "/Pattern cs /P scn -5 0 20 20 re f")},
       white,
       red},
      {"uncolored, in two colors",
       pattern,
       "/C cs /C CS 0 1 0 /P scn 0 0 1 /P SCN 0 0 10 20 re f 20 w 20 0 m 20 20 l S",
       {tiling("/PaintType 2/Resources<<>>", "1 0 0 rg 5 0 5 10 re f")},
       green,
       blue,
       {err::colorNotPermitted}},
      {"cells far from the origin, finer than pixels",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[90 90 92 92]/XStep 2/YStep 2/Matrix[.3 0 0 .3 "
                 "0 0]/Resources<<>>",
                 "90 90 1 2 re f")},
       0x808080,
       0x808080},
      {"no seam between cells",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {tiling("/PaintType 1/Resources<<>>/Matrix[.5 0 0 .5 2.5 .5]", "0 0 10 10 re f")},
       black,
       black},
      {"a box far larger than the step",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 900 900]/XStep 10/YStep 10/Resources<<>>",
                 "500 500 5 10 re f")},
       black,
       white},
      {"the box cuts the background too",
       "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[8 0 9 0]/BBox[0 0 "
       "12 20]"
       "/Background[0 1 0]/Function " +
           redToBlue + ">>>>>>",
       "/Pattern cs /P scn" + fillAll,
       {},
       green,
       white},
      {"a mesh of indexes, cut by its box",
       "/Shading<</S 11 0 R>>",
       "/S sh",
       {streamOf("/ShadingType 5/VerticesPerRow 2/BitsPerCoordinate 8/BitsPerComponent 8/BBox[0 0 12 20]"
                 "/ColorSpace[/Indexed/DeviceRGB 2<FF0000 00FF00 0000FF>]/Decode[0 20 0 20 0 "
                 "255]/Filter/ASCIIHexDecode",
                 "000000 FF0002 00FF00 FFFF02>")},
       0xDF0020,
       white},
      /* Folded along the diagonal from [0][0] to [3][3], so that the red corner lies below a blue one. */
      {"a folded patch",
       "/Shading<</S 11 0 R>>",
       "/S sh",
       {streamOf("/ShadingType 7/BitsPerFlag 8/BitsPerCoordinate 8/BitsPerComponent 8/BBox[12 0 20 20]"
                 "/ColorSpace/DeviceRGB/Decode[-10 30 -10 30 0 1 0 1 0 1]/Filter/ASCIIHexDecode",
                 "00 4040 4055 6A6A BF80 6A95 40AA 40BF 40AA 6A95 BF80 6A6A 4055 236A 3280 2395 3280"
                 "0000FF 0000FF 0000FF FF0000>")},
       white,
       0x0000FF},
      {"uncolored without a base",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {tiling("/PaintType 2/Resources<<>>", "")},
       white,
       white,
       {err::badColorSpace}},
      {"uses itself",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {tiling("/PaintType 1/Resources<<" + pattern + ">>", "/Pattern cs /P scn 0 g")},
       black,
       white,
       {err::badNestedContent}},
      {"shading pattern",
       pattern,
       "/Pattern cs /P scn" + fillAll,
       {"<</PatternType 2/Matrix[-1 0 0 1 20 0]/Shading " + axial + ">>"},
       blue,
       red},
      {"sh under two matrices",
       "/Shading<</S 11 0 R>>",
       "q .5 0 0 1 -5 0 cm /S sh Q 1 0 0 1 10 0 cm /S sh",
       {axial},
       blue,
       red},
  };
  // A pattern that sets a forbidden color is used twice in its case but reports one fault, which
  // the comparison of the lists in check would notice.
  for (const PaintingCase& test : cases) check(test);
}

/* Few zooms make the period of a hatching a number of whole pixels. */
TEST(ColorPainting, LinesOfAPatternAreAlikeAtEveryZoom) {
  // A line is as wide as its units scaled to pixels, but has at least the ink of leastPixels. A
  // width of 0 means one pixel at any zoom, and the very thin line keeps a quarter of a pixel.
  const struct {
    const char* width;
    double leastPixels, unitsWide;
  } cases[] = {{"1 w", 0, 1}, {"0 w", 1, 0}, {".01 w", 0.25, 0}};
  for (const auto& test : cases) {
    DrawnPage page(
        "/Pattern cs /P scn" + fillAll, "/Pattern<</P 11 0 R>>",
        {streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 4 4]/XStep 4/YStep 4/Resources<<>>",
                  std::string(test.width) + " 2 0 m 2 4 l S")});
    // The period of 4 units is a fifth of the picture: 4 pixels at size 20, but 4.6 at size 23, so
    // lines fall on different fractions of a pixel.
    for (int size = 20; size < 60; size += 3) {
      const Picture picture = page.draw(size);
      // For the line of 1 unit this is 1 pixel at size 20 and 2.5 at size 50.
      const double expected = std::max(test.leastPixels, test.unitsWide * size / 20);
      for (int line = 0; line < 5; ++line) {
        double ink = 0;
        // Adds up the darkness of one period in the first row, which is enough because the lines
        // are vertical. Each line stands in the middle of its fifth, so the rounded borders do not
        // cut it: at size 23 the first sum takes the pixels 0 to 3 and the line is centered at
        // 2.3.
        for (int x = line * size / 5; x < (line + 1) * size / 5; ++x)
          ink += (255 - picture.pixels[x]) / 255.0;
        EXPECT_NEAR(ink, expected, 0.1 * expected) << test.width << ", " << size << ", " << line;
      }
    }
  }
}

/* Of the black and the other inks that make a gray, each could give way to the others too soon. */
TEST(ColorPainting, ADarkerVeilGivesADarkerColorInInks) {
  // A middle gray fills the page first, and what follows /A gs is half opaque, so each strip is a
  // veil over the same ground.
  std::string veils = ".5 g" + fillAll + " /A gs ";
  for (int n = 0; n < 10; ++n) {
    // The grays go from .5 down to .05 in steps of .05, as strips 2 units wide from left to right.
    // They are given as RGB, so they have to be turned into inks inside the group.
    const std::string gray = std::to_string(0.5 - 0.05 * n) + " ";
    veils += gray + gray + gray + "rg " + std::to_string(2 * n) + " 0 2 20 re f ";
  }
  // The isolated group has the space DeviceCMYK, so the veils are blended as inks and only the
  // result becomes a gray of the picture.
  const Picture picture =
      DrawnPage("/X Do", "/XObject<</X 11 0 R>>",
                {streamOf("/Subtype/Form/BBox[0 0 20 20]/Group<</S/Transparency/I true/CS/DeviceCMYK>>"
                          "/Resources<</ExtGState<</A<</ca .5>>>>>>",
                          veils)})
          .draw();
  // Compares the middle of each strip with the middle of the strip to its left, starting with 3
  // against 1.
  for (int x = 3; x < 20; x += 2) EXPECT_LT(picture.at(x, 10), picture.at(x - 2, 10)) << x;
}

TEST(ColorPainting, DenseHatchingStaysLightAtLowZoom) {
  DrawnPage page(
      "/Pattern cs /P scn" + fillAll, "/Pattern<</P 11 0 R>>",
      {streamOf("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 2 2]/XStep 2/YStep 2/Resources<<>>",
                "0 w 0 0 m 2 2 l S")});
  // The lines are 2 units apart, which is a single pixel at size 10. If each were drawn a full
  // pixel wide there, the page would turn black.
  for (const int size : {10, 20, 25}) {
    const Picture picture = page.draw(size);
    // The darkest pixel must not be near black, and by the next line it must not be near white
    // either, so the hatching may not vanish.
    EXPECT_GT(*std::min_element(picture.pixels.begin(), picture.pixels.end()), 120) << size;
    EXPECT_LT(*std::min_element(picture.pixels.begin(), picture.pixels.end()), 245) << size;
  }
}

/* Smooth functions are interpolated between some of the pixels, and the others evaluated in batches. */
TEST(ColorPainting, FunctionShadingsHaveTheColorsOfTheirFunctions) {
  constexpr int size = ImagePage::size;
  // The first program gives .2xy, .1y and the sine of 300x degrees, which the range cuts to 0 from
  // x = .6 on. The second changes color abruptly between twenty bands and at x = .5, where
  // interpolation would blur the edge. The third is linear in x and y.
  for (const char* program : {"{2 copy mul .2 mul 3 1 roll .1 mul exch 300 mul sin}",
                              "{20 mul cvi 2 mod 0 eq {dup 0} {dup .5 gt {1 1} {0 1 index} ifelse} ifelse}",
                              "{.2 mul exch .1 mul .5}",
                              /* between equal colors: a wave and a valley */
                              "{pop dup 900 mul sin .5 mul .5 add exch .6 sub abs .5}"}) {
    SCOPED_TRACE(program);
    ImagePage page({streamOf("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", program)}, "/S sh",
                   "/Shading<</S<</ShadingType 1/ColorSpace/DeviceRGB/Function 11 0 R>>>>");
    // The second part starts away from the corner of the page and leaves out its edges. A pixel
    // must have the same color whichever part is drawn.
    for (const qel::IntRect& part : {qel::IntRect{0, 0, size, size}, qel::IntRect{3, 5, 14, 17}}) {
      page.draw(part);
      for (int y = part.y0; y < part.y1; ++y)
        for (int x = part.x0; x < part.x1; ++x) {
          // The middle of the pixel in the domain from 0 to 1. Rows count downwards and the page
          // upwards, hence the 1 minus y.
          const float point[] = {(x + 0.5f) / size, 1 - (y + 0.5f) / size};
          float rgb[3];
          // The function is evaluated on its own for each pixel, which gives the color that the
          // shading has to come close to.
          PDApplyFunction(page.doc.object(11), point, rgb);
          // The range of the function keeps the values within 0 to 1, so the rounded result fits a
          // byte.
          const auto byte = [&](int c) { return static_cast<uint32_t>(rgb[c] * 255 + 0.5f); };
          /* Cells that reach beyond the domain have corners whose inputs were clipped. */
          page.expectNear(x, y, byte(0) << 16 | byte(1) << 8 | byte(2), 6);
        }
    }
  }
}

// Without BC the backdrop of a luminosity mask is black, so nothing is painted outside the group.
// With BC white it is the other way round: the area outside shows red, and the black group hides
// it inside. An alpha mask needs no color space, while a luminosity mask without one is reported
// and still applied.
TEST(ColorPainting, SoftMasks) {
  // Object 11 is the group of the mask. N takes the mask away again and M multiplies. The result
  // is a piece of a resource dictionary, so a case can append more categories to it.
  const auto mask = [](const std::string& entries) {
    return "/ExtGState<</G<</SMask<</G 11 0 R" + entries + ">>>>/N<</SMask/None>>/M<</BM/Multiply>>>>";
  };
  // Red over the whole page, so a pixel shows the mask directly: red where it is 1, white where it
  // is 0.
  const std::string masked = "1 0 0 rg /G gs" + fillAll;
  // Half black ink has a luminosity of .5 and gives FF8080; a gray of .25 gives FFBFBF, whether it
  // is written as RGB or calibrated, since 255 * .75 = 191. A group without a color of its own
  // takes the white that was current at gs, not the red set later. In the case with cm after gs
  // the mask does not move along, so the left half stays painted.
  const PaintingCase cases[] = {
      {"luminosity", mask("/S/Luminosity"), masked, {group("/CS/DeviceGray", "1 g" + fillAll)}, red, white},
      {"in inks",
       mask("/S/Luminosity"),
       masked,
       {group("/CS/DeviceCMYK", "0 0 0 .5 k" + fillAll)},
       0xFF8080,
       white},
      {"RGB colors among inks",
       mask("/S/Luminosity"),
       masked,
       {group("/CS/DeviceCMYK", ".25 .25 .25 rg" + fillAll)},
       0xFFBFBF,
       white},
      {"calibrated colors among inks",
       mask("/S/Luminosity") + "/ColorSpace<</C[/CalRGB<</WhitePoint[.95 1 1.09]/Gamma[2.2 2.2 2.2]>>]>>",
       masked,
       {group("/CS/DeviceCMYK", "/C cs .25 .25 .25 sc" + fillAll)},
       0xFFBFBF,
       white},
      {"black ink masks completely",
       mask("/S/Luminosity"),
       masked,
       {group("/CS/DeviceRGB", "0 0 0 1 k" + fillAll)},
       white,
       white},
      {"backdrop",
       mask("/S/Luminosity/BC[1 1 1]"),
       masked,
       {group("/CS/DeviceRGB", "0 g" + fillAll)},
       white,
       red},
      {"blending inside does not see the backdrop",
       mask("/S/Luminosity"),
       masked,
       {group("/CS/DeviceGray", "/M gs 1 g" + fillAll)},
       red,
       white},
      {"the group starts in the current color",
       mask("/S/Luminosity"),
       "1 g /G gs 1 0 0 rg" + fillAll,
       {group("/CS/DeviceGray", fillAll)},
       red,
       white},
      {"a pattern is no such color: stroking",
       mask("/S/Luminosity") + "/Pattern<</P 12 0 R>>",
       "/Pattern CS /P SCN 1 g /G gs 1 0 0 rg" + fillAll,
       {group("/CS/DeviceGray", fillAll + " 0 0 20 20 re S"), tiling("/PaintType 1/Resources<<>>", "")},
       red,
       white},
      {"a pattern is no such color: filling",
       mask("/S/Luminosity") + "/Pattern<</P 12 0 R>>",
       "/Pattern cs /P scn 1 G /G gs 1 0 0 rg" + fillAll,
       {group("/CS/DeviceGray", "0 0 1 1 re f 20 w 0 0 m 0 20 l S"),
        tiling("/PaintType 1/Resources<<>>", "")},
       red,
       white},
      {"no subtype, a bad transfer function and a long backdrop",
       mask("/TR/Other/BC[1 1 1]"),
       masked,
       {group("/CS/DeviceGray", "0 g" + fillAll)},
       white,
       red,
       {err::expectedName, err::invalidFunction, err::arrayBounds2}},
      {"alpha", mask("/S/Alpha"), masked, {group("", fillAll)}, red, white},
      {"stays where gs put it",
       mask("/S/Alpha"),
       "/G gs 1 0 0 1 10 0 cm -10 0 20 20 re f",
       {group("", fillAll)},
       black,
       white},
      {"removed", mask("/S/Alpha"), "/G gs /N gs" + fillAll, {group("", "")}, black, black},
      {"without a space",
       mask("/S/Luminosity"),
       masked,
       {group("", "1 g" + fillAll)},
       red,
       white,
       {err::invalidSoftMask}},
      {"applies itself",
       mask("/S/Alpha"),
       masked,
       {group("", "/G gs" + fillAll)},
       red,
       white,
       {err::badNestedContent}},
  };
  for (const PaintingCase& test : cases) check(test);
}

// These faults make the whole resource unreadable when it is read directly, whereas a page that
// uses gs goes on with the keys that are good.
TEST(ExtGStates, RefuseWhatIsNotValid) {
  // A bad TR2 is refused although the TR beside it is valid. One halftone names itself as its
  // default, which must end in an error and not in endless reading. The last one has samples of 16
  // bits, so 2 by 1 of them need 4 bytes and the stream has 3.
  expectRefused<Resource<EGState>>({
      {err::wrongOperandType, {"<</Type/Font>>"}},
      {err::invalidDash, {"<</D[[0 0]0]>>"}},
      {err::numberOutOfRange, {"<</LC 3>>"}},
      {err::numberOutOfRange, {"<</FL 100.5>>"}},
      {err::numberOutOfRange, {"<</Font[null 0]>>"}},
      {err::arrayLengthOutOfRange, {"<</TR2[/Identity]/TR/Identity>>"}},
      {err::invalidFunction, {"<</TR<</FunctionType 2/Domain[0 2]/N 1>>>>"}},
      {err::invalidHalftone, {"<</HT/Fine>>"}},
      {err::wrongOperandType, {"<</HT 11 0 R>>", "<</HalftoneType 5/Default 11 0 R>>"}},
      {err::invalidHalftone, {"<</HT 11 0 R>>", streamOf("/HalftoneType 16/Width 2/Height 1", "abc")}},
  });
}

TEST(ExtGStates, ClampWhatThePortMustNotSeeAndKeepHalftones) {
  const ObjectsDoc doc(
      {"<</OP true/LJ 7/CA 3/HT<</HalftoneType 5/HalftoneName(Set)/Default/Default/Cyan"
       "<</HalftoneType 1/Frequency 60/Angle 15/SpotFunction/Round>>>>>>"});
  const Resource<EGState> state(doc.object());
  // OP alone sets the overprint of filling as well, but the state still knows that op was not
  // given.
  EXPECT_TRUE(state->values.fill.overprint && !state->has(EGState::fillOverprint));
  // Join 7 ends at the highest valid one, bevel, and the alpha of 3 at 1.
  EXPECT_EQ(state->values.lineJoin, graphics::LineJoin::bevel);
  EXPECT_EQ(state->values.stroke.alpha, 1);
  const qel::Halftone& halftone = *state->values.halftone->halftone;
  EXPECT_STREQ(halftone.halftoneName.text(), "Set");
  // The default is a mere name here, so its frequency is 40 and not the 60 that belongs to Cyan.
  EXPECT_EQ(halftone.standard->frequency, 40);
  ASSERT_EQ(halftone.colorants.size(), 1u);
  EXPECT_STREQ(halftone.colorants[0].second->name.text(), "Round");
}

// The data are 12 bytes. With a function a vertex takes 3 of them, for x, y and one parameter, so
// they make four vertices.
std::string mesh(const std::string& entries) {
  return streamOf("/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8" + entries, "abcdefghijkl");
}

TEST(Shadings, RefuseWhatIsNotValid) {
  // The function yields three components where DeviceCMYK needs four, and a radius may not be
  // negative. The mesh of type 4 has no function and so needs a Decode of ten numbers, two each
  // for x, y and three colors, but has six. A lattice needs at least two vertices in a row.
  expectRefused<Resource<ShadingDict>>({
      {err::wrongOperandType, {"<</ShadingType 10>>"}},
      {err::invalidShading, {"<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 1 1]>>"}},
      {err::invalidShading,
       {"<</ShadingType 2/ColorSpace/DeviceCMYK/Coords[0 0 1 1]/Function " + redToBlue + ">>"}},
      {err::invalidShading,
       {"<</ShadingType 3/ColorSpace/DeviceRGB/Coords[0 0 -1 0 0 1]/Function " + redToBlue + ">>"}},
      {err::wrongOperandType, {mesh("/ShadingType 4/BitsPerFlag 8/Decode[0 1 0 1 0 1]")}},
      {err::numberOutOfRange,
       {mesh("/ShadingType 5/VerticesPerRow 1/Decode[0 1 0 1 0 1]/Function " + redToBlue)}},
  });
}

TEST(Shadings, AreClippedAndWrittenBack) {
  const ObjectsDoc doc(
      {"<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 0 50]/BBox[0 0 9 99]/Background[1 0 0]/Function " +
           redToBlue + ">>",
       mesh("/ShadingType 5/VerticesPerRow 2/Decode[0 1 0 2 0 3]/Function " + redToBlue)});
  const TAVRef<qel::Shading> paint = Resource<ShadingDict>(doc.object(10))->paint;
  // An unbounded clip changes nothing, so the same object comes back and not a copy.
  EXPECT_EQ(ClipShadingServer(paint, unboundedRect, true), CQELPaint(paint));
  const CQELPaint clipped = ClipShadingServer(paint, {5, 5, 20, 20}, false);
  // A clipped paint still leads back to the one it was made from.
  EXPECT_EQ(originalPaint(*clipped), paint.get());
  // Writes the clipped paint as an object of the document and reads it again, so the checks below
  // cover both directions.
  const Resource<ShadingDict> written(QELShadeToKelShading(doc.kel(), clipped));
  const auto& shading = dynamic_cast<const qel::AxialShading&>(*written->paint);
  // The box is the intersection of [0 0 9 99] with the clip: 9 comes from the shading, the other
  // three sides from the clip.
  EXPECT_EQ(shading.parts.box, (qel::Rect{5, 5, 9, 20}));
  // The source has a background and no Extend, the result no background and an extended start. Red
  // is both the background and the color at the start of the axis; the end at y = 50 lies beyond
  // the clip, which stops at 20.
  EXPECT_TRUE(shading.parts.background.empty() && shading.axis.extendStart && !shading.axis.extendEnd);

  const Resource<ShadingDict> lattice(
      QELShadeToKelShading(doc.kel(), Resource<ShadingDict>(doc.object(11))->paint));
  const qel::MeshSource& source = dynamic_cast<const qel::MeshShading&>(*lattice->paint).source;
  // One interval, the last pair of Decode, because the function takes a single parameter and not
  // three color components.
  EXPECT_EQ(source.colors, (std::vector<qel::Interval>{{0, 3}}));
  // Two rows of two vertices with 3 bytes each, so no vertex is lost or added on the way.
  EXPECT_EQ(source.data.size(), 12u);
}

}  // namespace
}  // namespace tovk
