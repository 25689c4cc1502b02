/* The fourteen code pages that host text comes in, and which of them can hold a given text.
 *
 * Sets of code pages are masks of the bits below. */
#pragma once

#include <cstdint>
#include <span>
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
  kCodePage874 = 0x2000,  /* Thai */
  kCodePagesAll = 0x3FFF
};

/* One code page. Bytes that it leaves undefined read as U+FFFD. */
class CodePage {
 public:
  /* The code page of a number; null for one that is not built in. */
  static const CodePage* find(int32_t number);

  int32_t number;
  uint32_t bit;

  bool isLeadByte(uint8_t byte) const;
  /* Takes one character off the front of `bytes`, which is not empty. */
  char16_t decode(std::string_view& bytes) const;
  /* The byte or the two bytes (the first one high) of a character; -1 when the code page lacks it. */
  int32_t encode(char16_t c) const;
};

/* Which code pages hold a character; false when none is known to. */
bool WinCodePointCodePages(char32_t codePoint, uint32_t* mask);
/* How many leading units some single code page can hold, and the mask of those that can. */
int32_t WinCodePageRunLength(const char16_t* text, int32_t length, uint32_t* mask, bool installedOnly);
/* The code page to prefer among those of a mask. */
int32_t WinCodePageForScriptMask(uint32_t mask);
inline uint32_t WinCodePageAvailability() { return kCodePagesAll; }

}  // namespace tovk
