/*
 * Runs short texts through an object parser and compares the resulting tree, turned back into
 * text, with what is expected. A text goes from memory into an ObjParser, the parser fills an
 * ObjTree, and describe walks that tree, so a nested result is checked as one string. Strict
 * parsing raises an error code, while a forgiving parser keeps what it can. A second call on the
 * same parser goes on where the first one stopped.
 */
#include "objects/syntax/parser.h"

#include <gtest/gtest.h>

#include "objects/error_codes.h"
#include "raises.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

using namespace tovk;
using namespace std::literals;

namespace {

// Recurses into containers. A blank parts the items of an array but not the pairs of a dictionary,
// and a type without a case of its own is walked as a dictionary.
std::string describe(ObjValue value) {
  switch (value.Type()) {
    case kelNull: return "null";
    case kelInteger:
    case kelInteger64: return std::to_string(value.AsInt64());
    case kelReal: return std::to_string(value.AsReal());
    case kelBoolean: return value.AsBool() ? "true" : "false";
    case kelName: return "/" + std::string(value.AsName());
    case kelString: return "(" + std::string(value.AsString()) + ")";
    case kelReference:
      return std::to_string(value.ObjectNumber()) + "," + std::to_string(value.Generation()) + "R";
    case kelArray: {
      std::string text = "[";
      for (uint32_t n = 0; n < value.Count(); ++n) text += (n ? " " : "") + describe(value.GetAt(n));
      return text + "]";
    }
    default: {
      std::string text = "<";
      for (uint32_t n = 0; n < value.pairs(); ++n) {
        text += "/" + std::string(value.keyAt(n)) + " " + describe(value.valueAt(n));
      }
      return text + ">";
    }
  }
}

ObjParser parserOf(std::string_view text) { return ObjParser(BXMemReadStmNew(text.data(), text.size())); }

// With references set, a lone "1 0 R" becomes a reference. Inside containers it becomes one either
// way.
std::string read(std::string_view text, bool references = false) {
  ObjTree tree;
  ObjParser parser = parserOf(text);
  ObjParserReadObject(parser, tree, references);
  return describe(tree.value());
}

ObjTree readIndirect(std::string_view text) {
  ObjTree tree;
  ObjParser parser = parserOf(text);
  ObjParserReadIndirectObject(parser, tree);
  return tree;
}

}  // namespace

TEST(Parser, Objects) {
  // R takes the two integers just before it, so in "[1 2 3 R 4 5]" the 1 stays a number. A null
  // value leaves no pair behind, and a real beyond the range of a float ends at its limit.
  const struct {
    std::string_view text, value;
  } cases[] = {
      {"[1 2 R 3]", "[1,2R 3]"},
      {"[1 2 3 R 4 5]", "[1 2,3R 4 5]"},
      {"[[(a)[]]<</K[/N null true]>>-4]", "[[(a) []] </K [/N null true]> -4]"},
      {"<</A 1 0 R/B 2/C/D/E(x)/F 3>>", "</A 1,0R/B 2/C /D/E (x)/F 3>"},
      {"<</A null/B 1/C<</D 5 0 R>>>>", "</B 1/C </D 5,0R>>"},
      {"9999999999", "9999999999"},
      {"[<4*14G2><4$1><4142Z>]", "[(AB) (A) (AB)]"}, /* wrong bytes in hexadecimal strings */
      {"1 0 R", "1"},
      {"-400000000000000000000000000000000000000.0", "-340282346638528859811704183484516925440.000000"},
  };
  for (auto& item : cases) EXPECT_EQ(read(item.text), item.value) << item.text;
  EXPECT_EQ(read("1 0 R", true), "1,0R");
  EXPECT_EQ(read("1 0 x", true), "1");
  ObjTree tree;
  ObjParser repeating = parserOf("<</A null/B 1/B 2/B null>>"sv);
  // B becomes 1, then 2, then null: a later value replaces an earlier one, but a null does not
  // remove it.
  ObjParserReadObject(repeating, tree);
  EXPECT_EQ(tree.value().Get("B").AsInt32(), 2);
  EXPECT_FALSE(tree.value().Get("A").IsNotNull());
}

TEST(Parser, PutsBackWhatItReadAhead) {
  ObjParser parser = parserOf("1 0 x 7"sv);
  ObjTree tree;
  ObjParserReadObject(parser, tree, true);
  // Having met x instead of R, the parser goes back to offset 2, where the "0" begins, and nothing
  // is lost to the next call.
  EXPECT_EQ(ObjParserTell(parser), 2u);
  ObjParserToken token;
  for (const char* expected : {"0", "x", "7"}) {
    ObjParserNextToken(parser, token);
    EXPECT_TRUE(token.type == KelTokenInteger ? std::to_string(token.integer) == expected
                                              : token.is(expected));
  }
}

