/* Parsing and writing: what comes out, that it is stable, and what is refused. */
#include <sys/resource.h>

#include "page.h"

using namespace tovk;

namespace {

// Sends page, form and glyph content through parsing and writing and compares the result with
// expected text, resources or errors. Most tests build a ContentPage, parse it into elements and
// write these into a new stream, or back into the page or form. Further tests cover damaged input,
// with and without the repair preference, and bound the time, memory and nesting that large input
// may take. The Streaming tests take elements one at a time from a reader instead, and one of them
// passes these straight to a writer.
struct Case {
  const char* what;
  const char* content;
  const char* written;
};

/* Parsing gives flatness 1, which is not the writer's initial value. */
std::string withoutFlatness(std::string text) {
  // Each match is four characters long, so "q 1 i 0 g" becomes "q 0 g". Only the value 1 is
  // removed, and a flatness of 0 stays visible.
  for (size_t at; (at = text.find("1 i ")) != text.npos;) text.erase(at, 4);
  return text;
}

// Expected numbers follow from the input. 33000 does not fit 16.16, so the matrix is doubled to
// 0.2 and the coordinate and line width are halved to 16500 and 4. With /Few at size 10, a has
// width 500 and b the MissingWidth 900, so the next text starts 5 + 9 = 14 further on. The large
// dashes are divided by 128: 100000 becomes 781.25 and the matrix 0.0128. Resources get new names
// by kind, such as T1_0 for /F.
const Case pageCases[] = {
    {"moves that nothing follows", "1 1 m 2 2 m 3 3 l 4 4 m S", "2 2 m 3 3 l S"},
    {"state is written where it changes", "1 0 0 rg 0 0 1 1 re f 1 0 0 rg 2 w 0 0 1 1 re B",
     "1 0 0 rg 0 0 1 1 re f 2 w 0 0 1 1 re B"},
    {"a matrix has a level of its own", "2 0 0 2 0 0 cm 0 0 1 1 re f", "q 2 0 0 2 0 0 cm 0 0 1 1 re f Q"},
    {"a singular matrix does not spoil what follows",
     "0 0 9 9 re W n q 1 0 0 0 0 0 cm 0 0 1 1 re f Q 0 0 2 2 re f",
     "q 0 0 9 9 re W n q 1 0 0 0 0 0 cm 0 0 1 1 re f Q 0 0 2 2 re f Q"},
    {"a later clip does not reach back", "0 0 9 9 re W n q 0 0 1 1 re f Q 0 0 5 5 re W* n 0 0 2 2 re f",
     "q 0 0 9 9 re W n 0 0 1 1 re f q 0 0 5 5 re W* n 0 0 2 2 re f Q Q"},
    {"a painted path is not clipped by itself", "0 0 9 9 re W f 0 0 1 1 re f",
     "0 0 9 9 re f q 0 0 9 9 re W n 0 0 1 1 re f Q"},
    {"a turned clip", "q 0 1 -1 0 5 0 cm 0 0 2 1 re W n /Sh sh Q",
     "q 5 0 m 5 2 l 4 2 l 4 0 l h W n q 0 1 -1 0 5 0 cm BX /Sh0 sh EX Q Q"},
    {"W without a path", "W n 0 0 1 1 re f 0 0 2 2 re f", "0 0 1 1 re f 0 0 2 2 re f"},
    {"coordinates beyond 16.16", "0.1 0 0 0.1 0 0 cm 8 w 0 0 m 33000 10 l S",
     "q 0.2 0 0 0.2 0 0 cm 4 w 0 0 m 16500 5 l S Q"},
    {"small coordinates beside huge ones", "0.3 0.7 m 2000000000 9 l W S 0 0 1 1 re f",
     "0.3 0.7 m 2000000000 9 l S q 0.3 0.7 m 2000000000 9 l W n 0 0 1 1 re f Q"},
    {"coordinates at and beyond 32 bits", "-2147483648 0.3 m 4294967316 9 l S",
     "-2147483648 0.3 m 4294967316.0 9 l S"},
    {"an EMC too many", "0 0 1 1 re f EMC 0 0 2 2 re f", "0 0 1 1 re f 0 0 2 2 re f"},
    {"a doubled minus sign and a form feed", "--20\f0 1 1 re f", "-20 0 1 1 re f"},
    {"text parameters outside 16.16", "BT /F 60000 Tf 0.000002 Tc (a)Tj ET",
     "BT /T1_0 60000 Tf 0.000002 Tc (a)Tj ET"},
    {"a CTM is not rounded into a text matrix",
     "0.70711 0 0 1 0 0 cm BT /F 9 Tf 0.12345 0 0 1 0 0 Tm (a)Tj ET",
     "BT /T1_0 9 Tf 0.0872927295 0 0 1 0 0 Tm (a)Tj ET"},
    {"a font without widths keeps its text object",
     "BT /Bare 9 Tf (a)Tj /Half gs (b)Tj /A BMC (c)Tj EMC (d)Tj ET",
     "BT /TT0 9 Tf (a)Tj /GS0 gs (b)Tj /A BMC (c)Tj EMC (d)Tj ET"},
    {"also across nested marked content",
     "BT /Bare 9 Tf (a)Tj /A BMC (b)Tj /B BMC (c)Tj EMC /C MP (d)Tj EMC (e)Tj ET",
     "BT /TT0 9 Tf (a)Tj /A BMC (b)Tj /B BMC (c)Tj EMC /C MP (d)Tj EMC (e)Tj ET"},
    {"a text object outlasts the sequences that began in it",
     "BT /Bare 9 Tf (a)Tj /A BMC /F 9 Tf (b)Tj /B BMC /Half gs (c)Tj EMC EMC ET",
     "BT /TT0 9 Tf (a)Tj /A BMC /T1_0 9 Tf (b)Tj /B BMC /GS0 gs (c)Tj EMC EMC ET"},
    {"MissingWidth moves the pen", "BT /Few 10 Tf (ab)Tj /Half gs (c)Tj ET",
     "BT /TT0 10 Tf (ab)Tj ET /GS0 gs BT /TT0 10 Tf 14 0 Td (c)Tj ET"},
    {"a line width beyond 16.16", "0.001 0 0 0.001 0 0 cm 40000 w 0 0 m 8 8 l S",
     "q 0.002 0 0 0.002 0 0 cm 20000 w 0 0 m 4 4 l S Q"},
    {"dashes beyond 16.16", "0.0001 0 0 0.0001 0 0 cm 128 w [100000 60000] 5 d 0 0 m 4000000 0 l S",
     "q 0.0128 0 0 0.0128 0 0 cm [781.25 468.75]0.03906 d 0 0 m 31250 0 l S Q"},
    {"an inline image of 16 bits", "BI /W 1/H 1/BPC 16/CS/G ID ab EI",
     "q BI /W 1 /H 1 /BPC 8 /CS /G ID a EI Q"},
    {"an inline image with a real width and an array for its space",
     "BI /W 1.0 /H 1 /BPC 8 /CS [/CalGray<<>>] ID a EI", "q BI /W 1 /H 1 /BPC 8 /CS /CS0 ID a EI Q"},
    {"more decimals under an enlarging matrix", "600 0 0 600 0 0 cm 0.1234 0 m 1 1 l S",
     "q 600 0 0 600 0 0 cm 0.1234 0 m 1 1 l S Q"},
    {"initial colors of spaces", "/Spot cs 0 0 1 1 re f /Inks cs 0 0 1 1 re f /DeviceCMYK cs 0 0 1 1 re f",
     "/CS0 cs 1 scn 0 0 1 1 re f /CS1 cs 1 1 scn 0 0 1 1 re f 0 0 0 1 k 0 0 1 1 re f"},
    {"a color space whose name is also an abbreviation",
     "/G cs 0 0 1 1 re f /RGB cs 1 0 0 sc 0 0 1 1 re f BI /W 1 /H 1 /BPC 8 /CS /G ID a EI",
     "/CS0 cs 1 scn 0 0 1 1 re f 1 0 0 rg 0 0 1 1 re f q BI /W 1 /H 1 /BPC 8 /CS /G ID a EI Q"},
    {"an uncolored pattern", "/Stencil CS 1 0 0.5 /P SCN 0 0 1 1 re S",
     "/CS0 CS 1 0 0.5 /P0 SCN 0 0 1 1 re S"},
    {"line parameters of an ExtGState", "/Thick gs 0 0 1 1 re S 2 w 0 0 1 1 re S",
     "5 w [2 1]0 d /GS0 gs 0 0 1 1 re S 2 w 0 0 1 1 re S"},
    {"an ExtGState is undone once", "q /Half gs 0 0 1 1 re f Q 0 0 1 1 re f 0 0 1 1 re f /Unknown gs",
     "/GS0 gs 0 0 1 1 re f /GS1 gs 0 0 1 1 re f 0 0 1 1 re f"},
    {"a soft mask stays where it was set", "2 0 0 2 0 0 cm /Masked gs 3 0 0 3 0 0 cm /Im Do",
     "q 2 0 0 2 0 0 cm /GS0 gs 3 0 0 3 0 0 cm /Im0 Do Q"},
    {"a form gets the state that it inherits", "q 1 0 0 rg 3 Tc 0 0 1 1 re f /Fm Do Q /Fm Do",
     "1 0 0 rg 0 0 1 1 re f q 3 Tc /Fm0 Do Q q 0 g /Fm0 Do Q"},
    {"an image mask", "0.5 g /Mask Do", "q 0.5 g /Im0 Do Q"},
    {"an inline image in a sequence",
     "/A BMC BI /W 1 /H 1 /BPC 8 /CS [/I /RGB 0 <000000>] /F /AHx /D [1 0] ID 41> EI EMC",
     "/A BMC q BI /W 1 /H 1 /BPC 8 /CS /CS0 /D [1 0] ID A EI Q EMC"},
    {"lines and kerning", "BT /F 10 Tf 5 9 Td [(a)-20(b)]TJ (c)Tj 12 TL (d)' (e)' ET",
     "BT /T1_0 10 Tf 5 9 Td [(a)-20(bc)]TJ 0 -12 TD (d)Tj T* (e)Tj ET"},
    {"a number that ends an array", "BT /F 10 Tf [(a)100]TJ (b)Tj ET", "BT /T1_0 10 Tf [(a)100(b)]TJ ET"},
    {"text goes on behind a change of state", "BT /F 10 Tf (a)Tj /Half gs (b)Tj ET",
     "BT /T1_0 10 Tf (a)Tj ET /GS0 gs BT /T1_0 10 Tf 6 0 Td (b)Tj ET"},
    {"vertical text with half a code", "BT /V 10 Tf [<0001>50<000200><0003>]TJ ET",
     "BT /C2_0 10 Tf [<0001>50<000200><0003>]TJ ET"},
    {"stroked text keeps its line width", "2 0 0 2 0 0 cm BT /Sized gs 1 Tr (a)Tj ET",
     "2 w BT /T1_0 7 Tf 1 Tr 2 0 0 2 0 0 Tm (a)Tj ET"},
    {"glyph procedures inherit the line width unscaled", "5 w 2 0 0 2 0 0 cm BT /T3 10 Tf 1 Tr (a)Tj ET",
     "5 w BT /T3_0 10 Tf 1 Tr 2 0 0 2 0 0 Tm (a)Tj ET"},
    {"text that clips nothing", "q BT /F 10 Tf 7 Tr (a)Tj ET Q BT /F 10 Tf 7 Tr 0 9 Td (b)Tj ET",
     "BT /T1_0 10 Tf 3 Tr (a)Tj 0 9 TD (b)Tj ET"},
    {"Q takes the text position back too", "BT /F 10 Tf 5 9 Td (a)Tj q 0 -12 Td (b)Tj Q (c)Tj ET",
     "BT /T1_0 10 Tf 5 9 Td (a)Tj 0 -12 TD (b)Tj 6 12 Td (c)Tj ET"},
    {"fine moves", "BT /F 10 Tf 0.120244 9 Td [(a)-20.25(b)]TJ ET",
     "BT /T1_0 10 Tf 0.120244 9 Td [(a)-20.25(b)]TJ ET"},
    {"text that clips", "BT /F 10 Tf 7 Tr (a)Tj /A BMC (b)Tj EMC ET /Sh sh",
     "/A BMC EMC q BT /T1_0 10 Tf 7 Tr (ab)Tj ET q BX /Sh0 sh EX Q Q"},
    {"text that is painted and clips",
     "BT /F 10 Tf (a)Tj 5 Tr (b)Tj 4 Tr (c)Tj 0 Tr (d)Tj ET /Sh sh 0 0 1 1 re f",
     "q BT /T1_0 10 Tf (a)Tj 5 Tr (b)Tj 4 Tr (c)Tj 0 Tr (d)Tj ET q BX /Sh0 sh EX Q 0 0 1 1 re f Q"},
    {"such text goes on behind a change of state", "BT /F 10 Tf 4 Tr (a)Tj /Half gs (b)Tj ET /Sh sh",
     "q BT /T1_0 10 Tf 4 Tr (a)Tj /GS0 gs (b)Tj ET q BX /Sh0 sh EX Q Q"},
    {"such text and what it does not clip", "q 1 g BT /F 10 Tf 6 Tr (a)Tj ET 0 0 1 1 re f Q 0 0 2 2 re f",
     "q 1 g BT /T1_0 10 Tf 6 Tr (a)Tj ET 0 0 1 1 re f Q 0 0 2 2 re f"},
    {"such text in a sequence that ends before what it clips",
     "/A BMC BT /F 10 Tf 5 Tr (a)Tj ET EMC /B BMC /Sh sh EMC 0 0 1 1 re f",
     "/A BMC q BT /T1_0 10 Tf 5 Tr (a)Tj ET EMC /B BMC q BX /Sh0 sh EX Q EMC 0 0 1 1 re f Q"},
    {"glyph procedures do not clip", "BT /T3 10 Tf 6 Tr (a)Tj ET 0 0 1 1 re f BT 7 Tr (a)Tj ET",
     "BT /T3_0 10 Tf (a)Tj ET 0 0 1 1 re f BT /T3_0 10 Tf (a)Tj ET"},
    {"sequences, one left open", "/P <</MCID 1/A 0.123456/B(x)>> BDC /M MP EMC /OC /L BDC 0 0 1 1 re f",
     "/P <</A 0.123456 /B (x)/MCID 1 >>BDC /M MP EMC /OC /MC0 BDC 0 0 1 1 re f EMC"},
    {"a sequence that only clips", "/A BMC /M MP 0 0 9 9 re W n EMC 0 0 1 1 re f",
     "q /A BMC /M MP 0 0 9 9 re W n EMC 0 0 1 1 re f Q"},
    {"unknown operators", "Q foo BX 1 2 bar EX 0 0 1 1 re f", "0 0 1 1 re f"},
};

TEST(RoundTrip, PagesComeOutAsExpectedAndThenStayTheSame) {
  for (const Case& test : pageCases) {
    SCOPED_TRACE(test.what);
    // Every case gets a document of its own, because writing adds objects and can give resources
    // to a form or font.
    const ContentPage page(test.content);
    // The first check leaves out initial values and ignores line breaks, which keeps the expected
    // strings short.
    EXPECT_EQ(withoutFlatness(write(page.parse(), page.kel()).text()), test.written);
    // The second check writes all values and compares bytes. The written stream is parsed with the
    // written resources, because its names, such as GS0, are not those of the page.
    const Written first = write(page.parse(), page.kel(), 0);
    EXPECT_EQ(dataOf(write(parse(first.stream, first.resources), page.kel(), 0).stream),
              dataOf(first.stream));
  }
}

TEST(RoundTrip, FormsKeepWhatTheyInherit) {
  // A form starts with whatever state its caller has, so no value can be taken as already set. An
  // explicit "0 g" must therefore be kept although black is the initial color. Where the inherited
  // color or alpha comes back, only Q can restore it, since its value is unknown inside the form.
  const Case cases[] = {
      {"nothing is set", "0 0 1 1 re B", "q 0 0 1 1 re B Q"},
      {"an initial value is set", "0 g 0 0 1 1 re f", "q 0 g 0 0 1 1 re f Q"},
      {"a color is restored", "q 1 g 0 0 1 1 re f Q 0 0 2 2 re f", "q 1 g 0 0 1 1 re f Q q 0 0 2 2 re f Q"},
      {"an alpha is restored", "q /Half gs 0 0 1 1 re f Q 0 0 2 2 re f",
       "q /GS0 gs 0 0 1 1 re f Q q 0 0 2 2 re f Q"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.what);
    const ContentPage page("/Fm Do", test.content);
    const ContentRef content = page.parse();
    const PDEForm form = elementAt<PDEFormRec>(content, 0);
    // The second pass reads what the first one wrote and must give the same text, so the added q
    // and Q do not pile up.
    for (int pass = 0; pass < 2; ++pass) {
      // Setting the content rewrites the form's own stream in the document, which is why the
      // result is read from the object and not from a return value.
      PDEFormSetContent(form, own(PDEFormGetContent(form)).get());
      EXPECT_EQ(oneLine(dataOf(page.object(ContentPage::form))), test.written);
    }
  }
}

TEST(RoundTrip, AFormMayUseTheFontAndColorSpaceOfItsPage) {
  const ContentPage page("/Spot cs /F 9 Tf 12 TL /Fm Do", "0.5 scn BT (a)' ET");
  const ContentRef content = page.parse();
  // The form still takes its font, leading and color space from the page, so the page must set all
  // three before Fm, although it paints nothing with them itself.
  EXPECT_EQ(write(content, page.kel()).text(), "q /CS0 cs 1 scn /T1_0 9 Tf 12 TL /Fm0 Do Q");
  const PDEForm form = elementAt<PDEFormRec>(content, 0);
  // From here on the form names its font and color space itself. The ' operator used the inherited
  // leading of 12, which is now spelled out as the move "0 -12 TD".
  PDEFormSetContent(form, own(PDEFormGetContent(form)).get());
  EXPECT_EQ(oneLine(dataOf(page.object(ContentPage::form))),
            "q /CS0 cs 0.5 scn BT /T1_0 9 Tf 0 -12 TD (a)Tj ET Q");
  // The page no longer has to set font and leading for the form, but its color is still written.
  EXPECT_EQ(write(content, page.kel()).text(), "q /CS0 cs 1 scn /Fm0 Do Q");
}

TEST(RoundTrip, NewElementsOfAFormDoNotInherit) {
  const ContentPage page("/Fm Do", "4 4 1 1 re f");
  const ContentRef outer = page.parse();
  const PDEForm form = elementAt<PDEFormRec>(outer, 0);
  const ContentRef content = own(PDEFormGetContent(form));
  const auto path = own(PDEPathCreate());
  // The added rectangle is one unit wide and high and differs from the parsed one, so the two can
  // be told apart in the output.
  PDEPathAddSegment(path.get(), kPDERect, 0, 0, fixedOne, fixedOne, 0, 0);
  PDEPathSetPaintOp(path.get(), kPDEStroke);
  // The first state holds explicit defaults, which have to be written out inside a form. The
  // second is filled later from a parsed element and stands for what the form inherits.
  PDEGraphicState state = defaultGraphicState(), inherited;
  PDEElementSetGState(path.get(), &state, sizeof state);
  PDEContentAddElem(content.get(), kPDEAfterLast, path.get());
  const auto text = own(PDETextCreate());
  const KelObj fontDict = page.object(ContentPage::font);
  // Without a matrix the run comes out at size 1 and without a Tm. No graphics state is given
  // either, and the expected text shows that initial values are then written for it.
  PDETextAdd(text.get(), kPDETextRun, 0, "a", 1, own(PDEFontCreateFromKelObj(&fontDict)).get(), nullptr, 0,
             nullptr, 0, nullptr);
  PDEContentAddElem(content.get(), kPDEAfterLast, text.get());
  // Index 0 is still the parsed rectangle, as the new elements were added behind it.
  const ElementRef like = own(PDEElementCopy(content->elements[0].get(), 0));
  PDEElementGetGState(content->elements[0].get(), &inherited, sizeof inherited);
  // A state that was read from a parsed element keeps its inherited values when it is set on
  // another one. In the output, the copy therefore stands behind a Q that undoes the explicit
  // values, and not behind operators that set defaults.
  PDEElementSetGState(like.get(), &inherited, sizeof inherited);
  PDEContentAddElem(content.get(), kPDEAfterLast, like.get());
  PDEFormSetContent(form, content.get());
  EXPECT_EQ(oneLine(dataOf(page.object(ContentPage::form))),
            "q 4 4 1 1 re f 0 G 0 i 1 w 10 M 0 j 0 J []0 d 0 0 1 1 re S 0 g "
            "BT /T1_0 1 Tf 0 Tc 0 Tw 0 Ts 100 Tz 0 Tr (a)Tj ET Q q 4 4 1 1 re f Q");
}

/* Painted at half its opacity, the form must show all of the page at that opacity. */
TEST(RoundTrip, AFormMadeFromAPageInheritsItsOpacity) {
  const ContentPage page("0 0 1 1 re f q /Half gs 0 0 2 2 re f Q 0 0 3 3 re f");
  // As page content, the alpha would be put back by a second ExtGState, as in the case "an
  // ExtGState is undone once". That would set a fixed opacity inside the form, so here the change
  // is enclosed in q and Q.
  const Written form = write(page.parse(), page.kel(), kPDEContentToForm | kPDEContentOmitInitial);
  EXPECT_EQ(withoutFlatness(form.text()), "0 0 1 1 re f q /GS0 gs 0 0 2 2 re f Q 0 0 3 3 re f");
}

/* A Flate stream of two stored blocks, of which the second can have a wrong length. */
std::string storedBlocks(const std::string& first, const std::string& second, bool isDamaged) {
  // A stored block starts with the last-block flag, then its length and the complement of the
  // length, both with the low byte first. The high bytes are fixed at 0 and 0xFF, so the data must
  // be shorter than 256 bytes. A check of 1 flips the lowest bit of the complement: for 26 bytes
  // it is 0xE4 instead of 0xE5.
  const auto block = [](char isLast, const std::string& data, char check) {
    const auto size = static_cast<char>(data.size());
    return std::string{isLast, size, 0, static_cast<char>(~size ^ check), '\xFF'} + data;
  };
  // The two leading bytes are the zlib header. No checksum follows the blocks, so a caller that
  // wants one has to append it.
  return "\x78\x01" + block(0, first, 0) + block(1, second, isDamaged);
}

TEST(RoundTrip, ContentThatDamageHidesIsNotLost) {
  const std::string seen = "0 0 1 1 re f ", hidden = "0 0 2 2 re f 0 0 3 3 re f ";
  // Four question marks take the place of the checksum. Both blocks are complete, so all three
  // rectangles are expected.
  const std::string wrongChecksum = storedBlocks(seen, hidden, false) + "????\r\n";
  // The header and the first block take 2 + 5 + 13 = 20 bytes, and the second block's header
  // another 5. That leaves 15 bytes of its data: one whole rectangle and the start of the next, so
  // two elements in all.
  const std::string cutOff = storedBlocks(seen, hidden, false).substr(0, 40);
  const struct {
    std::string data;
    int elements; /* -1: it raises */
  } cases[] = {{storedBlocks(seen, hidden, true), -1}, {wrongChecksum, 3}, {cutOff, 2}};
  for (const auto& [data, elements] : cases) {
    const TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                       {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                       {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents[5 0 R 4 0 R 5 0 R]>>"},
                       {4, streamObject("/Filter/FlateDecode", data)},
                       {5, streamObject("", " ")}});
    const AcquiredPDPage page(doc, 0);
    const PDEContent content = PDPageAcquirePDEContent(page, nullptr);
    // A null content counts as -1, so one comparison serves failure and success. Only a content
    // that was acquired is released below.
    EXPECT_EQ(content ? PDEContentGetNumElems(content) : -1, elements);
    if (content) PDPageReleasePDEContent(page, nullptr);
  }
}

TEST(RoundTrip, WritesExactBytes) {
  const ContentPage page("");
  const ContentRef content = own(PDEContentCreate());
  // With no elements nothing is written, not even the initial values that the flag 0 asks for
  // elsewhere.
  EXPECT_EQ(dataOf(write(content, page.kel(), 0).stream), "");
  const auto path = own(PDEPathCreate());
  // The height of a third shows the rounding: 21845 / 65536 is written as 0.333.
  PDEPathAddSegment(path.get(), kPDERect, fix(10), fix(20), fix(100), fix(1.0 / 3), 0, 0);
  PDEPathSetPaintOp(path.get(), kPDEFill);
  PDEGraphicState state = defaultGraphicState();
  // Only the first component is given and the others are zero, which makes the fill "1 0 0 rg".
  state.fill = {colorSpaceNamed(atoms::RGB).get(), {{fixedOne}}};
  PDEElementSetGState(path.get(), &state, sizeof state);
  PDEContentAddElem(content.get(), kPDEAfterLast, path.get());
  // The flag 0 makes the flatness appear although it has its default value, and this test compares
  // line breaks and the space behind "i" as well.
  EXPECT_EQ(dataOf(write(content, page.kel(), 0).stream), "1 0 0 rg\n0 i \n10 20 100 0.333 re\nf\n");

  /* A glyph that begins with d1 may not set colors. */
  for (const auto& [metrics, start] : {std::pair{kPDESetCharWidth, "9 0 d0\n1 0 0 rg\n"},
                                       std::pair{kPDESetCacheDevice, "9 0 0 0 0 0 d1\n"}}) {
    // The kind of metrics goes into the attributes, while the call's own flag says that a glyph
    // procedure is written. Only the first metric is 9, and the rest are zero: "9 0 0 0 0 0 d1".
    const PDEContentAttrs glyph = {.flags = uint32_t{metrics}, .cacheDevice = {fix(9)}};
    Written written;
    PDEContentToKelObj(content.get(), kPDEContentToCharProc, &glyph, sizeof glyph, page.kel(), nullptr,
                       &written.stream, &written.resources);
    EXPECT_EQ(dataOf(written.stream), std::string(start) + "0 i \n10 20 100 0.333 re\nf\n");
  }
}

TEST(RoundTrip, AFilterWithAPredictorCanBeReadBack) {
  const ContentPage page("0 0 12 34 re f");
  const KelObj params = KelNewDict(page.kel(), false, 0);
  KelDictPut(params, atoms::Predictor, KelNewInteger(nullptr, false, 12));
  KelDictPut(params, atoms::Columns, KelNewInteger(nullptr, false, 7));
  // One filter is listed, with the parameters that it needs both for encoding and for decoding.
  const PDEFilterArray filters = {1, {{.decodeParms = params, .name = atoms::FlateDecode}}};
  Written written;
  PDEContentToKelObj(page.parse().get(), 0, nullptr, 0, page.kel(), &filters, &written.stream,
                     &written.resources);
  // Decoding has to give the same bytes as a write without a filter. The parameters must also be
  // in the stream's dictionary, or a reader could not undo the predictor.
  EXPECT_EQ(dataOf(written.stream), dataOf(write(page.parse(), page.kel(), 0).stream));
  EXPECT_TRUE(KelDictKnown(written.stream, atoms::DecodeParms));
}

TEST(RoundTrip, RoundingDoesNotAddUpOverLines) {
  std::string lines = "BT /F 10 Tf ";
  // The step of 1.0004 has more than three decimals. If each move were rounded to -1 by itself,
  // the error after 300 lines would be 0.12.
  for (int i = 0; i < 300; ++i) lines += "0 -1.0004 Td (a)Tj ";
  const ContentPage page(lines);
  const Written written = write(page.parse(), page.kel());
  BXFixedMatrix last;
  // Run 299 is the last of the 300. Its position is the sum of all the moves, 300 * -1.0004 =
  // -300.12.
  PDETextGetMatrix(elementAt<PDETextRec>(parse(written.stream, written.resources), 0), kPDETextRun, 299,
                   &last);
  EXPECT_NEAR(BXFixedToDouble(last.v), -300.12, 0.001);
}

TEST(RoundTrip, ParsingChangesNoObjectAndWritingGivesResourcesToWhatBorrowedThem) {
  // The form's content has a malformed number and a malformed hex string in front of /Im, so the
  // search for borrowed names has to get past both.
  const ContentPage page("/Thick gs /Half gs /P <</MCID 0>> BDC /Fm Do BT /T3 9 Tf (a)Tj ET EMC",
                         "1.2.3 w <6x> /Im Do");
  const ContentRef content = page.parse();
  // These three checks must come before the write below, which is what adds Resources to the form
  // and the font.
  EXPECT_FALSE(PDDocGetFlags(page.doc) & kPDDocModified);
  EXPECT_FALSE(KelDictKnown(page.object(ContentPage::form), atoms::Resources));
  EXPECT_FALSE(KelDictKnown(page.object(ContentPage::type3), atoms::Resources));

  // The two ExtGStates are merged into one: CA comes from Thick and ca from Half. LW is missing,
  // because the line width is written as an operator of its own.
  const KelObj state = write(content, page.kel()).resource(atoms::ExtGState, "GS0");
  EXPECT_TRUE(KelDictKnown(state, atoms::CA) && KelDictKnown(state, atoms::ca) &&
              !KelDictKnown(state, atoms::LW));
  const Written ofForm = {{}, KelDictGet(page.object(ContentPage::form), atoms::Resources)};
  EXPECT_TRUE(KelObjEqual(ofForm.resource(atoms::XObject, "Im"), page.object(ContentPage::image)));
  // The glyph procedure uses Spot and Half but no XObject, so the font gets the categories that it
  // needs and not all of the page's resources.
  const Written ofFont = {{}, KelDictGet(page.object(ContentPage::type3), atoms::Resources)};
  EXPECT_TRUE(isArray(ofFont.resource(atoms::ColorSpace, "Spot")));
  EXPECT_FALSE(KelDictKnown(ofFont.resources, atoms::XObject));
}

TEST(RoundTrip, IllTypedExtGStateValuesAreIgnored) {
  const ContentPage page("/Half gs /Wrong gs 0 0 1 1 re f");
  const KelObj state = write(page.parse(), page.kel()).resource(atoms::ExtGState, "GS0");
  // Wrong gives ca as a name, so the 0.5 that Half had set before it must remain.
  EXPECT_EQ(asNumber(entryOf(state, atoms::ca)), 0.5);
}

/* Gives the page one annotation, with `form` as its normal appearance. */
void addAppearance(const ContentPage& page, KelObj form) {
  // The annotation is an indirect object and the array a direct one. The array replaces any Annots
  // entry, so a second call would leave the page with the newer annotation alone.
  const KelObj annot = KelNewDict(page.kel(), true, 0), annots = KelNewArray(page.kel(), false, 0);
  KelDictPut(annot, atoms::AP, KelNewDict(page.kel(), false, 0));
  KelDictPut(KelDictGet(annot, atoms::AP), atoms::N, form);
  KelArrayPut(annots, 0, annot);
  KelDictPut(page.object(ContentPage::pageObject), atoms::Annots, annots);
}

void writeBack(const ContentPage& page) {
  // The content is acquired first so that there is something to set on the page, and each acquire
  // is matched by a release.
  PDPageAcquirePDEContent(page.page, nullptr);
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  PDPageReleasePDEContent(page.page, nullptr);
}

TEST(RoundTrip, SoftMasksAndAppearancesKeepTheResourcesThatTheyBorrowed) {
  // Object 6 is reached in two ways: as the group of a soft mask that the page's content uses, or
  // as the appearance of an annotation on a page without content. In both cases its content names
  // /Im without having resources.
  for (const bool isMask : {true, false}) {
    const ContentPage page(isMask ? "/Masked gs 0 0 1 1 re f" : "", "/Im Do");
    const KelObj form = page.object(ContentPage::form);
    if (!isMask) addAppearance(page, form);
    writeBack(page);
    const Written ofForm = {{}, KelDictGet(form, atoms::Resources)};
    EXPECT_TRUE(KelObjEqual(ofForm.resource(atoms::XObject, "Im"), page.object(ContentPage::image)));
  }
}

/* A page can have thousands of forms, and a copy for each would take quadratic time and space. */
TEST(RoundTrip, FormsShareTheResourcesThatTheyBorrowed) {
  const ContentPage page("/Fm Do /Other Do", "/Im Do");
  // The copy is an indirect object with the same content, so both forms borrow the same names.
  const KelObj form = page.object(ContentPage::form), other = KelObjCopy(form, page.kel(), true);
  // The resources belong to the page's parent. The new form has to be entered there before the
  // page is parsed.
  const KelObj resources =
      KelDictGet(KelDictGet(page.object(ContentPage::pageObject), atoms::Parent), atoms::Resources);
  KelDictPutKeyString(KelDictGet(resources, atoms::XObject), "Other", other);
  writeBack(page);
  // This check comes first because two absent entries would also compare as equal.
  EXPECT_TRUE(isDict(KelDictGet(form, atoms::Resources)));
  EXPECT_TRUE(KelObjEqual(KelDictGet(form, atoms::Resources), KelDictGet(other, atoms::Resources)));
}

TEST(RoundTrip, AFormInsideAnAppearanceKeepsTheResourcesThatItBorrowed) {
  // Object 13 brings its own, empty Resources dictionary. The test uses it as an appearance and
  // enters the form there as Inner.
  constexpr int32_t streamWithResources = 13;
  // The form names Im and Spot, which only the page has, Mask, which both have, and Fm, which on
  // the page is this form itself. The search therefore has to cope with a form that refers to
  // itself.
  const ContentPage page("", "/Im Do /Spot cs /Mask Do /Fm Do");
  const KelObj appearance = page.object(streamWithResources), form = page.object(ContentPage::form);
  const KelObj xObjects = KelNewDict(page.kel(), false, 0), image = page.object(ContentPage::image);
  KelDictPutKeyString(xObjects, "Inner", form);
  KelDictPutKeyString(xObjects, "Mask", image); /* hides the page's entry of this name */
  KelDictPut(KelDictGet(appearance, atoms::Resources), atoms::XObject, xObjects);
  addAppearance(page, appearance);
  writeBack(page);
  const Written ofAppearance = {{}, KelDictGet(appearance, atoms::Resources)};
  EXPECT_TRUE(KelObjEqual(ofAppearance.resource(atoms::XObject, "Im"), image));
  // The appearance's own Mask must win over the page's entry, or the form inside it would suddenly
  // show another image.
  EXPECT_TRUE(KelObjEqual(ofAppearance.resource(atoms::XObject, "Mask"), image));
  EXPECT_TRUE(isArray(ofAppearance.resource(atoms::ColorSpace, "Spot")));
  // No font is named anywhere in the form, so the Font category must not be copied.
  EXPECT_FALSE(KelDictKnown(ofAppearance.resources, atoms::Font));
}

TEST(RoundTrip, ManyResourceCategoriesDoNotSlowTheSearchOfAppearances) {
  // Looking up 50000 names in 50000 categories one by one would take 2.5 billion lookups.
  constexpr int count = 50000;
  std::string names;
  for (int i = 0; i < count; ++i) names += "/N" + std::to_string(i);
  const ContentPage page("", names);
  const KelObj pageDict = page.object(ContentPage::pageObject), form = page.object(ContentPage::form);
  const KelObj resources = KelNewDict(page.kel(), true, 0), entries = KelNewDict(page.kel(), true, 0);
  // All categories share one empty dictionary, so no name can be found in any of them.
  for (int i = 0; i < count; ++i) KelDictPutKeyString(resources, ("C" + std::to_string(i)).c_str(), entries);
  // An entry on the page itself takes precedence over what its parent holds, so the usual
  // resources are out of reach here.
  KelDictPut(pageDict, atoms::Resources, resources);
  addAppearance(page, form);
  writeBack(page);
  // Nothing was found to borrow, so the form must not get a Resources entry.
  EXPECT_FALSE(KelDictKnown(form, atoms::Resources));
}

TEST(RoundTrip, DamageRaisesUnlessRepairsAreAskedFor) {
  // Each case must raise its error when repairs are off. With repairs, as much as possible is
  // kept: "1 2 3 w" uses the last operand, "1.2.3 w" the readable 1.2, and "1 1 rg" is dropped
  // because an operand is lacking. Sequences and text objects that are left open get closed.
  const struct {
    std::string content;
    BXErrorCode error;
    const char* repaired; /* null: it raises even so */
  } cases[] = {
      {"1 2 3 w 0 0 1 1 re S", err::tooManyArguments, "3 w 0 0 1 1 re S"},
      {"1 foo 0 0 1 1 re f", err::tooManyArguments, "0 0 1 1 re f"},
      {"1 1 rg 0 0 1 1 re f", err::operandStackUnderflow, "0 0 1 1 re f"},
      {"0 0 m 1 l 2 2 l S", err::tooFewPathOperands, "0 0 m 2 2 l S"},
      {"1.2.3 w 0 0 1 1 re S", err::unknownToken, "1.2 w 0 0 1 1 re S"},
      {"/A#00 MP BT /F 9 Tf <61x62>Tj", err::notHexadecimal, "/A MP BT /T1_0 9 Tf (ab)Tj ET"},
      {"BT /F 9 Tf [(a) x (b)]TJ", err::parsedNoName, "BT /T1_0 9 Tf (ab)Tj ET"},
      {"/A BMC 5 BDC EMC 0 0 1 1 re f", err::badParameter, "/A BMC /Span BMC EMC 0 0 1 1 re f EMC"},
      {"BI /W 1/H 1/BPC 8/CS/G ID ab c d EI 0 0 1 1 re f", err::cannotReadImage,
       "q BI /W 1 /H 1 /BPC 8 /CS /G ID a EI Q 0 0 1 1 re f"},
      {"BI /W 1/H 1/BPC 8/CS/None ID ( EI 0 0 1 1 re f", err::badColorSpace, "0 0 1 1 re f"},
      {"l 1.2.3 w re", err::tooFewPathOperands, nullptr},
      {"[0 0] 0 d 0 0 1 1 re S", err::invalidDash, "[0 0]0 d 0 0 1 1 re S"},
      {"[-1] 0 d [4] 0 d /NoDashArray gs 0 0 1 1 re S", err::invalidDash, "[4]0 d 0 0 1 1 re S"},
      {"[-1] 0 d /Undashed gs 0 0 1 1 re S", err::invalidDash, "[0 0]0 d 0 0 1 1 re S"},
      {"[1 2 3 4 5 6 7 8 9 10 11 12] 0 d 0 0 1 1 re S [1 2 3 4 5 6 7 8 9 10 11 13] 0 d 0 0 1 1 re S",
       err::invalidDash,
       "[1 2 3 4 5 6 7 8 9 10 11 12]0 d 0 0 1 1 re S [1 2 3 4 5 6 7 8 9 10 11 13]0 d 0 0 1 1 re S"},
      {"/Loop cs", err::unknownPDEColorSpace, ""},
      {"/Inks cs 1 scn", err::tooFewArguments, ""},
      {"BT /Missing 9 Tf (a)Tj", err::namedResourceMissing, "BT /Missing 9 Tf (a)Tj ET"},
      {"/Missing sh", err::noShadingResource, ""},
      {"/A <<1 2>> BDC", err::badDictKey, "/Span BMC EMC"},
      {"0 0 1 1 re f [(a)", err::unterminatedOperand, "0 0 1 1 re f"},
  };
  const BXAtom repair = BXAtomFromString("RepairContent");
  const uint16_t on = 1, off = 0;
  for (const auto& test : cases) {
    SCOPED_TRACE(test.content);
    const ContentPage page(test.content);
    // Runs while the preference is still off. The same page is parsed again below, so a failed
    // parse must leave it usable.
    EXPECT_RAISE(test.error, page.parse());
    PDEPrefSet(repair, &on);
    // The preference applies beyond this page. The guard turns it off at the end of each round,
    // even if an exception ends it, so the next case starts without repairs.
    const auto reset = onExit([&] { PDEPrefSet(repair, &off); });
    if (test.repaired)
      EXPECT_EQ(withoutFlatness(write(page.parse(), page.kel()).text()), test.repaired);
    else
      EXPECT_RAISE(test.error, page.parse());
  }
}

std::string repeated(const std::string& text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

TEST(RoundTrip, NestingIsLimited) {
  // Each content only opens levels, of marked content, graphics state or arrays, and closes none.
  // Every kind of nesting must end in the same error.
  for (const std::string& content : {repeated("/A BMC ", 1000), repeated("q ", 100000), repeated("[", 1000)})
    EXPECT_RAISE(err::tooComplex, ContentPage(content).parse());
}

TEST(RoundTrip, CopiesOfAnExtGStateCountAgainstTheLimit) {
  const TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                     {2, "<</Type/Pages/Kids[]/Count 0>>"},
                     {3, streamObject("", repeated("1 0 0 1 1 0 cm /G gs ", 400))},
                     {4, "<</ExtGState<</G<</SMask<</Unused[" + repeated("0 ", 50000) + "]>>>>>>>>"}});
  const KelDoc kel = PDDocGetKelDoc(doc);
  EXPECT_RAISE(err::tooComplex, parse(KelDocGetObjByID(kel, 3), KelDocGetObjByID(kel, 4)));
}

