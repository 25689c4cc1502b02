/* Text, and the ways in which its fonts reach the printer. */
#include "fonts/postscript/type1_charstring.h"
#include "fonts/small_font.h"
#include "printing.h"
#include "printing/error_codes.h"
#include "printing/fonts/download_context.h"
#include "raises.h"
#include "tovk/pd/font_download.h"

namespace tovk {
namespace {

// `more` goes behind the name inside the dictionary, so it has to begin with a slash. The font has
// no program unless `more` brings a descriptor.
std::string simpleFont(const std::string& name, const std::string& more = "") {
  return "<</Type/Font/Subtype/Type1/BaseFont/" + name + more + ">>";
}

// `text` holds operands and operator, such as "(a) Tj", and may change the state first, as "/S 90
// Tf (I) Tj" does. The blank at the end lets calls be joined.
std::string show(const std::string& font, const std::string& text, const std::string& place = "5 40") {
  return "BT /" + font + " 40 Tf " + place + " Td " + text + " ET ";
}

std::string streamOf(const std::string& entries, const std::vector<uint8_t>& bytes) {
  return pdfStream(entries, {bytes.begin(), bytes.end()});
}

std::string hexadecimal(const std::string& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  return text;
}

// `encoding` follows its key directly, so it needs its own delimiter: "/Identity-H" for a name, "
// 4 0 R" for a stream. The CIDs 1 to 95 are 500 wide, the others 1000, which is PDF's default.
// Supplement 2 comes back in names that the tests expect, such as M-Adobe-Korea1-2.
std::string type0Font(const std::string& name, const std::string& encoding, const std::string& ordering,
                      const std::string& descriptor = "", const std::string& subtype = "CIDFontType2") {
  return "<</Type/Font/Subtype/Type0/BaseFont/" + name + "/Encoding" + encoding +
         "/DescendantFonts[<</Type/Font/Subtype/" + subtype + "/BaseFont/" + name +
         "/W[1 95 500]/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering +
         ")/Supplement 2>>/FontDescriptor<</Flags 6" + descriptor + ">>>>]>>";
}

/* A TrueType font with two triangles, which its symbol cmap maps to the codes of A and B. */
std::vector<uint8_t> symbolicTrueType() {
  CmapTable codes;
  // Encoding 0 of the Windows platform means symbol. Such fonts keep byte codes at 0xF000 and up,
  // so 0xF041 is the code 0x41, A.
  codes.windowsEncoding = 0;
  codes.windows = {{0xF041, 1}, {0xF042, 2}};
  return makeTrueType(codes);
}

/* The same font with a license that forbids embedding. */
std::vector<uint8_t> restrictedTrueType() {
  const std::vector<uint8_t> font = symbolicTrueType();
  const SfntReadCtx read = SfntReadStartFont(ByteSpan{font});
  SfntTables tables;
  for (const SfntTableEntry& entry : read.tables)
    tables[entry.tag].assign(read.Table(entry.tag).begin(), read.Table(entry.tag).end());
  // Gives OS/2 the length of its version 0. fsType is a big-endian 16-bit number at offset 8, so
  // byte 9 is its low half, and 2 means that the license restricts embedding.
  tables[fourCharacters("OS/2")].resize(78);
  tables[fourCharacters("OS/2")][9] = 2; /* fsType */
  const Vector<uint8_t> restricted = SfntWriteFont(read.version, std::move(tables));
  return {restricted.begin(), restricted.end()};
}

/* A printer without any font of its own. */
constexpr const char* noFonts = "-dNOFONTMAP -sFONTPATH= -dNONATIVEFONTMAP";

// By default the printer has no fonts, so the job has to bring what it needs; tests that leave
// fonts to the printer pass "". `ok` is asserted before pages are taken by index.
void expectLooksAsDrawn(PDDoc doc, const std::string& job, const std::string& options = noFonts) {
  const Printout printout = ghostscript(job, options);
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (int page = 0; page < PDDocGetNumPages(doc); ++page)
    EXPECT_LT(difference(printout.pages.at(page), drawn(doc, page)), 0.01) << "page " << page;
}

/* A shared form with text, a direct font, a font of one page, a symbolic TrueType font, a vertical one, and
 * Type 3 glyphs of both kinds. */
Objects pagesOfText() {
  // Font S reaches the first two pages only through the form X, the fourth both directly and
  // through the pattern P, and the third not at all. A search of the page's own content alone
  // would miss it. In T, `end` is a d1 glyph and takes the blue of the page, while `def` is a d0
  // glyph and sets green itself. Both names are PostScript operators too.
  return pagesWith(
      {"/X Do " + show("D", "[(a) -300 (A) 200 (b)] TJ", "5 5") + show("Y", "(AB) Tj", "50 70"),
       "/X Do 1 0 0 rg " + show("H", "0.8 0.6 -0.6 0.8 40 5 Tm (H\\344) Tj"),
       show("V", "<00220023> Tj", "30 95") + "0 0 1 rg " + show("T", "(aba) Tj", "50 5") +
           show("T", "(aa) Tj", "50 60"),
       "/Pattern cs /P scn " + show("S", "/S 90 Tf (I) Tj") + "1 Tr 4 w " + show("S", "(o) Tj", "5 5")},
      "/XObject<</X 3 0 R>>/Pattern<</P 9 0 R>>/Font<</S 4 0 R/H 5 0 R/V 6 0 R/T 10 0 R/Y 11 0 R/D" +
          simpleFont("Courier", "/Encoding<</Differences[65/percent]>>") + ">>",
      {{3, pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources<</Font<</S 4 0 R>>>>",
                     show("S", "(Ti) Tj", "5 60"))},
       {4, simpleFont("Times-Bold")},
       {5, simpleFont("Helvetica", "/Encoding/WinAnsiEncoding")},
       {6, type0Font("Helvetica", "/Identity-V", "Japan1")},
       {11, "<</Type/Font/Subtype/TrueType/BaseFont/Signs/FontDescriptor<</Flags 4/FontFile2 12 0 R>>>>"},
       {12, streamOf("", symbolicTrueType())},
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
  for (const int level : {1, 2}) {
    std::vector<Picture> alone;
    for (int32_t page = 0; page < PDDocGetNumPages(doc); ++page) {
      // Prints each page by itself first. These pictures are the reference, so the jobs below can
      // be held to exact equality, without the tolerance that a comparison with `drawn` gets.
      PrintPageRange range = {page, page, PrintRangeAll};
      PrintParamsRec params = paramsFor(level);
      params.pageRanges = &range;
      params.numPageRanges = 1;
      alone.push_back(ghostscript(printed(doc, params), noFonts).pages.at(0));
    }
    for (const uint16_t policy : {kPDSendInSetup, kPDSendWithPage, kPDSendAtFirstUse, kPDSendInPageSetup})
      for (const int variant : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message()
                     << "level " << level << ", policy " << policy << ", variant " << variant);
        PrintParamsRec params = paramsFor(level);
        params.fontPolicyBase13 = params.fontPolicyType0 = params.fontPolicyEmbedded = policy;
        // Variant 0 does without the options for memory and collected resources. Variants 1 and 2
        // use them, 1 with global VM and 2 with resources in the page setup. `fontVMBudget`
        // becomes 1 from the comparison.
        params.useGlobalVM = variant == 1;
        params.useVMPerPage = params.collectResources = variant > 0;
        params.fontVMBudget = variant > 0;
        params.resourcePolicy = variant == 2 ? kPDSendInPageSetup : kPDSendInSetup;
        params.copies = 2;
        params.reverseOrder = true;
        const Printout printout = ghostscript(printed(doc, params), noFonts);
        ASSERT_TRUE(printout.ok) << printout.messages;
        ASSERT_EQ(printout.pages.size(), 2 * alone.size());
        // Two copies of four pages make eight sheets, each copy complete and in reverse: sheet 0
        // is page 3, sheet 3 is page 0, and sheet 4 is page 3 again.
        for (size_t i = 0; i < printout.pages.size(); ++i)
          EXPECT_TRUE(printout.pages[i] == alone[alone.size() - 1 - i % alone.size()]) << "sheet " << i;
      }
  }
}

TEST(PrintText, TakesTheStyleOfTheCallerInAFormThatIsDefinedOnce) {
  // The form T sets neither rendering mode nor scaling, so it has to take them from the page: its
  // text is invisible after `3 Tr` and half as wide after `50 Tz`. P only fills a rectangle. The
  // pages use the two forms six times, and four of these uses go through `execform`.
  const TestDoc doc(pagesWith(
      {"/T Do /P Do", "3 Tr /T Do /P Do", "50 Tz /T Do /P Do"}, "/XObject<</T 3 0 R/P 4 0 R>>",
      {{4, pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources<<>>", "50 50 9 9 re f Q")},
       {3, pdfStream("/Subtype/Form/BBox[0 0 99 99]/Resources<</Font<</F" + simpleFont("Symbol") + ">>>>",
                     show("F", "(ab) Tj"))}}));
  PrintParamsRec params = paramsFor(2);
  params.collectResources = true;
  const std::string job = printed(doc, params);
  /* The other form has no text, and its error, a Q too many, changes nothing. */
  EXPECT_EQ(occurrences(job, "/Form findRes execform"), 1u + 3u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (const int page : {0, 1, 2}) EXPECT_LT(difference(printout.pages.at(page), drawn(doc, page)), 0.01);
}

TEST(PrintText, TakesTheFontOfTheCallerInFormsThatLackIt) {
  const std::string form = "/Subtype/Form/BBox[0 0 99 99]/Resources<<", text = show("F", "(ab) Tj");
  // A names the font F, which its own resources lack. B names no font, and takes F at 20 points
  // from the state of the page. C draws only D, which has no resources at all, so the search for F
  // has to pass through C, which lacks it too, to the page.
  const TestDoc doc(pagesWith({"BT /F 20 Tf ET /A Do /B Do /C Do"},
                              "/Font<</F" + simpleFont("Symbol") + ">>/XObject<</A 3 0 R/B 4 0 R/C 5 0 R>>",
                              {{3, pdfStream(form + ">>", text)},
                               {4, pdfStream(form + ">>", "BT 50 40 Td (ab) Tj ET")},
                               {5, pdfStream(form + "/XObject<</D 6 0 R>>>>", "1 0 0 1 0 40 cm /D Do")},
                               {6, pdfStream("/Subtype/Form/BBox[0 0 99 99]", text)}}));
  PrintParamsRec params = paramsFor(2);
  params.collectResources = true;
  const Printout printout = ghostscript(printed(doc, params));
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.01);
}

TEST(PrintText, LeavesStandardFontsToThePrinterByDefault) {
  const TestDoc doc(pagesOfText());
  PrintParamsRec params = paramsFor(2);
  params.fontPolicyBase13 = kPDSendNever;
  const std::string job = printed(doc, params);
  // A downloaded subset has a prefix and a plus sign before its name, so "+Times-Bold" would show
  // that the font was sent.
  EXPECT_EQ(occurrences(job, "+Times-Bold") + occurrences(job, "+Courier"), 0u);
  EXPECT_EQ(occurrences(job, "%%+ font N10\r\n"), 1u); /* the Type 3 font */
  EXPECT_EQ(occurrences(job, "%%IncludeResource: font Times-Bold\r\n"), 1u);
  EXPECT_EQ(occurrences(job, "%%+ font Times-Bold\r\n"), 1u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  for (const int page : {0, 1}) EXPECT_LT(difference(printout.pages.at(page), drawn(doc, page)), 0.01);
}

TEST(PrintText, TakesThePrintersStandardFontForItsAliasAndImitatesStyles) {
  const TestDoc doc(pagesWith({show("F", "(Ha) Tj"), show("G", "(ab) Tj"), show("H", "(HI) Tj")},
                              "/Font<</F" + simpleFont("Arial") + "/G" + simpleFont("Symbol,BoldItalic") +
                                  "/H" + simpleFont("TimesNewRoman,Italic") + ">>"));
  PrintParamsRec params = paramsFor(2);
  params.fontPolicyBase13 = kPDSendNever;
  EXPECT_EQ(occurrences(printed(doc, params), "/Helvetica -1 TZ"), 1u);
  expectLooksAsDrawn(doc, printed(doc, params), "");

  // Only the second page is compared for this job. It has the bold and oblique Symbol, a style
  // that the standard fonts do not include, so the job has to imitate it.
  params.fontPolicyType1 = kPDSendNever;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, " MakeBold\r"), 3u); /* each page has a font of its own */
  EXPECT_LT(difference(ghostscript(job).pages.at(1), drawn(doc, 1)), 0.01);
}

TEST(PrintText, KeepsTheSignsOfThePrintersSymbolFontUnderALatinEncoding) {
  // In Symbol's own encoding W is an omega and d a delta, and the Latin base encodings must not
  // turn them into letters. In H, Differences still puts a beta at A, while W stays an omega.
  const TestDoc doc(pagesWith(
      {show("F", "(Wd) Tj"), show("G", "(Wd) Tj"), show("H", "(AW) Tj")},
      "/Font<</F" + simpleFont("Symbol", "/Encoding/WinAnsiEncoding") + "/G" +
          simpleFont("SymbolMT", "/Encoding/MacRomanEncoding") + "/H" +
          simpleFont("Symbol", "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/beta]>>") + ">>"));
  PrintParamsRec params = paramsFor(2);
  params.fontPolicyBase13 = kPDSendNever;
  const std::string job = printed(doc, params);
  EXPECT_GT(occurrences(job, "/Symbol -1 TZ"), 0u);
  expectLooksAsDrawn(doc, job, "");
}

TEST(PrintText, SendsAStandardFontWithGlyphsThatPrintersMayLack) {
  // Both names stand for Cyrillic letters, which lie outside the Latin set of the standard fonts.
  // The job runs on a printer without fonts, so it can look right only if these fonts are sent in
  // spite of kPDSendNever.
  const std::string cyrillic = "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/afii10031/uni0416]>>";
  const TestDoc doc(pagesWith(
      {show("F", "(AB) Tj"), show("G", "(AB) Tj")},
      "/Font<</F" + simpleFont("Helvetica", cyrillic) + "/G" + simpleFont("TimesNewRoman", cyrillic) + ">>"));
  PrintParamsRec params = paramsFor(2);
  params.fontPolicyBase13 = kPDSendNever;
  expectLooksAsDrawn(doc, printed(doc, params));
}

TEST(PrintText, ListsAFontAsNeededExactlyIfItIsLeftToThePrinter) {
  // A composite font is asked for by the CID font's name, a hyphen and a CMap. Under Identity-H
  // the known ordering Korea1 gives Adobe-Korea1-2, and an unknown one leaves Identity-H. The font
  // of unknown type and the one with the ordering Identity are sent, although the policies say
  // never.
  const struct {
    std::string font, needed; /* `needed` is empty for a font that is downloaded */
  } cases[] = {{simpleFont("Arial"), "Helvetica"},
               {"<</Type/Font/Subtype/TrueType/BaseFont/Arial>>", "Helvetica"},
               {simpleFont("Optima"), "Optima"},
               {"<</Type/Font/Subtype/Unknown/BaseFont/Optima>>", ""},
               {type0Font("M", "/Identity-H", "Korea1"), "M-Adobe-Korea1-2"},
               {type0Font("M", "/Identity-H", "Private"), "M-Identity-H"},
               {type0Font("DejaVuSans", "/Identity-H", "Identity"), ""}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.font);
    const TestDoc doc(pagesWith({show("F", "<0041> Tj")}, "/Font<</F 3 0 R>>", {{3, test.font}}));
    PrintParamsRec params = paramsFor(3);
    params.fontPolicyBase13 = kPDSendNever;
    if (test.needed != "Helvetica") params.fontPolicyType1 = kPDSendNever;
    params.compositeFontMode = kPDUsePrinterFonts;
    const std::string job = printed(doc, params);
    // The header's (atend) and the list in the trailer go together: both are there once, or
    // neither is. A job that lists nothing must also run on a printer without fonts.
    const size_t lists = test.needed.empty() ? 0 : 1;
    EXPECT_EQ(occurrences(job, "%%DocumentNeededResources: (atend)"), lists);
    EXPECT_EQ(occurrences(job, "%%DocumentNeededResources:\r\n%%+ font " + test.needed + "\r"), lists);
    EXPECT_TRUE(ghostscript(job, lists ? "" : noFonts).ok);
  }
}

TEST(PrintText, OfAFontThatAnEPSFileMayNotContainBecomesOutlines) {
  const TestDoc doc(pagesWith({show("F", "(AB) Tj")},
                              "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/Signs"
                              "/FontDescriptor<</Flags 4/FontFile2 3 0 R>>>>>>",
                              {{3, streamOf("", restrictedTrueType())}}));
  for (const int level : {1, 2}) {
    PrintParamsRec params = paramsFor(level);
    params.epsMode = kPDPrintEPS;
    const std::string job = printed(doc, params);
    // Not even the name of the font may be in the job, yet a printer without fonts has to show the
    // text.
    EXPECT_EQ(occurrences(job, "Signs"), 0u);
    expectLooksAsDrawn(doc, job);
  }
}

TEST(PrintText, KeepsTrueTypeOutlinesWhenAsked) {
  const TestDoc doc(
      pagesWith({show("F", "(a \\344) Tj")},
                "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding/WinAnsiEncoding>>>>"));
  PrintParamsRec params = paramsFor(2, true);
  // Type 42 is PostScript's wrapping of a TrueType program, so finding it means that the outlines
  // were not converted to Type 1.
  params.trueTypeOption = true;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "/FontType 42"), 1u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.01);
}

