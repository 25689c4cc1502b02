/*
 * Measures text runs against each other to tell whether their characters can share a line, a word
 * or a letter. A run's direction must be set first, because the line test compares directions and
 * projects one run onto the axes of the other. The run pair yields flag bits, which callers merge
 * into the character before the change.
 */
#include "text/engine/runs.h"

#include <algorithm>

#include "text/walk/font_info.h"

namespace tovk {
namespace {

constexpr double cosine20Degrees = 0.9397;

}  // namespace

void PDTextRun::setDirection(graphics::Point vector) {
  // Nearly level or upright vectors snap to exact units, since hasDirectionOf compares with ==. A
  // zero vector passes the first test and becomes rightward, so the division by length below never
  // meets zero.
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
  // Must precede clear(), after which size() is 0 and nothing would be overwritten.
  if (wiping && !chars.empty()) wipe(chars.data(), chars.size() * sizeof chars[0]);
  runs.clear();
  chars.clear();
}

bool onDifferentLines(const PDTextRun& a, const PDTextRun& b) {
  float bottom = b.bottom, top = b.top; /* the extent of `b`, measured across the direction of `a` */
  if (!a.hasDirectionOf(b)) {
    // The absolute value lets opposite directions share a line; their projected top and bottom
    // then come out swapped.
    if (std::abs(dot(a.direction(), b.direction())) <= cosine20Degrees) return true;
    bottom = a.across(b.pointAt(b.start, b.bottom));
    top = a.across(b.pointAt(b.start, b.top));
    if (top < bottom) std::swap(top, bottom);
  }
  if (bottom == a.bottom) return false;
  /* The runs share a line if the middle of the taller one lies within the height of the other. */
  if (top - bottom < a.height()) {
    // With `a` from 0 to 10, the middle is 5: a `b` from 4 to 8 shares the line, one from 6 to 10
    // does not.
    const float middle = (a.top + a.bottom) / 2;
    return middle > top || middle < bottom;
  }
  const float middle = (top + bottom) / 2;
  return middle > a.top || middle < a.bottom;
}

float sizeOf(const PDTextRun& run) {
  const PDWordFontInfo* font = run.fontInfo;
  // A height of 12 with em 1000, ascent 900 and descent -300 gives 12 * 1000 / 1200 = 10.
  return font ? run.height() * font->em / (font->ascent - font->descent) : run.height();
}

bool haveSameFont(const PDTextRun& a, const PDTextRun& b) {
  return a.fontInfo == b.fontInfo || (a.fontInfo && b.fontInfo && a.fontInfo->isOfSameFont(*b.fontInfo));
}

uint32_t flagsBetween(const RunChain& chain, size_t a, size_t b) {
  const PDTextRun &run = chain.runs[a], &next = chain.runs[b];
  // After reordering, `a` may be the later run. For runs 2 and 5, the search covers 3, 4 and 5.
  const auto [first, last] = std::minmax(a, b);
  uint32_t flags = 0;
  if (std::any_of(&chain.runs[first] + 1, &chain.runs[last] + 1,
                  [](const PDTextRun& later) { return later.startsBlock; }))
    flags |= kSpaceBreak;
  if (run.ocTag != next.ocTag) flags |= kWordEnds;
  /* Text that stands for a picture outside all structure elements joins no word. */
  const auto isLoosePicture = [](const PDTextRun& any) {
    return any.isReplacement && !any.hasBox && !any.hasOwner();
  };
  if (isLoosePicture(run) || isLoosePicture(next)) flags |= kSpaceBreak;
  // Without a box, font and orientation say nothing about the place on the page, so only the flags
  // found so far count.
  if (!run.hasBox || !next.hasBox) return flags;
  if (!haveSameFont(run, next) || run.isRotated() != next.isRotated()) flags |= kWordEnds;
  if (run.orientation != next.orientation) flags |= kTurns;
  return flags;
}

bool isShadow(const RunChain& chain, const PDTextRunChar& character, const PDTextRunChar& next) {
  // Equal letters within one run, as in "ll", are true doubles.
  if (next.run == character.run || next.code != character.code) return false;
  /* Two narrow letters side by side are at least their own width apart. */
  const float tolerance = std::min(chain.runOf(character).height() / 8, character.advance / 2);
  return std::abs(next.position - character.position) <= tolerance;
}

bool isIdeographOrKana(char32_t code) {
  static constexpr std::pair<char32_t, char32_t> ranges[] = {
      {0x2E80, 0x2EF3}, {0x2F00, 0x2FD5}, {0x3000, 0x312F}, {0x3190, 0x319F}, {0x3220, 0x325F},
      {0x3280, 0x9FFF}, {0xF900, 0xFAFF}, {0xFF61, 0xFF9F}, {0xFFE0, 0xFFE5}, {0xFFE7, 0xFFEF}};
  // The lowest bound rejects Latin text before the search. Hangul syllables lie between the ranges
  // and give false.
  return code >= ranges[0].first &&
         std::ranges::any_of(ranges, [&](auto range) { return code >= range.first && code <= range.second; });
}

}  // namespace tovk
