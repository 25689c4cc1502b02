/* Splits PDF syntax into tokens: the objects of files, and the operators of content streams. */
#pragma once

#include <array>
#include <cstdint>

#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* The lexical classes of a byte, and of the end of the data (-1). */
enum KelCharClass : uint8_t {
  kelEndsToken = 0x01,
  kelWhiteSpace = 0x02,
  kelHexDigit = 0x04,
  kelNameEscape = 0x08,
  kelEndsLine = 0x10,
  kelIntegerPart = 0x20,
  kelRealPart = 0x40,
  kelDelimiter = 0x80
};

extern const std::array<uint8_t, 257> kelCharClasses;
inline uint8_t classesOf(int c) { return kelCharClasses[static_cast<size_t>(c + 1)]; }

enum KelTokenType : uint8_t {
  KelTokenNone, /* the data ended */
  KelTokenInteger = 1,
  KelTokenWord = 4, /* keywords, names with their slash, delimiters, and comments that are not skipped */
  KelTokenString = 5,
  KelTokenInteger64 = 9, /* an integer that needs 64 bits */
  KelTokenReal = 10
};

struct KelToken {
  KelTokenType type = KelTokenNone;
  /* Set by the caller: shorten names instead of raising. One longer than kelLongestName is cut to
   * kelLongestNameRead, and one with "#00" ends there, as most readers see it. */
  bool acceptsLongNames = false;
  /* Set by the caller: "--20" is -20, as viewers read it in content streams, instead of 0. */
  bool mergesMinusSigns = false;
  /* Set by the caller: a malformed number, name, keyword or hexadecimal string is read as far as it makes
   * sense, instead of raising. */
  bool guesses = false;
  /* Set by the caller: skip wrong characters in a hexadecimal string instead of raising. One that follows
   * white space, or is a delimiter, still raises: the end of the string is most likely missing. */
  bool skipsWrongDigits = false;
  bool guessed = false;     /* set once any token read into this record was malformed */
  bool hexadecimal = false; /* the string was written as <...> */
  union {
    int64_t integer = 0;
    double real;
  };
  /* After "Unterminated string.": how many closing parentheses are missing. */
  uint32_t openParentheses = 0;
  String text; /* the bytes of a word or string, with escapes decoded */

  bool is(std::string_view word) const { return type == KelTokenWord && text == word; }
  bool isNumber() const {
    return type == KelTokenInteger || type == KelTokenInteger64 || type == KelTokenReal;
  }
  bool isCount() const { return type == KelTokenInteger && integer >= 0; } /* a non-negative 32-bit integer */
};

/* Reads the next token and returns how many bytes of white space and comments preceded it. The white-space
 * byte that ends a token is consumed with it, except after "stream". */
uint64_t KelReadToken(BXStmRec& stream, bool skipComments, KelToken& token);
/* Skips a malformed number or word, before which KelReadToken stops when it raises. */
void KelSkipBrokenToken(BXStmRec& stream);

}  // namespace tovk
