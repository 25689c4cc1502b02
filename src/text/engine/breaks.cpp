/* The rules that decide whether a word ends after a character. They run in sequence, and each sets or
 * clears RunCharFlag bits (runs.h). A "solid" character is one that is neither a space nor left out of all
 * words (kDropped). */
#include <algorithm>

#include "text/engine/gaps.h"
#include "text/engine/word_builder.h"

namespace tovk {
namespace {

/* Whether the letter belongs to a script with capitals (Latin, Greek, Cyrillic, Armenian). Their words have
 * hyphens and apostrophes inside. */
bool isCasedLetter(const PDTextRunChar& character) {
  const char32_t code = character.code;
  const bool inCasedRange = (code >= 'a' && code <= 'z') || (code >= 0xC0 && code <= 0x587) ||
                            (code >= 0x1E00 && code <= 0x1FFF) || (code >= 0xFF41 && code <= 0xFF5A);
  return character.is(kCharUpperCase) || (character.is(kCharLetter) && inCasedRange);
}

enum class CasedScript { latin, greek, cyrillic, armenian };

CasedScript scriptOf(char32_t casedLetter) {
  const auto isIn = [&](char32_t first, char32_t last) {
    return casedLetter >= first && casedLetter <= last;
  };
  if (isIn(0x370, 0x3FF) || isIn(0x1F00, 0x1FFF)) return CasedScript::greek;
  if (isIn(0x400, 0x52F)) return CasedScript::cyrillic;
  return isIn(0x530, 0x587) ? CasedScript::armenian : CasedScript::latin;
}

/* Whether both letters may belong to one word. TeX shows the Cyrillic і and ј with the Latin letters. */
bool mayShareWord(char32_t casedLetter, char32_t other) {
  const auto fits = [](char32_t letter, CasedScript script) {
    return scriptOf(letter) == script ||
           (script == CasedScript::cyrillic && (letter == 'i' || letter == 'j'));
  };
  return fits(casedLetter, scriptOf(other)) || fits(other, scriptOf(casedLetter));
}

/* kCharUpperCase does not tell: only A to Z have it. */
bool isCapital(const PDTextRunChar& casedLetter) {
  constexpr char16_t sharpS = 0xDF; /* has no capital */
  const char16_t unit = swapUnit(static_cast<char16_t>(casedLetter.code));
  const char16_t* parts = BXUnicodeDecomposeBE(unit);
  const char16_t base = parts ? *parts : unit;
  return casedLetter.code != sharpS && BXUnicodeToUpperBE(base) == base;
}

/* Whether a cell of a table ends after the character at `at`: the next one is an em or more away. Ideographs
 * are also that far apart in a label that is spread over its cell. */
bool endsCell(const RunChain& chain, size_t at) {
  const auto isFarFromNext = [&](size_t n) {
    const PDTextRunChar &character = chain.chars[n], &next = chain.chars[n + 1];
    const PDTextRun &run = chain.runOf(character), &nextRun = chain.runOf(next);
    return run.hasBox && nextRun.hasBox &&
           positionIn(run, nextRun, next.position) >= character.end() + sizeOf(run);
  };
  const auto isApart = [&](size_t n) {
    return n + 1 >= chain.chars.size() || chain.chars[n].has(kLineEnds) || isFarFromNext(n);
  };
  if (chain.chars[at].has(kLineEnds) || !isFarFromNext(at)) return false;
  const bool isSpread =
      isIdeographOrKana(chain.chars[at + 1].code) && (at == 0 || isApart(at - 1)) && isApart(at + 1);
  return !isSpread;
}

/* Old Thai fonts keep shifted forms of vowels and tone marks in the private use area. Maps these back to
 * the standard characters. */
void mapPrivateUse(PDTextRunChar& character, const PDTextRunChar& neighbor) {
  constexpr char32_t firstPrivate = 0xE000, lastPrivate = 0xF8FF;
  char16_t letter;
  if (character.code < firstPrivate || character.code > lastPrivate || neighbor.code > lastPrivate ||
      !BXUnicodePrivateUseMap(static_cast<char16_t>(neighbor.code), static_cast<char16_t>(character.code),
                              &letter))
    return;
  character.code = letter;
  character.classes = BXUnicodeCharClass(letter);
}

}  // namespace

/* Returns the index of the first solid character after `at`, or chars_.size() when there is none. */
size_t WordBuilder::nextSolid(size_t at) {
  nextSolid_ = std::max(nextSolid_, at + 1);
  while (nextSolid_ < chars_.size() && chars_[nextSolid_].isBlank()) ++nextSolid_;
  return nextSolid_;
}

/* Returns the union of the flags from `at` up to the next solid character. When `at` is itself a space
 * that belongs to a word (no kDelimiter), stops at the next such space. */
uint32_t WordBuilder::flagsUpToNextSolid(size_t at) {
  const bool fromSpace = chars_[at].isBlank();
  uint32_t flags = chars_[at].flags;
  for (const size_t end = nextSolid(at); ++at < end;) {
    if (fromSpace && !chars_[at].has(kDelimiter | kDropped)) break;
    flags |= chars_[at].flags;
  }
  return flags;
}

void WordBuilder::decideBreak(size_t at) {
  PDTextRunChar& character = chars_[at];
  const PDTextRun& run = chain_.runOf(character);
  if (nextSolid(at) == chars_.size() && !character.is(kCharSpace)) {
    character.flags |= run.hasBox ? kBreak | kLineEnds : kWordEnds;
    if (character.is(kCharSoftHyphen) || (character.is(kCharHyphen) && hyphenJoins(at)))
      character.flags |= kJoins;
    return;
  }
  if (at + 1 == chars_.size()) return;

  if (dropDuplicate(at)) return;
  if (run.charSpacing < 0 && !isTagged(run)) dropOverlappedSpace(at);
  testGap(at);
  normalizeThai(at);
  applyClass(at);
  applyNeighbor(at);
}

/* Fake bold draws every glyph twice. Drops the character at `at` and returns true if the next glyph
 * repeats it at the same position. */
bool WordBuilder::dropDuplicate(size_t at) {
  const PDTextRunChar& character = chars_[at];
  if (character.isContinuation() || character.is(kCharSpace)) return false;
  size_t end = nextSolid(at);
  while (end < chars_.size() && (chars_[end].isContinuation() || chars_[end].isBlank())) ++end;
  if (end == chars_.size()) return false;

  const PDTextRunChar& twin = chars_[end];
  /* The advance of an ActualText is the difference of two rounded positions. */
  const bool isAsWide = std::abs(twin.advance - character.advance) <= character.advance / 256;
  if (twin.code != character.code || twin.sourceCode != character.sourceCode || !isAsWide ||
      twin.byteCount != character.byteCount)
    return false;
  const PDTextRun &run = chain_.runOf(character), &twinRun = chain_.runOf(twin);
  if (!run.hasBox || !twinRun.hasBox || !run.hasDirectionOf(twinRun) || run.ocTag != twinRun.ocTag)
    return false;
  /* In a font without widths all glyphs of a string share one position without being duplicates. */
  if (character.advance == 0 && twin.run == character.run) return false;
  const float tolerance = std::max(character.advance, run.height() / 3) / 8;
  if (std::abs(twin.position - character.position) > tolerance && !isShadow(chain_, character, twin))
    return false;
  if (std::abs(twinRun.baseline - run.baseline) > run.height() / 8) return false;

  for (; at < end; ++at) {
    chars_[at].classes = 0;
    chars_[at].flags = kDropped;
  }
  return true;
}

void WordBuilder::dropOverlappedSpace(size_t at) {
  if (at + 2 >= chars_.size()) return;
  const PDTextRunChar &character = chars_[at], &after = chars_[at + 2];
  PDTextRunChar& space = chars_[at + 1];
  if (space.is(kCharSpace) && !after.is(kCharSpace) && after.run == character.run &&
      !character.has(kGapTested) && PDTextRunOverlapsNext(character, space, after))
    space.flags = kDropped;
}

void WordBuilder::testGap(size_t at) {
  PDTextRunChar& character = chars_[at];
  const PDTextRunChar& next = chars_[at + 1];
  const PDTextRun& run = chain_.runOf(character);
  if (options_.noGapBreak || character.has(kWhiteSpace | kGapTested) || next.isContinuation()) return;
  if (next.run == character.run && run.charSpacing <= 0 && !character.takesWordSpacing()) return;
  /* A vowel sign without a width can stand on the middle of its letter. The gap begins where that ends. */
  constexpr size_t mostSigns = 4; /* on one letter */
  size_t letter = at;
  while (letter > wordStart_ && at - letter < mostSigns && chars_[letter].advance == 0) --letter;
  if (!hasGap(chain_, chars_[letter].end() > character.position ? chars_[letter] : character, next)) return;
  /* Tagged text should have explicit spaces between words but often lacks them. So a gap between runs
   * still ends the word; only a gap within a run is taken as letter spacing. */
  character.flags |= isTagged(run) && next.run == character.run ? kGapFollows : kSpaceBreak;
}

/* Brings Thai characters that fonts draw in another order or in parts into their standard form. */
void WordBuilder::normalizeThai(size_t at) {
  constexpr char32_t firstTone = 0xE48, lastTone = 0xE4B, firstVowel = 0xE34, lastVowel = 0xE3A;
  constexpr char32_t nikhahit = 0xE4D, saraAa = 0xE32, saraAm = 0xE33;
  PDTextRunChar &character = chars_[at], &next = chars_[at + 1];
  if (character.code < saraAa && next.code < saraAa) return;
  mapPrivateUse(character, next);
  mapPrivateUse(next, character);

  if (character.code >= firstTone && character.code <= lastTone && next.code >= firstVowel &&
      next.code <= lastVowel && !character.has(kWordEnds)) {
    std::swap(character.code, next.code);
    std::swap(character.classes, next.classes);
  } else if (character.code == nikhahit && next.code == saraAa) {
    /* Combines NIKHAHIT and SARA AA into SARA AM, stored in `next`, which the rules have yet to examine. */
    next.code = saraAm;
    next.position = std::min(next.position, character.position);
    next.advance += character.advance;
    next.offset = std::min(next.offset, character.offset);
    next.byteCount += character.byteCount;
    character.flags = kDropped;
  }
}

/* Applies the rules for hyphens and punctuation to the character at `at`. */
void WordBuilder::applyClass(size_t at) {
  PDTextRunChar& character = chars_[at];
  /* Within a line, a soft hyphen shows nothing. One that takes up room is a hyphen or a minus sign, for which
   * some producers, such as OpenOffice 2, state the code of a soft hyphen. */
  const bool isShown = character.advance > 0 && !character.has(kExpanded);
  if (character.is(kCharSoftHyphen) && isShown && !(flagsUpToNextSolid(at) & kLineEnds)) {
    character.code = '-';
    character.classes = BXUnicodeCharClass('-');
  }
  if (character.is(kCharSoftHyphen) || (character.is(kCharHyphen) && hyphenJoins(at))) return join(at);
  const bool mayEnd =
      character.is(kCharHyphen) || (character.is(kCharPunctuation) && !punctuationStaysInWord(at));
  if (mayEnd && character.is(kCharWordDelimiter)) character.flags |= kBreak;
}

/* Whether the hyphen at `at` splits a word at the end of a line. One between two scripts, as in "β-carotene",
 * is part of the word. */
bool WordBuilder::hyphenJoins(size_t at) {
  if (options_.noHyphenJoin || at == 0 || isTagged(chain_.runOf(chars_[at]))) return false;
  size_t before = at - 1;
  /* HTML converters keep the soft hyphen in front of the hyphen that it becomes. */
  while (before > wordStart_ && (chars_[before].has(kDropped) || chars_[before].is(kCharSoftHyphen)))
    --before;
  const PDTextRunChar& previous = chars_[before];
  if (!isCasedLetter(previous) || previous.has(kDropped | kWhiteSpace | kLineEnds)) return false;
  size_t after = nextSolid(at);
  if (after == chars_.size()) return true;

  /* The letter that follows can bring a soft hyphen, too: both come from one code. */
  while (after + 1 < chars_.size() && chars_[after].is(kCharSoftHyphen) && chars_[after].has(kExpanded))
    ++after;
  const PDTextRunChar& next = chars_[after];
  return !isTagged(chain_.runOf(next)) && isCasedLetter(next) && mayShareWord(previous.code, next.code) &&
         flagsUpToNextSolid(at) & kLineEnds && (!isCapital(next) || isCapital(previous));
}

/* Lets the hyphen at `at` end no word. At the end of a line it joins the two halves of a word, and spaces
 * after it are dropped. */
void WordBuilder::join(size_t at) {
  PDTextRunChar& hyphen = chars_[at];
  const size_t next = nextSolid(at);
  const bool endsLine = flagsUpToNextSolid(at) & kLineEnds;
  if (endsLine) hyphen.flags |= kJoins;
  if (chain_.runOf(chars_[next]).startsBlock && chars_[next].run != hyphen.run) return;
  hyphen.flags &= ~kSpaceBreak;
  if (!endsLine) return;
  for (size_t space = at + 1; space < next; ++space) chars_[space].flags = kDropped;
}

/* True for an apostrophe after a letter, and for the comma or full stop of a number. */
bool WordBuilder::punctuationStaysInWord(size_t at) {
  constexpr char32_t rightSingleQuote = 0x2019;
  const PDTextRunChar &character = chars_[at], &next = chars_[at + 1];
  const PDTextRunChar* previous = at > 0 ? &chars_[at - 1] : nullptr;
  if (character.code == '\'' || character.code == rightSingleQuote)
    return previous && isCasedLetter(*previous) && !previous->has(kWhiteSpace) &&
           (isCasedLetter(next) || !character.has(kWhiteSpace));
  return character.is(kCharComma | kCharFullStop) && next.is(kCharDigit) &&
         (!previous || previous->isBlank() || previous->is(kCharDigit));
}

void WordBuilder::applyNeighbor(size_t at) {
  PDTextRunChar &character = chars_[at], &next = chars_[at + 1];
  if (next.has(kDelimiter)) {
    character.flags |= kBreak;
    return;
  }
  const PDTextRun &run = chain_.runOf(character), &nextRun = chain_.runOf(next);

  /* Consecutive punctuation, as in "...", stays in one word. This applies only if the character's class is
   * the sole reason for the break: it has no break flag other than kBreak. */
  const bool onlyByClass =
      (character.flags & (kBreak | kBreakBefore | kWhiteSpace | kHardLineEnd | kLineEnds)) == kBreak;
  if (onlyByClass && next.is(kCharWordDelimiter) && !next.is(kCharThai | kCharSpace) &&
      character.is(kCharPunctuation) == next.is(kCharPunctuation) && run.ocTag == nextRun.ocTag)
    character.flags &= ~kBreak;

  /* kCharUnlisted is the character class of ideographs, among others. Each character of that class is a
   * word of its own. Justified lines have gaps after ideographs, which do not count as spaces; those between
   * the cells of a table are wider. */
  if (character.is(kCharUnlisted) || next.is(kCharUnlisted)) {
    character.flags |= kBreak;
    next.flags |= kBreakBefore;
    const bool endsBlock = nextRun.startsBlock && next.run != character.run;
    if (isIdeographOrKana(character.code) && !endsBlock && !endsCell(chain_, at))
      character.flags &= ~kWhiteSpace;
  }

  if (next.isContinuation()) {
    next.flags |= character.flags & kBreak;
    character.flags &= ~kBreak;
  }
}

}  // namespace tovk
