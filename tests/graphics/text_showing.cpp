/* Where glyphs go, how they are painted, and Type 3 fonts. */
#include "drawn_page.h"
#include "graphics/drawing/page_run.h"
#include "graphics/text/text_instance.h"
#include "graphics/text/type3.h"

namespace tovk {
namespace {

/* "a" is a square of one em; the other glyphs are given. */
std::vector<std::string> type3Font(const std::string& b = "1 0 d0", const std::string& box = "0 0 1 1") {
  // Objects 11 to 13: the font, then the procedures of a and b. c is in the encoding but has no
  // procedure. a begins with d1 and so takes the color of the text; the default b begins with d0
  // and paints nothing. With an identity font matrix one glyph unit is one em.
  return {"<</Type/Font/Subtype/Type3/FontBBox[" + box +
              "]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 99/Widths[1 1 1]"
              "/Encoding<</Differences[97/a/b/c]>>/CharProcs<</a 12 0 R/b 13 0 R>>>>",
          streamOf("", "1 0 0 0 1 1 d1 0 0 1 1 re f"), streamOf("", b)};
}

const std::vector<std::string> verticalFont = {
    "<</Type/Font/Subtype/Type0/BaseFont/V/Encoding/Identity-V/DescendantFonts[<</Type/Font/Subtype/"
    "CIDFontType2"
    "/BaseFont/V/CIDSystemInfo<</Registry(A)/Ordering(Identity)/Supplement 0>>>>]>>"};

/* The code 0 is blank and has a width of its own; all others are half as wide. */
const std::vector<std::string> fontWithWideNull = {
    "<</Type/Font/Subtype/TrueType/BaseFont/N/Encoding/WinAnsiEncoding/FirstChar 0/LastChar 0/Widths[1000]"
    "/FontDescriptor<</Type/FontDescriptor/Flags 32/MissingWidth 500>>>>"};

/* The origins of all glyphs on the page, in a run for text alone. */
std::string origins(DrawnPage& page) {
  std::string all;
  const TextProc note = [](IPMachine& machine, const TextItem& item, void* data) {
    for (const PlacedCode& glyph : item.glyphs) {
      const graphics::Point p = (machine.state().ctm * machine.clientMatrix).map(glyph.origin);
      char text[40];
      snprintf(text, sizeof text, "%.4g,%.4g ", p.x, p.y);
      *static_cast<std::string*>(data) += text;
    }
    // Positions need only widths, so a run for text alone must leave the font unrealized.
    EXPECT_EQ(item.font->realized, nullptr);
    return true;
  };
  PDPageParseContentsAndAnnotAppearances(page.handle, {.textProc = note, .textData = &all});
  return all;
}

TEST(TextShowing, Positions) {
  // In the first TJ row, at size 2, 500 moves back by 1, so a stands at -1 and ends at 1; -1500
  // adds 3, giving 4; from 6 the 250 takes .5, giving 5.5. In the vertical row the stray third
  // byte makes no glyph: an advance of -2 and the 500, -1 more, lead to -3. In the last row only
  // the code 20 gets the 8 of Tw, and the code 0 advances by 2 instead of 1.
  const struct {
    const char* text;
    const char* origins;
    std::vector<std::string> font = type3Font();
  } cases[] = {
      {"/T 2 Tf 1 3 Td (aa)Tj (a)Tj", "1,3 3,3 5,3 "},
      {"/T 2 Tf [500(a)-1500(a)()250.0]TJ (a)Tj", "-1,0 4,0 5.5,0 "},
      {"/H 10 Tf 1 Tc 5 Tw 50 Tz 2 Ts (i i)Tj", "0,2 1.61,2 6,2 "},
      {"/T 1 Tf 0 -4 TD (a)' 7 1 (aa)\" 2 TL T* (a)Tj", "0,-8 0,-12 2,-12 0,-14 "},
      {"/T 1 Tf 0 2 -2 0 5 5 Tm (aa)Tj 1 1 Td (a)Tj", "5,5 5,7 3,7 "},
      {"/T 0 Tf 3 Tc (aa)Tj /T 1 Tf (a)Tj", "0,0 3,0 6,0 "},
      {"/T 1 Tf 4 4 Td (a)Tj BT (a)Tj", "4,4 0,0 "},
      {"/T 2 Tf [<000100>500<0002>]TJ", "0,0 0,-3 ", verticalFont},
      {"/T 2 Tf 8 Tw [<612061>-500<006100>]TJ (a)Tj", "0,0 1,0 10,0 12,0 14,0 15,0 17,0 ", fontWithWideNull},
  };
  for (const auto& test : cases) {
    DrawnPage page(std::string("BT ") + test.text + " ET", "", test.font);
    EXPECT_EQ(origins(page), test.origins) << test.text;
  }
}

TEST(TextShowing, TextOfAnAppearanceIsPlacedOnThePage) {
  DrawnPage page("", "", {formOf("BT /F 9 Tf 10 10 Td (a)Tj ET")},
                 "/Annots[<</Subtype/Stamp/Rect[2 2 12 12]/AP<</N 11 0 R>>>>]");
  // The form's box of 20 units is fitted into a rectangle of 10 that starts at 2, so 10 becomes 10
  // / 2 + 2 = 7. The missing font is reported, but the position is kept.
  EXPECT_EQ(origins(page), "7,7 ");
  EXPECT_EQ(page.faults, std::vector{err::fontResourceNotFound});
}

/* Each of these resources is damaged, so building it would be reported. */
TEST(TextShowing, ARunForTextAloneBuildsNothingThatOnlyPaints) {
  std::vector<std::string> objects = type3Font("1 0 d0 Q");
  objects.push_back(
      streamOf("/Subtype/Image/Width 9/Height 9/BitsPerComponent 8/ColorSpace/DeviceGray", "x"));
  DrawnPage page("/I Do /S sh q/Pattern cs/P scn" + fillLeft + "Q q/M gs Q BT/T 9 Tf 1 2 Td(b)Tj ET",
                 "/XObject<</I 14 0 R>>/Shading<</S<<>>>>/Pattern<</P<<>>>>/ExtGState<</M<</SMask<<>>>>>>",
                 objects);
  EXPECT_EQ(origins(page), "1,2 ");
  EXPECT_EQ(page.faults, std::vector<BXErrorCode>{});
  // An ordinary drawing builds all five resources. Their faults show that they really are damaged,
  // so the empty list above means something.
  page.draw();
  EXPECT_GE(page.faults.size(), 5u);
}

TEST(TextShowing, RenderModes) {
  const std::string stem = " /H 100 Tf -9 -20 Td (I)Tj "; /* covers the left half */
  const std::string halfAlpha = "/ExtGState<</A<</ca .5>>/K<</TK false>>>>";
  // Two strings in one place at half alpha give 128 when they knock each other out and 64 when TK
  // is false. Clipping text takes effect at ET with the union of its strings, which is why two
  // letters side by side leave both halves open. Blanks alone set no clip.
  expectHalves({
      {"without ET", "BT" + stem, 0, 255},
      {"invisible", "BT 3 Tr" + stem + "ET", 255, 255},
      {"stroked", "BT 1 Tr .2 w" + stem + "ET", 255, 255},
      {"filled, then stroked", "BT 2 Tr .5 G 30 w" + stem + "ET", 128, 128},
      {"clips at the end", "BT 7 Tr" + stem + "ET .5 g 0 0 20 20 re f", 128, 255},
      {"clips with all its strings", "BT 7 Tr" + stem + "7 Tr 10 0 Td (I)Tj ET 0 0 20 20 re f", 0, 0},
      {"spaces do not clip", "BT 7 Tr /H 9 Tf ( )Tj ET" + fillLeft, 0, 255},
      {"strings knock each other out",
       "/A gs BT" + stem + "0 0 Td (I)Tj ET" + fillRight,
       128,
       128,
       {},
       halfAlpha},
      {"or do not", "/A gs /K gs BT" + stem + "0 0 Td (I)Tj ET", 64, 255, {}, halfAlpha},
      {"no font", "BT (I)Tj ET" + fillRight, 255, 0, {err::fontNotSet}},
  });
}

/* It covers less than half of each of its two pixels, and the letter more. */
TEST(TextShowing, AMinusSignStaysWithoutSmoothing) {
  DrawnPage page("BT /H 6 Tf 2 8 Td (-H)Tj ET");
  PDPrefSetAntialiasLevel(0);
  const auto& drawn = page.draw();
  // Without smoothing a pixel is painted fully or not at all, and one of the two is enough to keep
  // the sign.
  EXPECT_EQ(std::min(drawn.at(2, 10), drawn.at(3, 10)), 0);
}

TEST(TextShowing, AnEditedType3GlyphIsSeenAtOnce) {
  DrawnPage page("BT /T 10 Tf 0 0 Td (a)Tj ET", "", type3Font("1 0 d0 1 0 1 1 re f"));
  // Drawn once before the edit, so that anything kept of the glyph could go stale. a then gets the
  // procedure of b, a square one em further right.
  EXPECT_EQ(page.draw().at(5, 5), 0);
  KelDictPut(KelDictGet(page.object(11), atoms::CharProcs), BXAtomFromString("a"), page.object(13));
  const Picture edited = page.draw();
  EXPECT_EQ((std::vector{edited.at(5, 5), edited.at(15, 5)}), (std::vector{255, 0}));
}

TEST(TextShowing, Type3Glyphs) {
  auto show = [](const char* codes) { return std::string(".5 g BT /T 10 Tf 0 5 Td (") + codes + ")Tj ET"; };
  // In an image mask a 1 bit leaves the paper and a 0 bit paints, so 0x80 paints the second of two
  // samples. Stretched to 2 em, that sample lies beyond the box given to d1 and still has to show.
  const std::string stencil = "1 0 0 0 1 1 d1 2 0 0 1 0 0 cm BI/W 2/H 1/IM true ID \x80 EI";
  std::vector<std::string> withResources = type3Font();
  withResources[2] = streamOf("/Resources<</ExtGState<</A<</ca .5>>>>>>", "1 0 d0 /A gs 0 g 0 0 1 1 re f");
  std::vector<std::string> seeThrough = withResources;
  // Half-transparent .75 over black gives .375, about 96. The glyph as a whole is then shown at
  // half alpha on white: (255 + 96) / 2 is about 175. A second glyph in the same place replaces
  // the first, so the value stays.
  seeThrough[2] = streamOf("/Resources<</ExtGState<</A<</ca .5>>>>>>",
                           "1 0 d0 0 g 0 0 1 1 re f /A gs .75 g 0 0 1 1 re f");
  expectHalves({
      {"a glyph with resources of its own", show("b"), 128, 255, {}, "", withResources},
      {"a code without a procedure keeps its place", show("ca"), 255, 128, {}, "", type3Font()},
      {"a colored glyph", show("ba"), 0, 128, {}, "", type3Font("1 0 d0 0 g 0 0 1 1 re f")},
      {"after d1 colors do not count",
       show("b"),
       128,
       255,
       {err::colorNotPermitted},
       "",
       type3Font("1 0 0 0 1 1 d1 0 g 0 0 1 1 re f*")},
      {"a bitmap", show("b"), 255, 128, {}, "", type3Font(stencil)},
      {"a glyph that shows itself",
       show("b"),
       128,
       255,
       {err::badNestedContent},
       "",
       type3Font("1 0 d0 BT /T 1 Tf (b)Tj ET 0 0 1 1 re f")},
      {"a transparent glyph is one object",
       "/A gs BT /T 10 Tf 0 5 Td (b)Tj ET",
       128,
       255,
       {},
       "/ExtGState<</A<</ca .5>>>>",
       type3Font("1 0 d0 0 0 1 1 re f 0 0 1 1 re f .2 w .5 0 m .5 1 l S")},
      {"which shows what its own marks let through, and knocks out other glyphs",
       "/A gs BT /T 10 Tf 0 5 Td (b)Tj 0 0 Td (b)Tj ET",
       175,
       255,
       {},
       "/ExtGState<</A<</ca .5>>>>",
       seeThrough},
      {"a glyph that shows another", show("ba"), 128, 128, {}, "", type3Font("1 0 d0 BT /T 1 Tf (a)Tj ET")},
  });
}

TEST(TextShowing, CodesWithOneGlyphProcedureCompileItOnce) {
  const TestDoc doc(
      {{1, "<</Type/Catalog/Pages 2 0 R>>"},
       {2, "<</Type/Pages/Kids[]/Count 0>>"},
       {3,
        "<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/Encoding<</Differences[0/a/a]>>/CharProcs<</a 4 0 R>>>>"},
       {4, "<</Length 6>>stream\n1 0 d0\nendstream"}});
  Type3Procedures procedures(PDFontFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), 3)));
  // Checked first, because two missing procedures would compare equal below.
  ASSERT_TRUE(procedures.procedureOf(0));
  EXPECT_EQ(procedures.procedureOf(0).get(), procedures.procedureOf(1).get());
}

