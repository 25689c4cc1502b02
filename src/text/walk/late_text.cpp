#include "text/walk/late_text.h"

#include <algorithm>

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

}  // namespace

void LateText::add(size_t first) {
  const size_t run = places_.size();
  firstCharacters_.push_back(first);
  places_.push_back({run + 1, run});
  previousInBlock_.push_back(run);
  if (chain_.runs[run].block == 0) return;
  const auto [entry, isFirst] = blocks_.try_emplace(chain_.runs[run].block, Block{run});
  if (isFirst) return;
  Block& block = entry->second;
  const size_t previous = previousInBlock_[run] = std::exchange(block.last, run);
  if (previous + 1 < run || block.hasLateText) findPlace(run);
  block.hasLateText |= places_[run].wasMoved();
}

/* Whether the run that was drawn next leaves no gap. */
bool LateText::isContinued(size_t run) const {
  return run + 2 < places_.size() && follows(chain_.runs[run], chain_.runs[run + 1]);
}

/* Searches the block for a run that the late one follows or precedes. */
void LateText::findPlace(size_t run) {
  constexpr size_t mostSearched = 10'000'000; /* on the whole page, in case its file is hostile */
  PDTextRun& late = chain_.runs[run];
  if (follows(chain_.runs[run - 1], late)) {
    if (places_[run - 1].wasMoved()) places_[run].position = places_[run - 1].position;
    return;
  }

  const size_t previous = previousInBlock_[run];
  size_t behind = run; /* the run that the late one precedes */
  for (size_t other = previous; searched_++ < mostSearched; other = previousInBlock_[other]) {
    const PDTextRun& neighbor = chain_.runs[other];
    const bool isDropCap = isDropCapOf(late, neighbor);
    if (!isDropCap && follows(neighbor, late) && !isContinued(other)) {
      late.startsBlock = false;
      if (previousInBlock_[previous] == previous && isDropCapOf(neighbor, late))
        places_[other].position = run + 1; /* the drop cap goes to its paragraph */
      else
        places_[run].position = places_[other].position;
      return;
    }
    if (follows(late, neighbor) && !places_[other].wasMoved() && (other == 0 || !isContinued(other - 1))) {
      behind = other;
      if (!isDropCap) break; /* a drop cap precedes several lines, and goes to the first */
    }
    if (previousInBlock_[other] == other) break;
  }
  if (behind != run) {
    places_[run].position = behind;
    late.startsBlock = std::exchange(chain_.runs[behind].startsBlock, false);
  } else if (previous + 1 == run && places_[previous].wasMoved() && chain_.runs[previous].mcid == late.mcid) {
    places_[run].position = places_[previous].position; /* the next line of late text */
  }
}

void LateText::handOn(bool wiping) {
  RunChain drawn = std::exchange(chain_, {});
  firstCharacters_.push_back(drawn.chars.size());
  std::ranges::sort(places_);
  for (const Place& place : places_) {
    const size_t first = chain_.chars.size();
    chain_.runs.push_back(drawn.runs[place.drawn]);
    for (size_t at = firstCharacters_[place.drawn]; at < firstCharacters_[place.drawn + 1]; ++at)
      chain_.chars.emplace_back(drawn.chars[at]).run = static_cast<uint32_t>(chain_.runs.size() - 1);
    engine_.PDWordBuildAddRun(first);
  }
  drawn.clear(wiping);
}

}  // namespace tovk
