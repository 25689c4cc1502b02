/* Replays the display list of a pattern cell or a soft mask into pixels, and limits the work spent on
 * that. */
#pragma once

#include "platform/graphics/limits.h"
#include "platform/graphics/ports/display_list.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk::graphics {

/* Draws a display list on a new surface, one level of nesting below the target, which must outlive this. */
class Replayer {
 public:
  Replayer(Surface surface, const ShaderTarget& target)
      : target_(target), port_(TAVMake<RasterPort>(std::move(surface), target.depth + 1, target.budget)) {
    port_->setColorOptions(target.options);
  }
  RasterPort& port() { return *port_; }
  void play(const DisplayListPort& list, const Matrix& matrix) {
    port_->GSave();
    port_->SetMatrix(matrix);
    list.PlayDisplayList(*port_);
    port_->GRestore();
  }
  /* Returns what was drawn. Running into a limit is reported to the target. Raises an error that has nothing
   * to do with the file's contents, such as lack of memory: the incomplete picture must not be cached. */
  Surface take() {
    const int32_t error = port_->GetTAVError().GetID();
    if (error == err::tooComplex)
      target_.reportError(error);
    else if (error)
      require(isDamage(error), error);
    return port_->takeSurface();
  }

 private:
  const ShaderTarget& target_;
  const TAVRef<RasterPort> port_;
};

/* Deducts from the target's budget the cost of replaying `calls` display list calls on a new surface that
 * covers `area`. Reports an error and returns false when the budget is used up or the nesting is too deep.
 * Without a budget, nested patterns would take exponential time. The surface's pixels cost nothing at depth
 * 0, and more with each level of nesting. */
inline bool mayReplay(const ShaderTarget& target, int64_t calls, const IntRect& area) {
  constexpr int64_t pixelsPerCall = 128;
  if (!target.budget) return false;
  int64_t& left = target.budget->replays;
  const int64_t pixels = int64_t{area.width()} * area.height();
  if (left >= 0) left -= calls + pixels / pixelsPerCall * target.depth;
  if (left >= 0 && target.depth < limits::replayDepth) return true;
  target.reportError(err::tooComplex);
  return false;
}

}  // namespace tovk::graphics
