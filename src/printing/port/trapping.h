/* Trapping hints. A device that traps cannot see the objects that were flattened into a picture, so a simple
 * replay of them goes before it. Other devices skip that. */
#pragma once

#include <functional>

#include "platform/graphics/ports/flattener.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Has the flattener record those objects with each picture. */
class CQNBFlattenerEvents final : public graphics::FlattenerEvents {
 public:
  explicit CQNBFlattenerEvents(PDPSPrintPortImpl& port) : port_(port) {}
  TAVRef<graphics::DisplayListPort> NewTrappingDataPort(int state, graphics::Paint& picture) override;

 private:
  PDPSPrintPortImpl& port_;
};

/* Calls `paint`, between the hints for `picture` if it has any. `picture` is the port's color. */
void withTrappingHints(PDPSPrintPortImpl& port, const graphics::Paint& picture,
                       const std::function<void()>& paint);

}  // namespace tovk