TEST(PrintText, RunsNoCodeOfFontAndGlyphNames) {
  // As a PDF name this reads `a (RAN)=`, a line end, and `(RAN)=` again. If the job wrote it
  // unescaped, PostScript would execute it and print RAN.
  const std::string code = "a#20#28RAN#29#3D#0A#28RAN#29#3D";
  const TestDoc doc(
      pagesWith({show("F", "(AB) Tj"), show("F", "(A) Tj")}, "/Font<</F 3 0 R>>",
                {{3, simpleFont(code + ",Bold", "/Encoding<</Differences[65/" + code + "]>>")}}));
  for (const uint16_t policy : {kPDSendInSetup, kPDSendNever}) {
    PrintParamsRec params = paramsFor(3);
    params.fontPolicyType1 = policy;
    const Printout printout = ghostscript(printed(doc, params));
    EXPECT_TRUE(printout.ok) << printout.messages;
    // A message may quote the name, and there RAN stands between parentheses. So it counts only at
    // the very start or on a line of its own.
    EXPECT_FALSE(printout.messages.starts_with("RAN") || occurrences(printout.messages, "\nRAN\n"))
        << printout.messages;
  }
}

/* Such glyph names would hide the operators if the font's CharStrings were on the dictionary stack. */
TEST(PrintText, HasGlyphsThatAreNamedAfterOperators) {
  const TestDoc doc(pagesWith(
      {show("F", "(abc) Tj")},
      "/Font<</F" +
          simpleFont("N7", "/Encoding<</Differences[97/readstring/def/end]>>/FontDescriptor 3 0 R") + ">>",
      {{3, "<</Flags 4/FontFile3 4 0 R>>"},
       {4, streamOf("/Subtype/Type1C", makeFont(false, {".notdef", "readstring", "def", "end"}))}}));
  expectPrintsAsDrawn(doc);
}