TEST(RoundTrip, AGlyphProcedureWithManyNamesIsSearchedOnce) {
  std::string glyphs;
  // All 5000 names refer to the same stream, object 5.
  for (int i = 0; i < 5000; ++i) glyphs += "/g" + std::to_string(i) + " 5 0 R";
  const TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                     {2, "<</Type/Pages/Kids[]/Count 0>>"},
                     {3, streamObject("", "BT /T 9 Tf (a)Tj ET")},
                     {4, "<</Font<</T<</Subtype/Type3/CharProcs<<" + glyphs + ">>>>>>>>"},
                     {5, streamObject("", repeated("0 i ", 300000))}});
  const KelDoc kel = PDDocGetKelDoc(doc);
  const clock_t start = clock();
  write(parse(KelDocGetObjByID(kel, 3), KelDocGetObjByID(kel, 4)), kel);
  // clock counts processor time, so waiting does not matter. Ten seconds leave room for slow
  // machines and still catch a search for each name.
  EXPECT_LT(clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST(RoundTrip, ARepairKeepsSequencesBeyondTheNestingLimit) {
  const uint16_t on = 1, off = 0;
  PDEPrefSet(BXAtomFromString("RepairContent"), &on);
  // Restores the preference on every way out of the test, since later tests expect damage to
  // raise.
  const auto reset = onExit([&] { PDEPrefSet(BXAtomFromString("RepairContent"), &off); });
  // The same depth raises tooComplex when repairs are off. With them all 1000 sequences must
  // survive, and the missing EMCs are added at the end.
  const ContentPage page(repeated("/A BMC ", 1000) + "0 0 1 1 re f");
  EXPECT_EQ(withoutFlatness(write(page.parse(), page.kel()).text()),
            repeated("/A BMC ", 1000) + "0 0 1 1 re f" + repeated(" EMC", 1000));
}

TEST(RoundTrip, NamesOfMissingFontsTakeNoMemory) {
  const auto mostMemory = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // On Linux ru_maxrss is in kilobytes, so this gives megabytes. It is a peak and does not fall
    // when memory is freed.
    return usage.ru_maxrss / 1024;
  };
  const uint16_t on = 1, off = 0;
  PDEPrefSet(BXAtomFromString("RepairContent"), &on);
  const auto reset = onExit([&] { PDEPrefSet(BXAtomFromString("RepairContent"), &off); });
  std::string content;
  // The names are all different, so nothing could be saved by sharing equal ones.
  for (int i = 0; i < 2000000; ++i) content += "/" + std::to_string(i) + " 1 Tf ";
  const ContentPage page(content);
  // Measured after the page is built, so the content string and the document do not count.
  const long before = mostMemory();
  page.parse();
  // 20 MB for two million names is about ten bytes each, too little for keeping an entry per name.
  EXPECT_LT(mostMemory() - before, 20) << "MB";
}

