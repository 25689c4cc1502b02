#include "support/text/characters.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace tovk {
namespace {

struct ClassRange {
  char16_t first, last;
  uint32_t bits;
};
struct CharacterPair {
  char16_t from, to;
};

#include "resources/character_classes.inc"
#include "resources/characters.inc"

constexpr CharacterPair normalizationPairs[] = {{0xB5, 0x3BC},   {0x2126, 0x3A9}, {0x2206, 0x394},
                                                {0x220A, 0x3B5}, {0x220F, 0x3A0}, {0x2211, 0x3A3}};

/* The standard characters for the private-use codes from U+F700 on, which old Thai fonts use for shifted
 * vowels and tone marks. */
constexpr char16_t thaiPrivateUse[] = {0xE10, 0xE34, 0xE35, 0xE36, 0xE37, 0xE48, 0xE49, 0xE4A, 0xE4B,
                                       0xE4C, 0xE48, 0xE49, 0xE4A, 0xE4B, 0xE4C, 0xE0D, 0xE31, 0xE4D,
                                       0xE47, 0xE48, 0xE49, 0xE4A, 0xE4B, 0xE4C, 0xE38, 0xE39, 0xE3A};

template <size_t N>
uint32_t classIn(const ClassRange (&ranges)[N], char16_t c) {
  auto range =
      std::lower_bound(ranges, ranges + N, c, [](const ClassRange& r, char16_t c) { return r.last < c; });
  return range != ranges + N && range->first <= c ? range->bits : uint32_t{kCharUnlisted};
}

template <size_t N>
bool partnerIn(const CharacterPair (&pairs)[N], char16_t c, char16_t* out) {
  auto pair =
      std::lower_bound(pairs, pairs + N, c, [](const CharacterPair& p, char16_t c) { return p.from < c; });
  if (pair == pairs + N || pair->from != c) return false;
  *out = pair->to;
  return true;
}

uint32_t BXUnicodeAddDirection(uint32_t bits, char16_t c) {
  constexpr uint32_t directions = kCharNeutral | kCharLeftToRight | kCharHebrew | kCharArabic;
  if (c >= 0x590 && c <= 0x6FF && !(bits & directions)) bits |= kCharHebrew;
  bool symbol = (c >= 0xE004 && c <= 0xE83B) || (c >= 0xF89A && c <= 0xF89F);
  if (symbol || bits & (kCharSpace | kCharPunctuation)) return bits | kCharNeutral;
  return bits & (kCharNeutral | kCharHebrew | kCharArabic) ? bits : bits | kCharLeftToRight;
}

/* `decompositions` with big-endian units, the form that BXUnicodeDecompose returns. `decompositionStarts`
 * holds the index in this array at which each entry starts. */
constexpr auto decompositionsBE = [] {
  std::array<char16_t, std::size(decompositions)> swapped{};
  for (size_t i = 0; i < swapped.size(); ++i) swapped[i] = swapUnit(decompositions[i]);
  return swapped;
}();
constexpr size_t decompositionCount = std::count(std::begin(decompositions), std::end(decompositions), u'\0');
constexpr auto decompositionStarts = [] {
  std::array<uint16_t, decompositionCount> starts{};
  size_t next = 0;
  for (size_t i = 0; i < std::size(decompositions); ++i)
    if (i == 0 || decompositions[i - 1] == 0) starts[next++] = static_cast<uint16_t>(i);
  return starts;
}();
static_assert(std::size(decompositions) <= 0x10000);

}  // namespace

uint32_t BXUnicodeCharClass(char16_t c) { return BXUnicodeAddDirection(classIn(classRanges, c), c); }

uint32_t BXUCS2BECharClass(char16_t c) { return classIn(smallClassRanges, swapUnit(c)); }

char16_t BXUnicodeToUpperBE(char16_t unit) {
  char16_t c = swapUnit(unit);
  if (c < 0xFF) {
    bool lower = (c >= u'a' && c <= u'z') || (c >= 0xE0 && c != 0xF7);
    return lower ? swapUnit(c & ~0x20) : unit;
  }
  if (c >= 0xFF41 && c <= 0xFF5A) return swapUnit(c - 0x20);
  char16_t upper;
  return partnerIn(upperCasePairs, c, &upper) ? swapUnit(upper) : unit;
}

char16_t* BXUCS2BEStrToUpper(char16_t* string) {
  for (char16_t* unit = string; unit && *unit; ++unit) *unit = BXUnicodeToUpperBE(*unit);
  return string;
}

bool BXUnicodeNormalizeChar(char16_t c, char16_t* out) { return partnerIn(normalizationPairs, c, out); }

bool BXUnicodeMirrorChar(char16_t c, char16_t* out) { return partnerIn(mirrorPairs, c, out); }

bool BXUnicodePrivateUseMap(char16_t context, char16_t c, char16_t* out) {
  bool thai = context >= 0xE00 && context <= 0xE7F;
  if (!thai || c < 0xF700 || c >= 0xF700 + std::size(thaiPrivateUse)) return false;
  *out = thaiPrivateUse[c - 0xF700];
  return true;
}

const char16_t* BXUnicodeDecompose(char16_t c) {
  auto start = std::lower_bound(decompositionStarts.begin(), decompositionStarts.end(), c,
                                [](uint16_t start, char16_t c) { return decompositions[start] < c; });
  bool found = start != decompositionStarts.end() && decompositions[*start] == c;
  return found ? &decompositionsBE[*start + 1] : nullptr;
}

const char16_t* BXUnicodeDecomposeBE(char16_t c) { return BXUnicodeDecompose(swapUnit(c)); }

}  // namespace tovk
