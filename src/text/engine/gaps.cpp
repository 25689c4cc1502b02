#include "text/engine/gaps.h"

#include <algorithm>

namespace tovk {
namespace {

constexpr double cosine10Degrees = 0.9848;
constexpr float widestLetterSpacing = 0.32f; /* in em; a wider gap between two letters ends a word */

/* Whether each is a single letter, less than its height from the other. */
bool areSingleLetters(const PDTextRun& run, const PDTextRun& next) {
  return run.count == 1 && next.count == 1 && run.hasDirectionOf(next) && next.start >= run.end &&
         next.start < run.end + run.height();
}

/* The gap between the letters or strings at `run` and the next index; -1 where these are not spaced alike. */
float gapAfter(const RunChain& chain, size_t run) {
  const Vector<PDTextRun>& runs = chain.runs;
  const bool isInside = run + 1 < runs.size() && areSpacedAlike(runs[run], runs[run + 1]);
  return isInside ? runs[run + 1].start - runs[run].end : -1;
}

/* Whether the gap after the letter is letter spacing: most gaps between single letters close by are at least
 * half as wide. */
bool isLetterSpacing(const RunChain& chain, size_t letter) {
  const Vector<PDTextRun>& runs = chain.runs;
  const float gap = gapAfter(chain, letter);
  if (gap <= 0 || !areSingleLetters(runs[letter], runs[letter + 1])) return false;
  int surplus = 0; /* of the gaps that are as wide */
  for (size_t n = letter - std::min<size_t>(letter, 2); n <= letter + 2 && n + 1 < runs.size(); ++n) {
    const PDTextRun &run = runs[n], &next = runs[n + 1];
    if (n == letter || run.count > 1 || next.count > 1 || !run.hasBox || !next.hasBox ||
        onDifferentLines(run, next))
      continue;
    surplus += next.start - run.end >= gap / 2 ? 1 : -1;
  }
  return surplus > 0;
}

/* Runs [first, last] of the chain: letters or strings that are spaced alike. */
struct SpacedRow {
  size_t first, last;
  uint32_t letters;
  float narrowestGap;
};

SpacedRow rowAround(const RunChain& chain, size_t run) {
  constexpr size_t farthest = 30; /* runs */
  size_t first = run, last = run;
  const auto goesOn = [&](size_t n) {
    const float gap = gapAfter(chain, n), least = std::max(chain.runs[n].charSpacing / 2, 0.0f);
    return gap >= least && gap < widestLetterSpacing * sizeOf(chain.runs[n]);
  };
  while (first > 0 && run - first < farthest && goesOn(first - 1)) --first;
  while (last - run < farthest && goesOn(last)) ++last;
  SpacedRow row = {first, last, chain.runs[last].count, INFINITY};
  for (size_t n = first; n < last; ++n) {
    row.letters += chain.runs[n].count;
    row.narrowestGap = std::min(row.narrowestGap, gapAfter(chain, n));
  }
  return row;
}

/* Whether the row goes on, no further away than `distance`, with other text or a letter that overlaps its
 * neighbor. */
bool isRowInText(const RunChain& chain, const SpacedRow& row, float distance) {
  const auto goesOn = [&](size_t n) {
    const PDTextRun &run = chain.runs[n], &next = chain.runs[n + 1];
    return run.hasBox && next.hasBox && !onDifferentLines(run, next) &&
           std::abs(next.start - run.end) <= distance;
  };
  return (row.first > 0 && goesOn(row.first - 1)) || (row.last + 1 < chain.runs.size() && goesOn(row.last));
}

/* The widest letter spacing of a word with so many letters, in em. A few or very many letters that are
 * further apart are more likely a formula or a list. */
float widestSpacing(uint32_t letters) { return letters > 3 && letters <= 20 ? widestLetterSpacing : 0.21f; }

/* Whether the gap after the letter is letter spacing in a line that shows no spaces, as a heading of one
 * word. There, single letters can also be words or parts of a formula, so all gaps around must be alike, and
 * narrower than a space. */
bool isLetterSpacingOfWord(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  constexpr uint32_t partOfWord = kCharLetter | kCharDigit;
  constexpr float mostKerning = 0.18f; /* in em */
  if (!character.is(partOfWord) || !next.is(partOfWord)) return false;
  const size_t letter = character.run;
  const PDTextRun& run = chain.runs[letter];
  const float gap = gapAfter(chain, letter), after = gapAfter(chain, letter + 1);
  const float before = letter > 0 ? gapAfter(chain, letter - 1) : -1;
  const auto isAlike = [&](float other) { return other < 0 || other >= gap / 5; }; /* some are kerned */
  if (gap <= 0 || !haveSameFont(run, chain.runs[letter + 1]) || std::max(before, after) <= 0 ||
      !isAlike(before) || !isAlike(after))
    return false;
  const SpacedRow row = rowAround(chain, letter);
  const bool hasDigit = character.is(kCharDigit) || next.is(kCharDigit);
  const bool isEven =
      row.letters == row.last - row.first + 1 && row.narrowestGap >= gap - mostKerning * sizeOf(run);
  return gap < widestSpacing(isEven && !hasDigit ? row.letters : 0) * sizeOf(run) &&
         !isRowInText(chain, row, 1.5f * gap);
}

/* Whether the character spacing between the two is that of a word which stands alone. Ghostscript writes the
 * gaps between words as character spacing, too, for the few letters around them. */
bool isSpacedWord(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  if (character.is(kCharDigit) || next.is(kCharDigit)) return false;
  const PDTextRun& run = chain.runOf(character);
  const SpacedRow row = rowAround(chain, character.run);
  return row.letters > 3 && run.charSpacing < widestSpacing(row.letters) * sizeOf(run) &&
         !isRowInText(chain, row, run.charSpacing / 2);
}

/* Whether the character spacing between the two sets cells of a table apart: some spreadsheets draw a row of
 * digits as one string. Letters that are spaced so widely are more likely a title. */
bool areSpacedIntoCells(const PDTextRun& run, const PDTextRunChar& character, const PDTextRunChar& next) {
  return (character.is(kCharDigit) || next.is(kCharDigit)) && run.charSpacing > sizeOf(run) / 2;
}

}  // namespace

bool areSpacedAlike(const PDTextRun& run, const PDTextRun& next) {
  if (run.charSpacing != next.charSpacing) return false;
  return run.charSpacing > 0 || areSingleLetters(run, next);
}

bool followsSpacedString(const PDTextRun& run, const PDTextRun& next) {
  const float distance = positionIn(run, next, next.start) - run.end;
  return run.charSpacing > 0 && std::abs(distance - run.charSpacing) < sizeOf(run) / 100;
}

bool hasGap(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  const PDTextRun &a = chain.runOf(character), &b = chain.runOf(next);
  if (!a.hasBox || !b.hasBox) return false;
  if (!a.hasDirectionOf(b) && dot(a.direction(), b.direction()) <= cosine10Degrees) return true;
  const float tolerance = std::max({a.spaceWidth, b.spaceWidth, a.height() / 3}) / 4;
  const bool areCells = areSpacedIntoCells(a, character, next);
  const bool isSpacedAlike = a.charSpacing == b.charSpacing || followsSpacedString(a, b);
  const float spacing = isSpacedAlike && !areCells ? std::max(a.charSpacing, 0.0f) : 0;
  float position = positionIn(a, b, next.position);
  /* Numbers in a TJ array can have taken the character spacing back. */
  if (a.hasSpaces) position = std::max(position - spacing, std::min(position, character.end()));
  if (position < character.position - tolerance) return tolerance > 0;
  if (tolerance <= 0 || position < character.end() + tolerance) return false;
  const bool isSpacing = spacing >= tolerance && position - spacing < character.end() + tolerance;
  if (!a.hasSpaces && isSpacing && isSpacedWord(chain, character, next)) return false;
  if (areCells || a.count > 1 || next.run != character.run + 1) return true;
  return !(a.hasSpaces ? isLetterSpacing(chain, character.run)
                       : isLetterSpacingOfWord(chain, character, next));
}

}  // namespace tovk