TEST(PrintText, AsksThePrinterForNoFileByAFontName) {
  // Ghostscript may look for a missing font in a file of that name, and takes %pipe% as the start
  // of a command. The names here read "%pipe%echo RAN" and "../job.ps", and the ordering has a
  // path too, so neither form may stand in the job.
  const TestDoc doc(pagesWith({show("F", "(A) Tj") + show("G", "<0022> Tj")}, "/Font<</F 3 0 R/G 4 0 R>>",
                              {{3, simpleFont("#25pipe#25echo#20RAN")},
                               {4, type0Font("..#2Fjob.ps", "/Identity-H", "/../x\n\\(RAN\\)=")}}));
  PrintParamsRec params = paramsFor(3);
  params.fontPolicyType1 = params.fontPolicyType0 = kPDSendNever;
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "%pipe") + occurrences(job, "../"), 0u);
  EXPECT_TRUE(ghostscript(job).ok);
}

/* ---- Kinds of fonts ---- */

TEST(PrintFonts, OfType0AreCIDKeyedOrSplitByLevelAndProgram) {
  // `level2` and `asType2` are what the job must contain at level 2 without and with `type2Fonts`.
  // A TrueType program becomes CIDFontType 2 with the option, CIDFontType0C is CIDFontType 0
  // either way, and Type1C is split into Type 1 fonts.
  const struct {
    std::string font, program, codes;
    const char *level2, *asType2;
  } cases[] = {{type0Font("A", "/Identity-H", "Identity", "/FontFile2 4 0 R"),
                streamOf("", symbolicTrueType()), "<00010002>", "/CIDFontType 0 ", "/CIDFontType 2 "},
               {type0Font("A", "/Identity-V", "Identity", "/FontFile3 4 0 R", "CIDFontType0"),
                streamOf("/Subtype/CIDFontType0C", makeFont(true)), "<000A001E>", "/CIDFontType 0 ",
                "/CIDFontType 0 "},
               {type0Font("A", "/Identity-H", "Identity", "/FontFile3 4 0 R", "CIDFontType0"),
                streamOf("/Subtype/Type1C", makeFont()), "<00030001>", "/FontType 1 def/FontM",
                "/FontType 1 def/FontM"}};
  for (const auto& test : cases) {
    const std::string text = show("F", test.codes + " Tj", "30 70");
    // The text is filled, stroked, and used as a clip: after `7 Tr` the red square shows only
    // inside the glyphs.
    const TestDoc doc(pagesWith({text, "3 w 1 Tr " + text, "7 Tr " + text + "1 0 0 rg 0 0 99 99 re f"},
                                "/Font<</F 3 0 R>>", {{3, test.font}, {4, test.program}}));
    for (const int level : {1, 2})
      for (const bool type2 : {false, true}) {
        SCOPED_TRACE(testing::Message() << test.codes << " at level " << level << ", type2Fonts " << type2);
        PrintParamsRec params = paramsFor(level, type2);
        params.type2Fonts = type2;
        const std::string job = printed(doc, params);
        // At level 1 each of the programs has to become Type 1 fonts, whatever the option says,
        // because CID-keyed fonts came later than that level.
        EXPECT_GE(occurrences(job, level == 1 ? "/FontType 1 def/FontM"
                                   : type2    ? test.asType2
                                              : test.level2),
                  1u);
        EXPECT_TRUE(level > 1 || occurrences(job, "/CIDFontName") == 0);
        EXPECT_EQ(occurrences(job, " c\r\n") + occurrences(job, " l\r\n"), 0u) << "text went as outlines";
        expectLooksAsDrawn(doc, job);
      }
  }
}

