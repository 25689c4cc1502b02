/*
 * Converts between arbitrary text and text that XML can hold, working on UTF-16 units that the
 * constructor decodes from UTF-8. Both escaping methods share one loop and differ just in the test
 * for permitted units, while Unescape() reverses either. The range tables behind the name test
 * also serve isXMLName().
 */
#include "platform/xmp/xml_name.h"

#include <algorithm>
#include <iterator>

#include "support/strings.h"
#include "support/text/text.h"

namespace tovk {
namespace {

constexpr char16_t escapeMark = 0x2182;

struct Range {
  char16_t first, last;
};

// The same list is included twice, with one of the two macros empty each time. isIn() searches by
// bisection, so the ranges must be in ascending order and must not overlap.
constexpr Range starts[] = {
#define NAME_START(first, last) {first, last},
#define NAME_PART(first, last)
#include "resources/xml_names.inc"
#undef NAME_PART
#undef NAME_START
};

constexpr Range parts[] = {
#define NAME_START(first, last)
#define NAME_PART(first, last) {first, last},
#include "resources/xml_names.inc"
#undef NAME_PART
#undef NAME_START
};

template <size_t n>
bool isIn(const Range (&ranges)[n], char16_t unit) {
  // Finds the first range that begins after the unit; only the one before it can contain the unit.
  // If there is none before, the unit lies below all ranges.
  auto next = std::upper_bound(std::begin(ranges), std::end(ranges), unit,
                               [](char16_t value, const Range& range) { return value < range.first; });
  return next != std::begin(ranges) && unit <= std::prev(next)->last;
}

bool isNamePart(char16_t unit, bool first) { return first ? isIn(starts, unit) : isIn(parts, unit); }

String16 toUnits(std::string_view text) {
  TextHolder holder(BXTextFromSizedUnicode(text.data(), kBXTextUTF8, static_cast<int32_t>(text.size())));
  return String16(textUnits(holder.get()));
}

String toUTF8(const String16& units) {
  TextHolder holder(textFromUnits(units));
  Owned<char> bytes(static_cast<char*>(BXTextGetUnicodeCopy(holder.get(), kBXTextUTF8)));
  return bytes.get();
}

bool isLoneSurrogate(const String16& units, size_t i) {
  auto isHalf = [&](size_t place, char16_t first) {
    return place < units.size() && (units[place] & 0xFC00) == first;
  };
  // A pair such as D83D DE00 passes, while D83D at the end of the text or before a letter counts
  // as lone.
  return (isHalf(i, 0xD800) && !isHalf(i + 1, 0xDC00)) ||
         (isHalf(i, 0xDC00) && (i == 0 || !isHalf(i - 1, 0xD800)));
}

template <class F>
String escape(const String16& units, F isAllowed) {
  String16 out;
  for (size_t i = 0; i < units.size(); ++i) {
    char16_t unit = units[i];
    // `out` is empty only for the first unit, even if that gets escaped: "1a" becomes U+2182
    // followed by "0031a", where the "a" is judged as a later part of the name.
    if (unit != escapeMark && isAllowed(unit, out.empty()) && !isLoneSurrogate(units, i)) {
      out += unit;
      continue;
    }
    out += escapeMark;
    for (int shift = 12; shift >= 0; shift -= 4) out += u"0123456789ABCDEF"[unit >> shift & 15];
  }
  return toUTF8(out);
}

}  // namespace

XMLNameEscaper::XMLNameEscaper(std::string_view text) : units_(toUnits(text)) {}

String XMLNameEscaper::EscapeName() const { return escape(units_, isNamePart); }

String XMLNameEscaper::EscapeText() const {
  return escape(units_, [](char16_t unit, bool) {
    return (unit >= 0x20 || unit == '\t' || unit == '\n' || unit == '\r') && unit < 0xFFFE;
  });
}

String XMLNameEscaper::Unescape() const {
  String16 out;
  for (size_t i = 0; i < units_.size(); ++i) {
    if (units_[i] != escapeMark) {
      out += units_[i];
      continue;
    }
    char16_t value = 0;
    for (int digit = 0; digit < 4; ++digit) {
      int number = ++i < units_.size() ? hexValue(units_[i]) : -1;
      // One bad or cut-off escape gives up the whole decoding, so that a text is never decoded
      // halfway.
      if (number < 0) return toUTF8(units_);
      value = static_cast<char16_t>(value << 4 | number);
    }
    out += value;
  }
  return toUTF8(out);
}

bool isXMLName(std::string_view text) {
  const String16 units = toUnits(text);
  return !units.empty() && isNamePart(units[0], true) &&
         std::all_of(units.begin() + 1, units.end(), [](char16_t unit) { return isNamePart(unit, false); });
}

}  // namespace tovk
