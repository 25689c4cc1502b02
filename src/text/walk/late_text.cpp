#include "text/walk/late_text.h"

#include <algorithm>
#include <tuple>

namespace tovk {
namespace {

/* Whether `next` begins where `run` ends, on the same line or as its index or exponent. */
bool follows(const PDTextRun& run, const PDTextRun& next) {
  const auto [smaller, larger] = std::minmax({run.height(), next.height()});
  return run.hasBox && next.hasBox && run.hasDirectionOf(next) &&
         std::min(run.top, next.top) - std::max(run.bottom, next.bottom) >= smaller / 4 &&
         std::abs(next.start - run.end) < larger / 8;
}

/* Whether `initial` is as high as some lines of `text`. A letter with an exponent is not. */
bool isDropCapOf(const PDTextRun& initial, const PDTextRun& text) {
  return initial.height() > 1.75f * text.height();
}

/* Whether the two belong to the same link or the like. Where it has a background, each of its lines has a
 * marked-content sequence of its own. The numbers alone are compared on purpose: browsers draw each
 * transparent text as a form, which counts its sequences anew, and such texts often go together. */
bool areOfSameText(const PDTextRun& a, const PDTextRun& b) {
  return a.mcid == b.mcid || (a.element == b.element && a.element != a.block);
}

/* Whether `next` lies above `run`, or further left on its line. */
bool goesBack(const PDTextRun& run, const PDTextRun& next) {
  return next.baseline > run.top || (next.baseline > run.bottom && next.start < run.end);
}

/* Whether the gap behind `run` is no wider than the padding of a button within a sentence. */
bool isPadding(float gap, const PDTextRun& run) { return gap > -run.height() / 8 && gap < run.height(); }

}  // namespace

void LateText::add(size_t first) {
  const size_t run = chain_.runs.size() - 1;
  const uint64_t block = chain_.runs[run].block;
  hasRightToLeft_ |= std::any_of(chain_.chars.begin() + first, chain_.chars.end(),
                                 [](const PDTextRunChar& c) { return c.is(kCharHebrew | kCharArabic); });
  if (run > 0 && chain_.runs[run - 1].block == block && follows(chain_.runs[run - 1], chain_.runs[run])) {
    phrases_.back().lastRun = run;
    return;
  }
  findPlace();
  const size_t phrase = phrases_.size();
  phrases_.push_back({run + 1, run, run, run, first, phrase});
  if (block == 0) return;
  const auto [last, isFirst] = lastInBlock_.try_emplace(block, phrase);
  if (!isFirst) phrases_[phrase].previous = std::exchange(last->second, phrase);
}

/* Finds the place of the last phrase in its block. */
void LateText::findPlace() {
  const size_t index = phrases_.size() - 1;
  if (phrases_.empty() || phrases_[index].previous == index) return;
  Phrase& late = phrases_[index];
  const Phrase &previous = phrases_[late.previous], &drawnBefore = phrases_[index - 1];
  PDTextRun& start = chain_.runs[late.firstRun];
  const PDTextRun& last = chain_.runs[drawnBefore.lastRun];
  late.followsLateText = previous.followsLateText || previous.wasMoved();
  if (follows(last, start)) {
    if (drawnBefore.wasMoved()) late.moveBehind(drawnBefore);
    return;
  }

  /* In the last paragraph of a page or box, and where all text is in one block, late text is drawn right
   * after other text of its block. Formulas and tables are drawn back and forth too, so such text must fit
   * in well. */
  const bool isNextDrawn = late.previous + 1 == index && !late.followsLateText;
  const bool goesOn = !goesBack(last, start);
  if (isNextDrawn && (last.isInSequenceOf(start) || (hasRightToLeft_ && goesOn))) return;

  const Neighbors found = findNeighbors(isNextDrawn, !isNextDrawn || !(goesOn || hasRightToLeft_));
  if (found.before) {
    /* A drop cap is drawn too early, but the text beside it in its place. */
    const bool isInPlace = isNextDrawn ? goesOn : previous.previous == late.previous;
    start.startsBlock = false;
    if (isInPlace && isBesideDropCap(*found.before))
      found.before->position = late.position; /* the drop cap goes to its paragraph */
    else
      late.moveBehind(*found.before);
  } else if (found.after) {
    moveBefore(*found.after);
  } else if (late.previous + 1 == index && previous.wasMoved() && !found.setApart &&
             (last.baseline == start.baseline || areOfSameText(last, start))) {
    /* The next line of late text, or "wide" in "25 m² wide", where the "²" is drawn last. */
    late.position = previous.position;
  }
}

/* Searches the block of the last phrase backwards. `mayPrecede`: the phrase may also belong before another.
 */
LateText::Neighbors LateText::findNeighbors(bool isNextDrawn, bool mayPrecede) {
  constexpr size_t mostSearched = 10'000'000; /* on the whole page, in case its file is hostile */
  const Phrase& late = phrases_.back();
  const PDTextRun &start = chain_.runs[late.firstRun], &end = chain_.runs[late.lastRun],
                  &last = chain_.runs[late.firstRun - 1];
  Neighbors found;
  for (size_t other = late.previous; searched_++ < mostSearched; other = phrases_[other].previous) {
    Phrase& neighbor = phrases_[other];
    const PDTextRun& neighborStart = chain_.runs[neighbor.firstRun];
    const bool isDropCap = isDropCapOf(end, neighborStart);
    if (!isDropCap && belongsBehind(neighbor, isNextDrawn)) return {.before = &neighbor};
    if (mayPrecede && follows(end, neighborStart) && !neighbor.wasMoved()) {
      found.after = &neighbor;
      if (!isDropCap) return found; /* a drop cap precedes several lines, and goes to the first */
    }
    const float gap = neighborStart.start - last.end;
    found.setApart |=
        follows(last, neighborStart) ||
        (last.baseline == neighborStart.baseline && gap > 0 &&
         (last.baseline == start.baseline ? neighborStart.start < start.start : isPadding(gap, last)));
    if (neighbor.previous == other) return found;
  }
  return {.setApart = true};
}

/* Whether the last phrase is the first line beside the drop cap `initial`, which reaches further down. Behind
 * a large price or title, "/month" is on its baseline, and raised text ("99", "TM") is short and alone. */
bool LateText::isBesideDropCap(const Phrase& initial) const {
  const Phrase& phrase = phrases_.back();
  const PDTextRun &letter = chain_.runs[initial.lastRun], &text = chain_.runs[phrase.firstRun],
                  &end = chain_.runs[phrase.lastRun], &next = chain_.runs.back();
  if (!isDropCapOf(letter, text) || text.bottom <= letter.baseline) return false;
  const bool isAlone =
      &next == &end || next.block != text.block || next.top <= letter.baseline || next.baseline > text.top;
  return !isAlone ||
         end.end - text.start > std::max(letter.end - chain_.runs[initial.firstRun].start, 2 * text.height());
}

/* Moves the last phrase before `successor`, with the lines above it that belong to the same late text. */
void LateText::moveBefore(const Phrase& successor) {
  size_t first = phrases_.size() - 1;
  const auto hasLineAbove = [&] {
    if (phrases_[first].previous + 1 != first || phrases_[first - 1].wasMoved()) return false;
    const PDTextRun &above = chain_.runs[phrases_[first - 1].lastRun],
                    &line = chain_.runs[phrases_[first].firstRun];
    return areOfSameText(above, line) && !goesBack(above, line);
  };
  while (hasLineAbove()) phrases_[first--].position = successor.firstRun;
  phrases_[first].position = successor.firstRun;
  chain_.runs[phrases_[first].firstRun].startsBlock =
      std::exchange(chain_.runs[successor.firstRun].startsBlock, false);
}

/* Whether the last phrase continues `neighbor`, or fills a gap in its line, as a padded button does. Text
 * that was drawn next in its block must do the latter, or be raised. */
bool LateText::belongsBehind(const Phrase& neighbor, bool isNextDrawn) const {
  const PDTextRun &run = chain_.runs[neighbor.lastRun], &next = chain_.runs[neighbor.lastRun + 1],
                  &start = chain_.runs[phrases_.back().firstRun], &end = chain_.runs[phrases_.back().lastRun];
  const bool isBehind = follows(run, start);
  if (isBehind && !isNextDrawn) return true;
  if (neighbor.wasMoved()) return false;
  const bool isRaised = end.height() < run.height() && end.baseline > run.baseline; /* the cents of a price */
  if (isBehind && isRaised) return true;
  const bool isOnLine = isBehind || std::abs(start.baseline - run.baseline) < run.height() / 8;
  return isOnLine && next.baseline == run.baseline && &next != &start &&
         isPadding(start.start - run.end, run) && isPadding(next.start - end.end, run);
}

void LateText::handOn(bool wiping) {
  findPlace();
  RunChain drawn = std::exchange(chain_, {});
  std::ranges::sort(phrases_, {}, [](const Phrase& phrase) {
    return std::tuple(phrase.position, phrase.order, phrase.firstRun);
  });
  for (const Phrase& phrase : phrases_) {
    size_t at = phrase.firstCharacter;
    for (size_t run = phrase.firstRun; run <= phrase.lastRun; ++run) {
      const size_t first = chain_.chars.size();
      chain_.runs.push_back(drawn.runs[run]);
      for (; at < drawn.chars.size() && drawn.chars[at].run == run; ++at)
        chain_.chars.emplace_back(drawn.chars[at]).run = static_cast<uint32_t>(chain_.runs.size() - 1);
      engine_.PDWordBuildAddRun(first);
    }
  }
  drawn.clear(wiping);
}

}  // namespace tovk
