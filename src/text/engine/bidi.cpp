#include "text/engine/bidi.h"

#include <algorithm>

#include "support/text/characters.h"

namespace tovk {
namespace {

using enum BidiKind;
using Items = std::span<BidiItem>;

/* Guillemets and the like, which the character classes do not list. */
bool isMirrored(char32_t code) {
  char16_t mirrored;
  return code <= 0xFFFF && BXUnicodeMirrorChar(static_cast<char16_t>(code), &mirrored);
}
bool isStrong(BidiKind kind) { return kind == leftToRight || kind == rightToLeft || kind == arabicLetter; }
bool isDigit(BidiKind kind) { return kind == europeanDigit || kind == arabicDigit; }

/* Gives European digits the kind `replacement` where the last strong character before them is `strong`. */
void changeDigitsAfter(Items items, BidiKind strong, BidiKind replacement) {
  BidiKind lastStrong = neutral;
  for (BidiItem& item : items) {
    if (isStrong(item.kind)) lastStrong = item.kind;
    if (item.kind == europeanDigit && lastStrong == strong) item.kind = replacement;
  }
}

void resolveWeakTypes(Items items) {
  changeDigitsAfter(items, arabicLetter, arabicDigit);
  for (size_t n = 0; n < items.size(); ++n) {
    const BidiKind before = n > 0 ? items[n - 1].kind : neutral;
    const BidiKind after = n + 1 < items.size() ? items[n + 1].kind : neutral;
    BidiKind& kind = items[n].kind;
    switch (kind) {
      case arabicLetter: kind = rightToLeft; break;
      case solidus: kind = before == europeanDigit && after == europeanDigit ? europeanDigit : neutral; break;
      case besideNumber:
        kind = before == europeanDigit || after == europeanDigit ? europeanDigit : neutral;
        break;
      case inNumber: kind = isDigit(before) && before == after ? before : neutral; break;
      default: break;
    }
  }
  changeDigitsAfter(items, leftToRight, leftToRight);
}

/* Neutral characters take the direction of their neighbors if both agree, else that of the paragraph.
 * Digits count as right to left. */
void resolveNeutrals(Items items, BidiKind paragraph) {
  const auto directionOf = [](const BidiItem& item) {
    return item.kind == leftToRight ? leftToRight : rightToLeft;
  };
  for (auto first = items.begin(); first != items.end();) {
    const auto end =
        std::find_if(first, items.end(), [](const BidiItem& item) { return item.kind != neutral; });
    const BidiKind before = first == items.begin() ? paragraph : directionOf(first[-1]);
    const BidiKind after = end == items.end() ? paragraph : directionOf(*end);
    for (; first != end; ++first) first->kind = before == after ? before : paragraph;
    if (first != items.end()) ++first;
  }
}

void reverseFromLevel(Items items, uint8_t level) {
  const auto isInside = [&](const BidiItem& item) { return item.level >= level; };
  for (auto end = items.begin(); end != items.end();) {
    const auto first = std::find_if(end, items.end(), isInside);
    end = std::find_if_not(first, items.end(), isInside);
    std::reverse(first, end);
  }
}

}  // namespace

BidiKind bidiKindOf(char32_t code, uint32_t classes) {
  constexpr char32_t fullWidthSolidus = 0xFF0F;
  if (classes & kCharBesideNumber) return besideNumber;
  if (classes & kCharInNumber) return inNumber;
  if (classes & kCharDigit) return classes & kCharArabic ? arabicDigit : europeanDigit;
  if (classes & kCharNeutral) return code == '/' || code == fullWidthSolidus ? solidus : neutral;
  if (classes & kCharUnlisted && isMirrored(code)) return neutral;
  return classes & kCharHebrew ? rightToLeft : classes & kCharArabic ? arabicLetter : leftToRight;
}

void resolveBidiOrder(Items items, bool paragraphIsLeftToRight) {
  resolveWeakTypes(items);
  resolveNeutrals(items, paragraphIsLeftToRight ? leftToRight : rightToLeft);
  for (BidiItem& item : items)
    item.level = item.kind == rightToLeft ? 1 : item.kind == leftToRight && paragraphIsLeftToRight ? 0 : 2;
  reverseFromLevel(items, 2);
  reverseFromLevel(items, 1);
}

}  // namespace tovk
