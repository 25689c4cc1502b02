/* The fourteen code pages that host text comes in, and which of them can hold a given text.
 *
 * Sets of code pages are masks of the bits below. */
#pragma once

#include <cstdint>
#include <string_view>

namespace tovk {

enum CodePageBit : uint32_t {
  kCodePage932 = 0x1,     /* Japanese */
  kCodePage936 = 0x2,     /* simplified Chinese */
  kCodePage949 = 0x4,     /* Korean */
  kCodePage950 = 0x8,     /* traditional Chinese */
  kCodePage1250 = 0x10,   /* Central European */
  kCodePage1251 = 0x20,   /* Cyrillic */
  kCodePage1252 = 0x40,   /* Western */
  kCodePage1253 = 0x80,   /* Greek */
  kCodePage1254 = 0x100,  /* Turkish */
  kCodePage1255 = 0x200,  /* Hebrew */
  kCodePage1256 = 0x400,  /* Arabic */
  kCodePage1257 = 0x800,  /* Baltic */
  kCodePage1258 = 0x1000, /* Vietnamese */
  kCodePage874 = 0x2000   /* Thai */
};

inline constexpr char16_t replacementCharacter = 0xFFFD; /* what undefined codes read as */

using UpperHalf = char16_t[129];        /* the characters of the bytes from 0x80 on */
using DoubleBytes = char16_t[126][192]; /* lead bytes from 0x81, trail bytes from 0x40 */

struct CodePage {
  int32_t number;
  uint32_t bit;
  const UpperHalf& bytes;
  const DoubleBytes* doubleBytes; /* null where every character is one byte */

  bool isLeadByte(uint8_t byte) const;
  /* Takes one character off the front of `text`, which is not empty. */
  char16_t decode(std::string_view& text) const;
  /* The code of a character, with the lead byte of a two-byte code in the high 8 bits; 0 if the code page
   * lacks the character. */
  uint16_t encode(char16_t c) const;
};

/* The code page of a number; null for one that is not built in. */
const CodePage* findCodePage(int32_t number);

/* Which code pages hold a character; false when none does. */
bool WinCodePointCodePages(char32_t codePoint, uint32_t* mask);
/* Returns the length of the longest prefix of `text` that a single code page can encode. `mask` receives
 * the code pages that can encode that prefix. Characters that are in no code page do not end the prefix. */
int32_t WinCodePageRunLength(std::u16string_view text, uint32_t* mask);
/* The code page to prefer among those of a mask. */
int32_t WinCodePageForScriptMask(uint32_t mask);

}  // namespace tovk
