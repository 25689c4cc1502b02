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

}  // namespace

void LateText::add(size_t first) {
  const size_t run = places_.size();
  firstCharacters_.push_back(first);
  places_.push_back({run + 1, run});
  previousInBlock_.push_back(run);
  const uint64_t block = chain_.runs[run].block;
  if (block == 0) return;
  const auto [last, isFirst] = lastInBlock_.try_emplace(block, run);
  if (isFirst) return;
  const size_t previous = previousInBlock_[run] = std::exchange(last->second, run);
  if (previous + 1 < run || places_[previous].isLate()) findPlace(run);
}

/* Whether the run that was drawn next leaves no gap. */
bool LateText::isContinued(size_t run) const {
  return run + 2 < places_.size() && follows(chain_.runs[run], chain_.runs[run + 1]);
}

/* Searches the block for a run that the late one follows or precedes. What goes on where the text drawn
 * before it ends stays with that, and so does late text without a neighbor, which may be on the next line. */
void LateText::findPlace(size_t run) {
  constexpr size_t mostSearched = 10'000'000; /* on the whole page, in case its file is hostile */
  constexpr float leastDropCap = 1.75f; /* in heights of the other text; a letter with an exponent has less */
  PDTextRun& late = chain_.runs[run];
  const size_t previous = previousInBlock_[run];
  size_t other = previous;
  const bool goesOn = follows(chain_.runs[run - 1], late);
  while (!goesOn && searched_++ < mostSearched) {
    PDTextRun& neighbor = chain_.runs[other];
    if (follows(neighbor, late) && !isContinued(other)) {
      /* A drop cap is drawn before all other text. It goes to its paragraph. */
      const bool isInitial =
          previousInBlock_[previous] == previous && neighbor.height() > leastDropCap * late.height();
      if (isInitial)
        places_[other].position = run + 1;
      else
        places_[run].position = places_[other].position;
      late.startsBlock = false;
      return;
    }
    if (follows(late, neighbor) && !places_[other].isLate() && (other == 0 || !isContinued(other - 1))) {
      places_[run].position = other;
      late.startsBlock = std::exchange(neighbor.startsBlock, false);
      return;
    }
    if (previousInBlock_[other] == other) break;
    other = previousInBlock_[other];
  }
  if (places_[run - 1].isLate() && (goesOn || previous + 1 == run))
    places_[run].position = places_[run - 1].position;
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