TEST(Parser, RaisesWhatIsNoObject) {
  // A negative number cannot begin a reference and a finished reference cannot be part of another,
  // so the R left over is an unknown name. Nesting has a limit, which the million brackets exceed.
  const struct {
    std::string text;
    BXErrorCode code;
  } cases[] = {
      {"", err::endOfFile},
      {"[1", err::endOfFile},
      {"]", err::unknownObjectName},
      {"<</A<41 /B 1>>", err::notHexadecimal},
      {"R", err::unknownObjectName},
      {"[-1 0 R]", err::unknownObjectName},
      {"[1 0 R 0 R]", err::unknownObjectName},
      {"[ >>", err::unknownObjectName},
      {"<</A>>", err::unknownObjectName},
      {"<<1 2>>", err::badDictKey},
      {"<</A 1 2/B 3>>", err::badDictKey},
      {"<</A 1 2 3>>", err::badDictKey},
      {"<</A 1 0 R 2>>", err::badDictKey},
      {"<</A 1/B null 0 R>>", err::badDictKey},
      {"<</A(x)<<>>>>", err::badDictKey},
      {std::string(1000000, '['), err::tooComplex},
  };
  for (auto& item : cases) EXPECT_RAISE(item.code, read(item.text)) << item.text.substr(0, 30);
}

TEST(Parser, MakesTheBestOfDamagedObjects) {
  const std::string longName = "/" + std::string(200, 'x');
  // In "<4x>" the x is dropped and the missing digit counts as 0, which gives 0x40 or "@". Both
  // "endobj" and the label of a next object close whatever is still open.
  const struct {
    std::string text, expected;
  } cases[] = {
      {"<</A 1/B>>endobj", "</A 1>"},
      {"<</A oops/B 2>>endobj", "</B 2>"},
      {"<</A 1 2/B 3>>endobj", "</A 1/B 3>"},
      {"<</A[1 2/B 3>>endobj", "</A [1 2 /B 3]>"},
      {"<</A 1 2 R/B[3)4]/C 5 endobj", "</A 1,2R/B [3 4]/C 5>"},
      {"<</A<</B 1 endobj", "</A </B 1>>"},
      {"<</A<4x>/B 1>>endobj", "</A (@)/B 1>"},
      {"<</A<4 x>/B 1>>endobj", "</B 1>"},
      {"<</A 1.2.3/B 1>>endobj", "</B 1>"},
      {"<</A 1" + longName + " 2/B 1>>endobj", "</A 1" + longName + " 2/B 1>"},
      {"<</A 1/B(never ends>>endobj", "</A 1>"},
      {"[1 2 oops 3]]endobj", "[1 2 3]"},
      {"<</A 1\n6 0 obj<</B 2>>endobj", "</A 1>"},
  };
  for (auto& item : cases) {
    ObjTree tree;
    ObjParser parser = parserOf(item.text);
    parser.forgiving = true;
    ObjParserReadObject(parser, tree);
    EXPECT_EQ(describe(tree.value()), item.expected) << item.text;
  }
  ObjTree stream;
  ObjParser parser = parserOf("5 0 obj<</Length 3/A stream\nabc");
  parser.forgiving = true;
  ObjParserReadIndirectObject(parser, stream);
  EXPECT_EQ(stream.root.type, kelStream);
  // The keyword "stream" closes the open dictionary: 7 bytes of label, 14 of dictionary, 6 of
  // keyword and 1 of line end make 28.
  EXPECT_EQ(stream.dataOffset, 28u);
}

TEST(Parser, IndirectObjects) {
  ObjTree tree = readIndirect(" 5 7 obj [6 0 R] endobj");
  EXPECT_EQ(tree.number, 5u);
  EXPECT_EQ(tree.generation, 7u);
  EXPECT_EQ(describe(tree.value()), "[6,0R]");
  /* Without "endobj" a dictionary ends where the next object begins. */
  ObjParser parser = parserOf("5 0 obj<</A 1>>6 0 obj 2 endobj"sv);
  ObjParserReadIndirectObject(parser, tree);
  ObjParserReadIndirectObject(parser, tree);
  EXPECT_EQ(tree.number, 6u);
  // Object numbers begin at 1, generations end at 65535, and a label holds one value.
  for (const char* text :
       {"0 0 obj 1 endobj", "1 65536 obj 1 endobj", "1 0 object 1 endobj", "5 0 obj 1 2 endobj"}) {
    EXPECT_RAISE(err::badLabel, readIndirect(text)) << text;
  }
}

TEST(Parser, Streams) {
  ObjTree tree = readIndirect("1 0 obj<</Length 9 0 R>>stream \t\r\ndata");
  EXPECT_EQ(tree.value().Type(), kelStream);
  // Blanks and tabs may follow the keyword, and "\r\n" is one line end: 24 + 6 + 2 + 2 = 34.
  EXPECT_EQ(tree.dataOffset, 34u);
  for (const char* text : {"1 0 obj<<>>stream x", "1 0 obj<<>>stream<"}) {
    EXPECT_RAISE(err::noLineAfterStream, readIndirect(text));
  }
  /* Without a Length the line with "endstream" ends the data. */
  tree = readIndirect("1 0 obj<</K/V/D<</Length 3>>>>stream\nabc\nendstreams\nendstream\nendobj");
  // "abc\n" has 4 bytes and "endstreams\n" 11; that longer word is no end. The Length inside D
  // does not count for the stream.
  EXPECT_EQ(tree.value().Get("Length").AsInt32(), 15);
  EXPECT_EQ(tree.value().Get("K").AsName(), "V");
  KnownEndstreams known;
  auto text = "1 0 obj<<>>stream\nabc"sv;
  ObjParser parser = parserOf(text);
  parser.endstreams = &known;
  EXPECT_RAISE(err::cannotRepair, ObjParserReadIndirectObject(parser, tree));
  // The failed search leaves behind where it began, at the first byte of the data.
  EXPECT_EQ(known.noneFrom, 18u);
}