TEST(PrintFonts, OfMoreThan256GlyphsFillSeveralComponents) {
  std::string codes;
  // Fifteen lines of 20 glyphs are the glyph IDs 4 to 303, in codes of two bytes: glyph 256
  // becomes 0100. Each `'` first moves down 6 points, so the lines stand at 91 to 7 and fit on the
  // page.
  for (int line = 0; line < 15; ++line) {
    codes += "<";
    for (int glyph = 4 + 20 * line; glyph < 24 + 20 * line; ++glyph)
      codes += hexadecimal({static_cast<char>(glyph >> 8), static_cast<char>(glyph)});
    codes += "> ' ";
  }
  const std::string text = "BT /F 6 Tf 6 TL 2 97 Td " + codes + "ET";
  const TestDoc doc(pagesWith({text, text}, "/Font<</F 3 0 R>>",
                              {{3, type0Font("DejaVuSans", "/Identity-H", "Identity")}}));
  const std::string job = printed(doc, paramsFor(1));
  // A code within a component is one byte, so a component holds at most 256 glyphs. The 300 glyphs
  // need the components 0 and 1, but no 2.
  EXPECT_EQ(occurrences(job, "[ /N3Component1/"), 2u);
  EXPECT_EQ(occurrences(job, "N3Component2"), 0u);
  EXPECT_TRUE(ghostscript(job, noFonts).pages == ghostscript(printed(doc, paramsFor(2)), noFonts).pages);
}

