#include "text/engine/word_builder.h"

#include <algorithm>

#include "text/engine/gaps.h"
#include "text/engine/line_order.h"
#include "text/finder/finder.h"

namespace tovk {
namespace {

constexpr size_t mostRunsReordered = 1000; /* a line with more runs keeps its content order */

/* Fast path: true when no break rule can apply between the two characters, as inside most words. */
bool plainlyContinues(const PDTextRunChar& character, const PDTextRunChar& next, const PDTextRun& run) {
  constexpr uint32_t plainClasses =
      kCharLetter | kCharUpperCase | kCharDigit | kCharLigature | kCharLeftToRight;
  constexpr char32_t firstThai = 0xE00;
  return ((character.classes | next.classes) & ~plainClasses) == 0 && character.flags == 0 &&
         character.run == next.run && run.charSpacing == 0 && !character.takesWordSpacing() &&
         character.code != next.code && character.code < firstThai;
}

void keepInWord(PDTextRunChar& joiner) {
  joiner.classes = kCharLetter | kCharCombining;
  joiner.flags &= ~(kDelimiter | kSpaceBreak);
}

/* Whether the runs stand on one baseline, but for rounding. The boxes of their fonts can lie beside each
 * other all the same, and some programs show each space in a tiny size. */
bool shareBaseline(const PDTextRun& last, const PDTextRun& run) {
  return last.hasDirectionOf(run) &&
         std::abs(run.baseline - last.baseline) < std::max(last.height(), run.height()) / 100;
}

/* Whether the baselines are less than half an em apart. */
bool isNear(const PDTextRun& last, const PDTextRun& run) {
  return std::abs(run.baseline - last.baseline) < std::max(sizeOf(last), sizeOf(run)) / 2;
}

/* Whether `run` goes on where `last` ends, and the smaller of the two is for the most part beside the other:
 * as the 2 in "CO2" and what follows it. Many programs set such a 2 so small and so low that onDifferentLines
 * takes it for a line of its own. Where the fonts' boxes leave no room for descenders, less of it is beside
 * the other, but its baseline is still near. `gap` is the distance between the two runs. */
bool isBesideIndex(const PDTextRun& last, const PDTextRun& run, float gap) {
  const float shared = std::min(last.top, run.top) - std::max(last.bottom, run.bottom);
  const auto [smaller, larger] = std::minmax({last.height(), run.height()});
  return last.hasDirectionOf(run) && shared >= smaller / (isNear(last, run) ? 4 : 2) &&
         std::abs(gap) < larger / 4;
}

/* Whether the last run is the exponent behind an index, or the reverse, of the run before both. */
bool isSecondIndex(const Vector<PDTextRun>& runs, float gap) {
  if (runs.size() < 3) return false;
  const PDTextRun &base = runs.end()[-3], &index = runs.end()[-2], &run = runs.back();
  const float smaller = 0.85f * base.height();
  return base.hasBox && index.height() < smaller && run.height() < smaller &&
         isBesideIndex(base, index, index.start - base.end) && isBesideIndex(base, run, gap);
}

}  // namespace

WordBuilder::WordBuilder(WordWriter& writer)
    : writer_(writer),
      chain_(writer.chain),
      chars_(writer.chain.chars),
      options_(writer.finder.options),
      inStructureOrder_(writer.list.inStructureOrder) {}

void WordBuilder::PDWordBuildAddRun(size_t first) {
  const std::span characters = std::span(chars_).subspan(first);
  const PDTextRun& run = chain_.runs.back();
  /* Right-to-left text on the page is sorted by place later on, which needs the order of the file. The
   * invisible text of OCR programs has mirrored words instead, which run to the left in reading order. */
  const bool isSorted = markDelimiters(characters) && run.hasBox && !run.mirrored;
  if (run.reversedChars && !isSorted) reverseCodes(characters);
  if (std::exchange(afterForcedBreak_, false)) characters[0].flags |= kAfterForcedBreak;

  if (first > scan_) {
    PDTextRunChar& last = chars_[first - 1];
    if (isJoiner(first - 1) && std::abs(characters[0].position - last.position) < last.advance / 8)
      keepInWord(last);
    const bool isLoneSpace = characters.size() == 1 && characters[0].has(kDelimiter);
    if (isLoneSpace && run.verticalWriting && chain_.runs.end()[-2].verticalWriting) {
      chars_.pop_back();
      chain_.runs.pop_back();
      chars_.back().flags |= kSpaceBreak;
      return;
    }
    if (relateToLastRun(first)) settleLine(first);
  }
  ++line_.runCount;
  line_.hasRightToLeft |= isSorted;
}

void WordBuilder::finish() {
  settleLine(chars_.size());
  takeWords(chars_.size());
  writer_.write(std::span(chars_).subspan(wordStart_), 0);
  chain_.clear(writer_.list.isProtected);
  line_ = {};
  wordStart_ = scan_ = nextSolid_ = 0;
  afterForcedBreak_ = true;
}

void WordBuilder::takeFinishedWords() {
  if (!line_.hasRightToLeft && !line_.stepsBack) settleLine(chars_.size());
}

/* Whether the character joins or separates letters of one word, as in Persian and the scripts of India, or
 * the parts of an emoji. Some programs show joiners with the font's space and move back, and may give their
 * codes to real spaces too. TeX has them beside the Latin words of Japanese text, where they join nothing. */
bool WordBuilder::isJoiner(size_t at) const {
  constexpr char32_t nonJoiner = 0x200C, joiner = 0x200D, emojiSelector = 0xFE0F;
  const char32_t code = chars_[at].code;
  if ((code != nonJoiner && code != joiner) || at == 0) return false;
  const char32_t previous = chars_[at - 1].code;
  const auto isAmong = [&](char32_t first, char32_t last) { return previous >= first && previous <= last; };
  const bool followsEmoji = isAmong(0x2190, 0x2BFF) || isAmong(0x1F000, 0x1FFFF) || previous == emojiSelector;
  return isAmong(0x590, 0x1FFF) || (code == joiner && followsEmoji);
}

/* Flags the spaces that separate words, and the last run if it has spaces. Returns whether its characters
 * include Hebrew or Arabic. */
bool WordBuilder::markDelimiters(std::span<PDTextRunChar> characters) const {
  uint32_t allClasses = 0;
  const bool isReplacement = chain_.runs.back().isReplacement;
  for (PDTextRunChar& character : characters) {
    const bool mayJoin = character.advance == 0 || character.isContinuation() || isReplacement;
    if (mayJoin && isJoiner(&character - chars_.data())) keepInWord(character);
    allClasses |= character.classes;
    if (!character.is(kCharSpace)) continue;
    if (!inStructureOrder_ && !options_.nbspAsText) character.classes |= kCharWordDelimiter;
    if (options_.spacesAsText) {
      character.classes &= ~kCharSpace;
    } else if (character.is(kCharWordDelimiter)) {
      const bool isLineEnd = character.code == '\n' || character.code == '\r';
      character.flags |= kDelimiter | kBreak | (isLineEnd ? kLineEnds | kHardLineEnd : kWhiteSpace);
    }
  }
  chain_.runs.back().hasSpaces = allClasses & kCharSpace;
  return allClasses & (kCharHebrew | kCharArabic);
}

/* Sets the break flags between the new run and the previous one. Returns true if the new run starts a new
 * line for the purpose of reordering. */
bool WordBuilder::relateToLastRun(size_t first) {
  const PDTextRun &run = chain_.runs.back(), &last = chain_.runs.end()[-2];
  PDTextRunChar& end = chars_[first - 1];
  end.flags |= flagsBetween(chain_, chain_.runs.size() - 2, chain_.runs.size() - 1);
  if (!run.hasBox || !last.hasBox) return true;
  const float start = positionIn(last, run, chars_[first].position);
  const float gap = start - end.end();
  if (!options_.noLineTest && !shareBaseline(last, run) && onDifferentLines(last, run) &&
      !isBesideIndex(last, run, gap) && !isSecondIndex(chain_.runs, gap) && !continuesAccentedLetter(first)) {
    end.flags |= kLineEnds | kBreak | (run.startsBlock ? kHardLineEnd : 0u);
    return true;
  }
  /* Start a new line when the orientation or the layer (`ocTag`) changes, or when only one of the runs has a
   * structure element. Two layers may show different text at the same position, and sorting a line must not
   * interleave the two texts. */
  if (run.isVertical() != last.isVertical() || run.hasOwner() != last.hasOwner() || run.ocTag != last.ocTag)
    return true;

  const float tolerance = std::max(run.averageAdvance, last.averageAdvance) / 2;
  /* The tags of a page order its marked-content sequences, but not the text within one. */
  const bool isOrdered = isTagged(run) && run.mcid != last.mcid;
  if (end.position - start > tolerance && (!isOrdered || repeatsLine(first))) line_.stepsBack = true;
  if (areSpacedAlike(last, run)) shareSpaces();
  if (chars_[first].is(kCharSpace) && last.count == 1 && line_.runCount >= 2) {
    PDTextRun& word = chain_.runs.end()[-3]; /* perhaps the first of the line, without a space before it */
    word.hasSpaces |= followsSpacedString(word, last);
  }
  return false;
}

/* Whether the run that starts at `first` completes an accented letter, or follows one on its line. */
bool WordBuilder::continuesAccentedLetter(size_t first) const {
  const auto completesLetter = [&](size_t at) {
    const PDTextRunChar &part = chars_[at - 1], &other = chars_[at];
    return isNear(chain_.runOf(part), chain_.runOf(other)) && composed(part, other) != 0;
  };
  return completesLetter(first) || (first >= line_.start + 2 && completesLetter(first - 1) &&
                                    !onDifferentLines(chain_.runOf(chars_[first - 2]), chain_.runs.back()));
}

/* Whether the character at `first` repeats one of its line in its place, as a shadow or an outline does. */
bool WordBuilder::repeatsLine(size_t first) const {
  constexpr size_t mostSearched = 500;
  const auto isRepeated = [&](const PDTextRunChar& earlier) {
    return isShadow(chain_, earlier, chars_[first]);
  };
  const size_t start = std::max(line_.start, first - std::min(first, mostSearched));
  return std::any_of(chars_.begin() + start, chars_.begin() + first, isRepeated);
}

/* Kerning splits a string into several runs. Those of one line that are spaced alike count as one: when one
 * of them has spaces, all have. */
void WordBuilder::shareSpaces() {
  Vector<PDTextRun>& runs = chain_.runs;
  PDTextRun& run = runs.back();
  run.hasSpaces |= runs.end()[-2].hasSpaces;
  if (!run.hasSpaces) return;
  const size_t firstOfLine = runs.size() - 1 - std::min(line_.runCount, runs.size() - 1);
  for (size_t n = runs.size() - 1; n-- > firstOfLine;) {
    if (runs[n].hasSpaces || !areSpacedAlike(runs[n], runs[n + 1])) break;
    runs[n].hasSpaces = true;
  }
}

/* Returns where the cells of a table begin that the line shows: indexes of characters from which on all text
 * lies beyond a wide gap without a space, which a justified line would have. Only text in both directions is
 * searched, since no other order depends on it. Some programs, such as TeX, write right-to-left lines from
 * left to right, and so a title before its number. A mostly right-to-left line that goes right is taken for
 * one of those, and so has no cells, unless one of them holds left-to-right text alone. */
Vector<size_t> WordBuilder::findCells(size_t end, bool goesLeft) const {
  constexpr float leastGap = 2; /* in em */
  const std::span line = std::span(chars_).subspan(line_.start, end - line_.start);
  const PDTextRun& frame = chain_.runOf(line[0]);
  constexpr uint32_t rightToLeft = kCharHebrew | kCharArabic;
  const auto isRightToLeft = [](const PDTextRunChar& c) { return c.is(rightToLeft); };
  const auto isLeftToRight = [](uint32_t classes) {
    return classes & kCharLetter && !(classes & rightToLeft);
  };
  const auto isParallel = [&](const PDTextRunChar& c) { return chain_.runOf(c).hasDirectionOf(frame); };
  const auto lettersToRight = std::ranges::count_if(line, isLeftToRight, &PDTextRunChar::classes);
  if (lettersToRight == 0 || !std::ranges::all_of(line, isParallel)) return {};

  struct Extent {
    void add(const PDTextRunChar& c) {
      if (c.is(kCharSpace)) return;
      start = std::min(start, c.position);
      end = std::max(end, c.end());
    }
    float start = INFINITY, end = -INFINITY;
  };
  Vector<Extent> following(line.size() + 1); /* of all text from each character on */
  for (size_t at = line.size(); at-- > 0;) {
    following[at] = following[at + 1];
    following[at].add(line[at]);
  }
  Vector<size_t> starts;
  Extent before;
  uint32_t cellClasses = 0;
  bool hasCells = goesLeft || std::ranges::count_if(line, isRightToLeft) <= lettersToRight;
  for (size_t at = 1; at < line.size(); ++at) {
    const PDTextRunChar &last = line[at - 1], &next = line[at];
    before.add(last);
    cellClasses |= last.classes;
    if (last.run == next.run || last.is(kCharSpace) || next.is(kCharSpace)) continue;
    const float gap = std::max(following[at].start - before.end, before.start - following[at].end);
    if (gap < leastGap * sizeOf(frame)) continue;
    starts.push_back(line_.start + at);
    hasCells |= isLeftToRight(std::exchange(cellClasses, 0));
  }
  hasCells |= isLeftToRight(cellClasses | line.back().classes);
  return hasCells ? starts : Vector<size_t>();
}

/* Puts the current line, which ends before index `end`, into reading order, and returns its new end. It can
 * hold several blocks, such as the cells of a table, which are not mixed. */
size_t WordBuilder::reorderBlocks(size_t end) {
  /* Where the blocks follow each other to the left, all their text is taken to do so. */
  const bool goesLeft = chars_[end - 1].position < chars_[line_.start].position;
  const Vector<size_t> cells = line_.hasRightToLeft ? findCells(end, goesLeft) : Vector<size_t>();
  size_t inserted = 0;
  const auto startsBlock = [&](size_t at) {
    return chars_[at].run != chars_[at - 1].run &&
           (chain_.runOf(chars_[at]).startsBlock || std::ranges::binary_search(cells, at - inserted));
  };
  LineOrderOptions options = {.hasRightToLeft = line_.hasRightToLeft,
                              .paragraphIsLeftToRight = writer_.finder.leftToRight,
                              .gapsEndWords = !options_.noGapBreak};
  for (size_t start = line_.start; start < end;) {
    size_t blockEnd = start + 1;
    uint32_t classes = chars_[start].classes;
    for (; blockEnd < end && !(line_.hasRightToLeft && startsBlock(blockEnd)); ++blockEnd)
      classes |= chars_[blockEnd].classes;
    if (blockEnd - start < end - line_.start) {
      const bool isRightToLeft = classes & (kCharHebrew | kCharArabic), hasLetters = classes & kCharLetter;
      options.hasRightToLeft = isRightToLeft || (goesLeft && !hasLetters);
      if (goesLeft) options.paragraphIsLeftToRight = false;
    }
    const bool mustSort = options.hasRightToLeft || line_.stepsBack;
    const size_t newEnd = mustSort ? reorderLine(chain_, start, blockEnd, options) : blockEnd;
    inserted += newEnd - blockEnd;
    end += newEnd - blockEnd;
    start = newEnd;
  }
  return end;
}

/* LibreOffice stretches the Arabic words of justified lines with tatweels, and states no text for these. Its
 * fonts have codes of one byte. */
void WordBuilder::nameTatweels(std::span<PDTextRunChar> line) {
  constexpr char32_t tatweel = 0x640;
  const auto isNamed = [](const PDTextRunChar& c) { return !c.has(kWithoutText) || c.byteCount != 1; };
  for (auto at = line.begin(); at != line.end();) {
    const auto first = std::find_if_not(at, line.end(), isNamed);
    at = std::find_if(first, line.end(), isNamed);
    if (first == line.begin() || at == line.end() || !first[-1].is(kCharArabic) || !at->is(kCharArabic))
      continue;
    for (PDTextRunChar& character : std::span(first, at)) {
      character.code = tatweel;
      character.classes = BXUnicodeCharClass(tatweel);
    }
  }
}

/* Puts the current line, which ends before index `end`, into reading order, and writes its complete words. */
void WordBuilder::settleLine(size_t end) {
  if (line_.hasRightToLeft) nameTatweels(std::span(chars_).subspan(line_.start, end - line_.start));
  if ((line_.hasRightToLeft || line_.stepsBack) && line_.runCount <= mostRunsReordered)
    end = reorderBlocks(end);
  end = composeAccents(end);
  /* The break rules (breaks.cpp) look ahead to the next code that is not a space, so takeWords must stop
   * before the line's last such code. */
  for (size_t at = end; at > line_.start; --at) {
    if (chars_[at - 1].isBlank() || chars_[at - 1].isContinuation()) continue;
    takeWords(at - 1);
    break;
  }
  line_ = {.start = end};
}

/* Applies the break rules to the characters before index `end`, and writes each word that ends there. */
void WordBuilder::takeWords(size_t end) {
  const size_t size = chars_.size();
  for (; scan_ < end; ++scan_) {
    const PDTextRunChar& character = chars_[scan_];
    if (scan_ + 1 < size && plainlyContinues(character, chars_[scan_ + 1], chain_.runOf(character))) continue;
    if (!character.has(kDelimiter | kDropped)) decideBreak(scan_);
    if (character.has(kDropped) || !character.has(kWordEnds)) continue;

    const size_t wordEnd = character.has(kDelimiter) ? scan_ : scan_ + 1;
    if (wordEnd > wordStart_)
      writer_.write(std::span(chars_).subspan(wordStart_, wordEnd - wordStart_), flagsUpToNextSolid(scan_));
    wordStart_ = scan_ + 1;
  }
}

}  // namespace tovk
