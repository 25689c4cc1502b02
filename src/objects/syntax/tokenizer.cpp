#include "objects/syntax/tokenizer.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "objects/error_codes.h"
#include "objects/names.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr int endOfData = -1;

constexpr auto makeCharClasses() {
  std::array<uint8_t, 257> classes = {};
  auto add = [&](uint8_t bits, std::string_view members) {
    for (char c : members) classes[static_cast<uint8_t>(c) + 1u] |= bits;
  };
  using namespace std::literals;
  add(kelEndsToken, "\0\t\n\f\r %()/<>[]{}"sv);
  add(kelWhiteSpace, "\0\t\n\f\r "sv);
  add(kelHexDigit, "0123456789ABCDEFabcdef"sv);
  add(kelNameEscape, "#"sv);
  add(kelEndsLine, "\0\n\r"sv);
  add(kelIntegerPart, "0123456789+-"sv);
  add(kelRealPart, "0123456789+-."sv);
  add(kelDelimiter, "\0()<>[]{}"sv);
  classes[0] = kelEndsToken | kelEndsLine | kelDelimiter;
  return classes;
}

/* Skips white space, and with `skipComments` comments too; adds the skipped bytes to `passed`. Points
 * `data` at the next token in the stream's buffer, and returns how many bytes are buffered from there: 0
 * at the end of the data. */
size_t skipSpace(BXStmRec& stream, bool skipComments, uint64_t& passed, const uint8_t*& data) {
  bool comment = false;
  while (size_t size = stream.Peek(data)) {
    if (!comment && *data > ' ' && *data != '%') return size;
    for (size_t n = 0; n < size; ++n) {
      uint8_t classes = classesOf(data[n]);
      if (comment && !(classes & kelEndsLine)) continue;
      comment = data[n] == '%' && skipComments;
      if (comment || classes & kelWhiteSpace) continue;
      stream.Consume(n);
      passed += n;
      data += n;
      return size - n;
    }
    stream.Consume(size);
    passed += size;
  }
  return 0;
}

/* ---- Numbers ---- */

void setInteger(KelToken& token, std::string_view text) {
  bool negative = text[0] == '-';
  const uint64_t largest = negative ? 0x80000000 : 0x7FFFFFFF;
  uint64_t value = 0;
  bool wide = false;
  size_t n = negative || text[0] == '+';
  while (negative && token.mergesMinusSigns && n < text.size() && text[n] == '-') ++n;
  for (; n < text.size() && BXisdigit(text[n]); ++n) {
    value = value * 10 + static_cast<uint64_t>(text[n] - '0');
    wide |= value > largest;
  }
  token.type = wide ? KelTokenInteger64 : KelTokenInteger;
  token.integer = static_cast<int64_t>(negative ? 0 - value : value);
}

/* Reads a number of up to 15 digits that lies in the stream's buffer together with the byte that ends it, as
 * nearly all do. Its value is exact: an integer, or a quotient of two. Returns false, and reads nothing, for
 * any other token. */