TEST(PrintFonts, ShareTheirOutlinesAndKeepTheirNamesWhenAsked) {
  // G differs from F only in that the code of a shows Z. Both can use one Type 1 program, if it
  // has the glyphs of both.
  const TestDoc doc(pagesWith(
      {show("F", "(ab) Tj") + show("G", "(ab) Tj", "5 5")}, "/Font<</F 3 0 R/G 4 0 R>>",
      {{3, simpleFont("Helvetica")}, {4, simpleFont("Helvetica", "/Encoding<</Differences[97/Z]>>")}}));
  for (const bool keepsNames : {false, true}) {
    TestJob job(doc);
    job.params.fontNameOption = keepsNames;
    expectLooksAsDrawn(doc, job.run());
    EXPECT_EQ(occurrences(job.text, "/FontType 1 "), 1u);
    EXPECT_EQ(occurrences(job.text, "Helvetica /Font _pdfUndefineResource"), 1u);
    EXPECT_EQ(occurrences(job.text, keepsNames ? "%%+ font Helvetica\r" : "+Helvetica\r"), 1u);
  }
}

TEST(PrintFonts, OfTheSetupGetEachGlyphOnce) {
  const TestDoc doc(pagesWith({show("F", "(a) Tj"), show("F", "(a) Tj")}, "/Font<</F 3 0 R>>",
                              {{3, simpleFont("Courier")}}));
  EXPECT_EQ(occurrences(printed(doc, paramsFor(2)), "dup /a <"), 1u);
}

