/* Paths as the rasterizer takes them: polylines in device space, with curves flattened. */
#pragma once

#include <vector>

#include "platform/graphics/path.h"

namespace tovk::graphics {

/* Clamps both coordinates of a device space point to +-1e12. That is far outside any surface, yet small
 * enough for arithmetic to stay exact to a thousandth of a pixel. Returns false for NaN. */
inline bool bringNear(Point& p) {
  constexpr double horizon = 1e12;
  if (!(p.x == p.x && p.y == p.y)) return false;
  p = {std::clamp(p.x, -horizon, horizon), std::clamp(p.y, -horizon, horizon)};
  return true;
}

struct Polygons {
  struct Chain {
    uint32_t end; /* index in `points`, one past the chain's last point */
    bool closed;  /* closed explicitly; a fill closes every chain anyway */
  };
  std::vector<Point> points;
  std::vector<Chain> chains;

  void clear() {
    points.clear();
    chains.clear();
  }
  void endChain(bool closed) {
    if (points.size() > (chains.empty() ? 0 : chains.back().end))
      chains.push_back({static_cast<uint32_t>(points.size()), closed});
  }
  Rect bounds() const { return boxOf(points); }
};

inline constexpr Rect everywhere = {-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL};

/* Adds `path`, mapped by `matrix`, to `out`. The lines stay within `tolerance` of the curves. Points with a
 * NaN coordinate are left out.
 *
 * Outside `visible`, curves get as few lines as possible, or a small file with huge curves would take
 * gigabytes. A fill of the lines is the same within `visible` as without this simplification.
 *
 * With `withTangents`, the first and the last line of a curve are very short. They have the direction that
 * the curve has at its ends, which the joins of a stroke depend on. */
void flatten(const Path& path, const Matrix& matrix, double tolerance, Polygons& out,
             const Rect& visible = everywhere, bool withTangents = false);

/* Makes the chains of a fill turn the same way if their boxes do not overlap, which leaves the filled area as
 * it is. The rasterizer adds signed areas, so chains that touch would have a seam between them if one turned
 * left and the other right. */
void alignDirections(Polygons& polygons);

}  // namespace tovk::graphics