bool readShortNumber(BXStmRec& stream, KelToken& token, const uint8_t* data, size_t size) {
  static constexpr double powers[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                      1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const bool negative = data[0] == '-';
  const size_t start = negative || data[0] == '+';
  size_t n = start, fraction = 0; /* `fraction` is where the digits after the point begin */
  uint64_t digits = 0;
  for (; n < size; ++n) {
    if (BXisdigit(data[n]))
      digits = digits * 10 + static_cast<uint64_t>(data[n] - '0');
    else if (data[n] == '.' && fraction == 0)
      fraction = n + 1;
    else
      break;
  }
  const size_t count = n - start - (fraction > 0);
  if (count == 0 || count >= std::size(powers) || n == size) return false;
  const uint8_t end = classesOf(data[n]);
  if (!(end & kelEndsToken)) return false;
  if (fraction > 0) {
    const double value = static_cast<double>(digits) / powers[n - fraction];
    token.type = KelTokenReal;
    token.real = negative ? -value : value;
  } else {
    const auto value = static_cast<int64_t>(digits);
    token.integer = negative ? -value : value;
    token.type = std::in_range<int32_t>(token.integer) ? KelTokenInteger : KelTokenInteger64;
  }
  stream.Consume(n + (end & kelWhiteSpace ? 1 : 0));
  return true;
}

void requireOrGuess(KelToken& token, bool isWellFormed, BXErrorCode otherwise) {
  if (isWellFormed) return;
  require(token.guesses, otherwise);
  token.guessed = true;
}

void setReal(KelToken& token, std::string_view text) {
  auto digitsEnd = [&](size_t place) {
    while (place < text.size() && BXisdigit(text[place])) ++place;
    return place;
  };
  size_t start = text[0] == '+';
  while (text[0] == '-' && text[start] == '-') ++start;
  while (text[start] == '0') ++start; /* the text has a decimal point, which ends this loop */
  size_t point = digitsEnd(start), end = text[point] == '.' ? digitsEnd(point + 1) : point;
  /* Some producers put a minus sign after the fraction. */
  requireOrGuess(token, end == text.size() || (text[end] == '-' && end > point), err::unknownToken);
  require(point - start <= 308, err::unknownToken);
  double value = 0;
  std::from_chars(text.data() + start, text.data() + end, value);
  token.type = KelTokenReal;
  token.real = text[0] == '-' ? -value : value;
}

/* Some producers write tiny numbers with an exponent, such as 3.05e-05, which the format does not allow.
 * Returns false, and sets nothing, for any other text. */
bool setExponential(KelToken& token, std::string_view text) {
  if (!(classesOf(static_cast<uint8_t>(text[0])) & kelRealPart)) return false;
  const char* end = text.data() + text.size();
  double value = 0;
  const auto [rest, error] = std::from_chars(text.data() + (text[0] == '+'), end, value);
  if (rest != end || error != std::errc() || !std::isfinite(value)) return false;
  token.type = KelTokenReal;
  token.real = value;
  return true;
}

/* ---- Words ---- */

/* Replaces each escape in a name, such as "#41", with the byte that it stands for. */
void decodeName(KelToken& token) {
  String& name = token.text;
  size_t from = name.find('#'), to = from;
  while (from < name.size()) {
    int high = -1, low = -1;
    if (name[from] == '#' && from + 2 < name.size()) {
      high = hexValue(static_cast<uint8_t>(name[from + 1]));
      low = hexValue(static_cast<uint8_t>(name[from + 2]));
    }
    const bool isZero = high == 0 && low == 0;
    if (isZero && token.acceptsLongNames) break;
    requireOrGuess(token, !isZero, err::badNameCharacter);
    const bool escape = high >= 0 && low >= 0 && !isZero;
    name[to++] = escape ? static_cast<char>(high << 4 | low) : name[from];
    from += escape ? 3 : 1;
  }
  name.resize(to);
}

void setWord(KelToken& token, std::string_view text, bool hasEscapes) {
  token.type = KelTokenWord;
  bool isName = text[0] == '/';
  if (text.data() != token.text.data()) token.text.assign(text);
  if (isName && hasEscapes) decodeName(token);
  if (token.text.size() - isName <= kelLongestName) return;
  if (isName && token.acceptsLongNames) {
    token.text.resize(std::min(token.text.size(), 1 + kelLongestNameRead));
    return;
  }
  requireOrGuess(token, false, err::tokenTooLong);
  token.text.resize(kelLongestName);
}

/* Makes an integer, real or word token. `all` holds the KelCharClass bits common to every byte of `text`,
 * `any` those of at least one. */
void setRegular(KelToken& token, std::string_view text, uint8_t all, uint8_t any) {
  if (all & kelIntegerPart) return setInteger(token, text);
  if (all & kelRealPart) return setReal(token, text);
  if (setExponential(token, text)) return;
  setWord(token, text, any & kelNameEscape);
}

/* Reads a number or word, up to a byte that ends a token. Usually the whole token lies in the stream's
 * buffer; otherwise its parts are gathered in token.text. */
void readRegular(BXStmRec& stream, KelToken& token, const uint8_t* data, size_t size) {
  uint8_t all = kelIntegerPart | kelRealPart, any = 0;
  const bool comment = data[0] == '%';
  for (size_t n = 1;; n = 0) {
    if (token.text.empty()) all &= classesOf(data[0]);
    for (; n < size; ++n) {
      uint8_t next = classesOf(data[n]);
      if (next & kelEndsToken && !(comment && data[n] == '%')) break;
      all &= next;
      any |= next;
    }
    std::string_view part(reinterpret_cast<const char*>(data), n);
    bool complete = n < size;
    if (complete && token.text.empty()) {
      setRegular(token, part, all, any);
    } else {
      token.text.append(part);
      if (complete) setRegular(token, token.text, all, any);
    }
    if (complete) {
      bool takesNext = classesOf(data[n]) & kelWhiteSpace && !token.is("stream");
      return stream.Consume(n + takesNext);
    }
    stream.Consume(n);
    size = stream.Peek(data);
    if (size == 0) return setRegular(token, token.text, all, any);
  }
}

/* ---- Strings ---- */

bool isOctal(int c) { return c >= '0' && c <= '7'; }

int readOctal(BXStmRec& stream, int c) {
  int value = c - '0';
  for (int digits = 1; digits < 3; ++digits) {
    c = stream.GetByte();
    if (!isOctal(c)) {
      if (c != endOfData) stream.Unget();
      break;
    }
    value = value * 8 + c - '0';
  }
  return value;
}

void skipLineFeed(BXStmRec& stream) {
  int c = stream.GetByte();
  if (c != '\n' && c != endOfData) stream.Unget();
}

void readEscape(BXStmRec& stream, String& text) {
  int c = stream.GetByte();
  require(c != endOfData, err::unterminatedString);
  if (isOctal(c)) {
    c = readOctal(stream, c);
  } else if (c == '\r' || c == '\n') {
    if (c == '\r') skipLineFeed(stream);
    return;
  } else {
    constexpr std::string_view letters = "nrtbf", meanings = "\n\r\t\b\f";
    size_t letter = letters.find(static_cast<char>(c));
    if (letter != letters.npos) c = meanings[letter];
  }
  text.push_back(static_cast<char>(c));
}

void readLiteralString(BXStmRec& stream, KelToken& token) {
  constexpr auto special = [](uint8_t c) { return c == '(' || c == ')' || c == '\\' || c == '\r'; };
  String& text = token.text;
  const uint8_t* data;
  for (token.openParentheses = 1; size_t size = stream.Peek(data);) {
    const uint8_t* end = std::find_if(data, data + size, special);
    text.append(reinterpret_cast<const char*>(data), static_cast<size_t>(end - data));
    bool found = end != data + size;
    int c = found ? *end : 0;
    stream.Consume(static_cast<size_t>(end - data) + found);
    if (!found) continue;
    if (c == '\\') {
      readEscape(stream, text);
    } else if (c == '\r') {
      skipLineFeed(stream);
      text.push_back('\n');
    } else {
      token.openParentheses += c == '(' ? 1 : -1;
      if (token.openParentheses == 0) return;
      text.push_back(static_cast<char>(c));
    }
  }
  BXRaise(err::unterminatedString);
}

/* The result of hexValue for each byte. Digits and letters alternate at random, which no branch predicts. */
constexpr auto hexValues = [] {
  std::array<int8_t, 256> values = {};
  for (int c = 0; c < 256; ++c) values[static_cast<size_t>(c)] = static_cast<int8_t>(hexValue(c));
  return values;
}();

/* Adds the bytes of the digits that lie in the stream's buffer, as far as they come in pairs. */
void readHexPairs(BXStmRec& stream, String& text) {
  const uint8_t* data;
  const size_t size = stream.Peek(data);
  size_t n = 0;
  for (; n + 1 < size; n += 2) {
    const int high = hexValues[data[n]], low = hexValues[data[n + 1]];
    if ((high | low) < 0) break;
    text.push_back(static_cast<char>(high << 4 | low));
  }
  stream.Consume(n);
}

void readHexString(BXStmRec& stream, KelToken& token) {
  String& text = token.text;
  readHexPairs(stream, text);
  int high = -1;
  bool afterSpace = false;
  for (int c = stream.GetByte(); c != '>'; c = stream.GetByte()) {
    const int digit = hexValue(c);
    const bool isSpace = classesOf(c) & kelWhiteSpace;
    if (digit < 0) {
      require(c != endOfData, err::notHexadecimal);
      const bool isStray = !afterSpace && !(classesOf(c) & kelEndsToken);
      require(isSpace || token.guesses || (token.skipsWrongDigits && isStray), err::notHexadecimal);
      token.guessed |= !isSpace;
    } else if (high < 0) {
      high = digit;
    } else {
      text.push_back(static_cast<char>(high << 4 | digit));
      high = -1;
    }
    afterSpace = isSpace;
  }
  if (high >= 0) text.push_back(static_cast<char>(high << 4));
}

}  // namespace

