/* Cabinets as text:
 *
 *     <</name [/s (Ab)]
 *     /on [/b true]
 *     /sub [/c <<	/x [/i 5]
 *     >>]
 *     >>
 *
 * The letter after "[/" gives the type of the value. Values that could not be read back are not written:
 * pointers, 64-bit integers, numbers that are not finite and atoms without a text. */
#include <algorithm>
#include <charconv>
#include <cmath>
#include <string_view>

#include "support/atoms.h"
#include "support/cabinets/value.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/limits.h"
#include "support/streams/stream.h"
#include "support/streams/tokens.h"
#include "support/strings.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

/* ---- Writing ---- */

void writeText(BXStmRec& stream, std::string_view text) { stream.Write(text.data(), text.size()); }

void BXCabWriteLiteral(BXStmRec& stream, std::string_view bytes) {
  stream.PutByte('(');
  for (char c : bytes) {
    if (std::string_view("()\\\r\n").find(c) != std::string_view::npos) stream.PutByte('\\');
    stream.PutByte(static_cast<uint8_t>(c == '\r' ? 'r' : c == '\n' ? 'n' : c));
  }
  stream.PutByte(')');
}

void BXCabWriteDict(BXStmRec& stream, const BXCabRec& cabinet, int depth);

/* Writes the tag and the value of each type. */
struct ValueWriter {
  BXStmRec& stream;
  int depth;

  void operator()(bool value) { writeText(stream, value ? "b true" : "b false"); }
  void operator()(std::monostate) { writeText(stream, "n null"); }
  void operator()(int32_t value) { number("i ", value); }
  void operator()(uint32_t value) { number("u ", value); }
  void operator()(double value) { number("d ", value, std::chars_format::fixed, 6); }
  void operator()(AtomValue value) {
    writeText(stream, "a /");
    StmWriteName(stream, atomText(value));
  }
  void operator()(const Block& value) { literal("s ", value); }
  void operator()(const Binary& value) { literal("r ", value); }
  void operator()(const TextHolder& value) {
    writeText(stream, "t ");
    BXCabWriteLiteral(stream, writeUnicode(textUnits(value.get()), kBXTextUTF8));
  }
  void operator()(const CabHolder& value) {
    writeText(stream, "c ");
    BXCabWriteDict(stream, *value, depth + 1);
  }
  void operator()(int64_t) {}
  void operator()(uint64_t) {}
  void operator()(const SharedPointer&) {}

  template <class... Format>
  void number(std::string_view tag, Format... format) {
    char digits[330]; /* the largest double has 309 digits before the point */
    writeText(stream, tag);
    writeText(stream,
              {digits, static_cast<size_t>(std::to_chars(digits, std::end(digits), format...).ptr - digits)});
  }
  void literal(std::string_view tag, const Block& block) {
    writeText(stream, tag);
    BXCabWriteLiteral(stream,
                      {static_cast<const char*>(block.data.get()), static_cast<size_t>(block.length)});
  }
};

/* Whether the value can be written in a form that reads back. */
bool hasForm(const BXCabEntry& value) {
  if (const double* number = std::get_if<kBXCabDouble>(&value)) return std::isfinite(*number);
  if (const AtomValue* atom = std::get_if<kBXCabAtom>(&value)) return *atom < BXAtomGetCount();
  int type = typeOf(value);
  return type != kBXCabPointer && type != kBXCabInt64 && type != kBXCabUns64;
}

void BXCabWriteDict(BXStmRec& stream, const BXCabRec& cabinet, int depth) {
  writeText(stream, "<<");
  for (const auto& [key, value] : cabinet.entries) {
    if (!hasForm(value)) continue;
    for (int i = 0; i < depth; ++i) stream.PutByte('\t');
    stream.PutByte('/');
    StmWriteName(stream, key);
    writeText(stream, " [/");
    std::visit(ValueWriter{stream, depth}, value);
    writeText(stream, "]\n");
  }
  writeText(stream, ">>");
}

/* ---- Tokens ---- */

/* Raised for every syntax error; BXCabReadFromStream turns it into null. */
constexpr BXErrorCode malformed = err::internal;

enum class TokenKind { end, word /* also names and delimiters */, integer, real, string };

struct Token {
  TokenKind kind = TokenKind::end;
  String text; /* a name includes its slash */
  double number = 0;

  bool is(std::string_view word) const { return kind == TokenKind::word && text == word; }
};

