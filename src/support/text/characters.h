/* Properties of Unicode characters: class, upper case, mirror image, decomposition.
 *
 * They come from constant tables (src/resources/characters.inc). "BE" in a name means that units are
 * big-endian, as PDF files and plug-ins hold them. */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

/* The bits that BXUnicodeCharClass returns. */
enum CharClass : uint32_t {
  kCharLetter = 0x2,
  kCharUpperCase = 0x4,
  kCharDigit = 0x8,
  kCharPunctuation = 0x10,
  kCharHyphen = 0x20,
  kCharSoftHyphen = 0x40,
  kCharLigature = 0x80,
  kCharSpace = 0x100,
  kCharComma = 0x200,
  kCharFullStop = 0x400,
  kCharUnlisted = 0x1000,
  kCharWordDelimiter = 0x8000,
  kCharNeutral = 0x10000, /* of no writing direction */
  kCharLeftToRight = 0x20000,
  kCharHebrew = 0x40000,
  kCharArabic = 0x80000,
  kCharBesideNumber = 0x100000, /* currency signs, plus, minus and the like */
  kCharInNumber = 0x200000,     /* separators of digits */
  kCharCombining = 0x400000,
  kCharBracket = 0x800000,
  kCharTatweel = 0x1000000,
  kCharThai = 0x40000000,
  kCharPresentationForm = 0x80000000
};

uint32_t BXUnicodeCharClass(char16_t c);
uint32_t BXUCS2BECharClass(char16_t c); /* only the bits up to kCharWordDelimiter */

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {
char16_t BXUnicodeToUpperBE(char16_t c);
char16_t* BXUCS2BEStrToUpper(char16_t* string);
const char16_t* BXUnicodeDecomposeBE(char16_t c); /* BXUnicodeDecompose for a big-endian `c` */
}

/* These return false when the character has no such mapping. */
bool BXUnicodeNormalizeChar(char16_t c, char16_t* out); /* maps symbols to Greek letters */
bool BXUnicodeMirrorChar(char16_t c, char16_t* out);
/* Maps a private-use code of old Thai fonts to its character, if `context` is a Thai character. */
bool BXUnicodePrivateUseMap(char16_t context, char16_t c, char16_t* out);

/* The decomposition, big-endian and ended by a zero unit, or null. */
const char16_t* BXUnicodeDecompose(char16_t c);

constexpr char16_t swapUnit(char16_t unit) { return static_cast<char16_t>(unit << 8 | unit >> 8); }

}  // namespace tovk
