/* Tracks the printer's save levels, and so which definitions still exist. A definition lasts until the
 * `restore` of its level, so code that defines something keeps a SaveMark and uses the name only while
 * `holds(mark)` is true.
 *
 * Level 0 is the job. Pages and OPI objects open a level with their `save`. So does each body (the
 * procedure of a form, pattern or Type 3 glyph), since its definitions do not exist until it runs. */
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
    /* The objects defined in the printer at this level. Each map goes from an object's address to a
     * reference that keeps the object alive and the number n of its PostScript name /E<n>. The array is
     * indexed by the `secondForm` argument of FindObject. */
    std::array<HashMap<const TAVObject*, std::pair<CTAVContainer, int32_t>>, 2> numbers;
    Vector<std::pair<graphics::ColorSpaceRef, int32_t>> spaces;
  };

 public:
  SaveLevels() { PushScope(); }

  void PushScope();
  /* Never closes level 0. */
  void PopScope() noexcept;
  uint32_t depth() const { return static_cast<uint32_t>(levels_.size() - 1); }

  /* Returns the mark of the current level. */
  SaveMark mark() const { return {depth(), levels_.back().serial}; }
  /* Returns the mark of level 0, which holds for the whole job. */
  SaveMark jobMark() const { return {0, levels_[0].serial}; }
  bool holds(SaveMark mark) const {
    return mark.depth <= depth() && levels_[mark.depth].serial == mark.serial;
  }

  /* The cache of graphics objects defined in the printer as /E1, /E2 and so on. Find returns the number,
   * or 0 if the object is not defined; Add assigns a new number. Objects are matched by address, color
   * spaces also by value. `secondForm` selects a function's dictionary instead of its procedure. */
  int32_t FindObject(const TAVObject& object, bool secondForm = false) const;
  int32_t AddObject(CTAVContainer object, bool secondForm = false);
  int32_t FindColorSpace(const graphics::ColorSpace& space) const;
  int32_t AddColorSpace(graphics::ColorSpaceRef space);

  /* Hides the levels deeper than `depth` for this object's lifetime. Used for a definition that a body
   * needs, but that is placed in the output before all bodies that are still being written. */
  class Hidden : NotCopied {
   public:
    Hidden(SaveLevels& levels, uint32_t depth);
    ~Hidden();

   private:
    SaveLevels& levels_;
    Vector<Level> hidden_;
  };

 private:
  Vector<Level> levels_;
  uint64_t lastSerial_ = 0;
  int32_t lastNumber_ = 0;
};

/* Opens a save level, and closes it on destruction. */
class IDcacheSaver : NotCopied {
 public:
  explicit IDcacheSaver(SaveLevels& levels) : levels_(levels) { levels.PushScope(); }
  ~IDcacheSaver() { levels_.PopScope(); }

 private:
  SaveLevels& levels_;
};

}  // namespace tovk
