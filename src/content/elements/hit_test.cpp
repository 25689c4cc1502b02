#include "content/elements/hit_test.h"

#include "platform/graphics/raster/stroke.h"

namespace tovk {
namespace {

using graphics::Point;
using graphics::Polygons;
using graphics::Rect;

/* How far a flattened curve may deviate from the true one, in cells of the grid (see cellsPerUnit). */
constexpr double flatteningTolerance = 0.1;

/* Paths are tested on a grid. Returns its cells per unit of user space: 16, or fewer if needed to keep the
 * corners of `rect` within 16,383 cells of the origin. */
double cellsPerUnit(const Rect& rect) {
  const double extent = std::max({rect.x1, rect.y1, -rect.x0, -rect.y0});
  double scale = 16;
  while (scale > 0.25 && extent >= 16384 / scale - 1) scale /= 2;
  return scale;
}

/* Whether the segment passes through the inside of the box. */
bool crosses(Point from, Point to, const Rect& box) {
  double enters = 0, leaves = 1;
  const auto cut = [&](double start, double step, double low, double high) {
    if (step == 0) return start > low && start < high;
    enters = std::max(enters, std::min((low - start) / step, (high - start) / step));
    leaves = std::min(leaves, std::max((low - start) / step, (high - start) / step));
    return enters < leaves;
  };
  return cut(from.x, to.x - from.x, box.x0, box.x1) && cut(from.y, to.y - from.y, box.y0, box.y1);
}

enum class FillRule { nonzero, evenOdd };

/* Whether the filled polygons overlap the box. If no edge crosses the box, the winding number of the box's
 * center decides. */
bool touches(const Polygons& polygons, FillRule rule, const Rect& box) {
  const Point center = {(box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2};
  int winding = 0;
  size_t first = 0;
  for (const Polygons::Chain& chain : polygons.chains) {
    for (size_t i = first; i < chain.end; ++i) {
      const Point from = polygons.points[i], to = polygons.points[i + 1 < chain.end ? i + 1 : first];
      if (crosses(from, to, box)) return true;
      const bool upward = from.y <= center.y;
      if (upward != (to.y <= center.y) && upward == (cross(to - from, center - from) > 0))
        winding += upward ? 1 : -1;
    }
    first = chain.end;
  }
  return rule == FillRule::nonzero ? winding != 0 : winding % 2 != 0;
}

graphics::LineStyle lineStyleOf(const GStateRef& state) {
  graphics::LineStyle style;
  if (!state) return style;
  const auto known = [](int32_t value) { return value >= 0 && value <= 2 ? value : 0; };
  style.width = std::fabs(BXFixedToDouble(state->lineWidth));
  style.miterLimit = BXFixedToDouble(state->miterLimit);
  style.cap = static_cast<graphics::LineCap>(known(state->lineCap));
  style.join = static_cast<graphics::LineJoin>(known(state->lineJoin));
  style.phase = BXFixedToDouble(state->dash.phase);
  for (BXFixed length : state->dashLengths()) style.dashes.push_back(BXFixedToDouble(length));
  return style;
}

/* Converts `rect` to grid cells. A zero width or height is widened by one cell on each side. */
Rect cellsOf(const Rect& rect, double scale) {
  const auto cell = [&](double value) { return std::floor(value * scale + 0.5); };
  Rect box = {cell(rect.x0), cell(rect.y0), cell(rect.x1), cell(rect.y1)};
  if (box.x0 == box.x1) box = {box.x0 - 1, box.y0, box.x1 + 1, box.y1};
  if (box.y0 == box.y1) box = {box.x0, box.y0 - 1, box.x1, box.y1 + 1};
  return box;
}

/* Whether the path's stroke or fill overlaps `box`, which is on a grid of `scale` cells per unit. */
bool PDEPathHitTestDeviceBox(const PDEPathRec& path, const Rect& box, double scale) {
  const PDEDoubleMatrix toCells = path.matrix * PDEDoubleMatrix{scale, 0, 0, scale, 0, 0};
  const graphics::Path outline = path.outline();
  Polygons polygons;
  if (path.paintOp & kPDEStroke) {
    stroke(outline, lineStyleOf(path.gstate), toCells, pixelsOf(box), flatteningTolerance, polygons);
    if (touches(polygons, FillRule::nonzero, box)) return true;
    polygons.clear();
  }
  flatten(outline, toCells, flatteningTolerance, polygons, box);
  return (path.paintOp & kPDEFill && touches(polygons, FillRule::nonzero, box)) ||
         (path.paintOp & kPDEEoFill && touches(polygons, FillRule::evenOdd, box));
}

}  // namespace

bool PDEPathHitTestRect(const PDEPathRec& path, const BXFixedRect& rect) {
  const double scale = cellsPerUnit(toRect(rect));
  return PDEPathHitTestDeviceBox(path, cellsOf(toRect(rect), scale), scale);
}

bool PDEPathHitTestPoint(const PDEPathRec& path, BXFixed x, BXFixed y) {
  return PDEPathHitTestRect(path, {x, y, x, y});
}

}  // namespace tovk