TEST(PrintFonts, OfType3AreProceduresWhereTheirGlyphsAllow) {
  // The codes a to f stand for an image mask, a stroke, .notdef with text, a name that is itself
  // PostScript code, a glyph without a procedure, and one that uses the font it belongs to. The
  // page's `9 w` must not widen the stroke of b, which sets 1 itself.
  const TestDoc doc(pagesWith(
      {"1 0 0 rg " + show("T", "(abcab) Tj") + "0 g 9 w " + show("T", "(bed) Tj", "5 5"),
       show("T", "(cf) Tj")},
      "/Font<</T 3 0 R>>",
      {{3,
        "<</Type/Font/Subtype/Type3/FontMatrix[.1 0 0 .1 0 0]/FontBBox[0 0 1 1]/FirstChar 97/LastChar 102"
        "/Widths[5 5 5 5 5 5]/Encoding<</Differences[97/m/f/.notdef/#28RAN#29#3D/absent/self]>>/Resources<<"
        "/Font<</S" +
            simpleFont("Times-Bold") +
            "/T 3 0 R>>>>"
            "/CharProcs<</m 4 0 R/f 5 0 R/.notdef 6 0 R/#28RAN#29#3D 6 0 R/self 7 0 R>>>>"},
       {4, pdfStream("", "5 0 0 0 1 1 d1 4 0 0 4 0 0 cm BI /IM true /W 2 /H 2 /F /AHx ID 40 80> EI")},
       {5, pdfStream("", "5 0 0 0 4 4 d1 1 w 1 1 2 4 re S")},
       {6, pdfStream("", "5 0 0 0 4 8 d1 BT /S 9 Tf (x) Tj ET")},
       {7, pdfStream("", "5 0 0 0 4 8 d1 0 0 2 2 re f BT /T 1 Tf (f) Tj ET")}}));
  expectPrintsAsDrawn(doc, {1, 2, 3}, 0.01);
  EXPECT_EQ(occurrences(printed(doc, paramsFor(2)), " bind pdf_addglyph"), 6u);
}