/* With lists that were copied or compared from their start, this would take minutes and gigabytes. */
TEST(RoundTrip, ManyClipsAndElementsTakeLinearTime) {
  // Each round adds another clip inside the ones before it and changes the state twice, so any
  // work repeated over earlier rounds would grow quadratically.
  const std::string content =
      repeated("0 0 9 9 re W n /Half gs 0 0 1 1 re f /Multiply gs BT /F 9 Tf (a)Tj ET\n", 50000);
  const ContentPage page(content);
  const clock_t start = clock();
  const ContentRef parsed = page.parse();
  // Each round gives a path and a text, so 50000 rounds give 100000 elements. The clips do not
  // count as elements of their own.
  EXPECT_EQ(PDEContentGetNumElems(parsed.get()), 100000);
  // All 50000 texts use the same font, which must be listed once.
  EXPECT_EQ(PDEContentGetResources(parsed.get(), kPDEGetFonts, nullptr), 1);
  // Writing all enclosing clips again for each element would go far beyond twice the size of the
  // input.
  EXPECT_LT(dataOf(write(parsed, page.kel()).stream).size(), 2 * content.size());
  EXPECT_LT(clock() - start, 20 * CLOCKS_PER_SEC);
}

TEST(Streaming, AReaderFeedsAWriter) {
  const ContentPage page("/A BMC /B BMC EMC 0 0 1 1 re f /C BMC 0 0 9 9 re W n EMC BT /F 9 Tf (a)Tj ET");
  // Must be written before the writer is created, since the writer replaces the page's contents.
  const std::string whole = write(page.parse(), page.kel(), 0).text();
  const PDEReader reader = PDEReaderCreateFromPDPage(page.page);
  const PDEWriter writer = PDEWriterCreateFromPDPage(page.page);
  std::vector<int32_t> types;
  // A null element ends the loop. Each element is released at the end of its round, after the
  // writer has been given it.
  while (const ElementRef element = own(PDEReaderGetNextElem(reader))) {
    types.push_back(element->type);
    PDEWriterPut(writer, element.get());
    /* A dump also shows the content in which the reader keeps what it has not handed out yet. */
    PDELogDump(
        [](PDEObject object, const char*, void*) {
          if (PDEObjectGetType(object) != kPDEContent) return;
          const auto content = reinterpret_cast<PDEContent>(object);
          for (int32_t index = 0; index < PDEContentGetNumElems(content); ++index)
            EXPECT_TRUE(PDEContentGetElem(content, index));
        },
        nullptr);
  }
  PDEReaderClose(reader);
  // The page's contents are compared only after the writer has been closed.
  PDEWriterClose(writer);
  // Sequence C is missing from the list because it holds nothing but a clip. It belongs to the
  // clip of the text behind it and is not handed out as a container.
  EXPECT_EQ(types, (std::vector<int32_t>{kPDEBeginContainer, kPDEBeginContainer, kPDEEndContainer, kPDEPath,
                                         kPDEText, kPDEEndContainer}));
  EXPECT_EQ(oneLine(dataOf(KelDictGet(page.object(ContentPage::pageObject), atoms::Contents))), whole);
}

