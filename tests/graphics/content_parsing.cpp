/* What the parser makes of a content stream, and of its faults. */
#include <sstream>

#include "drawn_page.h"
#include "graphics/interpreter/compiler/parser.h"
#include "objects/type_tests.h"
#include "support/limits.h"

namespace tovk {
namespace {

// Parses a whole content stream on construction and keeps the result with its faults. The order of
// the members matters: the parser is made from doc and is destroyed before it.
struct Parsed {
  explicit Parsed(const std::string& content)
      : doc({streamOf("", content)}), parser(IPParser::make(doc.object())) {
    // By now faults has been constructed, although it is declared last, so the callback can add to
    // it. Codes are kept in the order they are reported.
    parser->ParseAll({}, {.onError = [&](BXErrorCode code, const char*) { faults.push_back(code); }});
  }
  /* The instructions with their numbers, as they would be written. */
  std::string listing() const {
    std::ostringstream out;
    for (const Instruction& instruction : parser->content().instructions) {
      // Names and strings leave no trace in the listing: "1 /P scn" is listed as "1 scn;".
      for (float number : Operands(parser->content(), instruction).numbers()) out << number << ' ';
      out << operatorName(instruction.op) << ';';
    }
    return out.str();
  }

  ObjectsDoc doc;
  ParserRef parser;
  std::vector<BXErrorCode> faults;
};

// A faulty operator is dropped with its operands, and the next one starts afresh: "1 cm 2 w" still
// gives "2 w". Surplus operands cost nothing but themselves, so "1 2 j" keeps the 2. A second BT
// first closes the open text object, and one left open is closed at the end. A BDC with a bad
// dictionary goes together with its own EMC, which keeps "1 w" inside the surrounding BMC. Unknown
// operators are reported once by name and then as severalParseErrors, and between BX and EX not at
// all.
TEST(ContentParsing, AFaultCostsOnlyItsOperator) {
  const struct {
    std::string content, listing;
    std::vector<BXErrorCode> faults;
  } cases[] = {
      {"-.5 +2 3. 0.25 00012 -0 cm%x\n1 w", "-0.5 2 3 0.25 12 0 cm;1 w;", {}},
      {"1 cm 2 w", "2 w;", {err::tooFewOperands}},
      {"1 2 j 0 0 1 rg", "2 j;0 0 1 rg;", {err::tooManyArguments}},
      {"3 j -1 J 8 Tr /N w",
       "",
       {err::operandTooLarge, err::numberOutOfRange, err::operandTooLarge, err::wrongOperandType}},
      {"-1 i .5 M 1 M", "1 M;", {err::numberOutOfRange, err::numberOutOfRange}},
      {"[]0 d [3 1]2 d [0 0]0 d [-1]0 d", "0 d;3 1 2 d;", {err::invalidDash, err::invalidDash}},
      {"1 1 rg .5 scn 1 /P scn", "0.5 sc;1 scn;", {err::wrongColorOperandCount}},
      {repeated("1 ", 33) + "scn", "", {err::tooManyColorComponents}},
      {repeated("1 ", 70000) + "scn 1 w", "1 w;", {err::tooComplex, err::tooManyColorComponents}},
      {"1 1 l 0 0 m W W* 1 1 l n f", "%path;", {err::noCurrentPoint, err::unexpectedOperator}},
      {"1 foo 2 bar 3 w", "3 w;", {err::unknownOperator, err::severalParseErrors}},
      {"BX 1 foo EX 3 w EX", "3 w;", {err::unexpectedOperator}},
      {"1.2.3 w 4 w", "4 w;", {err::unknownToken, err::tooFewOperands}},
      {"BT BT ET ET BT", "BT;ET;BT;ET;BT;ET;", {err::operatorInText, err::operatorOutsideText}},
      {"EMC /A BMC /B<</K>>BDC /B<<1 2>>BDC EMC EMC 1 w EMC EMC",
       "BMC;1 w;EMC;",
       {err::oddDictionary, err::tooFewOperands, err::badDictKey, err::tooFewOperands}},
      {repeated("[", 300) + " 1 w", "1 w;", {err::tooComplex, err::tooManyArguments}},
      {"BI /W 1/H 1/BPC 8/CS/G ID x EI 1 w BI /H 1 ID xx EI 2 w", "ID;1 w;2 w;", {err::badImage}},
      {"1w .5g 2x 3 w", "1 w;0.5 g;3 w;", {err::unknownOperator}},
      {"BT (" + repeated("a", limits::shownBytes + 1) + ")Tj ET", "BT;ET;", {err::tooComplex}},
      {"1 w (open", "1 w;", {err::unterminatedString}},
      {"BT [(a) 0 Tc -2 (b) 1 Tw]TJ [(c) 1 w ET",
       "BT;TJ;1 w;ET;",
       {err::badTextArrayElement, err::badTextArrayElement, err::tooManyArguments}},
  };
  for (const auto& test : cases) {
    // Cut short because some contents run to 140000 characters.
    SCOPED_TRACE(test.content.substr(0, 60));
    const Parsed parsed(test.content);
    EXPECT_EQ(parsed.listing(), test.listing);
    EXPECT_EQ(parsed.faults, test.faults);
  }
}

// Wrong characters are skipped and the digits around them join up: "x4g3" reads as 43, the letter
// C, with one fault for the string and not one per character. White space between digits is no
// fault. A string without its end shows no text, but the string after it is still read.
TEST(ContentParsing, AWrongCharacterInAHexadecimalStringCostsOnlyItself) {
  const struct {
    std::string strings, text;
    std::vector<BXErrorCode> faults;
  } cases[] = {
      {"<41x42>Tj <x4g3>Tj", "AB|C|", {err::notHexadecimal, err::notHexadecimal}},
      {"[<41 4*2>-9<4 3>]TJ", "ABC|", {err::notHexadecimal}},
      /* The end is missing. */
      {"<4142 Tj T* <43>Tj", "C|", {err::notHexadecimal}},
      {"<4142/F 9 Tf <43>Tj", "C|", {err::notHexadecimal, err::tooFewOperands}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.strings);
    const Parsed parsed("BT " + test.strings + " ET");
    const CompiledContent& content = parsed.parser->content();
    std::string text;
    for (const TextRecord& record : content.texts) {
      for (const TextElement& element : content.elementsOf(record)) text += content.bytesOf(element);
      // The bar ends each text operator, so "AB|C|" from two Tj differs from "ABC|" from one TJ.
      text += '|';
    }
    EXPECT_EQ(text, test.text);
    EXPECT_EQ(parsed.faults, test.faults);
  }
}

// Each repetition is 33 bytes, nearly 2 MB in all, so the borders between buffers fall inside many
// different tokens. The 60000 texts have two strings each, which makes 120000 elements.
TEST(ContentParsing, TokensAcrossTheBuffersOfALongStream) {
  constexpr size_t count = 60000; /* more than is read into memory at once, and than 16 bits can number */
  const Parsed parsed("BT " + repeated("/Name 12.5 Tf[(a\\051)-7<4142>]TJ\n", count) + "ET");
  const CompiledContent& content = parsed.parser->content();
  EXPECT_TRUE(parsed.faults.empty());
  ASSERT_EQ(content.texts.size(), count);
  // 12.5 has an exact float value, so counting by equality is reliable.
  EXPECT_EQ(std::count(content.numbers.begin(), content.numbers.end(), 12.5f), std::ptrdiff_t{count});
  for (const TextRecord& text : content.texts) {
    const auto elements = content.elementsOf(text);
    // The size is tested first so that elements[1] is not read when it is missing. An adjustment
    // is stored with the string after it, and \051 is a closing parenthesis that must not end the
    // string. The assertion stops at the first mismatch instead of reporting thousands.
    ASSERT_TRUE(elements.size() == 2 && content.bytesOf(elements[0]) == "a)" &&
                elements[1].adjustment == -7 && content.bytesOf(elements[1]) == "AB");
  }
}

// A negative width still makes a rectangle, and either direction around the corners will do.
// Filling closes an open path, so three sides with f are a rectangle, while with S they remain
// three lines. Two rectangles are rectilinear together but not one rectangle, and a curve is
// neither even when its points lie on a line.
TEST(ContentParsing, ShapesOfPaths) {
  const struct {
    const char* path;
    bool isRectangle, isRectilinear;
  } cases[] = {{"5 5 -2 3 re f", true, true},
               {"0 0 m 4 0 l 4 2 l 0 2 l h S", true, true},
               {"0 0 m 0 2 l 4 2 l 4 0 l f", true, true},
               {"0 0 m 4 0 l 4 2 l 0 2 l S", false, true},
               {"0 0 m 4 0 l 4 2 l 1 2 l h f", false, false},
               {"0 0 1 1 re 2 2 1 1 re f", false, true},
               {"0 0 m 1 0 2 0 3 0 c f", false, false}};
  for (const auto& test : cases) {
    // Copied by value, because the Parsed it comes from is gone at the end of the statement.
    const PathRecord path = Parsed(test.path).parser->content().paths.at(0);
    EXPECT_EQ(path.isRectangle, test.isRectangle) << test.path;
    EXPECT_EQ(path.isRectilinear, test.isRectilinear) << test.path;
  }
}

TEST(ContentParsing, APropertyListIsAnObjectOnlyWhileTheParserLives) {
  Parsed parsed("/P<</MCID 7/A[(s)<</B true>>]>>BDC EMC");
  const KelObj list = parsed.parser->properties(0);
  EXPECT_EQ(asInteger(KelDictGetKeyString(list, "MCID")), 7);
  EXPECT_EQ(asBoolean(entryOf(KelArrayGet(entryOf(list, atoms::A), 1), atoms::B)), true);
  // Making objects for the property list must not mark the document as changed.
  EXPECT_FALSE(PDDocGetFlags(parsed.doc) & kPDDocModified);
  // Letting go of the parser ends the life of its objects: a list held beyond that reads as null.
  parsed.parser = nullptr;
  EXPECT_TRUE(isNull(list));
}

}  // namespace
}  // namespace tovk
