/*
 * Checks what an XMLParser reports and what it refuses. Scribe appends each callback to one
 * string, which the tests compare with the expected text, while the result of Parse tells whether
 * the document was accepted. The last argument of Parse marks the final piece, and only then can
 * an unclosed element or an empty document be refused.
 */
#include "platform/values/xml_parser.h"

#include "raises.h"

using namespace tovk;

namespace {

/* Writes down what it hears. */
struct Scribe : XMLParser {
  void startElement(std::u16string_view name, std::span<const XMLAttribute> attributes) override {
    heard.append(u"<").append(name);
    for (const XMLAttribute& each : attributes)
      heard.append(u" ").append(each.name).append(u"=").append(each.value);
    heard += u">";
    if (name == u"raise") BXRaise(err::tooComplex);
  }
  void endElement(std::u16string_view) override { heard += u"</>"; }
  void characterData(std::u16string_view text) override { heard += text; }
  std::u16string heard;
};

TEST(XMLParser, TellsNamesWithTheirNamespaceAndTextInUTF16) {
  Scribe parser;
  const std::string_view document =
      "<?xml version='1.0' encoding='ISO-8859-1'?><a xmlns='urn:x' xmlns:p='urn:y' "
      "p:q='1'>\xE9&#x1F600;&amp;<b/></a>";
  // Feeding single bytes splits tags and references between calls. The namespace is put directly
  // before the local name, so p:q becomes urn:yq, and the byte E9 is read in the declared
  // encoding.
  for (char byte : document) EXPECT_TRUE(parser.Parse({&byte, 1}, false));
  EXPECT_TRUE(parser.Parse({}, true));
  EXPECT_EQ(parser.heard, u"<urn:xa urn:yq=1>\u00E9\U0001F600&<urn:xb></></>");
}

TEST(XMLParser, RefusesWhatIsNotWellFormedOrGrowsWithoutEnd) {
  // Each entity doubles the one before, so a39 would expand to 2^39 copies of "ha", about a
  // terabyte, from a short document.
  std::string laughs = "<!DOCTYPE a [<!ENTITY a0 'ha'>";
  for (int i = 1; i < 40; ++i)
    laughs += "<!ENTITY a" + std::to_string(i) + " '&a" + std::to_string(i - 1) + ";&a" +
              std::to_string(i - 1) + ";'>";
  for (const std::string& document :
       {std::string("<a><b></a>"), std::string("<a>"), std::string(), laughs + "]><a>&a39;</a>"}) {
    Scribe parser;
    EXPECT_FALSE(parser.Parse(document, true));
    EXPECT_NE(parser.GetErrorCode(), 0);
  }
}

TEST(XMLParser, FetchesNothing) {
  Scribe parser;
  EXPECT_FALSE(parser.Parse("<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</a>", true));
  EXPECT_EQ(parser.heard, u"");
  Scribe withDTD;
  // With an external DTD named but not read, the unknown entity is passed over without text, and
  // the elements are still reported.
  withDTD.Parse("<!DOCTYPE a SYSTEM 'file:///etc/passwd'><a>&e;</a>", true);
  EXPECT_EQ(withDTD.heard, u"<a></>");
}

TEST(XMLParser, HandlersMayRaise) {
  Scribe parser;
  EXPECT_RAISE(err::tooComplex, parser.Parse("<a><raise/><b/></a>", true));
  EXPECT_EQ(parser.heard, u"<a><raise>");
  // After a handler has raised, the parser cannot be continued, and even an empty final piece is
  // refused.
  EXPECT_FALSE(parser.Parse("", true));
}

}  // namespace
