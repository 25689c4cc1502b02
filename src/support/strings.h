/* Zero-terminated strings that may be null, ASCII characters whatever the locale, and searching in bytes.
 *
 * Code of our own prefers std::string_view; these are for texts that come from clients or go to them. */
#pragma once

#include <charconv>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

/* A null text counts as empty. */
inline std::string_view viewOf(const char* text) {
  return text ? std::string_view(text) : std::string_view();
}
inline size_t BXstrlen(const char* text) { return viewOf(text).size(); }

/* These compare like the C functions, but return 0 if `a` is null, and otherwise 1 if `b` is null. The
 * forms with an "i" ignore the case of ASCII letters. */
int BXstricmp(const char* a, const char* b);
int BXstrnicmp(const char* a, const char* b, size_t count);
int BXmemcmp(const void* a, const void* b, size_t count);

/* Copies into a buffer of `size` bytes, always terminated. Nothing happens for a null argument. */
void BXstrnzcpy(char* to, const char* from, size_t size);

char* BXstrdupOrRaise(const char* text);

/* Like snprintf, but returns the length of the text that fitted. Do not use it for real numbers, whose
 * format would depend on the host's locale. */
int BXsnprintf(char* buffer, size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));

constexpr bool BXisspace(int c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool BXisdigit(int c) { return c >= '0' && c <= '9'; }
constexpr bool isUpper(int c) { return c >= 'A' && c <= 'Z'; }
constexpr bool isLower(int c) { return c >= 'a' && c <= 'z'; }
constexpr bool BXisalpha(int c) { return isUpper(c) || isLower(c); }
constexpr bool BXisalnum(int c) { return BXisalpha(c) || BXisdigit(c); }
constexpr int BXtolower(int c) { return isUpper(c) ? c + 32 : c; }
constexpr int toUpper(int c) { return isLower(c) ? c - 32 : c; }

/* An integer in decimal digits. */
template <std::integral T>
String toString(T number) {
  char digits[24];
  return String(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
}

/* The value of a hexadecimal digit, or -1. */
constexpr int hexValue(int c) {
  if (BXisdigit(c)) return c - '0';
  int letter = BXtolower(c);
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

/* ---- The rest of the family. Nothing in the library calls these. ---- */

/* Like BXstricmp and BXstrnicmp, but case counts. */
int BXstrcmp(const char* a, const char* b);
int BXstrncmp(const char* a, const char* b, size_t count);
/* Appends, like BXstrnzcpy. */
void BXstrlcat(char* to, const char* from, size_t size);
/* Two null pointers are equal; a null pointer differs from every string. */
bool BXstrequal(const char* a, const char* b);
const char* BXstrstr(const char* text, const char* part);
char* BXstrdup(const char* text); /* null when out of memory */
/* Return a pointer to the first or the last occurrence of `pattern` in `buffer`, or null. */
const uint8_t* BXMemSearch(const void* buffer, size_t length, const void* pattern, size_t patternLength);
const uint8_t* BXMemSearchBackward(const void* buffer, size_t length, const void* pattern,
                                   size_t patternLength);

}  // namespace tovk
