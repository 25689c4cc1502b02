/* What the printer knows at each moment. A definition lasts until the `restore` of the level in which it was
 * made, so whoever defines something keeps a SaveMark, and refers to it by name only while that mark holds.
 *
 * Level 0 is the job's. Pages and OPI objects open levels with their `save`. So does each body, since what it
 * defines does not exist before it runs. */
#pragma once

#include "platform/graphics/color_space.h"
#include "support/memory.h"

namespace tovk {

/* Identifies the save level of a definition. A default-constructed mark never holds. */
struct SaveMark {
  uint32_t depth = 0;
  uint64_t serial = 0;
};

class SaveLevels {
  struct Level {
    uint64_t serial;
    std::array<HashMap<const TAVObject*, std::pair<CTAVContainer, int32_t>>, 2> numbers; /* by form */
    Vector<std::pair<graphics::ColorSpaceRef, int32_t>> spaces;
  };

 public:
  SaveLevels() { PushScope(); }

  void PushScope();
  /* Never closes level 0. */
  void PopScope() noexcept;
  uint32_t depth() const { return static_cast<uint32_t>(levels_.size() - 1); }

  /* For something that is being defined now. */
  SaveMark mark() const { return {depth(), levels_.back().serial}; }
  /* For something that no `restore` of the job takes away. */
  SaveMark jobMark() const { return {0, levels_[0].serial}; }
  bool holds(SaveMark mark) const {
    return mark.depth <= depth() && levels_[mark.depth].serial == mark.serial;
  }

  /* Objects of the graphics manager that are defined as /E1, /E2 and so on. Finding returns 0 for one that is
   * not. An object is found by its address, and a color space also by its contents. A function
   * has a second form, its dictionary. */
  int32_t FindObject(const TAVObject& object, bool secondForm = false) const;
  int32_t AddObject(CTAVContainer object, bool secondForm = false);
  int32_t FindColorSpace(const graphics::ColorSpace& space) const;
  int32_t AddColorSpace(graphics::ColorSpaceRef space);

  /* While it lives, the levels above `depth` are hidden: for PostScript that is written ahead of their
   * bodies. */
  class Hidden {
   public:
    Hidden(SaveLevels& levels, uint32_t depth);
    ~Hidden();
    Hidden(const Hidden&) = delete;
    Hidden& operator=(const Hidden&) = delete;

   private:
    SaveLevels& levels_;
    Vector<Level> hidden_;
  };

 private:
  Vector<Level> levels_;
  uint64_t lastSerial_ = 0;
  int32_t lastNumber_ = 0;
};

using IDcache = SaveLevels;

/* Opens a save level, and closes it on destruction. */
class IDcacheSaver {
 public:
  explicit IDcacheSaver(SaveLevels& levels) : levels_(levels) { levels.PushScope(); }
  ~IDcacheSaver() { levels_.PopScope(); }
  IDcacheSaver(const IDcacheSaver&) = delete;
  IDcacheSaver& operator=(const IDcacheSaver&) = delete;

 private:
  SaveLevels& levels_;
};

}  // namespace tovk
