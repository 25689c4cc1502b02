/* Fills the current clip with a shading. */
#include "printing/port/color/color_setting.h"
#include "printing/port/color/color_spaces.h"
#include "printing/port/print_port.h"
#include "printing/port/shadings/emulation.h"

namespace tovk {
namespace {

using graphics::Shading;

/* Whether the shading is axial with an axis of zero length, which PostScript rejects. */
bool IsDegenerateAxialShading(const Shading& shading) {
  // The type is checked before the cast, and the end points are compared exactly: an axis of tiny
  // but nonzero length does not count.
  if (shading.type != graphics::Paint::axialShading) return false;
  const auto& axis = static_cast<const graphics::AxialShading&>(shading).axis;
  return axis.start.x == axis.end.x && axis.start.y == axis.end.y;
}

/* Whether the shading is radial or a mesh, and has coordinates so large that a printer would overflow or
 * never finish. */
bool hasHugeCoordinates(const Shading& shading) {
  if (const auto* mesh = dynamic_cast<const graphics::MeshShading*>(&shading)) {
    constexpr float largestInMesh = 5e7;
    const graphics::Interval x = mesh->source.x, y = mesh->source.y;
    // One far edge is enough: x from -6e7 to 10 gives 6e7, which exceeds the limit of 5e7.
    return std::max({std::fabs(x.low), std::fabs(x.high), std::fabs(y.low), std::fabs(y.high)}) >
           largestInMesh;
  }
  constexpr double largest = 1e9;
  if (shading.type != graphics::Paint::radialShading) return false;
  const auto& circles = static_cast<const graphics::RadialShading&>(shading).circles;
  // The centers are measured by their distance from the origin of the shading's own space, before
  // any matrix is applied.
  return std::max({length(circles.start), length(circles.end), circles.startRadius, circles.endRadius}) >
         largest;
}

/* Emulates the shading. User space must equal the shading's coordinate space. Changes the current color
 * and the clip. */
void WriteShadingLevel2(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use) {
  // Both rectangles are in user space here, so they can be intersected directly. A shading without
  // a box is limited by the visible area alone.
  const graphics::Rect area = visibleArea(port) & shading.parts.box.value_or(unboundedRect);
  if (area.empty()) return;
  port.out.print("%F %F %F %F rectclip\n", area.x0, area.y0, area.width(), area.height());
  const bool hasRamp =
      shading.type == graphics::Paint::axialShading || shading.type == graphics::Paint::radialShading;
  // An axial shading of zero length still takes the ramp. Function shadings, meshes and radial
  // shadings with huge circles are painted as pictures.
  if (hasRamp && !hasHugeCoordinates(shading))
    paintFromRamp(port, shading, use, area);
  else
    paintAsPicture(port, shading, use, area);
}

}  // namespace

graphics::Rect visibleArea(const PDPSPrintPortImpl& port) {
  // The clip is limited before it is mapped back to user space, so that an unbounded clip yields
  // finite numbers. An empty clip returns an empty rectangle without being mapped.
  constexpr graphics::Rect largestSheet = {-16384, -16384, 16384, 16384};
  const graphics::Rect box = port.written().clipBox & largestSheet;
  return box.empty() ? graphics::Rect{} : unmapBounds(box, port.state().matrix);
}

bool isEmulated(const PDPSPrintPortImpl& port, const Shading& shading) {
  return port.out.level() < 3 || IsDegenerateAxialShading(shading) || hasHugeCoordinates(shading);
}

void paintShading(PDPSPrintPortImpl& port, const Shading& shading, ShadingUse use) {
  // A matrix without an inverse is refused here because the emulation has to map the clip back
  // into the shading's space.
  if (port.written().colorForbidden || shading.space->marksNothing() || !shading.parts.matrix.inverse())
    return;
  // `Concat` calls `writePath`, so the old path is dropped before the matrix changes.
  port.NewPath();
  // The returns below all leave through the destructor of `saved`, which ends the scope of the
  // matrix, clip and color changes.
  const SavedPortState saved(port);
  if (shading.parts.matrix != graphics::Matrix{}) port.Concat(shading.parts.matrix);
  if (!port.canMark()) return;
  prepareColorsOf(port, shading.space.get());
  if (isEmulated(port, shading)) return WriteShadingLevel2(port, shading, use);
  WriteShadingOrRef(port, shading, use);
  // Without host-based separation a single dictionary is on the operand stack, and `sh` consumes
  // it.
  if (!port.job.plates.onHost()) return port.out.print("sh\n");
  const PlateStates states = PlateStatesForColorSpace(port, *shading.space);
  forEachPlate(port.job, [&](size_t plate) {
    // The dictionary was pushed for an untouched plate too, so it must be popped there; otherwise
    // it would stay on the operand stack.
    port.out.print(plateStatusOf(states[plate], port) == PlateStatus::untouched ? "pop\n" : "sh\n");
  });
}

void PDPSPrintPortImpl::ShadingFill(graphics::PaintRef paint) {
  // Null and paints of other types are ignored. The type test is also what justifies the cast.
  if (isShading(paint))
    guarded([&] { paintShading(*this, static_cast<const Shading&>(*paint), ShadingUse::fill); });
}

}  // namespace tovk