TEST(PrintFonts, AreThereForAClientThatWritesTheMarks) {
  const TestDoc doc(pagesWith(
      {show("T", "(a) Tj") + show("F", "(b) Tj", "50 5")}, "/Font<</F 5 0 R/T 3 0 R>>",
      {{3,
        "<</Type/Font/Subtype/Type3/FontMatrix[.1 0 0 .1 0 0]/FontBBox[0 0 4 8]/FirstChar 97/LastChar 97"
        "/Widths[5]/Encoding<</Differences[97/a]>>/CharProcs<</a 4 0 R>>>>"},
       {4, pdfStream("", "5 0 0 0 4 8 d1 0 0 4 8 re f")},
       {5, simpleFont("Times-Bold")}}));
  TestJob job(doc);
  // The client's marks take the place of the page's content. They use the names N3 and N5, made of
  // N and the object number of the font, and repeat what the content shows at the same places, so
  // the printout can be compared with the drawn page.
  job.client.printPageProc = [](BXStm stm, int32_t, PDPage, PrintClientRec*) {
    const std::string_view marks = "/N3 40 Tf 5 40 moveto (a) show /N5 40 Tf 50 5 moveto (b) show\n";
    stm->Write(marks.data(), marks.size());
  };
  expectLooksAsDrawn(doc, job.run());
}

TEST(PrintFonts, LeaveTheHostsMemoryAfterTheirLastPage) {
  const TestDoc doc(pagesWith({show("F", "(a) Tj")}, "/Font<</F 3 0 R>>", {{3, simpleFont("Times-Bold")}}));
  PDFont font = PDFontFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), 3));
  printed(doc, paramsFor(2));
  EXPECT_FALSE(PDFontIsRealized(font));
  // From here on the test holds a realization of its own, which the second job must leave alone:
  // realizing again then returns the same handle.
  const int32_t handle = PDFontRealize(font);
  printed(doc, paramsFor(2));
  EXPECT_EQ(PDFontRealize(font), handle) << "a client's own realization was taken away";
}

TEST(PrintFonts, AreSentAgainIfTheClientUnrealizesThemBetweenPages) {
  const TestDoc doc(pagesWith({show("F", "<0024> Tj"), show("F", "<0025> Tj"), show("F", "<0026> Tj")},
                              "/Font<</F 3 0 R>>",
                              {{3, type0Font("DejaVuSans", "/Identity-H", "Identity")}}));
  TestJob job(doc);
  job.client.beginPageProc = [](int32_t page, PrintClientRec* client) {
    // Page numbers begin at 0, so this takes the font away before the second page, after the first
    // has used it. Each page shows a glyph that the others do not, so the later ones need the font
    // again.
    if (page == 1) PDFontUnrealize(PDFontFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(client->doc), 3)));
  };
  expectLooksAsDrawn(doc, job.run());
}

TEST(PrintFonts, FailTheJobIfTheClientCannotSendTheirGlyphs) {
  const TestDoc doc(pagesWith({show("F", "(a) Tj")}, "/Font<</F 3 0 R>>", {{3, simpleFont("Times-Bold")}}));
  TestJob job(doc);
  job.client.beginPageProc = [](int32_t, PrintClientRec* client) {
    // The generic lambda fits the callback's type whatever its parameters are. Its false must end
    // the job with an error, not with a page that lacks its text.
    client->emitGlyphsProc = [](auto...) -> BXBool { return false; };
  };
  EXPECT_RAISE(err::fontDownloadFailed, job.run());
}

/* ---- Fonts of the printer for Chinese, Japanese and Korean ---- */

TEST(PrintResidentCJK, NamesThePrintersFontsAndCMaps) {
  // Maps the single bytes 00 to FF to the CIDs from 800 on, so the byte 0x61, which is 97, becomes
  // CID 897.
  const std::string ownCMap = pdfStream("",
                                        "1 begincodespacerange <00><FF> endcodespacerange "
                                        "1 begincidrange <00><FF> 800 endcidrange");
  const struct {
    const char *encoding, *ordering, *components;
  } cases[] = {{"/90ms-RKSJ-H", "Japan1", "M-83pv-RKSJ-H M-83pv-RKSJ-H M-Ext-RKSJ-H M-Adobe-Japan1-2 "},
               {"/Identity-V", "Japan1", "M-RKSJ-V M-RKSJ-V M-Ext-RKSJ-V M-Adobe-Japan1-2 M-RKSJ-H "},
               {"/Identity-H", "Korea1", "M-Adobe-Korea1-2 "},
               {" 4 0 R", "GB1", "M-Adobe-GB1-2 "},
               {"/KSC-EUC-H", "Korea1", "M "}};
  for (const auto& test : cases) {
    // The comma in the name splits off the style: the component names come without it, and each
    // component reports bold instead.
    const TestDoc doc(pagesWith({show("F", "(a\\260\\241b) Tj")}, "/Font<</F 3 0 R>>",
                                {{3, type0Font("M,Bold", test.encoding, test.ordering)}, {4, ownCMap}}));
    TestJob job(doc);
    job.params.fontPolicyType0 = kPDSendNever;
    job.client.encodingEndProc = [](BXStm, PDFont font, PrintClientRec* client) {
      PDFontPSComponentList list = {};
      PDFontPSGetComponentFontList(font, &list, client);
      for (const PDFontPSComponent& component : std::span(list.components, list.count)) {
        TestJob::of(client).log += component.fontName + std::string(" ");
        EXPECT_EQ(component.style, kFontBold);
      }
    };
    job.params.noFontSubstitution = true; /* the printer has none of them, and goes on */
    const Printout printout = ghostscript(job.run());
    EXPECT_TRUE(printout.ok) << printout.messages;
    EXPECT_EQ(job.log, test.components);
    EXPECT_EQ(occurrences(job.text, "/FontType 1 "), 0u);
  }
}

