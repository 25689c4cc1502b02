#include "text/engine/bidi.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "support/text/characters.h"

namespace tovk {
namespace {

using enum BidiKind;
using Items = std::span<BidiItem>;

/* Symbols and punctuation that the character classes take for letters or do not list: from first to last. */
constexpr std::pair<char32_t, char32_t> symbols[] = {
    {0xA6, 0xA9},     {0xAB, 0xAC},      {0xAF, 0xAF},     {0xB4, 0xB4},     {0xB6, 0xB8},
    {0xBB, 0xBF},     {0xD7, 0xD7},      {0xF7, 0xF7},     {0x2116, 0x2117}, {0x2150, 0x215F},
    {0x2460, 0x249B}, {0x24EA, 0x2BFF},  {0x3001, 0x3020}, {0xFE50, 0xFE6B}, {0xFF3B, 0xFF3F},
    {0xFF5F, 0xFF65}, {0x1F300, 0x1FAFF}};
bool isSymbol(char32_t code) {
  return std::ranges::any_of(symbols,
                             [&](const auto& range) { return range.first <= code && code <= range.second; });
}
bool isStrong(BidiKind kind) { return kind == leftToRight || kind == rightToLeft || kind == arabicLetter; }
bool isDigit(BidiKind kind) { return kind == europeanDigit || kind == arabicDigit; }

/* Makes Arabic digits of the European ones that follow an Arabic letter in the text. In a right-to-left
 * paragraph that letter is on their right, unless they belong to Latin text on their left. */
void convertDigitsOfArabic(Items items, bool paragraphIsLeftToRight) {
  const auto hasDirection = [](const BidiItem& item) { return isStrong(item.kind); };
  BidiKind left = neutral;
  for (auto first = items.begin(); first != items.end();) {
    const auto end = std::find_if(first, items.end(), hasDirection);
    const BidiKind right = end == items.end() ? neutral : end->kind;
    const bool followsRight = !paragraphIsLeftToRight && left != leftToRight && right != neutral;
    for (; first != end; ++first)
      if (first->kind == europeanDigit && (followsRight ? right : left) == arabicLetter)
        first->kind = arabicDigit;
    left = right;
    if (first != items.end()) ++first;
  }
}

/* Makes European digits after left-to-right text a part of it. Not so an index of right-to-left text, which
 * touches that text but not what is on its left. */
void joinDigitsToLeftToRight(Items items) {
  const auto isOther = [](const BidiItem& item) { return item.kind != europeanDigit; };
  BidiKind lastStrong = neutral, before = neutral;
  for (auto first = items.begin(); first != items.end();) {
    const auto end = std::find_if(first, items.end(), isOther);
    const bool isIndex = before == neutral && end != items.end() && end->kind == rightToLeft;
    for (; first != end; ++first)
      if (lastStrong == leftToRight && !isIndex) first->kind = leftToRight;
    if (first == items.end()) break;
    before = first++->kind;
    if (isStrong(before)) lastStrong = before;
  }
}

void resolveWeakTypes(Items items, bool paragraphIsLeftToRight) {
  convertDigitsOfArabic(items, paragraphIsLeftToRight);
  const auto kindAt = [&](size_t n) { return n < items.size() ? items[n].kind : neutral; };
  for (size_t n = 0; n < items.size(); ++n) {
    const BidiKind before = kindAt(n - 1), after = kindAt(n + 1);
    BidiKind& kind = items[n].kind;
    if (kind == arabicLetter) kind = rightToLeft;
    if (kind == sign) kind = before == europeanDigit && after == europeanDigit ? europeanDigit : neutral;
    if (kind == formulaSign) kind = isDigit(after) ? after : neutral;
    if (kind == trademark) kind = before == leftToRight ? leftToRight : neutral;
    if (kind == inNumber) kind = isDigit(before) && before == after ? before : neutral;
  }
  for (size_t n = 0; n < items.size(); ++n) {
    if (items[n].kind != besideNumber) continue;
    const bool isInNumber = kindAt(n - 1) == europeanDigit || kindAt(n + 1) == europeanDigit;
    items[n].kind = isInNumber ? europeanDigit : neutral;
  }
  joinDigitsToLeftToRight(items);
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
  constexpr std::u32string_view signs = U"+-\uFB29\uFE62\uFE63\uFF0B\uFF0D";
  constexpr std::u32string_view formulaSigns = U"\u207A\u207B\u208A\u208B\u2212";
  constexpr std::u32string_view solidi = U"/\u2044\uFF0F";
  constexpr std::u32string_view trademarks = U"\u00AE\u2120\u2122";
  if (signs.find(code) != signs.npos) return sign;
  if (formulaSigns.find(code) != formulaSigns.npos) return formulaSign;
  if (solidi.find(code) != solidi.npos) return inNumber;
  if (trademarks.find(code) != trademarks.npos) return trademark;
  if (classes & kCharBesideNumber) return besideNumber;
  if (classes & kCharInNumber) return inNumber;
  if (classes & kCharDigit) return classes & kCharArabic ? arabicDigit : europeanDigit;
  if (classes & kCharNeutral || isSymbol(code)) return neutral;
  return classes & kCharHebrew ? rightToLeft : classes & kCharArabic ? arabicLetter : leftToRight;
}

void resolveBidiOrder(Items items, bool paragraphIsLeftToRight) {
  resolveWeakTypes(items, paragraphIsLeftToRight);
  resolveNeutrals(items, paragraphIsLeftToRight ? leftToRight : rightToLeft);
  for (BidiItem& item : items)
    item.level = item.kind == rightToLeft ? 1 : item.kind == leftToRight && paragraphIsLeftToRight ? 0 : 2;
  reverseFromLevel(items, 2);
  reverseFromLevel(items, 1);
}

String16 visualOrderOf(std::u16string_view text) {
  const auto lengthAt = [&](size_t first) {
    return first + 1 < text.size() && (text[first + 1] & 0xFC00) == 0xDC00 ? 2 : 1; /* a surrogate pair */
  };
  /* In right-to-left text, combining marks come to stand before their letter, where fonts expect them. */
  Vector<BidiItem> items;
  for (size_t n = 0; n < text.size(); n += lengthAt(n))
    items.push_back({bidiKindOf(text[n], BXUnicodeCharClass(text[n])), 0, n});
  const auto letter = std::ranges::find_if(items, isStrong, &BidiItem::kind);
  const bool isLeftToRight = letter == items.end() || letter->kind == leftToRight;
  /* An empty letter in front, since digits take their direction from the letter before them. */
  if (isLeftToRight) items.insert(items.begin(), {leftToRight, 0, text.size()});
  resolveBidiOrder(items, isLeftToRight);

  String16 line;
  for (const BidiItem& item : items) {
    const size_t start = line.size();
    line += text.substr(item.index, lengthAt(item.index));
    if (item.level & 1) BXUnicodeMirrorChar(line[start], &line[start]);
  }
  return line;
}

}  // namespace tovk
