/*
 * Keeps a stack of save levels, each with the graphics objects defined in the printer at that
 * level. Closing a level forgets its definitions, and lookups search the open levels from the
 * outermost inward.
 */
#include "printing/job/save_levels.h"

#include <iterator>

namespace tovk {

// Each level gets a new serial, so a mark {1, 2} no longer holds once level 1 is closed and opened
// again with serial 3.
void SaveLevels::PushScope() { levels_.push_back({++lastSerial_}); }

void SaveLevels::PopScope() noexcept {
  if (levels_.size() > 1) levels_.pop_back();
}

int32_t SaveLevels::FindObject(const TAVObject& object, bool secondForm) const {
  for (const Level& level : levels_)
    if (const auto found = level.numbers[secondForm].find(&object); found != level.numbers[secondForm].end())
      return found->second.second;
  return 0;
}

int32_t SaveLevels::AddObject(CTAVContainer object, bool secondForm) {
  levels_.back().numbers[secondForm][object.get()] = {object, ++lastNumber_};
  return lastNumber_;
}

int32_t SaveLevels::FindColorSpace(const graphics::ColorSpace& space) const {
  if (const int32_t number = FindObject(space)) return number;
  for (const Level& level : levels_)
    for (const auto& [known, number] : level.spaces)
      if (ColorSpaceEqual(*known, space)) return number;
  return 0;
}

int32_t SaveLevels::AddColorSpace(graphics::ColorSpaceRef space) {
  constexpr size_t mostCompared = 256; /* avoids quadratic time on a page with very many color spaces */
  const int32_t number = AddObject(space);
  // A color space beyond the limit is still found by address, but not by value.
  if (levels_.back().spaces.size() < mostCompared)
    levels_.back().spaces.emplace_back(std::move(space), number);
  return number;
}

SaveLevels::Hidden::Hidden(SaveLevels& levels, uint32_t depth) : levels_(levels) {
  Vector<Level>& all = levels.levels_;
  // Levels 0 to `depth` stay. With a depth of 1 and four levels, levels 2 and 3 are hidden.
  const auto first = all.begin() + std::min(depth, levels.depth()) + 1;
  hidden_.assign(std::make_move_iterator(first), std::make_move_iterator(all.end()));
  all.erase(first, all.end());
}

/* `push_back` cannot throw here: the vector kept its capacity when the levels were hidden. */
SaveLevels::Hidden::~Hidden() {
  for (Level& level : hidden_) levels_.levels_.push_back(std::move(level));
}

}  // namespace tovk
