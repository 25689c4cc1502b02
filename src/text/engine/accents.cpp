/* Accented letters that are drawn in two parts. The fonts of many TeX documents have no "ö", so a document
 * shows "¨" and then "o" in the same place. */
#include <algorithm>

#include "support/text/glyph_names.h"
#include "text/engine/word_builder.h"
#include "text/finder/finder.h"

namespace tovk {
namespace {

/* Returns the accent's part in the glyph names of accented letters; empty for any other character. */
std::string_view nameOfAccent(char32_t code) {
  switch (code) {
    case '`': return "grave";
    case ',': return "commaaccent"; /* of Romanian and Latvian */
    case 0xA8: return "dieresis";
    case 0xAF: return "macron";
    case 0xB4: return "acute";
    case 0xB8: return "cedilla";
    case 0x337: return "slash"; /* of the Polish l */
    case 0x2C6: return "circumflex";
    case 0x2C7: return "caron";
    case 0x2D8: return "breve";
    case 0x2D9: return "dotaccent";
    case 0x2DA: return "ring";
    case 0x2DB: return "ogonek";
    case 0x2DC: return "tilde";
    case 0x2DD: return "hungarumlaut";
    default: return {};
  }
}

/* Returns the letter with the accent, or 0 when there is no such character. */
char32_t accented(char32_t letter, char32_t accent) {
  constexpr char32_t dotlessI = 0x131;
  if (letter == dotlessI) letter = 'i';
  const bool isLatin = (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
  const std::string_view name = nameOfAccent(accent);
  if (!isLatin || name.empty()) return 0;
  const char32_t code = unicodeOfGlyphName(String(1, static_cast<char>(letter)).append(name));
  /* The glyph names call a t with a cedilla so, which no language has. */
  constexpr char32_t tWithCedilla = 0x163, tWithComma = 0x21B;
  const bool isRomanianT = accent == ',' && (letter == 't' || letter == 'T');
  return isRomanianT ? code + (tWithComma - tWithCedilla) : code;
}

/* Whether the accent stands over or under the middle of the letter, or an ogonek near its right end. A comma
 * on the letter's baseline is no accent. */
bool belongsTo(const RunChain& chain, const PDTextRunChar& accent, const PDTextRunChar& letter) {
  const PDTextRun &a = chain.runOf(accent), &b = chain.runOf(letter);
  if (!a.hasBox || !b.hasBox || !a.hasDirectionOf(b)) return false;
  if (accent.code == ',' && a.baseline >= b.baseline) return false;
  const float distance = accent.position + accent.end() - letter.position - letter.end();
  constexpr char32_t ogonek = 0x2DB;
  const float farthest = accent.code == ogonek ? 0.45f : 1.0f / 3;
  return std::abs(distance) / 2 < farthest * std::max(accent.advance, letter.advance);
}

}  // namespace

/* Returns the accented letter that the two characters show, or 0. */
char32_t WordBuilder::composed(const PDTextRunChar& first, const PDTextRunChar& second) const {
  const bool accentFirst = !nameOfAccent(first.code).empty();
  const PDTextRunChar &accent = accentFirst ? first : second, &letter = accentFirst ? second : first;
  const char32_t code = accented(letter.code, accent.code);
  return code != 0 && belongsTo(chain_, accent, letter) ? code : 0;
}

/* Puts accented letters in the place of their parts, from the line's start up to index `end`. Returns the
 * new end. */
size_t WordBuilder::composeAccents(size_t end) {
  size_t kept = line_.start;
  for (size_t at = kept; at < end; ++at) {
    const PDTextRunChar second = chars_[at];
    chars_[kept++] = second;
    const bool isWhole = at + 1 == end || !chars_[at + 1].isContinuation();
    if (kept < line_.start + 2 || !isWhole || second.isContinuation()) continue;

    const PDTextRunChar first = chars_[kept - 2];
    const char32_t code = first.isContinuation() ? 0 : composed(first, second);
    if (code == 0) continue;

    const bool accentFirst = !nameOfAccent(first.code).empty();
    PDTextRunChar& whole = chars_[--kept - 1];
    whole = accentFirst ? second : first;
    whole.code = code;
    whole.classes = writer_.finder.characters.classOf(code);
    /* What was drawn last has the marks of a word's or a line's end. The code of the letter alone does not
     * tell the character. */
    whole.flags = second.flags | kExpanded;
    /* Only the letter's font counts: a comma below often has a smaller one, which ends no word. */
    if (!accentFirst && !second.has(kApart) && at + 1 < chars_.size()) {
      whole.flags &= ~kWordEnds;
      whole.flags |= flagsBetween(chain_, whole.run, chars_[at + 1].run) & kWordEnds;
    }
    whole.offset = std::min(first.offset, second.offset);
    whole.byteCount = first.byteCount + second.byteCount;
  }
  chars_.erase(chars_.begin() + kept, chars_.begin() + end);
  return kept;
}

}  // namespace tovk
