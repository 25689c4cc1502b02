/* A reduced Unicode Bidirectional Algorithm (UAX #9): the rules for weak types, neutrals, levels and
 * reversal, but no explicit embeddings. Applied to text in its visual order on the page, the rules give
 * the reading order. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "support/memory.h"

namespace tovk {

enum class BidiKind : uint8_t {
  leftToRight,
  rightToLeft,
  arabicLetter,
  europeanDigit,
  arabicDigit,
  besideNumber, /* a currency or percent sign */
  inNumber,     /* a separator between digits */
  sign,         /* a plus or a hyphen, also as a minus */
  formulaSign,  /* a typographic minus; formulas are written from left to right everywhere */
  trademark,    /* ® or ™; some programs draw it on the right of a Latin name, others on the left */
  neutral
};

/* Returns the bidirectional type of a code point. `classes` are its CharClass bits. */
BidiKind bidiKindOf(char32_t code, uint32_t classes);

struct BidiItem {
  BidiKind kind;
  uint8_t level; /* odd for right to left */
  size_t index;  /* the caller's own number; it moves with the item */
};

/* Assigns each item its embedding level, and reorders the items into reading order. */
void resolveBidiOrder(std::span<BidiItem> items, bool paragraphIsLeftToRight);

/* The other way round: puts text that is in reading order into its visual order, from left to right, and
 * mirrors brackets in right-to-left text. The first letter gives the line's direction. Arabic letters are not
 * joined. */
String16 visualOrderOf(std::u16string_view text);

}  // namespace tovk
