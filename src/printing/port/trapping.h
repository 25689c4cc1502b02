/* Trapping hints. A trapping device cannot see the objects that were flattened into an image, so a
 * simplified copy of them is written before the image. Other devices skip it. */
#pragma once

#include <functional>

#include "platform/graphics/ports/flattener.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Makes the flattener record the original objects with each image it produces. */
class CQNBFlattenerEvents final : public graphics::FlattenerEvents {
 public:
  explicit CQNBFlattenerEvents(PDPSPrintPortImpl& port) : port_(port) {}
  TAVRef<graphics::DisplayListPort> NewTrappingDataPort(int state, graphics::Paint& picture) override;

 private:
  PDPSPrintPortImpl& port_;
};

/* Calls `paint`. If `picture` has trapping hints, they are written around that call. `picture` must be the
 * port's current color. */
void withTrappingHints(PDPSPrintPortImpl& port, const graphics::Paint& picture,
                       const std::function<void()>& paint);

}  // namespace tovk
