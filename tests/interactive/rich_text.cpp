/*
 * Checks the way from XHTML markup to runs of styled text and back, and how the RC and Contents
 * entries of an annotation are kept in step. parse turns markup into runs, write gives the markup
 * between the outermost paragraph tags, and utf8 makes texts comparable. Expected strings are
 * therefore in the normal form of the writer, whatever the input looked like.
 */
#include "interactive/rich_text/rich_text.h"

#include "helpers.h"
#include "interactive/rich_text/runs.h"
#include "support/text/unicode.h"

using namespace tovk;

namespace {

std::string utf8(BXText text) { return writeUnicode(textUnits(TextHolder(text).get()), kBXTextUTF8).c_str(); }

// The parser returns true when it cannot read the markup; the runs then receive the markup itself
// as plain text.
CabHolder parse(const std::string& markup, bool fails = false) {
  CabHolder runs(BXCabNew());
  EXPECT_EQ(PDRichTextParseText(TextHolder(BXTextFromUnicode(markup.c_str(), kBXTextUTF8)).get(), runs.get(),
                                nullptr),
            fails)
      << markup;
  return runs;
}

/* What stands between the first <p> and the last </p>. */
std::string write(BXCab runs, BXCab bodyStyle = nullptr) {
  const std::string xml = utf8(PDRichTextToXML(runs, bodyStyle, true));
  const size_t start = xml.find("<p>") + 3;
  return xml.substr(start, xml.rfind("</p>") - start);
}

TEST(RichText, StylesSurviveWritingAndReading) {
  // Pairs of input and normal form. A short color doubles its digits, 300 is cut to 255 (FF) and
  // the weight 650 comes down to 600. The color name and the stretch "wide" are ignored, so an
  // earlier valid value stays, while baseline cancels super.
  const std::pair<std::string, std::string> cases[] = {
      {"color:#f00", "color:#FF0000"},
      {" color : rgb(0, 128, 300) ;font-size:12pt", "font-size:12.0pt;color:#0080FF"},
      {"color:red;font-weight:650", "font-weight:600"},
      {"vertical-align:sub;text-align:center", "text-align:center;vertical-align:-0.0pt"},
      {"vertical-align:super;vertical-align:baseline;font-style:italic", "font-style:italic"},
      {"text-decoration:double word line-through", "text-decoration:double word line-through"},
      {"font:italic bold 9.5pt 'A B;C',\xC3\xA9",
       "font-size:9.5pt;font-weight:bold;font-style:italic;font-family:'A B;C',&#233;"},
      {"font-stretch:condensed;font-stretch:wide", "font-stretch:condensed"},
  };
  for (const auto& [given, written] : cases) {
    const std::string expected = "<span style=\"" + written + "\">x</span>";
    const CabHolder runs = parse("<p style=\"" + given + "\">x</p>");
    EXPECT_EQ(write(runs.get()), expected);
    // A second trip through the written document must change nothing more.
    EXPECT_EQ(write(parse(utf8(PDRichTextToXML(runs.get(), nullptr, false))).get()), expected);
  }
}

TEST(RichText, RunsStateOnlyWhatDiffersFromTheBody) {
  // The body style is passed separately. "a" is bold and underlined like the body and needs no
  // span, whereas "b" must state none and normal to undo both.
  const CabHolder body(PDRichTextParseStyle(u"text-decoration:underline;font-weight:bold"));
  const CabHolder runs = parse(
      "<body style='text-decoration:underline'><b>a</b><span dir='rtl' "
      "style='text-decoration:none;font-weight:normal'>b</span></body>");
  EXPECT_EQ(write(runs.get(), body.get()),
            "a<span dir=\"rtl\" style=\"text-decoration:none;font-weight:normal\">b</span>");
}

TEST(RichText, TextIsKeptWhole) {
  // The declared encoding must not matter, because the text is already decoded when it is parsed.
  // A break and the end of a paragraph both become character 13; the line feed before the end adds
  // nothing.
  EXPECT_EQ(write(parse("<?xml version='1.0' "
                        "encoding='UTF-16'?><body><p>a<br/>b\n</p><p>&lt;\xF0\x9F\x98\x80</p></body>")
                      .get()),
            "a&#13;b&#13;</p><p>&lt;&#128512;");
  // XML 1.0 allows neither the form feed nor U+FFFF, so both are dropped.
  EXPECT_EQ(write(PDRichTextFromPlainText(u"\t\f\xFFFF\"").get()), "&#9;&quot;");
  EXPECT_EQ(utf8(PDRichTextToPlainText(parse("<body><p>a<b>b</b></p><p>c&#13;</p><p>d</p></body>").get())),
            "ab\rc\rd");
  // Empty paragraphs count: two paragraph ends and one break make the three returns after a.
  EXPECT_EQ(utf8(PDRichTextToPlainText(parse("<body><p>a</p><p/><p><br/>b</p><p/></body>").get())),
            "a\r\r\rb\r");
  // An undefined entity, an unclosed break, an undeclared prefix and a bare less-than sign each
  // spoil the markup, and the whole source becomes the text.
  for (const char* broken : {"<p>a<b>b</b>&nbsp;</p>", "<p>a<br>b</p>", "<p>a<x:y/></p>", "a < b"})
    EXPECT_EQ(utf8(PDRichTextToPlainText(parse(broken, true).get())), broken);
}

TEST(RichText, ColorsAreReadFromCabinetsOfAnySpace) {
  const PDColorValueRec black = {kPDDeviceCMYK, {0, 0, 0, 1 << 16}};
  const CabHolder cabinet = ColorCabFromColorValue(black);
  EXPECT_EQ(PackedColorFromColorCab(cabinet.get(), kPDDeviceRGB), 0u);
  BXCabPutText(cabinet.get(), "0", textFromUnits(u"DeviceGray"));
  EXPECT_TRUE(ColorValueFromColorCab(cabinet.get()));
  // A bool where a number is expected makes the cabinet unreadable.
  BXCabPutBool(cabinet.get(), "1", true);
  EXPECT_FALSE(ColorValueFromColorCab(cabinet.get()));
}

TEST(RichContents, StayInStepWithContents) {
  const std::string foreign = "/RC(<body APIVersion='Other:1'><p><b>a</b></p><p>b</p></body>)";
  TestDoc doc(withPages(
      {{5, note(foreign + "/Contents(a\\r\\nb)")}, {6, note(foreign + "/Contents(edited)")}, {7, note()}}));
  // Contents disagrees with RC here and wins, at the price of the bold run. In 5 the two differ
  // only in the kind of line ending, which does not count as an edit.
  EXPECT_EQ(write(CabHolder(PDAnnotGetRichContents(object(doc, 6))).get()), "edited");
  const PDAnnot annot = object(doc, 7);
  EXPECT_EQ(PDAnnotGetRichContents(annot), nullptr);

  ChangeLog log;
  PDAnnotSetRichContents(annot, CabHolder(PDAnnotGetRichContents(object(doc, 5))).get());
  EXPECT_EQ(stringOf(annot, atoms::Contents), "a\rb");
  EXPECT_NE(stringOf(annot, atoms::RC).find("xfa:APIVersion=\"Pellmar:7.0.0\""), std::string::npos);
  EXPECT_EQ(write(CabHolder(PDAnnotGetRichContents(annot)).get()),
            "<span style=\"font-weight:bold\">a&#13;</span></p><p>b");
  // Had trailing returns or empty paragraphs made RC and Contents disagree, reading would fall
  // back to plain text as for 6, and the bold would be gone.
  for (const char* styled : {"<p><b>a</b></p><p>b&#13;</p><p>c</p>", "<p><b>a</b></p><p/><p>c</p><p/>"}) {
    PDAnnotSetRichContents(annot, parse("<body>" + std::string(styled) + "</body>").get());
    EXPECT_NE(write(CabHolder(PDAnnotGetRichContents(annot)).get()).find("bold"), std::string::npos)
        << styled;
  }
  PDAnnotSetRichContents(annot, PDRichTextFromPlainText(u"\f").get());
  EXPECT_FALSE(KelDictKnown(annot, atoms::Contents));
  PDAnnotSetRichContents(annot, nullptr);
  // One bracket for each of the five calls; only the three that set real text have an M pair
  // inside.
  EXPECT_EQ(log.take(), "<RC <M M> RC> <RC <M M> RC> <RC <M M> RC> <RC RC> <RC RC> ");
  EXPECT_FALSE(KelDictKnown(annot, atoms::RC));

  for (const char* contents : {"edited", ""}) { /* the first is what the note says already */
    PDTextAnnotSetContents(object(doc, 6), contents, static_cast<int32_t>(strlen(contents)));
    EXPECT_EQ(KelDictKnown(object(doc, 6), atoms::RC), *contents != 0);
  }
}

TEST(RichText, AFailedParseLeavesEarlierRunsAsTheyWere) {
  const CabHolder runs = parse("<p>a</p>");
  // The break is read before the parse fails, yet no return from it may remain in the runs.
  const TextHolder broken(textFromUnits(u"<p><br/>b"));
  EXPECT_TRUE(PDRichTextParseText(broken.get(), runs.get(), nullptr));
  EXPECT_EQ(write(runs.get()), "a&lt;p&gt;&lt;br/&gt;b");
}

}  // namespace