constexpr bool isWhite(int c) { return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r'; }
constexpr bool isDelimiter(int c) {
  return c > 0 && std::string_view("()<>[]{}/%").find(char(c)) != std::string_view::npos;
}
constexpr bool endsToken(int c) {
  return c <= 0 || c == ' ' || c == '\t' || c == '\n' || c == '\r' || isDelimiter(c);
}

int skipWhite(BXStmRec& stream) {
  int c = stream.GetByte();
  while (isWhite(c) || c == '%') {
    if (c == '%')
      while (c > 0 && c != '\n' && c != '\r') c = stream.GetByte();
    if (c < 0) break;
    c = stream.GetByte();
  }
  return c;
}

/* Returns the next byte; raises at the end of the stream. */
int need(BXStmRec& stream) {
  int c = stream.GetByte();
  require(c >= 0, malformed);
  return c;
}

/* If `c` is a carriage return, skips a line feed that follows it. */
void joinLineEnd(BXStmRec& stream, int c) {
  if (c != '\r') return;
  int next = stream.GetByte();
  if (next >= 0 && next != '\n') stream.Unget();
}

void readEscape(BXStmRec& stream, String& text) {
  int c = need(stream);
  /* A backslash before a line end joins the lines. */
  if (c == '\r' || c == '\n') return joinLineEnd(stream, c);
  if (c >= '0' && c <= '7') {
    int value = c - '0';
    for (int i = 0; i < 2; ++i) {
      c = need(stream);
      if (c < '0' || c > '7') {
        stream.Unget();
        break;
      }
      value = value * 8 + c - '0';
    }
    text += static_cast<char>(value);
    return;
  }
  constexpr std::string_view letters = "nrtbf", values = "\n\r\t\b\f";
  size_t letter = letters.find(static_cast<char>(c));
  text += letter == letters.npos ? static_cast<char>(c) : values[letter];
}

void readLiteral(BXStmRec& stream, String& text) {
  for (int depth = 1;;) {
    int c = need(stream);
    if (c == '\\') {
      readEscape(stream, text);
      continue;
    }
    joinLineEnd(stream, c);
    depth += (c == '(') - (c == ')');
    if (depth == 0) return;
    text += static_cast<char>(c == '\r' ? '\n' : c);
  }
}

void readHexadecimal(BXStmRec& stream, String& text) {
  int high = -1;
  for (int c = need(stream); c != '>'; c = need(stream)) {
    if (isWhite(c)) continue;
    int digit = hexValue(c);
    require(digit >= 0, malformed);
    if (high >= 0) text += static_cast<char>(high * 16 + digit);
    high = high >= 0 ? -1 : digit;
  }
}

/* Decodes the #xx escapes of a name. */
String unescape(std::string_view text) {
  String result;
  while (!text.empty()) {
    int high = text.size() > 2 ? hexValue(static_cast<uint8_t>(text[1])) : -1;
    int low = high >= 0 ? hexValue(static_cast<uint8_t>(text[2])) : -1;
    bool escape = text[0] == '#' && low >= 0;
    require(!escape || high + low > 0, malformed);
    result += escape ? static_cast<char>(high * 16 + low) : text[0];
    text.remove_prefix(escape ? 3 : 1);
  }
  return result;
}

/* Sets the kind of a token from its text: an integer, a real or a word. */
void classify(Token& token) {
  auto made = [&](std::string_view of) { return token.text.find_first_not_of(of) == String::npos; };
  token.kind = TokenKind::word;
  if (!made("0123456789+-.")) return;
  bool whole = made("0123456789+-");
  const char *first = token.text.data(), *last = first + token.text.size();
  auto read =
      std::from_chars(*first == '+' ? first + 1 : first, last, token.number, std::chars_format::fixed);
  require(read.ec != std::errc::result_out_of_range, malformed);
  token.kind =
      whole && std::in_range<int32_t>(saturate<int64_t>(token.number)) ? TokenKind::integer : TokenKind::real;
}

Token BXCabReadToken(BXStmRec& stream) {
  Token token;
  int c = skipWhite(stream);
  if (c < 0) return token;
  if (c == '(') {
    token.kind = TokenKind::string;
    readLiteral(stream, token.text);
    return token;
  }
  int next = stream.GetByte();
  token.text = static_cast<char>(c);
  token.kind = TokenKind::word;
  if ((c == '<' || c == '>') && next == c) {
    token.text += static_cast<char>(next);
    return token;
  }
  if (next >= 0) stream.Unget();
  if (c == '<') {
    token.kind = TokenKind::string;
    token.text.clear();
    readHexadecimal(stream, token.text);
    return token;
  }
  if (c == 0 || (isDelimiter(c) && c != '/')) return token;
  for (c = stream.GetByte(); !endsToken(c); c = stream.GetByte()) token.text += static_cast<char>(c);
  if (c >= 0) stream.Unget();
  token.text = unescape(token.text);
  classify(token);
  return token;
}

/* ---- Reading ---- */

CabHolder readCabinet(BXStmRec& stream, int depth);

Token readToken(BXStmRec& stream, TokenKind kind) {
  Token token = BXCabReadToken(stream);
  require(token.kind == kind, malformed);
  return token;
}

/* The text of a name, without its slash. */
String readName(BXStmRec& stream) {
  Token token = readToken(stream, TokenKind::word);
  require(token.text[0] == '/', malformed);
  return token.text.substr(1);
}

template <int type>
BXCabEntry readBlock(BXStmRec& stream) {
  String bytes = readToken(stream, TokenKind::string).text;
  Owned<char> copy(static_cast<char*>(BXmallocOrRaise(bytes.size() + 1)));
  std::copy_n(bytes.c_str(), bytes.size() + 1, copy.get());
  int32_t length = checkedCast<int32_t>(type == kBXCabString ? BXstrlen(copy.get()) : bytes.size());
  return makeValue<type>(copy.release(), length);
}

bool readBool(BXStmRec& stream) {
  Token token = BXCabReadToken(stream);
  require(token.is("true") || token.is("false"), malformed);
  return token.is("true");
}

BXCabEntry readValue(BXStmRec& stream, char tag, int depth) {
  switch (tag) {
    case 'b': return makeValue<kBXCabBool>(readBool(stream));
    case 'i': return makeValue<kBXCabInt>(static_cast<int32_t>(readToken(stream, TokenKind::integer).number));
    case 'u': {
      Token token = BXCabReadToken(stream);
      require(token.kind == TokenKind::integer || token.kind == TokenKind::real, malformed);
      return makeValue<kBXCabUns>(static_cast<uint32_t>(saturate<int64_t>(token.number)));
    }
    case 'd': return makeValue<kBXCabDouble>(readToken(stream, TokenKind::real).number);
    case 'a': return makeValue<kBXCabAtom>(atomFromText(readName(stream)));
    case 's': return readBlock<kBXCabString>(stream);
    case 'r': return readBlock<kBXCabBinary>(stream);
    case 't':
      return makeValue<kBXCabText>(
          textFromUnits(readUnicode(readToken(stream, TokenKind::string).text, kBXTextUTF8)));
    case 'c':
      require(BXCabReadToken(stream).is("<<"), malformed);
      return BXCabEntry(readCabinet(stream, depth + 1));
    case 'n': require(BXCabReadToken(stream).is("null"), malformed); return makeValue<kBXCabNull>();
    default: BXRaise(malformed);
  }
}

/* Reads the entries after a "<<", and the closing ">>". */
CabHolder readCabinet(BXStmRec& stream, int depth) {
  require(depth <= limits::nesting, err::tooComplex);
  CabHolder cabinet(BXCabNew());
  while (true) {
    Token key = readToken(stream, TokenKind::word);
    if (key.text == ">>") return cabinet;
    require(key.text[0] == '/', malformed);
    require(BXCabReadToken(stream).is("["), malformed);
    String tag = readName(stream);
    require(tag.size() == 1, malformed);
    putValue(cabinet.get(), key.text.c_str() + 1, readValue(stream, tag[0], depth));
    require(BXCabReadToken(stream).is("]"), malformed);
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void BXCabWriteToStream(BXCab cabinet, BXStm stream) {
  edge([&] {
    require(cabinet && stream);
    require(!attempt([&] { BXCabWriteDict(*stream, *cabinet, 0); }), err::fileWrite);
  });
}

BXCab BXCabReadFromStream(BXStm stream) {
  CabHolder cabinet;
  ignoreErrors([&] {
    require(stream && BXCabReadToken(*stream).is("<<"), malformed);
    cabinet = readCabinet(*stream, 1);
  });
  return cabinet.release();
}
