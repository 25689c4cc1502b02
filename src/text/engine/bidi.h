/* The weak types, neutrals, levels and reversals of UAX #9, without its explicit embeddings. Applied to text
 * as it stands on the page, they give the order in which it is read. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tovk {

enum class BidiKind : uint8_t {
  leftToRight,
  rightToLeft,
  arabicLetter,
  europeanDigit,
  arabicDigit,
  besideNumber, /* a plus, minus or currency sign */
  inNumber,     /* a separator between digits */
  solidus,
  neutral
};

/* `classes` are CharClass bits. */
BidiKind bidiKindOf(char32_t code, uint32_t classes);

struct BidiItem {
  BidiKind kind;
  uint8_t level; /* odd for right to left */
  size_t index;  /* the caller's own number; it moves with the item */
};

/* Assigns each item its embedding level, and reorders the items into reading order. */
void resolveBidiOrder(std::span<BidiItem> items, bool paragraphIsLeftToRight);

}  // namespace tovk
