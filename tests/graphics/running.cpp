/* The machine: state, paths, forms, marked content, and what keeps hostile content in bounds. */
#include <zlib.h>

#include "drawn_page.h"
#include "graphics/drawing/page_run.h"
#include "graphics/interpreter/print_port.h"
#include "graphics/resources/form.h"
#include "platform/values/values.h"

namespace tovk {
namespace {

// The objects a case supplies are numbered from 11 upwards, so X is the first of them.
const std::string formX = "/XObject<</X 11 0 R>>";
// Fills and strokes alike: black on white then gives 128, and 64 where two marks are blended one
// after the other.
const std::string halfAlpha = "/ExtGState<</A<</ca .5/CA .5>>>>";
const std::string hiddenLayer = "<</Type/OCG/Name(off)>>";

// A row gives name and content, the gray due in the left and in the right half, then faults,
// resources and objects. 0 is black, 255 bare paper. After a faulty operator the rest of the
// content still runs.
TEST(Running, StateAndPaths) {
  // Some rows turn on numbers. The path at x 5 is stroked 30 wide, so both halves go black, and
  // only then becomes a clip without area that swallows the white fill. A width of .01 is drawn as
  // a pixel but must stay .01 in the state: scaled by 100, the second line is one unit wide at x
  // 16.3, whereas a stored 1 would blacken the page. The width -10 counts as 10, so the line at x
  // 12 covers 7 to 17.
  expectHalves({
      {"a Q too many", ".5 g Q" + fillLeft, 128, 255, {err::invalidRestore}},
      {"a singular matrix", "q 1 0 0 0 0 0 cm" + fillLeft + "Q" + fillRight, 255, 0, {err::wrongOperandType}},
      {"clip, and its end", "q 0 0 10 20 re W n 0 0 20 20 re f Q .5 g" + fillRight, 0, 128},
      {"painted before it clips", "30 w 5 0 m 5 20 l W S 1 g" + fillRight, 0, 0},
      {"a clip without a path", "W n" + fillLeft + fillRight, 0, 0},
      {"a point has no square caps", "2 J 8 w 5 10 m 5 10 l S 1 J 15 10 m 15 10 l S", 255, 0},
      {"even-odd", "0 0 20 20 re 10 0 10 20 re f*", 0, 255},
      {"a thin rule does not vanish", "5 0 .01 20 re f", 0, 255},
      {"a widened hairline leaves the width alone",
       "q .01 w 5.5 0 m 5.5 20 l S 100 0 0 100 0 0 cm .163 0 m .163 1 l S Q", 0, 255},
      {"a line width loses its sign", "2 w -10 w 12 0 m 12 20 l S", 255, 0},
      {"a hidden layer in a soft mask",
       "/G gs 0 0 20 20 re f",
       0,
       255,
       {},
       "/ExtGState<</G<</SMask<</S/Luminosity/G 11 0 R>>>>>>",
       {formOf("1 g" + fillLeft + "/OC/L BDC" + fillRight + "EMC",
               "/Group<</S/Transparency/CS/DeviceGray>>/Resources<</Properties<</L 12 0 R>>>>"),
        hiddenLayer}},
      {"fill and stroke count as one", "/A gs 4 w 5 -5 20 30 re B", 128, 128, {}, halfAlpha},
      {"more saves than the stack takes",
       ".5 g " + repeated("q ", limits::savedStates) + "1 g " + repeated("Q ", limits::savedStates) +
           fillLeft,
       128,
       255,
       {err::tooComplex, err::tooComplex}},
  });
}

/* A scanner cannot read a QR code with white lines between its modules. */
TEST(Running, SmallSquaresTouch) {
  std::string modules;
  for (int i = 0; i < 64; ++i)
    modules += std::to_string(i % 8 * 2.5) + " " + std::to_string(i / 8 * 2.5) + " 2.5 2.5 re f ";
  // A square is 1.25, 2.5, 3.25 or 4.5 pixels wide here, so edges fall inside pixels. Two squares
  // that each cover half of a pixel, blended one after the other, would leave a quarter of the
  // white, about 64.
  for (int size : {10, 20, 26, 36}) {
    const Picture picture = DrawnPage(modules).draw(size);
    for (const uint8_t pixel : picture.pixels) EXPECT_LT(pixel, 3) << size;
  }
}

/* As in a heat map. Cells lie a fiftieth of a unit apart, since producers round coordinates; transparent ones
 * would show where they overlap. */
TEST(Running, ColoredCellsTouch) {
  // Writes the pattern once for each of 64 cells, with x and y replaced by the near corner, X and
  // Y by the far one and s by the size. Other characters are copied, so an operator such as gs
  // cannot stand in a pattern and goes in front of the grid.
  const auto grid = [](const std::string& pattern, double place, double size) {
    std::string cells;
    for (int n = 0; n < 64; ++n) {
      const double x = n % 8 * 2.5 + place, y = n / 8 * 2.5 + place;
      for (const char c : pattern) switch (c) {
          case 'x': cells += std::to_string(x); break;
          case 'X': cells += std::to_string(x + size); break;
          case 'y': cells += std::to_string(y); break;
          case 'Y': cells += std::to_string(y + size); break;
          case 's': cells += std::to_string(size); break;
          default: cells += c;
        }
    }
    return cells;
  };
  const std::string byLines = "x y m x y m x Y l X Y l X y l h X Y m ";
  // Opaque cells give the plain 128 of .5 g. At half alpha that becomes 191, midway to the white
  // paper; a strip painted twice would fall to about 160, and a gap would be lighter.
  const struct {
    const char* name;
    std::string content;
    int gray;
  } cases[] = {{"rectangles", grid("x y s s re f ", -0.01, 2.48), 128},
               {"lines", grid(byLines + "f ", -0.01, 2.48), 128},
               {"clips", grid("q " + byLines + "W n 0 0 20 20 re f Q ", 0, 2.5), 128},
               {"turned", "0 1 -1 0 20 0 cm " + grid("x y s s re f ", 0, 2.5), 128},
               {"transparent", "/A gs " + grid("x y s s re f ", 0, 2.5), 191}};
  for (const auto& test : cases)
    for (const int size : {20, 26, 36}) {
      DrawnPage page(".5 g " + test.content, "/ExtGState<</A<</ca .5>>>>");
      for (const int pixel : page.draw(size).pixels)
        ASSERT_NEAR(pixel, test.gray, 1) << test.name << ", " << size;
    }
}

/* Lines of tables are often the ground that shows between the cells. */
TEST(Running, NarrowGapsBetweenCellsStayOpen) {
  // The gaps of 0.7 units are 0.7, 0.91 and 1.26 pixels wide at the three sizes, so even one
  // narrower than a pixel must survive.
  constexpr double pitch = 2.9, width = 2.2;
  std::string cells = ".5 g ";
  for (int n = 0; n < 49; ++n)
    cells += std::to_string(n % 7 * pitch) + " " + std::to_string(n / 7 * pitch) + " 2.2 2.2 re f ";
  DrawnPage page(cells);
  for (const int size : {20, 26, 36}) {
    const Picture picture = page.draw(size);
    const double scale = size / 20.0;
    const uint8_t* row = &picture.pixels[size * static_cast<int>((20 - width / 2) * scale)];
    for (int n = 0; n < 6; ++n) {
      // The range takes in each pixel the gap touches: at size 20 the first gap, 2.2 to 2.9, lies
      // in pixel 2 alone. Cells are 128, so more than 160 means that about a quarter of the
      // lightest pixel is open.
      const double left = (n * pitch + width) * scale, right = (n + 1) * pitch * scale;
      EXPECT_GT(*std::max_element(row + static_cast<int>(left), row + static_cast<int>(std::ceil(right))),
                160)
          << size << ", " << n;
    }
  }
}

/* One unit lies between the cells: the line of a table, or a rounding error of coordinates in 300 dots an
 * inch. */
TEST(Running, ThinLinesBetweenWideCellsStayOpen) {
  // At scale .8 the first cell ends at 12 * .8 = 9.6 and the next starts at 10.4. The gap is split
  // between columns 9 and 10, so they are added: true coverage gives 0.8 * 255 = 204.
  const Picture line = DrawnPage(".8 0 0 .8 0 0 cm -88 0 100 25 re f 13 0 100 25 re f").draw();
  EXPECT_GT(line.at(9, 10) + line.at(10, 10), 150);
  // At scale .24 the gap runs from 10.08 to 10.32. It counts as rounding and has to close
  // completely.
  const Picture seam = DrawnPage(".24 0 0 .24 0 0 cm -58 0 100 99 re f 43 0 100 99 re f").draw();
  EXPECT_EQ(seam.at(10, 10), 0);
}

TEST(Running, BarsOfAChartStandOnOneLine) {
  // The base at 3.4 lies inside a row of pixels. It has to come out alike for bars of different
  // heights, even for one that runs off the page.
  const Picture picture = DrawnPage("0 3.4 5 8 re f 5 3.4 5 8 re f 10 3.4 5 15 re f 15 3.4 5 4 re f").draw();
  for (const int bar : {1, 2, 3}) EXPECT_EQ(picture.at(5 * bar + 2, 4), picture.at(2, 4)) << bar;
  const Picture narrow = DrawnPage(".5 g 2 3.4 3 5 re f 5 3.4 3 30 re f 8 3.4 3 7 re f").draw();
  for (const int bar : {1, 2}) EXPECT_EQ(narrow.at(3 * bar + 3, 4), narrow.at(3, 4)) << bar;
  const Picture stacked = DrawnPage("0 3 5 4.4 re f 5 3 5 6 re f 0 7.4 5 5 re f 5 9 5 5 re f").draw();
  EXPECT_EQ(stacked.at(2, 8), 0);
  // Both gray boxes start 0.4 above a whole unit, but the lower one shares its base with the black
  // axis. That neighbor must not change its edge.
  const Picture axis = DrawnPage("4 2.4 1 16 re f .5 g 5 2.4 12 5 re f 5 10.4 12 5 re f").draw();
  EXPECT_EQ(axis.at(9, 3), axis.at(9, 11));
}

/* Where the stroke covers the fill, nothing of the fill shows. */
TEST(Running, FillAndStrokeCountAsOne) {
  const std::string gray = formOf(".5 g 0 0 20 20 re f", "/Group<</S/Transparency/CS/DeviceGray>>");
  for (const std::string mark : {"4 w 5 -5 20 30 re B", "BT/H 40 Tf 2 Tr 30 w(I)Tj ET"})
    for (const std::string state : {"/ca .5/CA .5", "/ca .5/CA .5/OP true", "/ca .5/CA .5/AIS true",
                                    "/SMask<</S/Luminosity/G 11 0 R>>", "/ca .2/CA .5"}) {
      // Each state halves the black of the stroke, by alpha or by a mask of gray .5, so 128 is
      // due. Fill and stroke blended in turn would give 64, or about 102 with the fill alpha of
      // .2.
      DrawnPage page("/A gs " + mark, "/ExtGState<</A<<" + state + ">>>>", {gray});
      EXPECT_NEAR(page.draw().at(5, 10), 128, 2) << mark << state;
    }
}

TEST(Running, SquaresTouchEachOtherAndDotsDoNotVanish) {
  const auto square = [](double x, double y, double size, bool stroked) {
    const auto text = [](double number) { return std::to_string(number) + " "; };
    if (!stroked) return text(x) + text(y) + text(size) + text(size) + "re f ";
    return text(size) + "w " + text(x + size / 2) + text(y) + "m " + text(x + size / 2) + text(y + size) +
           "l S ";
  };
  for (const bool stroked : {false, true}) {
    SCOPED_TRACE(stroked ? "stroked" : "filled");
    std::string modules; /* as in a QR code, which must stay readable */
    // 15 squares of 1.4 reach 21 units, past the edge of the page, so a light pixel can only come
    // from a seam.
    for (int n = 0; n < 225; ++n) modules += square(n % 15 * 1.4, n / 15 * 1.4, 1.4, stroked);
    const Picture code = DrawnPage(modules).draw();
    EXPECT_LT(*std::max_element(code.pixels.begin(), code.pixels.end()), 128);
    // The steps take the dot across pixel borders. At 5.7 it is split evenly between four pixels,
    // 0.09 each, and plain coverage would leave them at 232, just too faint for the limit of 230.
    for (double place = 5; place < 6; place += 0.1) {
      const Picture dot = DrawnPage(square(place, place, 0.6, stroked)).draw();
      EXPECT_LT(*std::min_element(dot.pixels.begin(), dot.pixels.end()), 230) << place;
    }
  }
  for (double place = 5; place < 6; place += 0.1) {
    const std::string both = std::to_string(place) + " ";
    const Picture outline = DrawnPage(both + both + ".6 .6 re S").draw();
    EXPECT_LT(*std::min_element(outline.pixels.begin(), outline.pixels.end()), 128) << place;
  }
}

/* As in a bar code of several rows. */
TEST(Running, BlocksInStretchedSpacesTouchEachOther) {
  // Blocks are 1.4 by 2.8 units; 15 columns and 8 rows reach past the page, so it has to be dark
  // all over. No width is set, so the default of 1 makes each line fill its block.
  std::string modules = "1.4 0 0 2.8 0 0 cm ";
  for (int n = 0; n < 120; ++n) {
    const std::string x = std::to_string(n % 15) + ".5 ";
    modules += x + std::to_string(n / 15) + " m " + x + std::to_string(n / 15 + 1) + " l S ";
  }
  const Picture code = DrawnPage(modules).draw();
  EXPECT_LT(*std::max_element(code.pixels.begin(), code.pixels.end()), 128);
}

TEST(Running, ThinLinesInStretchedSpacesDoNotVanish) {
  // The same line, once flat and once upright. A page unit is 4 units of this space across the
  // line but a sixteenth along it, so widening by the wrong scale would miss by a factor of 64.
  for (const char* line :
       {"16 0 0 .25 0 10 cm 0 w .3 0 m .6 0 l S", ".25 0 0 16 10 0 cm 0 w 0 .3 m 0 .6 l S"}) {
    const Picture picture = DrawnPage(line).draw();
    EXPECT_LT(*std::min_element(picture.pixels.begin(), picture.pixels.end()), 128) << line;
  }
}

/* The caps of a line that is widened to a pixel do not grow with it. */
TEST(Running, ThinDashedLinesKeepTheirGaps) {
  // A square cap adds half the line width at each end. With width .4 a dash of 1.6 grows to 2 in a
  // period of 2.4 and leaves a gap; caps of a whole pixel would make it 2.6 and close the line.
  for (const char* style : {"2 J [1.6 .8]", "1 J [1.6 .8]", "2 J [.8]", "2 J [0 1.9]"}) {
    const Picture picture = DrawnPage(std::string(".4 w ") + style + " 0 d 0 7 m 20 13 l S").draw();
    // Adds up darkness, 255 for a black pixel. A solid line one pixel wide over 20 columns would
    // come to about 20 * 255; the upper bound proves gaps, the lower one that the dashes have not
    // faded.
    double ink = 0;
    for (const int pixel : picture.pixels) ink += 255 - pixel;
    EXPECT_GT(ink, 0.4 * 20 * 255) << style;
    EXPECT_LT(ink, 0.93 * 20 * 255) << style;
  }
}

/* A line by itself is widened to a pixel. Between two filled shapes it would close the gap. */
TEST(Running, ThinBordersLeaveFilledShapesApart) {
  const std::string shapes = ".01 w 0 0 m 9 0 l 9.1 20 l 0 20 l b 11 0 m 20 0 l 20 20 l 11.1 20 l b";
  // At half height the left shape ends at 9.05. Its fill alone leaves column 9 at about 242, while
  // a border widened to a pixel would reach 9.55 and bring it down to about 115.
  EXPECT_GT(DrawnPage(shapes).draw().at(9, 10), 192);
  const Picture white = DrawnPage("1 g " + shapes).draw();
  EXPECT_LT(*std::min_element(white.pixels.begin(), white.pixels.end()), 230) << "the border is gone";

  /* Browsers write the border as a path of its own, some in another space. */
  const std::string triangle = "4 5 m 12 5 l 8 12 l h ";
  // A border stays thin when it follows the outline just filled, compared on the page and not in
  // the numbers written: the scaled row has tenfold coordinates under a scale of .1. A shift by
  // one unit or another apex makes it a line by itself. f closes a path implicitly, so the missing
  // h changes nothing.
  const struct {
    const char* name;
    std::string content;
    bool isThin;
  } cases[] = {{"a border", triangle + "f 0 0 1 RG " + triangle + "S", true},
               {"scaled", triangle + "f .1 0 0 .1 0 0 cm 1 w 40 50 m 120 50 l 80 120 l h S", true},
               {"moved", triangle + "f 1 0 0 1 1 0 cm " + triangle + "S", false},
               {"another shape", triangle + "f 4 5 m 12 5 l 8 11 l h S", false},
               {"filled before it was closed", "4 5 m 12 5 l 8 12 l f " + triangle + "S", true}};
  for (const auto& test : cases) {
    const Picture picture = DrawnPage("1 g .1 w " + test.content).draw();
    const int darkest = *std::ranges::min_element(picture.pixels);
    EXPECT_EQ(darkest > 140, test.isThin) << test.name << ": " << darkest;
  }
}

/* Some producers stroke the outlines of letters after the text, to make it bolder. A whole pixel would close
 * their counters. */
TEST(Running, ThinOutlinesOfLettersStayThin) {
  // Four blanks at size 16, about 4.4 units wide each, reach from x 2 to nearly 20. They leave no
  // ink, so only the outline is measured, yet they count as text shown there.
  const std::string text = "BT /H 16 Tf 2 4 Td (    )Tj ET ", triangle = ".1 w 4 5 m 12 5 l 8 12 l h S",
                    corner = ".1 w 4 5 m 12 5 l 12 7 l 6 7 l 6 12 l 4 12 l h S";
  // An outline passes for part of a letter if it is closed, encloses an area, is no plain
  // rectangle and lies on text of the same content. The rows from "no text" to "an underline" each
  // miss one of these. Letters of size 200 behind a drawing 8 units wide do not count either.
  const struct {
    const char* name;
    std::string content;
    bool isThin;
  } cases[] = {{"a letter", text + triangle, true},
               {"an upright letter", text + corner, true},
               {"moved", text + "q 1 0 0 1 1 0 cm " + triangle + " Q", true},
               {"no text", triangle, false},
               {"text elsewhere", "q 1 0 0 1 0 9 cm " + text + "Q " + triangle, false},
               {"text of a form", "/X Do " + triangle, false},
               {"a check box", text + ".1 w 4 5 7 7 re S", false},
               {"an open line", text + ".1 w 4 5 m 12 5 l S", false},
               {"an underline", text + ".1 w 4 5 m 12 5 l h S", false},
               {"a drawing over a watermark", "BT /H 200 Tf -20 -20 Td (    )Tj ET " + triangle, false},
               {"beside sloping text", "BT /H 40 Tf .7 .7 -.7 .7 3 -9 Tm (      )Tj ET " + triangle, false}};
  for (const auto& test : cases) {
    DrawnPage page(
        test.content, "/XObject<</X 11 0 R>>",
        {formOf(text, "/Resources<</Font<</H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>")});
    const Picture picture = page.draw();
    const int darkest = *std::ranges::min_element(picture.pixels);
    EXPECT_EQ(darkest > 140, test.isThin) << test.name << ": " << darkest;
    // Thin must not mean lost: the outline has to leave a visible trace in each case.
    EXPECT_LT(darkest, 245) << test.name;
  }
}

// A form cannot disturb its caller. In the second row it restores twice too often, leaves two
// saves open, sets a color, clips to one unit and opens a hidden layer; the page still paints its
// right half with .5 g, giving 128.
TEST(Running, Forms) {
  // In the first row the box cuts the fill to 0 to 10 and the matrix moves it to 10 to 20. A group
  // is blended as a whole, so two black fills at half alpha give 128, not 64. Hidden content
  // paints nothing, but its clip outlasts the EMC and keeps the later fill to the left half.
  expectHalves({
      {"matrix and box",
       "/X Do",
       255,
       0,
       {},
       formX,
       {streamOf("/Subtype/Form/BBox[0 0 10 20]/Matrix[1 0 0 1 10 0]", "-20 0 40 20 re f")}},
      {"nothing reaches into the page",
       "q .5 g /X Do" + fillRight + "Q",
       0,
       128,
       {err::invalidRestore, err::invalidRestore},
       formX + "/Properties<</L 12 0 R>>",
       {formOf("Q Q 0 g" + fillLeft + "q q 0 0 1 1 re W n /OC/L BDC"), hiddenLayer}},
      {"alpha applies to a group once, and stays",
       "/A gs /X Do" + fillRight,
       128,
       128,
       {},
       formX + halfAlpha,
       {formOf(fillLeft + fillLeft, "/Group<</S/Transparency>>")}},
      {"one that draws itself",
       "/X Do" + fillRight,
       0,
       0,
       {err::badNestedContent},
       formX,
       {formOf("/X Do" + fillLeft)}},
      {"missing, or of no known kind",
       "/Y Do /X Do" + fillLeft,
       0,
       255,
       {err::xObjectNotFound, err::unknownXObjectType},
       formX,
       {streamOf("/Subtype/Movie", "")}},
      {"d1 belongs to glyphs", "/X Do", 128, 255, {}, formX, {formOf("0 0 0 0 1 1 d1 .5 g" + fillLeft)}},
      {"hidden by its layer",
       "/X Do" + fillRight,
       255,
       0,
       {},
       formX,
       {formOf(fillLeft, "/OC 12 0 R"), hiddenLayer}},
      {"hidden content still clips",
       "/OC/L BDC /P BMC 0 0 10 20 re W f EMC EMC .5 g 0 0 20 20 re f",
       128,
       255,
       {},
       "/Properties<</L 12 0 R>>",
       {"null", hiddenLayer}},
  });
}

TEST(Running, FormsThatDoubleEndWithAnError) {
  std::vector<std::string> forms;
  // Objects 11 to 50 each draw the next one twice, so object 51 would run 2 to the power of 40
  // times. It only sets line widths: operators that paint nothing must use up the budget too.
  for (int n = 12; n < 52; ++n)
    forms.push_back(formOf("/X Do /X Do", "/Resources<</XObject<</X " + std::to_string(n) + " 0 R>>>>"));
  forms.push_back(formOf(repeated("1 w ", 2000)));
  DrawnPage page(fillLeft + "/X Do", formX, forms);
  EXPECT_EQ(page.draw().at(5, 10), 0);
  EXPECT_EQ(page.faults, std::vector{err::tooComplex});
}

/* Objects 11 and up, each of which uses the next one as `level` says; "#" stands for its number. */
std::vector<std::string> chainOf(const std::string& level, int length, const std::string& last) {
  std::vector<std::string> objects;
  // A length of 16 makes objects 11 to 26 and puts the last at 27. Only the first # is replaced; a
  // level without one throws out_of_range.
  for (int next = 12; next < 12 + length; ++next)
    objects.push_back(std::string(level).replace(level.find('#'), 1, std::to_string(next) + " 0 R"));
  objects.push_back(last);
  return objects;
}

TEST(Running, RepeatedPaintingUsesUpTheBudgetSooner) {
  const std::string whole = " 0 0 20 20 re f ";
  const std::string doubling = formOf("/X Do /X Do", "/Resources<</XObject<</X #>>>>");
  const std::string cell = "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20";
  const std::string group = "/Group<</S/Transparency/CS/DeviceGray>>";
  // Two states with separate masks. 4096 marks under one mask fit the budget, while 2048 turns
  // between the two do not if the marks cover the page.
  const std::string twoMasks =
      "/ExtGState<</M<</SMask<</S/Alpha/G 11 0 R>>>>/N<</SMask<</S/Alpha/G 12 0 R>>>>>>";
  const std::string manySquares = repeated("0 0 1 1 re ", 1 << 14) + "f";
  std::string smallMarks, manyMasks = "/ExtGState<<";
  for (int i = 0; i < 100; ++i) {
    const std::string name = "/M" + std::to_string(i);
    smallMarks += name + " gs 0 0 1 1 re f ";
    manyMasks += name + "<</SMask<</S/Alpha/G 11 0 R>>>>";
  }
  manyMasks += ">>";
  // Sixteen levels of doubling run the last form 65536 times: fine for marks of one square unit,
  // too much for marks of the whole page. Yet 65536 large marks fit when the file writes each one
  // out. So repetition is charged by what it paints, and bytes in the file earn budget.
  const struct {
    const char* name;
    std::string content, resources;
    std::vector<std::string> objects;
    bool exceeds = true;
  } cases[] = {
      {"small marks", "/X Do", formX, chainOf(doubling, 16, formOf("0 0 1 1 re f")), false},
      {"large marks", "/X Do", formX, chainOf(doubling, 16, formOf(whole))},
      {"small marks in a pattern of many",
       repeated("/X Do ", 1000),
       formX,
       {formOf("/Pattern cs/P scn 0 0 1 1 re f", "/Resources<</Pattern<</P 12 0 R>>>>"),
        streamOf(cell + "/Resources<<>>", repeated("0 0 1 1 re f ", 1 << 14))},
       false},
      {"large marks, each written out", "/X Do", formX, {formOf(repeated(whole, 1 << 16))}, false},
      {"patterns", "/Pattern cs/P scn" + whole, "/Pattern<</P 11 0 R>>",
       chainOf(streamOf(cell + "/Resources<</Pattern<</P #>>>>", "/Pattern cs/P scn" + whole + whole), 16,
               streamOf(cell + "/Resources<<>>", whole))},
      {"soft masks", "/M gs" + whole, "/ExtGState<</M<</SMask<</S/Alpha/G 11 0 R>>>>>>",
       chainOf(formOf("/M gs" + whole + "/M gs" + whole,
                      group + "/Resources<</ExtGState<</M<</SMask<</S/Alpha/G #>>>>>>>>"),
               16, formOf(whole, group))},
      {"one soft mask for many marks",
       repeated("/M gs" + whole, 1 << 12),
       twoMasks,
       {formOf(whole, group), formOf(whole, group)},
       false},
      {"soft masks in turn",
       repeated("/M gs" + whole + "/N gs" + whole, 1 << 11),
       twoMasks,
       {formOf(whole, group), formOf(whole, group)}},
      {"soft masks in turn for small marks",
       repeated("/M gs 0 0 1 1 re f /N gs 0 0 1 1 re f ", 1 << 11),
       twoMasks,
       {formOf(whole, group), formOf(whole, group)},
       false},
      {"soft masks of many squares in turn for small marks",
       repeated("/M gs 0 0 1 1 re f /N gs 0 0 1 1 re f ", 1 << 11),
       twoMasks,
       {formOf(manySquares, group), formOf(manySquares, group)}},
      {"many soft masks for small marks",
       smallMarks,
       manyMasks,
       {formOf(repeated(whole, 1 << 10), group)},
       false},
  };
  for (const auto& test : cases) {
    DrawnPage page(test.content, test.resources, test.objects);
    page.draw();
    // The bool is the length of the expected list, one fault or none, so running out may be
    // reported only once.
    EXPECT_EQ(page.faults, std::vector(test.exceeds, err::tooComplex)) << test.name;
  }
}

std::string deflatedForm(const std::string& content) {
  // compressBound gives room for the worst case; compress sets size to the bytes written, and
  // packed is cut to that.
  uLongf size = compressBound(content.size());
  std::string packed(size, 0);
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(content.data()),
           content.size());
  packed.resize(size);
  return streamOf("/Subtype/Form/BBox[0 0 20 20]/Filter/FlateDecode", packed);
}

/* All of this runs once. What counts is how much the file holds, and what the marks really cost. */
TEST(Running, FewBytesMayNotAskForMuchWork) {
  const std::string whole = " 0 0 20 20 re f ", lines = repeated("0 0 m 20 20 l S\n", 80000);
  const std::string slowShading =
      "/Shading<</S<</ShadingType 1/ColorSpace/DeviceGray/Matrix[20 0 0 20 0 0]/Function 12 0 R>>>>";
  // The pairs of add and sub cancel out, so the result stays x + y while each evaluation takes
  // about 1200 steps. The cost then depends on how many points the clip leaves.
  const std::string slow =
      streamOf("/FunctionType 4/Domain[0 1 0 1]/Range[0 1]", "{add " + repeated("1 add 1 sub ", 300) + "}");
  const struct {
    const char* name;
    std::string content, resources;
    std::vector<std::string> objects;
    bool exceeds = true;
  } cases[] = {
      {"long lines", "/X Do", formX, {deflatedForm(lines)}},
      {"long lines, written out", "/X Do", formX, {formOf(lines)}, false},
      {"short lines", "/X Do", formX, {deflatedForm(repeated("0 0 m 1 1 l S\n", 40000))}, false},
      {"inline images", "/X Do", formX, {deflatedForm(repeated("BI /W 1/H 1/BPC 8/CS/G ID a EI\n", 300000))}},
      {"a slow blend mode", "/H gs" + repeated(whole, 400), "/ExtGState<</H<</BM/Hue>>>>", {}},
      {"a quick blend mode", "/H gs" + repeated(whole, 100), "/ExtGState<</H<</BM/Multiply>>>>", {}, false},
      {"a slow function", repeated("/S sh ", 10), slowShading, {"null", slow}},
      {"a slow function on small areas",
       "0 0 1 1 re W n " + repeated("/S sh ", 10),
       slowShading,
       {"null", slow},
       false},
      {"an image without data",
       "/X Do",
       formX,
       {streamOf("/Subtype/Image/Width 40000/Height 40000/BitsPerComponent 8/ColorSpace/DeviceGray", "x")}},
  };
  for (const auto& test : cases) {
    DrawnPage page(test.content, test.resources, test.objects);
    page.draw();
    EXPECT_EQ(page.faults, std::vector(test.exceeds, err::tooComplex)) << test.name;
  }
}

/* On a screen, a hundred kilobytes elsewhere in the file do not buy much more work. */
TEST(Running, AnnotationsShareTheBudgetOfTheirPage) {
  // One annotation is listed 24 times, and its form holds 4096 fills of the whole page, 98304 in
  // all. The blanks sit in object 13, which nothing draws.
  for (const size_t unusedBytes : {0, 1 << 17}) {
    DrawnPage page(
        "", "",
        {formOf(repeated("0 0 20 20 re f ", 1 << 12)), "<</Subtype/Ink/Rect[0 0 20 20]/AP<</N 11 0 R>>>>",
         streamOf("", std::string(unusedBytes, ' '))},
        "/Annots[" + repeated("12 0 R ", 24) + "]");
    page.draw();
    EXPECT_EQ(page.faults, std::vector{err::tooComplex}) << unusedBytes;
  }
}

TEST(Running, ADamagedStreamOfAnArrayCostsOnlyItself) {
  DrawnPage page("", "", {streamOf("/Filter/Unknown", "x"), streamOf("", fillLeft)}, "/Other[11 0 R 12 0 R]");
  // Contents becomes an array of two streams, the first with an unknown filter. The second must
  // still paint the left half.
  KelDictPut(page.page(), atoms::Contents,
             KelObjCopy(KelDictGetKeyString(page.page(), "Other"), page.kel(), false));
  EXPECT_EQ(page.draw().at(5, 10), 0);
  EXPECT_EQ(page.faults.size(), 1u);
}

struct Events {
  static bool note(IPMachine&, const MonitorEvent& event, void* data) {
    auto& self = *static_cast<Events*>(data);
    // Noted before the checks, so the event that stops or raises is the last in the list.
    self.kinds.push_back(event.kind);
    require(event.kind != self.raiseAt, err::wrongOperandType);
    return event.kind != self.stopAt;
  }
  int stopAt = 0, raiseAt = 0;
  std::vector<int> kinds;
};

TEST(Running, TheMonitorHearsEverythingUntilItStopsOrRaises) {
  DrawnPage page("q /P<</MCID 0>>BDC BT /H 9 Tf (a)Tj [(b)]TJ ET EMC /X Do /M MP Q", formX,
                 {formOf(fillLeft + "/B BMC EMC")});
  Events all, stopping = {.stopAt = MonitorEvent::path}, raising = {.raiseAt = MonitorEvent::path};
  PDPageRunContentsToPort(page.handle, 0, Events::note, &all, nullptr);
  PDPageRunContentsToPort(page.handle, 0, Events::note, &stopping, nullptr);
  EXPECT_RAISE(err::wrongOperandType,
               PDPageRunContentsToPort(page.handle, 0, Events::note, &raising, nullptr));
  EXPECT_EQ(all.kinds, (std::vector{6, 13, 1, 2, 12, 5, 3, 10, 12, 11, 7}));
  // The path lies inside the form, yet stopping there ends the whole run: the page's own MP and Q
  // are not heard.
  EXPECT_EQ(stopping.kinds, (std::vector{6, 13, 1, 2, 12, 5, 3}));
  EXPECT_EQ(raising.kinds, stopping.kinds);
}

// Writes what it is told into one string, with < > around structure groups and [ ] around
// transparency groups, so that comparing it checks nesting and order together.
class ListeningPrinter : public PrintPort {
 public:
  Type GetPortType() const override { return postScript; }
  void BeginGroup(const CTAVStringAtom& tag, CTAVContainer properties) override {
    const auto& info =
        static_cast<VYSDict&>(*static_cast<graphics::Dictionary&>(*properties).Get(tag)->object);
    heard += "<" + static_cast<VYSString&>(*info.Get("GroupType")).value;
  }
  void EndGroup(const CTAVStringAtom&) override { heard += ">"; }
  void StartTransparencyGroup(const graphics::Rect&, graphics::ColorSpaceRef, bool isolated, bool) override {
    heard += isolated ? "[isolated" : "[";
  }
  void EndTransparencyGroup() override { heard += "]"; }
  bool StartOPI(KelObj) override { return !heard.append(" opi").empty(); }
  void EndOPI(KelObj) override { heard += " /opi"; }
  void DoPSXObject(KelObj) override { heard += " ps"; }
  void RectFill(const graphics::Rect&) override { heard += " rect"; }
  bool ShowType3(const IETextInstance&, Type3Source&) override { return false; }
  bool DoFormXObject(KelObj) override { return false; }
  graphics::ColorSpaceRef conversionSpace() const override { return {}; }
  std::string heard;
};

TEST(Running, WhatAPrintPortIsTold) {
  DrawnPage page(
      "/A BMC /X Do /P Do /M MP", "/XObject<</X 11 0 R/P 12 0 R>>",
      {formOf(fillLeft + "/B BMC", "/OPI<</2.0<</F(f)>>>>"), streamOf("/Subtype/Form/Subtype2/PS", "")});
  const auto port = TAVMake<ListeningPrinter>();
  IPMachine machine(IPParser::make(page.page()), DrawingContext(port));
  machine.settings = {.printing = true, .useRectFill = true, .reportMarkedContent = true, .reportOPI = true};
  EXPECT_TRUE(machine.Draw().finished);
  // The BMC of the page and that of the form are left open, and each is closed at the end of its
  // own content: the form's before /opi, the page's after the rest. MP appears as a group opened
  // and closed at once.
  EXPECT_EQ(port->heard,
            "<PDFDoc<PDFPage<MarkedContent opi<OPI<Form rect<MarkedContent>>> /opi ps<MarkedContent>>>>");
}

TEST(Running, WhatThePortOfAPlacedPageIsTold) {
  DrawnPage page("/A gs /A BMC /X Do EMC", formX + halfAlpha, {formOf(fillLeft, "/OPI<</2.0<</F(f)>>>>")},
                 "/Group<</S/Transparency/I true>>");
  const auto heard = [&](uint32_t flags) {
    const auto port = TAVMake<ListeningPrinter>();
    PDPageDrawContentsPlaced(page.handle, static_cast<graphics::Port*>(port.get()), nullptr, 0x10000, flags,
                             nullptr, nullptr, nullptr);
    return port->heard;
  };
  // Only the page's own group is announced, isolated because of /I true. The marked content and
  // OPI are not passed on.
  EXPECT_EQ(heard(0), "[isolated]");
  constexpr uint32_t bitsWithoutAName = 0x1C0000;
  EXPECT_EQ(heard(bitsWithoutAName), "[isolated]");
}

struct Ballast : CachedRes {
  static constexpr BXAtom kind = atoms::Stamp;
  static Resource<Ballast> create(KelObj) { return makeResource<Ballast>(); }
  size_t memorySize() const override { return 1 << 20; }
};

TEST(ResourceCache, KeepsWhatIsUsedUntilTheDocumentChanges) {
  const ObjectsDoc doc({formOf("")});
  const Resource<Form> form(doc.object());
  auto number = [&](int32_t n) { return KelNewInteger(doc.kel(), false, n); };
  const Resource<Ballast> oldest(number(0));
  // Together with the first, these claim 100 MiB. The form is asked for in each pass and has to
  // stay; number 0 is not and drops out.
  for (int32_t n = 1; n < 100; ++n) {
    const Resource<Ballast> next(number(n));
    ASSERT_EQ(Resource<Form>(doc.object()), form);
  }
  // This handle still keeps the old object alive, so the new one cannot take its address and the
  // comparison is reliable.
  EXPECT_NE(Resource<Ballast>(number(0)), oldest);

  KelDictPut(KelStreamDict(doc.object()), atoms::FormType, number(1));
  const Resource<Form> changed(doc.object());
  EXPECT_NE(changed, form);
  PDPageNotifyContentsDidChange(AcquiredPDPage(doc, 0));
  EXPECT_NE(Resource<Form>(doc.object()), changed);
}

struct Hoard : CachedRes {
  static constexpr BXAtom kind = atoms::Sound;
  static Resource<Hoard> create(KelObj) { return makeResource<Hoard>(); }
  size_t memorySize() const override { return 400 << 20; }
};

TEST(ResourceCache, LimitsWhatItsUsersHold) {
  const ObjectsDoc doc({"null"});
  const auto hoard = [&](int32_t n) { return Resource<Hoard>(KelNewInteger(doc.kel(), false, n)); };
  const Resource<Hoard> first = hoard(1);
  // Two hoards, 800 MiB, may be held at once; a third would make 1200 and raises. Letting go of
  // one makes room again.
  Resource<Hoard> second = hoard(2);
  EXPECT_RAISE(err::tooComplex, hoard(3));
  second = nullptr;
  EXPECT_TRUE(hoard(4));
}

}  // namespace
}  // namespace tovk