constexpr std::array<uint8_t, 257> kelCharClasses = makeCharClasses();

uint64_t KelReadToken(BXStmRec& stream, bool skipComments, KelToken& token) {
  token.type = KelTokenNone;
  token.hexadecimal = false;
  token.text.clear();
  uint64_t passed = 0;
  const uint8_t* data;
  size_t size = skipSpace(stream, skipComments, passed, data);
  if (size == 0) return passed;
  int c = *data;
  if (!(classesOf(c) & kelDelimiter)) {
    const bool isRead = classesOf(c) & kelRealPart && readShortNumber(stream, token, data, size);
    if (!isRead) readRegular(stream, token, data, size);
    return passed;
  }
  stream.Consume(1);
  if (c == '(') {
    token.type = KelTokenString;
    readLiteralString(stream, token);
    return passed;
  }
  int next = stream.GetByte();
  bool pair = c == next && (c == '<' || c == '>');
  if (c == '<' && !pair) {
    if (next != endOfData) stream.Unget();
    token.type = KelTokenString;
    token.hexadecimal = true;
    readHexString(stream, token);
    return passed;
  }
  token.type = KelTokenWord;
  token.text.assign(1 + pair, static_cast<char>(c));
  if (!pair && next != endOfData && !(classesOf(next) & kelWhiteSpace)) stream.Unget();
  return passed;
}

void KelSkipBrokenToken(BXStmRec& stream) {
  int c = stream.GetByte();
  while (c >= 0 && !(classesOf(c = stream.GetByte()) & kelEndsToken)) {
  }
  if (c >= 0) stream.Unget();
}

}  // namespace tovk
