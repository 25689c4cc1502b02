/* A shading over all of the clip. */
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/print_port.h"
#include "printing/port/shadings/shadings.h"

namespace tovk {

using graphics::Shading;

graphics::Rect visibleArea(const PDPSPrintPortImpl& port) {
  constexpr graphics::Rect largestSheet = {-16384, -16384, 16384, 16384};
  const graphics::Rect box = port.written().clipBox & largestSheet;
  return box.empty() ? graphics::Rect{} : unmapBounds(box, port.state().matrix);
}

/* PostScript refuses an axis of no length. */
bool isEmulated(const PDPSPrintPortImpl& port, const Shading& shading) {
  if (port.out.level() < 3) return true;
  if (shading.type != graphics::Paint::axialShading) return false;
  const auto& axis = static_cast<const graphics::AxialShading&>(shading).axis;
  return axis.start.x == axis.end.x && axis.start.y == axis.end.y;
}

void paintShading(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use) {
  if (port.written().colorForbidden || shading.space->marksNothing() || !shading.parts.matrix.inverse())
    return;
  port.NewPath();
  const SavedPortState saved(port);
  if (shading.parts.matrix != graphics::Matrix{}) port.Concat(shading.parts.matrix);
  if (!port.canMark()) return;
  prepareColorsOf(port, shading.space.get());
  if (isEmulated(port, shading)) return WriteShadingLevel2(port, shading, use);
  WriteShadingOrRef(port, shading, use);
  if (!port.job.plates.onHost()) return port.out.print("sh\n");
  const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
  forEachPlate(port.job, [&](size_t plate) {
    port.out.print(plateStatusOf(states[plate], port) == PlateStatus::untouched ? "pop\n" : "sh\n");
  });
}

void PDPSPrintPortImpl::ShadingFill(graphics::PaintRef paint) {
  if (isShading(paint))
    guarded([&] { paintShading(*this, static_cast<const Shading&>(*paint), ShadingUse::fill); });
}

}  // namespace tovk
