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

}  // namespace tovk
