/* Text, and the ways in which its fonts reach the printer. */
#include "printing.h"
#include "tovk/pd/font_download.h"

namespace tovk {
namespace {

std::string simpleFont(const std::string& name, const std::string& more = "") {
  return "<</Type/Font/Subtype/Type1/BaseFont/" + name + more + ">>";
}

std::string show(const std::string& font, const std::string& text, const std::string& place = "5 40") {
  return "BT /" + font + " 40 Tf " + place + " Td " + text + " ET ";
}

/* A shared form with text, a direct font, a font of one page, a vertical one, and Type 3 glyphs of both
 * kinds. */
Objects pagesOfText() {
  const std::string cidFont =
      "<</Type/Font/Subtype/CIDFontType2/BaseFont/Helvetica/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Japan1)/Supplement 2>>/FontDescriptor<</Flags 4/FontName/Helvetica>>>>";
  return pagesWith(
      {"/X Do " + show("D", "[(a) -300 (A) 200 (b)] TJ", "5 5"),
       "/X Do 1 0 0 rg " + show("H", "0.8 0.6 -0.6 0.8 40 5 Tm (H\\344) Tj"),
       show("V", "<00220023> Tj", "30 95") + "0 0 1 rg " + show("T", "(aba) Tj", "50 5") +
           show("T", "(aa) Tj", "50 60"),
       "/Pattern cs /P scn " + show("S", "/S 90 Tf (I) Tj") + "1 Tr 4 w " + show("S", "(o) Tj", "5 5")},
      "/XObject<</X 3 0 R>>/Pattern<</P 9 0 R>>/Font<</S 4 0 R/H 5 0 R/V 6 0 R/T 10 0 R/D" +
          simpleFont("Courier", "/Encoding<</Differences[65/percent]>>") + ">>",
      {{3, pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources<</Font<</S 4 0 R>>>>",
                     show("S", "(Ti) Tj", "5 60"))},
       {4, simpleFont("Times-Bold")},
       {5, simpleFont("Helvetica", "/Encoding/WinAnsiEncoding")},
       {6, "<</Type/Font/Subtype/Type0/BaseFont/Helvetica/Encoding/Identity-V/DescendantFonts[" + cidFont +
               "]>>"},
       {7, pdfStream("", "5 0 0 0 4 8 d1 0 0 m 4 0 l 0 8 l f")},
       {8, pdfStream("", "4 0 d0 0 0 3 3 re f 0 1 0 rg 0 4 3 3 re f")},
       {9, pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep "
                     "99/Resources<</Font<</S 4 0 R>>>>",
                     "0 1 1 rg 0 0 99 99 re f 0 g " + show("S", "(l) Tj", "17 55"))},
       {10,
        "<</Type/Font/Subtype/Type3/FontMatrix[.1 0 0 .1 0 0]/FontBBox[0 0 4 8]/FirstChar 97/LastChar "
        "98/Widths[5 4]"
        "/Encoding<</Differences[97/end/def]>>/CharProcs<</end 7 0 R/def 8 0 R>>>>"}});
}

TEST(PrintText, LooksAsItIsDrawn) { expectPrintsAsDrawn(TestDoc(pagesOfText()), {1, 2, 3}, 0.01); }

TEST(PrintText, HasItsFontsOnEveryPageUnderEveryPolicy) {
  const TestDoc doc(pagesOfText());
  const std::vector<Picture> alone = ghostscript(printed(doc, paramsFor(2))).pages;
  for (const uint16_t policy : {kPDSendInSetup, kPDSendWithPage, kPDSendAtFirstUse, kPDSendInPageSetup})
    for (const bool global : {false, true}) {
      PrintParamsRec params = paramsFor(2);
      params.fontPolicyBase13 = params.fontPolicyType0 = policy;
      params.useGlobalVM = params.useVMPerPage = params.collectResources = global;
      params.fontVMBudget = global;
      params.copies = 2;
      params.reverseOrder = true;
      const Printout printout =
          ghostscript(printed(doc, params), "-dNOFONTMAP -sFONTPATH= -dNONATIVEFONTMAP");
      ASSERT_TRUE(printout.ok) << policy << global << printout.messages;
      ASSERT_EQ(printout.pages.size(), 2 * alone.size());
      for (size_t i = 0; i < printout.pages.size(); ++i)
        EXPECT_EQ(printout.pages[i], alone[alone.size() - 1 - i % alone.size()]) << policy << global << i;
    }
}

TEST(PrintText, LeavesStandardFontsToThePrinterByDefault) {
  const TestDoc doc(pagesOfText());
  PrintParamsRec params = paramsFor(2);
  params.fontPolicyBase13 = kPDSendNever;
  params.compositeFontMode = 1;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "/FontType 1"), 0u);
  EXPECT_EQ(occurrences(job, "%%IncludeResource: font Times-Bold\r\n"), 1u);
  EXPECT_EQ(occurrences(job, "%%+ font Times-Bold\r\n"), 1u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (const int page : {0, 1}) EXPECT_LT(difference(printout.pages.at(page), drawn(doc, page)), 0.01);
}

TEST(PrintText, KeepsTrueTypeOutlinesWhenAsked) {
  const TestDoc doc(
      pagesWith({show("F", "(a \\344) Tj")},
                "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding/WinAnsiEncoding>>>>"));
  PrintParamsRec params = paramsFor(2, true);
  params.trueTypeOption = true;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "/FontType 42"), 1u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.01);
}

TEST(PrintText, RunsNoCodeOfFontAndGlyphNames) {
  const std::string code = "a#20#28RAN#29#3D#0A#28RAN#29#3D";
  const TestDoc doc(
      pagesWith({show("F", "(AB) Tj"), show("F", "(A) Tj")}, "/Font<</F 3 0 R>>",
                {{3, simpleFont(code + ",Bold", "/Encoding<</Differences[65/" + code + "]>>")}}));
  for (const uint16_t policy : {kPDSendInSetup, kPDSendNever}) {
    PrintParamsRec params = paramsFor(3);
    params.fontPolicyType1 = policy;
    const Printout printout = ghostscript(printed(doc, params));
    EXPECT_TRUE(printout.ok) << printout.messages;
    EXPECT_FALSE(printout.messages.starts_with("RAN") || occurrences(printout.messages, "\nRAN\n"))
        << printout.messages;
  }
}

}  // namespace
}  // namespace tovk
