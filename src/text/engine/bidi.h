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
  besideNumber, /* a sign or a currency */
  inNumber,     /* a separator of digits */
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

/* Gives the items their levels, and reorders them. */
void resolveBidiOrder(std::span<BidiItem> items, bool paragraphIsLeftToRight);

}  // namespace tovk
