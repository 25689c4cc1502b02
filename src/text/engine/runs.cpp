#include "text/engine/runs.h"

#include <algorithm>

#include "text/walk/font_info.h"

namespace tovk {
namespace {

constexpr double cosine10Degrees = 0.9848, cosine20Degrees = 0.9397;
constexpr float widestLetterSpacing = 0.32f; /* in em; a wider gap between two letters ends a word */

}  // namespace

void PDTextRun::setDirection(graphics::Point vector) {
  constexpr double negligibleSlope = 5e-5;
  const double x = std::abs(vector.x), y = std::abs(vector.y);
  if (y <= x * negligibleSlope) {
    orientation = vector.x < 0 ? Orientation::leftward : Orientation::rightward;
    vector = {vector.x < 0 ? -1.0 : 1.0, 0};
  } else if (x <= y * negligibleSlope) {
    orientation = vector.y < 0 ? Orientation::downward : Orientation::upward;
    vector = {0, vector.y < 0 ? -1.0 : 1.0};
  } else {
    orientation = Orientation::rotated;
    vector = vector * (1 / length(vector));
  }
  dx = static_cast<float>(vector.x);
  dy = static_cast<float>(vector.y);
}

void RunChain::clear(bool wiping) {
  if (wiping && !chars.empty()) wipe(chars.data(), chars.size() * sizeof chars[0]);
  runs.clear();
  chars.clear();
}

bool onDifferentLines(const PDTextRun& a, const PDTextRun& b) {
  float bottom = b.bottom, top = b.top; /* the extent of `b`, measured across the direction of `a` */
  if (!a.hasDirectionOf(b)) {
    if (std::abs(dot(a.direction(), b.direction())) <= cosine20Degrees) return true;
    bottom = a.across(b.pointAt(b.start, b.bottom));
    top = a.across(b.pointAt(b.start, b.top));
    if (top < bottom) std::swap(top, bottom);
  }
  if (bottom == a.bottom) return false;
  /* The runs share a line if the middle of the taller one lies within the height of the other. */
  if (top - bottom < a.height()) {
    const float middle = (a.top + a.bottom) / 2;
    return middle > top || middle < bottom;
  }
  const float middle = (top + bottom) / 2;
  return middle > a.top || middle < a.bottom;
}

float sizeOf(const PDTextRun& run) {
  const PDWordFontInfo* font = run.fontInfo;
  return font ? run.height() * font->em / (font->ascent - font->descent) : run.height();
}

uint32_t flagsBetween(const RunChain& chain, size_t a, size_t b) {
  const PDTextRun &run = chain.runs[a], &next = chain.runs[b];
  const auto [first, last] = std::minmax(a, b);
  uint32_t flags = 0;
  if (std::any_of(&chain.runs[first] + 1, &chain.runs[last] + 1,
                  [](const PDTextRun& later) { return later.startsBlock; }))
    flags |= kSpaceBreak;
  if (run.ocTag != next.ocTag) flags |= kWordEnds;
  if (!run.hasBox || !next.hasBox) return flags;
  if (run.fontInfo != next.fontInfo || run.isRotated() != next.isRotated()) flags |= kWordEnds;
  if (run.orientation != next.orientation) flags |= kTurns;
  return flags;
}

bool isShadow(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  if (next.run == character.run || next.code != character.code) return false;
  /* Two narrow letters side by side are at least their own width apart. */
  const float tolerance = std::min(chain.runOf(character).height() / 8, character.advance / 2);
  return std::abs(next.position - character.position) <= tolerance;
}

bool areSpacedAlike(const PDTextRun& run, const PDTextRun& next) {
  if (run.charSpacing != next.charSpacing) return false;
  return run.charSpacing > 0 || (run.count == 1 && next.count == 1 && run.hasDirectionOf(next) &&
                                 next.start >= run.end && next.start < run.end + run.height());
}

namespace {

/* The gap between the single letters at `letter` and the next index; -1 where there are no such letters. */
float gapAfter(const RunChain& chain, size_t letter) {
  const Vector<PDTextRun>& runs = chain.runs;
  const bool isInside = letter + 1 < runs.size() && areSpacedAlike(runs[letter], runs[letter + 1]);
  return isInside ? runs[letter + 1].start - runs[letter].end : -1;
}

/* Whether the gap after the letter is letter spacing: one close by is at least half as wide. */
bool isLetterSpacing(const RunChain& chain, size_t letter) {
  const float gap = gapAfter(chain, letter);
  for (size_t n = letter - std::min<size_t>(letter, 2); gap > 0 && n <= letter + 2; ++n)
    if (n != letter && gapAfter(chain, n) >= gap / 2) return true;
  return false;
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
  if (gap <= 0 || run.fontInfo != chain.runs[letter + 1].fontInfo || std::max(before, after) <= 0 ||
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

}  // namespace

bool hasGap(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  const PDTextRun &a = chain.runOf(character), &b = chain.runOf(next);
  if (!a.hasBox || !b.hasBox) return false;
  if (!a.hasDirectionOf(b) && dot(a.direction(), b.direction()) <= cosine10Degrees) return true;
  const float tolerance = std::max({a.spaceWidth, b.spaceWidth, a.height() / 3}) / 4;
  const float spacing = a.charSpacing == b.charSpacing ? std::max(a.charSpacing, 0.0f) : 0;
  const float position = positionIn(a, b, next.position) - (a.hasSpaces ? spacing : 0);
  if (position < character.position - tolerance) return tolerance > 0;
  if (tolerance <= 0 || position < character.end() + tolerance) return false;
  const bool isSpacing = spacing >= tolerance && position - spacing < character.end() + tolerance;
  if (!a.hasSpaces && isSpacing && isSpacedWord(chain, character, next)) return false;
  if (a.count > 1 || next.run != character.run + 1) return true;
  return !(a.hasSpaces ? isLetterSpacing(chain, character.run)
                       : isLetterSpacingOfWord(chain, character, next));
}

bool isIdeographOrKana(char32_t code) {
  static constexpr std::pair<char32_t, char32_t> ranges[] = {
      {0x2E80, 0x2EF3}, {0x2F00, 0x2FD5}, {0x3000, 0x312F}, {0x3190, 0x319F}, {0x3220, 0x325F},
      {0x3280, 0x9FFF}, {0xF900, 0xFAFF}, {0xFF61, 0xFF9F}, {0xFFE0, 0xFFE5}, {0xFFE7, 0xFFEF}};
  return code >= ranges[0].first &&
         std::ranges::any_of(ranges, [&](auto range) { return code >= range.first && code <= range.second; });
}

}  // namespace tovk
