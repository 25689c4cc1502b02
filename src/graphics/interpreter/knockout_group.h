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

/* A group whose marks are painted opaquely. The group has the alpha of fills, the blend mode and the soft
 * mask instead. */
class OpaqueGroup : NotCopied {
 public:
  OpaqueGroup(IPMachine& machine, const graphics::Rect& bounds);
  ~OpaqueGroup() { machine_.port().EndTransparencyGroup(); }

 private:
  IPMachine& machine_;
  const SavedState state_;
};

/* The group for the fill and the stroke of one path or glyph, so that the fill does not show through the
 * stroke. Unless both have the same alpha, it is a knockout group, which is much slower. */
class FillAndStrokeGroup : NotCopied {
 public:
  FillAndStrokeGroup(IPMachine& machine, const graphics::Rect& bounds);
  ~FillAndStrokeGroup();

 private:
  IPMachine& machine_;
  std::optional<OpaqueGroup> opaque_; /* set unless it is a knockout group */
};

}  // namespace tovk
