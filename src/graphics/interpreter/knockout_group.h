/* Marks that count as one under transparency: the fill and stroke of a path or glyph, or the glyphs of a text
 * object. They keep their own alpha, blend mode and soft mask inside the group, which is itself opaque. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

class KnockoutGroup {
 public:
  /* `bounds` are in user space. */
  KnockoutGroup(IPMachine& machine, const graphics::Rect& bounds, bool knockout) : machine_(machine) {
    begin(machine, bounds, knockout);
  }
  ~KnockoutGroup() { end(machine_); }
  KnockoutGroup(const KnockoutGroup&) = delete;
  KnockoutGroup& operator=(const KnockoutGroup&) = delete;

  static void begin(IPMachine& machine, const graphics::Rect& bounds, bool knockout);
  /* The port's state is again as it was at `begin`. */
  static void end(IPMachine& machine);

 private:
  IPMachine& machine_;
};

}  // namespace tovk
