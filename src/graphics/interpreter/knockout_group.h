/* A group for marks that composite as one object: the fill and stroke of a path or glyph, or the glyphs of
 * a text object. The marks keep their alpha, blend mode and soft mask; the group itself is composited
 * opaquely. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

class KnockoutGroup : NotCopied {
 public:
  /* `bounds` are in user space. */
  KnockoutGroup(IPMachine& machine, const graphics::Rect& bounds, bool knockout) : machine_(machine) {
    begin(machine, bounds, knockout);
  }
  ~KnockoutGroup() { end(machine_); }

  static void begin(IPMachine& machine, const graphics::Rect& bounds, bool knockout);
  /* Ends the group and restores the port's state to what it was at `begin`. */
  static void end(IPMachine& machine);

 private:
  IPMachine& machine_;
};

/* The group for the fill and the stroke of one path or glyph, so that the fill does not show through the
 * stroke. If both have the same alpha, they are painted opaquely, and the group has their alpha, blend mode
 * and soft mask. Otherwise it is a knockout group, which is much slower. */
class FillAndStrokeGroup : NotCopied {
 public:
  FillAndStrokeGroup(IPMachine& machine, const graphics::Rect& bounds);
  ~FillAndStrokeGroup();

 private:
  IPMachine& machine_;
  std::optional<SavedState> opaque_; /* set unless it is a knockout group */
};

}  // namespace tovk
