/* The filters of BXTextFilter, which transform a whole text, mostly for user interfaces. Several skip the
 * placeholders of format strings ("%5.2f", "%NAME%", "$NAME$"), so that those stay usable. */
#include <algorithm>

#include "support/errors.h"
#include "support/strings.h"
#include "support/text/characters.h"
#include "support/text/text.h"

namespace tovk {
namespace {

using View = std::u16string_view;

bool isIn(View set, char16_t c) { return set.find(c) != View::npos; }
// BXUnicodeToUpperBE takes and returns big-endian units, so the unit is swapped before the call
// and back after it.
char16_t toUpperCase(char16_t c) { return swapUnit(BXUnicodeToUpperBE(swapUnit(c))); }

/* ---- Placeholders ---- */

/* The length of the printf conversion at the start of `text`, which begins with '%'; 0 if there is none. */
size_t conversionLength(View text) {
  // Scans the units after the '%' until a conversion letter ends the match: "%5.2f" passes '5',
  // '.' and '2' and gives 5 at 'f'.
  View flags = u" #+-", sizes = u"hlL", conversions = u"XcdefginopsuxCEGS";
  bool point = false, size = false;
  for (size_t i = 1; i < text.size(); ++i) {
    char16_t c = text[i];
    if (isIn(conversions, c)) return i + 1;
    if (size) return 0;
    if (isIn(sizes, c)) {
      // Only a conversion letter may follow a size: "%ld" gives 3, but the second 'l' of "%lld"
      // gives 0.
      size = true;
    } else if (c == u'.' && !point) {
      point = true;
    } else if (size_t flag = flags.find(c); flag != View::npos) {
      // The units between the '%' and this flag are searched, so a repeated flag, as in "%--d",
      // ends the match.
      if (isIn(text.substr(1, i - 1), c)) return 0;
    } else if (!BXisdigit(c)) {
      return 0;
    }
  }
  return 0;
}

/* The length of the placeholder at the start of `text`; 0 if there is none. */
size_t BXSkipFormatSpec(View text) {
  char16_t mark = text[0];
  if (mark != u'%' && mark != u'$') return 0;
  size_t end = 1;
  while (end < text.size() && (BXisalpha(text[end]) || text[end] == u'_')) ++end;
  bool named = end < text.size() && text[end] == mark; /* also true for "%%", the escaped percent sign */
  // With no name between the marks, "%%" gives 2 but "$$" gives 0. Names are tried before
  // conversions, so "%d%" is one placeholder of length 3.
  if (named && (end > 1 || mark == u'%')) return end + 1;
  return mark == u'%' ? conversionLength(text) : 0;
}

/* Changes each unit outside of the placeholders that start with '%'. */
template <class Change>
String16 changeOutsidePlaceholders(View text, Change change) {
  String16 result;
  while (!text.empty()) {
    // BXSkipFormatSpec also accepts "$NAME$"; testing for '%' first leaves the text between dollar
    // signs open to change.
    size_t skipped = text[0] == u'%' ? BXSkipFormatSpec(text) : 0;
    if (skipped)
      result += text.substr(0, skipped);
    else
      result += change(text[0]);
    text.remove_prefix(std::max<size_t>(skipped, 1));
  }
  return result;
}

/* ---- The filters ---- */

String16 replaceLineEnds(View text, View lineEnd) {
  String16 result;
  for (size_t i = 0; i < text.size(); ++i) {
    // Steps onto the '\n' of a "\r\n" pair, so that the pair yields one `lineEnd`, whereas "\n\r"
    // yields two.
    if (text[i] == u'\r' && i + 1 < text.size() && text[i + 1] == u'\n') ++i;
    if (text[i] == u'\r' || text[i] == u'\n')
      result += lineEnd;
    else
      result += text[i];
  }
  return result;
}

String16 normalizeLineEnds(View text) { return replaceLineEnds(text, u"\r\n"); }
String16 joinLines(View text) { return replaceLineEnds(text, u" "); }

// Changes placeholders as well, so "%d" becomes "%D"; upperCaseFormat is the variant for format
// strings.
String16 upperCase(View text) {
  String16 result(text);
  std::transform(result.begin(), result.end(), result.begin(), toUpperCase);
  return result;
}

String16 upperCaseFormat(View text) { return changeOutsidePlaceholders(text, toUpperCase); }

String16 maskLetters(View text) {
  return changeOutsidePlaceholders(text, [](char16_t c) {
    uint32_t bits = BXUnicodeCharClass(c);
    return !(bits & kCharLetter) ? c : bits & kCharUpperCase ? u'X' : u'x';
  });
}

String16 narrow(View text) {
  String16 result(text);
  // 0xFF21, the fullwidth A, becomes 0x41. The ideographic space 0x3000 lies outside of the range
  // and stays.
  for (char16_t& c : result)
    if (c >= 0xFF01 && c <= 0xFF5E) c -= 0xFEE0;
  return result;
}

/* Removes the marks of keyboard mnemonics from a menu label: the first "(&X)", with any character for X,
 * and each '&' before a character. "&&" becomes "&", and "& " stays. */
String16 BXTextStripMnemonic(View text) {
  String16 whole(text), result;
  // This pass runs first, so that "File(&F)" becomes "File"; the pass below alone would leave
  // "File(F)". Adding to `i` rather than subtracting from the size keeps labels under four units
  // from wrapping around.
  for (size_t i = 0; i + 4 <= whole.size(); ++i) {
    if (whole[i] != u'(' || whole[i + 1] != u'&' || whole[i + 3] != u')') continue;
    whole.erase(i, 4);
    break;
  }
  // True just after an '&' was left out. The next unit then decides: a second '&' is kept, and a
  // space brings the first one back. "&&&x" gives "&x".
  bool dropped = false;
  for (char16_t c : whole) {
    bool drop = c == u'&' && !dropped;
    if (dropped && c == u' ') result += u'&';
    if (!drop) result += c;
    dropped = drop;
  }
  return result;
}

/* ---- The pseudo-language ---- */

enum When : uint8_t { atWordStart = 1, inWord = 2, beforeLetter = 4, beforeSeparator = 8, onceInWord = 16 };

struct Rewriting {
  View from, to;
  // The conditions that must hold together, as bits of When; 0 matches anywhere.
  int when = 0;
};
/* Letter substitutions that garble English into a mock foreign language. The first rule that matches is
 * used. */
constexpr Rewriting rewritings[] = {
    {u"an", u"un"},
    {u"An", u"Un"},
    {u"au", u"oo"},
    {u"Au", u"Oo"},
    {u"a", u"e", beforeLetter},
    {u"A", u"E", beforeLetter},
    {u"en", u"ee", beforeSeparator},
    {u"ew", u"oo", inWord},
    {u"e", u"e-a", inWord | beforeSeparator},
    {u"e", u"i", atWordStart},
    {u"E", u"I", atWordStart},
    {u"f", u"ff", inWord},
    {u"ir", u"ur", inWord},
    {u"i", u"ee", inWord | onceInWord},
    {u"ow", u"oo", inWord},
    {u"o", u"oo", atWordStart},
    {u"O", u"Oo", atWordStart},
    {u"o", u"u", inWord},
    {u"the", u"zee"},
    {u"The", u"Zee"},
    {u"th", u"t", beforeSeparator},
    {u"tion", u"shun", inWord},
    {u"u", u"oo", inWord},
    {u"U", u"Oo", inWord},
    {u"v", u"f", inWord},
    {u"V", u"F", inWord},
    {u"w", u"v", inWord},
    {u"W", u"V", inWord},
};

bool isLetter(char16_t c) { return BXisalpha(c) || c == u'\''; }
// Zero stands for the end of the text in findRewriting, so it must not count as a separator: "en"
// changes before a space but not at the very end.
bool isSeparator(char16_t c) { return !isLetter(c) && c != u'\r' && c != u'\n' && c != 0; }

const Rewriting* findRewriting(View text, bool word, bool used) {
  for (const Rewriting& rewriting : rewritings) {
    if (!text.starts_with(rewriting.from)) continue;
    char16_t next = text.size() > rewriting.from.size() ? text[rewriting.from.size()] : u'\0';
    int met = (word ? inWord : atWordStart) | (isLetter(next) ? beforeLetter : 0) |
              (isSeparator(next) ? beforeSeparator : 0) | (used ? 0 : onceInWord);
    // Every required bit must be met. For the 'e' of "me ", `met` is 2 + 8 + 16 = 26, which covers
    // the 10 of the "e-a" rule.
    if ((rewriting.when & ~met) == 0) return &rewriting;
  }
  return nullptr;
}

String16 BXTextPseudoLanguageFilter(View text) {
  String16 result;
  bool word = false, used = false;
  while (!text.empty()) {
    bool pair = text.size() > 1 && (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
    size_t kept = pair ? 2 : BXSkipFormatSpec(text);
    if (!kept && isSeparator(text[0])) kept = 1;
    const Rewriting* rewriting = kept ? nullptr : findRewriting(text, word, used);
    result += rewriting ? rewriting->to : text.substr(0, std::max<size_t>(kept, 1));
    // Skips the matched source, not its replacement, so that new letters are not rewritten again.
    text.remove_prefix(rewriting ? rewriting->from.size() : std::max<size_t>(kept, 1));
    word = !kept;
    // Lasts until the word ends: "sitting" becomes "seetting", because its second 'i' finds the
    // onceInWord rule used up.
    used = word && (used || (rewriting && rewriting->when & onceInWord));
  }
  return result;
}

struct Filter {
  int16_t code;
  String16 (*apply)(View text);
};
constexpr Filter filters[] = {
    {kBXTextFilterLineEnds, normalizeLineEnds},
    {kBXTextFilterUpperCase, upperCase},
    {kBXTextFilterMaskLetters, maskLetters},
    {kBXTextFilterUpperCaseFormat, upperCaseFormat},
    {kBXTextFilterMnemonics, BXTextStripMnemonic},
    {kBXTextFilterNarrow, narrow},
    {kBXTextFilterOneLine, joinLines},
    {kBXTextFilterPseudoLanguage, BXTextPseudoLanguageFilter},
};

}  // namespace
}  // namespace tovk

using namespace tovk;

void BXTextFilter(BXText text, int16_t code) {
  edge([&] {
    require(text != nullptr);
    if (code == kBXTextFilterNone) return;
    auto filter =
        std::find_if(std::begin(filters), std::end(filters), [&](const Filter& f) { return f.code == code; });
    // An unknown code is an error, whereas kBXTextFilterNone returned above without touching the
    // text.
    require(filter != std::end(filters));
    setTextUnits(text, filter->apply(textUnits(text)));
  });
}

void BXTextNormalizeEndOfLine(BXText text) { BXTextFilter(text, kBXTextFilterLineEnds); }
