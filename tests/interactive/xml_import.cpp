/*
 * Checks the importer that builds PDF objects from XML, and the callbacks and stacks that its
 * parser offers to clients. A document is dumped, imported and dumped again to compare both texts;
 * smaller snippets are parsed into a list whose printed form is compared. Importer owns the parser
 * and the document for one test, and its parse returns an error code instead of raising, so that a
 * test can look at what was built before the failure.
 */
#include <regex>

#include "helpers.h"
#include "interactive/xml/chain_parser.h"
#include "objects/walks/walker.h"

using namespace tovk;

namespace {

/* A parser with a new document, and a list in it to parse into. */
struct Importer {
  // The parser goes before the document whose objects it works with.
  ~Importer() {
    XMLParserDestroy(parser);
    KelDocClose(doc);
  }
  BXErrorCode parse(const std::string& xml, bool wholeDocument = false) {
    const BXStm stream = BXMemStmRdOpen(xml.data(), xml.size());
    // Closes the stream on each way out, also when parsing raises.
    auto close = onExit([&] { BXStmClose(stream); });
    return attempt([&] {
      if (wholeDocument) {
        XMLParserParse(parser, stream, doc);
      } else {
        XMLParserParseIntoObject(parser, stream, list);
      }
    });
  }
  // Members are initialized in this order, and the list needs the document.
  XMLParserRec* parser = XMLParserNewKelImporter();
  KelDoc doc = KelDocCreate(0);
  KelObj list = KelNewArray(doc, true, 0);
};

std::string dump(KelDoc doc) {
  MemoryFile file("");
  const BXStm stream = BXFileStmWrOpen(file, 0);
  const KelObjWalker walker = KelObjWalkerNew();
  KelObjWalkerSetStream(walker, stream);
  XMLDumpDocument(walker, doc);
  KelObjWalkerDestroy(walker);
  // Closed before the file is read back, so that the dump is complete.
  BXStmClose(stream);
  return bytesOf(file);
}

/* Numbers the objects in the order in which they first appear. */
std::string renumbered(std::string xml) {
  // An imported document gives its objects other numbers, so only the pattern of references can be
  // compared: "7/0", "3/0", "7/0" becomes 0, 1, 0. emplace keeps the number of a known id, and for
  // a new one takes the size from before the insertion.
  std::map<std::string, size_t> numbers;
  std::string result;
  const std::regex id("\"[0-9]+/[0-9]+\"");
  for (std::smatch match; std::regex_search(xml, match, id); xml = match.suffix())
    result +=
        match.prefix().str() + std::to_string(numbers.emplace(match.str(), numbers.size()).first->second);
  return result + xml;
}

TEST(XMLImport, ADumpComesBackTheSame) {
  // Chosen to be hard to carry over: markup characters and line ends in a stream, data behind an
  // unknown filter, an integer beyond 32 bits, escaped names, and objects used twice that must
  // remain one object.
  TestDoc source(
      withPages(
          {{5, "<</Length 5>>stream\na<\r\nb\nendstream"},
           {6, "<</Length 3/Filter/Unknown>>stream\n\1\2\3\nendstream"},
           {7,
            "<</Title<FEFF0041>/Root 1 0 R/Data 6 0 R/CapHeight 1/XHeight 2>>"}, /* two keys of one bucket */
           {8, "(shared)"}},
          "/Contents 5 0 R/Values[40000.125 0.00001 9876543210123 true null/A#20#E9#25<00FF>() 8 0 R 8 0 R]",
          "/Contents 5 0 R"),
      "/Info 7 0 R");
  const std::string xml = dump(PDDocGetKelDoc(source));
  Importer importer;
  EXPECT_EQ(importer.parse(xml, true), 0u);
  EXPECT_EQ(renumbered(dump(importer.doc)), renumbered(xml));
}

TEST(XMLImport, ToleratesElementsInTheWrongPlace) {
  // Unknown elements are looked through: their children and text count for the element around
  // them. A number is read as far as it goes, an incomplete escape such as %4 stays as it is, a
  // reference ahead of its definition gives null, and a dictionary entry without a KEY is dropped.
  const std::pair<const char*, const char*> cases[] = {
      {"<ARRAY><INT VAL=' +1x'/><STRING ENCODING='HEX'>41 <x>42</x></STRING></ARRAY>", "[[1 (AB)]]"},
      {"<x><ARRAY><DICT REF='later'/><NAME VAL='a%20%4'/></ARRAY><BOOL DEFINE='later'/></x>",
       "[[null /a %4] false]"},
      {"<x REF=''><INT DEFINE='i'/><y REF='i'/></x>", "[0]"},
      {"<DICT><INT VAL='1'/><DATA>x</DATA><INT KEY='a%25b'/></DICT>", "[<</a%b 0>>]"},
      {"<x><STREAM DEFINE='s'><INT KEY='N' VAL='1'/></STREAM><STREAM REF='s'/></x>", "[stream stream]"},
  };
  for (const auto& [xml, expected] : cases) {
    // A new importer for each case keeps the names given by DEFINE apart.
    Importer importer;
    EXPECT_EQ(importer.parse(xml), 0u) << xml;
    EXPECT_EQ(show(importer.list), expected);
  }
}

TEST(XMLImport, ErrorsAreRaisedAndKeepWhatWasBuilt) {
  Importer importer;
  EXPECT_EQ(importer.parse("<ARRAY><INT/><INT REF=''/></ARRAY>"), err::badParameter);
  EXPECT_EQ(importer.parse("<ARRAY><NULL/>"), err::badParameter);
  // Both arrays are in the list although neither was finished. The element and object stacks,
  // however, are empty again, and the same parser can go on.
  EXPECT_EQ(show(importer.list), "[[0] [null]]");
  EXPECT_EQ(XMLParserGetElementTop(importer.parser), -1);
  EXPECT_RAISE(err::badParameter, XMLParserGetObject(importer.parser, 0));

  std::string direct, referenced, ends;
  for (int i = 0; i < 2000; ++i) {
    direct += "<ARRAY>";
    referenced += "<ARRAY DEFINE='" + std::to_string(i) + "'>";
    ends += "</ARRAY>";
  }
  // 2000 arrays nested directly are too deep, while the same depth is accepted when each array has
  // a DEFINE.
  EXPECT_EQ(importer.parse(direct + ends), err::tooComplex);
  EXPECT_EQ(importer.parse(referenced + ends), 0u);
}

TEST(XMLImport, AClientsProceduresComeFirst) {
  Importer importer;
  // Returning true keeps the element from the importer, so the INT inside the hidden array lands
  // directly in the list.
  const XMLStartElementProc hideArrays = [](const char16_t* name, const char16_t* const*, void*) -> BXBool {
    return std::u16string_view(name) == u"ARRAY";
  };
  const XMLTextProc record = [](const char16_t* element, const char16_t*, uint32_t size, BXBool isEnd,
                                void* calls) -> BXBool {
    *static_cast<std::string*>(calls) += char(element[0]) + std::to_string(size) + (isEnd ? ". " : " ");
    return false;
  };
  std::string calls;
  XMLParserAddStartElementProc(importer.parser, hideArrays, nullptr);
  XMLParserAddTextProc(importer.parser, record, &calls);
  EXPECT_EQ(importer.parse("<x>ab<ARRAY><INT/></ARRAY><BOOL/>c</x>"), 0u);
  EXPECT_EQ(show(importer.list), "[0 false]");
  // Sizes are in bytes: "ab" is 4 in UTF-16. Each element ends with a call marked by a dot, even
  // without text and even if its start was hidden.
  EXPECT_EQ(calls, "x4 I0. A0. B0. x2. ");
}

TEST(XMLImport, ProceduresSeeTheOpenElementsAndShareAStackOfObjects) {
  Importer importer;
  const XMLStartElementProc pushList = [](const char16_t* name, const char16_t* const*,
                                          void* data) -> BXBool {
    const auto parser = static_cast<XMLParserRec*>(data);
    if (std::u16string_view(name) != u"INT") return false;
    // While INT is being started, place 0 of the elements still holds the outermost one, x.
    EXPECT_EQ(std::u16string_view(BXTextGetUnicode(XMLParserGetElement(parser, 0))), u"x");
    EXPECT_EQ(XMLParserGetObjectKind(parser, XMLParserGetObjectTop(parser)), -1);
    XMLParserPushObject(parser, XMLParserGetObject(parser, 0), 7);
    return false;
  };
  XMLParserAddStartElementProc(importer.parser, pushList, importer.parser);
  EXPECT_EQ(importer.parse("<x><INT/></x>"), 0u);
  // The object stack is not cleared when a parse succeeds: place 0 still holds the list.
  EXPECT_TRUE(KelObjEqual(XMLParserGetObject(importer.parser, 0), importer.list));
  EXPECT_EQ(XMLParserPopObject(importer.parser), 1);
  EXPECT_EQ(XMLParserPopObject(importer.parser), 0);
}

}  // namespace