TEST(TextShowing, AType3FontWithoutABoxGetsOneFromItsGlyphs) {
  DrawnPage page("BT /T 1 Tf 5 5 Td (b)Tj ET", "", type3Font("1 0 d0 0 0 2 10 re f", "0 0 0 0"));
  BXFixedRect box;
  PDPageGetBBox(page.handle, &box);
  // The font's box is all zeros, so the height must come from the marks of b, which reach from 5
  // up to 15. The page's box ends one unit beyond.
  EXPECT_NEAR(toRect(box).y1, 16, 0.01);

  const CompiledContentRef content = PDPageAcquirePDContent(page.handle);
  PDContentDrawOCDisabled(*content);
  const PageT3Usage::Codes* used = content->type3Usage.Find(0);
  if (!used) used = content->type3Usage.Find(1);
  ASSERT_TRUE(used);
  // Only the code that was shown is marked, not all that the font has.
  EXPECT_TRUE(used->test('b') && used->count() == 1);
}

struct TextRecorder : graphics::StatePort {
  Type GetPortType() const override { return recording; }
  void Show(const graphics::TextList& shown, ShowMode, const graphics::Matrix&) override {
    texts.push_back(shown[0]);
  }
  graphics::TextList texts;
};

TEST(TextShowing, APortThatRecordsCanReadTheCodesAndTheirText) {
  DrawnPage page("BT /T 9 Tf [(A)9(B)]TJ /Span<</ActualText(fi)>>BDC (AB)Tj EMC ET", "",
                 {"<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode 12 0 R>>",
                  streamOf("",
                           "begincmap 1 begincodespacerange <00> <ff> endcodespacerange 2 beginbfchar <41> "
                           "<0078> <42> <00790079> endbfchar endcmap")});
  const auto port = TAVMake<TextRecorder>();
  PDPageRunContentsAndAnnots(page.handle, {.port = port});
  ASSERT_EQ(port->texts.size(), 2u);
  // One TJ gives one instance: its strings are joined, and the 9 between them does not appear
  // among the codes.
  EXPECT_EQ(textInstanceOf(*port->texts[0])->codes, "AB");
  EXPECT_EQ(unicodeOfCodes(*textInstanceOf(*port->texts[0])), (std::vector<std::u16string>{u"x", u"yy"}));
  // The replacement text belongs to both codes together. The first gets all of it and the second
  // none, so joining them reads "fi" once.
  EXPECT_EQ(unicodeOfCodes(*textInstanceOf(*port->texts[1])), (std::vector<std::u16string>{u"fi", u""}));
}

}  // namespace
}  // namespace tovk