/* Gives the printer the CID font Mincho, with the outlines that drawing has for the CIDs of object 3. */
std::string installMincho(PDDoc doc, std::string_view codes) {
  PDFont font = PDFontFromKelObj(KelDocGetObjByID(PDDocGetKelDoc(doc), 3));
  // The result is PostScript that has to run before the job. GlyphDirectory maps a CID straight to
  // its charstring, so no table of offsets is needed. CDevProc gets ten metrics and the CID, drops
  // the topmost five, and puts in the vertical metrics that PDF has by default: an advance of
  // -1000, and an origin at half the width and at 880.
  std::string text =
      "/Mincho <</CIDFontType 0/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/CIDCount 65536/GDBytes 2/FDBytes 0"
      "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/CIDMapOffset 0/FDArray[<</FontType "
      "1"
      "/PaintType 0/FontMatrix[.001 0 0 .001 0 0]/Private<</BlueValues[]/password 5839/SubrCount 0>> >>]"
      "/CDevProc{pop pop pop pop pop 0 -1000 7 index 2 div 880}/CIDFontName/Mincho/GlyphDirectory<<";
  auto add = [&](uint16_t cid, uint32_t glyph) {
    graphics::Path outline;
    realizedFontOf(font)->font->outline(glyph, outline);
    const Vector<uint8_t> data = Type1Charstring(outline, 1, 1000);
    text += std::to_string(cid) + "<" + hexadecimal({data.begin(), data.end()}) + ">";
  };
  // CID 0 is the glyph that stands in for missing ones, so the font gets it whatever the codes
  // are.
  add(0, 0);
  // `next` takes one code off the front of `codes`, of one or more bytes, which ends the loop.
  while (!codes.empty()) {
    const ShownCode code = PDFontFindOrMakeWidthsRec(font).next(codes);
    add(code.cid, realizedFontOf(font)->glyphOf(code));
  }
  return text + ">> >> /CIDFont defineresource pop\n";
}

TEST(PrintResidentCJK, LooksAsItIsDrawn) {
  // The first codes need their length, as they begin with a zero byte, at which a plain C string
  // would end.
  const struct {
    std::string encoding, ordering, codes;
  } cases[] = {{"/UniJIS-UCS2-H",
                "Japan1",
                {"\x00\x41\x4E\x00\x9A\xD9", 6}}, /* Latin, common, and without a Shift-JIS code */
               {"/UniJIS-UCS2-V", "Japan1", "\x4E\x09\x9A\xD9"},
               {"/ETenms-B5-V", "CNS1", "\xA4\x40\xA4\x54"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.encoding);
    const std::string text = "BT /F 30 Tf 17 70 Td <" + hexadecimal(test.codes) + "> Tj ET";
    const TestDoc doc(pagesWith({text, "4 w 1 j 1 Tr " + text}, "/Font<</F 3 0 R>>",
                                {{3, type0Font("Mincho", test.encoding, test.ordering)}}));
    PrintParamsRec params = paramsFor(3);
    params.compositeFontMode = kPDUsePrinterFonts;
    const std::string job = printed(doc, params);
    // The vertical CMap ETenms-B5-V builds on ETenms-B5-H, so the job has to bring both, hence 2.
    EXPECT_EQ(occurrences(job, "%%BeginDocument: ETenms-B5-"), test.ordering == "CNS1" ? 2u : 0u);
    expectLooksAsDrawn(doc, installMincho(doc, test.codes) + job, "");
  }
}

TEST(PrintText, OfThePageInformationHasAFontToo) {
  const TestDoc doc(pagesWith({"", ""}, "", {}, "/BleedBox[0 50 100 100]"));
  for (const int level : {1, 2}) {
    TestJob job(doc, level);
    job.params.printerMarks = kPDMarkPageInfo;
    const Printout printout = ghostscript(job.run(), noFonts);
    ASSERT_TRUE(printout.ok) << printout.messages;
    EXPECT_EQ(occurrences(job.text, " selectfont\r"), 4u);
    // The pages have no content of their own, so a component below 200 shows that the page
    // information was printed.
    for (const Picture& page : printout.pages) EXPECT_LT(std::ranges::min(page.pixels), 200);
  }
}

}  // namespace
}  // namespace tovk
