/*
 * Writes numbers, names and strings as PDF and PostScript tokens. The string and name writers go
 * byte by byte and consult one table of regular bytes to decide what needs an escape; numbers are
 * formatted as short texts. StmPrintfV ties the writers together: it copies the plain parts of a
 * format and passes each directive's argument to the writer for its type. Nothing is remembered
 * between calls, so the caller must put separators between tokens, except after a PostScript name,
 * which brings its own space.
 */
#include "support/streams/tokens.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>

#include "support/atoms.h"
#include "support/streams/digits.h"
#include "support/strings.h"

namespace tovk {
namespace {

constexpr char hexDigits[] = "0123456789ABCDEF";

template <class Number>
void writeInteger(BXStmRec& stream, Number value) {
  // A 64-bit integer takes at most 20 characters, sign included, so the 64 that WriteText offers
  // suffice and the error code of to_chars is not examined.
  stream.WriteText([value](char* first, char* last) { return std::to_chars(first, last, value).ptr; });
}

// Computed at compile time: the visible ASCII characters without the delimiters and the percent
// sign. Backslash and "#" count as regular, so the writers of strings and names test for them
// separately.
constexpr auto regularBytes = [] {
  std::array<bool, 256> regular = {};
  for (uint8_t byte = 0x21; byte < 0x7F; ++byte)
    regular[byte] = std::string_view("()<>[]{}/%").find(static_cast<char>(byte)) == std::string_view::npos;
  return regular;
}();

/* Whether a byte can appear in a name without an escape. */
bool isRegular(char byte) { return regularBytes[static_cast<uint8_t>(byte)]; }

void putHex(BXStmRec& stream, char byte) {
  // The cast comes before the shift because char may be signed; a negative value would give a
  // negative index.
  stream.PutByte(static_cast<uint8_t>(hexDigits[static_cast<uint8_t>(byte) >> 4]));
  stream.PutByte(static_cast<uint8_t>(hexDigits[byte & 15]));
}

int putSpecialByte(BXStmRec& stream, char byte, bool raw) {
  auto escape = [&](char letter) {
    stream.PutByte('\\');
    stream.PutByte(static_cast<uint8_t>(letter));
    return 2;
  };
  // These are escaped even when `raw` is set. A bare parenthesis could unbalance the string, and a
  // reader takes a bare CR in a string for a line feed.
  switch (byte) {
    case '(':
    case ')':
    case '\\': return escape(byte);
    case '\r': return escape('r');
    case '\n': return escape('n');
  }
  if (!raw && (static_cast<uint8_t>(byte) < 0x20 || static_cast<uint8_t>(byte) >= 0x80)) {
    switch (byte) {
      case '\b': return escape('b');
      case '\t': return escape('t');
      case '\f': return escape('f');
    }
    StmWriteOctalEscape(stream, static_cast<uint8_t>(byte));
    return 4;
  }
  stream.PutByte(static_cast<uint8_t>(byte));
  return 1;
}

/* Writes a byte of a literal string, escaped where it must be, and returns how many characters that took. */
int putStringByte(BXStmRec& stream, char byte, bool raw) {
  // Most text takes the short way below. Parentheses are not regular, so backslash is the only
  // regular byte that needs an escape.
  if (!isRegular(byte) || byte == '\\') return putSpecialByte(stream, byte, raw);
  stream.PutByte(static_cast<uint8_t>(byte));
  return 1;
}

}  // namespace

void StmWriteLine(BXStmRec& stream, std::string_view text) {
  StmWriteCString(stream, text);
  StmWriteCRLF(stream);
}

void StmWriteInt32(BXStmRec& stream, int32_t value) { writeInteger(stream, value); }
void StmWriteUns32(BXStmRec& stream, uint32_t value) { writeInteger(stream, value); }
void StmWriteInt64(BXStmRec& stream, int64_t value) { writeInteger(stream, value); }
void StmWriteUns64(BXStmRec& stream, uint64_t value) { writeInteger(stream, value); }

void StmWriteFixed(BXStmRec& stream, BXFixed value) {
  char text[16];
  BXFixedToCString(value, text, sizeof text, 5);
  StmWriteCString(stream, text);
}

void StmWriteReal(BXStmRec& stream, double value) {
  require(std::isfinite(value), err::outOfRange);
  Digits digits = FormatDoubleDigits(value, 6);
  digits.dropZeros();
  if (digits.negative) stream.PutByte('-');
  if (digits.point <= 0) stream.PutByte('0');
  // `point` is the place of the decimal point counted from the first digit, and `at` has to supply
  // zeros outside the digits. Digits 12 with point 4 give 1200.0, where `i <= digits.point` adds
  // the zero after the point. With point -2 the loop starts at -2 and gives 0.0012.
  for (int i = std::min(digits.point, 0); i < digits.count || i <= digits.point; ++i) {
    if (i == digits.point) stream.PutByte('.');
    stream.PutByte(static_cast<uint8_t>(digits.at(i)));
  }
}

void StmWriteFloat(BXStmRec& stream, float value) {
  require(std::isfinite(value), err::outOfRange);
  if (value == 0) value = 0; /* turns -0 into 0 */
  stream.WriteText([value](char* first, char* last) {
    // Fixed notation without a precision gives the shortest text that reads back as the same
    // float. The largest float has 39 digits, so there is room for the ".0" that whole numbers
    // get: 3 becomes 3.0.
    char* end = std::to_chars(first, last, value, std::chars_format::fixed).ptr;
    if (std::find(first, end, '.') != end) return end;
    *end++ = '.';
    *end++ = '0';
    return end;
  });
}

void StmWriteAtom(BXStmRec& stream, BXAtom atom) { StmWriteCString(stream, atomText(atom)); }

void StmWriteName(BXStmRec& stream, std::string_view name) {
  for (char byte : name) {
    // "#" introduces an escape, so it must be escaped itself: "A B#" becomes A#20B#23.
    if (isRegular(byte) && byte != '#') {
      stream.PutByte(static_cast<uint8_t>(byte));
    } else {
      stream.PutByte('#');
      putHex(stream, byte);
    }
  }
}

void StmWriteNameAtom(BXStmRec& stream, BXAtom name) { StmWriteName(stream, atomText(name)); }

void StmWriteLiteralString(BXStmRec& stream, std::string_view text, bool raw, int32_t lineLength) {
  stream.PutByte('(');
  int32_t column = 0;
  for (char byte : text) {
    // Counts the characters written, not the bytes of the text, and breaks only after a complete
    // escape. A line can therefore run over: at column 71 of 72, an octal escape leads to 75
    // before the break.
    column += putStringByte(stream, byte, raw);
    if (column >= lineLength) {
      stream.Write("\\\r", 2);
      column = 0;
    }
  }
  stream.PutByte(')');
}

void StmWriteOctalEscape(BXStmRec& stream, uint8_t byte) {
  // Always three digits, so that a digit that follows in the text is not read as part of the
  // escape. Byte 233 becomes \351.
  char text[] = {'\\', static_cast<char>('0' + (byte >> 6)), static_cast<char>('0' + (byte >> 3 & 7)),
                 static_cast<char>('0' + (byte & 7))};
  stream.Write(text, sizeof text);
}

void StmWriteHex(BXStmRec& stream, std::string_view bytes) {
  for (char byte : bytes) putHex(stream, byte);
}

void StmWriteHexString(BXStmRec& stream, std::string_view bytes) {
  stream.PutByte('<');
  StmWriteHex(stream, bytes);
  stream.PutByte('>');
}

void StmWritePSName(BXStmRec& stream, std::string_view name, bool raw, bool plain) {
  // An empty name fails this test too and is written as the string (). A name such as "A B"
  // becomes (A B) cvn cvlit.
  if (!name.empty() && std::all_of(name.begin(), name.end(), isRegular)) {
    stream.PutByte('/');
    StmWriteCString(stream, name);
  } else {
    StmWritePSLiteralString(stream, name, raw);
    if (!plain) StmWriteCString(stream, " cvn cvlit");
  }
  StmWriteSpace(stream);
}

void StmWritePSNameAtom(BXStmRec& stream, BXAtom name, bool raw, bool plain) {
  StmWritePSName(stream, atomText(name), raw, plain);
}

void StmWriteDSCText(BXStmRec& stream, std::string_view text) {
  constexpr int32_t longestLine = 229;
  stream.PutByte('(');
  int32_t column = 0;
  for (char byte : text) {
    column += putStringByte(stream, byte, false);
    if (column > longestLine) {
      // A comment line cannot go on after a backslash, so the string is closed and a new one
      // opened on the next line. This text is not a format: both percent signs are written.
      StmWriteCString(stream, ")\r\n%%+ (");
      column = 0;
    }
  }
  stream.PutByte(')');
}

void StmPrintfV(BXStmRec& stream, bool binary, const char* format, va_list given) {
  va_list arguments;
  // Works on a copy, so the caller's list is not advanced and remains the caller's to end.
  va_copy(arguments, given);
  for (;;) {
    // Finds the next percent sign, line feed or the end of the format, so that the text before it
    // goes out in a single write.
    size_t run = std::strcspn(format, "%\n");
    stream.Write(format, run);
    format += run;
    if (!*format) break;
    if (*format++ == '\n') {
      StmWriteCRLF(stream);
      continue;
    }
    char directive = *format;
    // A lone percent sign at the end of the format is dropped without an error.
    if (!directive) break;
    ++format;
    switch (directive) {
      case '%': stream.PutByte('%'); break;
      case 'a': StmWriteAtom(stream, va_arg(arguments, BXAtom)); break;
      case 'd': StmWriteInt32(stream, va_arg(arguments, int32_t)); break;
      case 'u': StmWriteUns32(stream, va_arg(arguments, uint32_t)); break;
      case 'B': StmWriteInt64(stream, va_arg(arguments, int64_t)); break;
      case 'U': StmWriteUns64(stream, va_arg(arguments, uint64_t)); break;
      case 'f': StmWriteFixed(stream, va_arg(arguments, BXFixed)); break;
      case 's': StmWriteCString(stream, viewOf(va_arg(arguments, const char*))); break;
      case 'S': StmWriteLiteralString(stream, viewOf(va_arg(arguments, const char*)), false, 255); break;
      case 'F':
        if (double value = va_arg(arguments, double); !binary) {
          StmWriteReal(stream, value);
        } else { /* A PostScript binary token (139: real, low byte first), which needs no space after it. */
          auto bits = std::bit_cast<uint32_t>(static_cast<float>(value));
          stream.PutByte(139);
          // Shifting makes the order independent of the machine's own: 1.0 has the bits 3F800000
          // and gives the bytes 00 00 80 3F.
          for (int shift = 0; shift < 32; shift += 8) stream.PutByte(static_cast<uint8_t>(bits >> shift));
          // Drops one space of the format, which only the text form needs as a separator, so the
          // same format serves both forms.
          if (*format == ' ') ++format;
        }
        break;
      // The type of the argument is unknown here, so it cannot be skipped to go on with the next
      // one.
      default: va_end(arguments); BXRaise(err::writeError);
    }
  }
  va_end(arguments);
}

void StmPrintf(BXStmRec& stream, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  StmPrintfV(stream, false, format, arguments);
  va_end(arguments);
}

void StmPrintfBinary(BXStmRec& stream, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  StmPrintfV(stream, true, format, arguments);
  va_end(arguments);
}

}  // namespace tovk
