/* Replays the display list of a pattern cell or a soft mask into pixels, and limits the work spent on
 * that. */
#pragma once

#include "platform/graphics/limits.h"
#include "platform/graphics/ports/display_list.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk::graphics {

/* Draws a display list on a new surface, one level of nesting below the target. */
class Replayer {
 public:
  Replayer(Surface surface, const ShaderTarget& target)
      : port_(TAVMake<RasterPort>(std::move(surface), target.depth + 1, target.replays)) {
    port_->setColorOptions(target.options);
  }
  RasterPort& port() { return *port_; }
  void play(const DisplayListPort& list, const Matrix& matrix) {
    port_->GSave();
    port_->SetMatrix(matrix);
    list.PlayDisplayList(*port_);
    port_->GRestore();
  }
  Surface take() { return port_->takeSurface(); }

 private:
  TAVRef<RasterPort> port_;
};

/* Deducts from the budget `target.replays` the cost of replaying `calls` display list calls on a new
 * surface that covers `area`. Returns false when the budget is used up or the nesting is too deep. Without
 * a budget, nested patterns would take exponential time. The surface's pixels cost nothing at depth 0, and
 * more with each level of nesting. */
inline bool mayReplay(const ShaderTarget& target, int64_t calls, const IntRect& area) {
  constexpr int64_t pixelsPerCall = 128;
  if (target.depth >= limits::replayDepth || !target.replays) return false;
  const int64_t pixels = int64_t{area.width()} * area.height();
  if (*target.replays >= 0) *target.replays -= calls + pixels / pixelsPerCall * target.depth;
  return *target.replays >= 0;
}

}  // namespace tovk::graphics