/* What stands in a sequence before its first mark is all parsed in one step. */
TEST(Streaming, AStepWithManyElementsTakesLinearTime) {
  // The path stands behind all 300000 marks, so the reader has to hold them all before handing
  // them out one by one.
  const ContentPage page("/A BMC " + repeated("/B MP ", 300000) + "0 0 1 1 re f EMC");
  const PDEReader reader = PDEReaderCreateFromPDPage(page.page);
  const clock_t start = clock();
  int elements = 0;
  while (own(PDEReaderGetNextElem(reader))) ++elements;
  PDEReaderClose(reader);
  // The 300000 marks, the beginning and end of the sequence, and the path.
  EXPECT_EQ(elements, 300003);
  EXPECT_LT(clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST(Streaming, AReaderReportsAnErrorOnceAndSurvivesItsDocument) {
  ContentPage page("0 0 1 1 re f 1 2 w 0 0 1 1 re f");
  // Both readers are created while the document is open. One runs into the error, and the other is
  // first used after the document has been closed.
  const PDEReader failing = PDEReaderCreateFromPDPage(page.page), late = PDEReaderCreateFromPDPage(page.page);
  // The first rectangle comes before the damaged "1 2 w" and must still be handed out.
  EXPECT_TRUE(own(PDEReaderGetNextElem(failing)));
  EXPECT_RAISE(err::tooManyArguments, PDEReaderHasMoreElements(failing));
  // After the error the reader counts as finished, so a loop that catches the error and asks again
  // comes to an end.
  EXPECT_FALSE(PDEReaderHasMoreElements(failing));
  page.close();
  // With its document closed the reader reports no more elements instead of raising. Both readers
  // still have to be closed by their owner.
  EXPECT_FALSE(PDEReaderHasMoreElements(late));
  PDEReaderClose(failing);
  PDEReaderClose(late);
}

}  // namespace
