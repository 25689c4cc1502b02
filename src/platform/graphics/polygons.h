/* Paths as the rasteriser takes them: chains of points in device space, curves cut into lines. */
#pragma once

#include <vector>

#include "platform/graphics/path.h"

namespace tovk::graphics {

struct Polygons {
  struct Chain {
    uint32_t end; /* one past its last point */
    bool closed;  /* by the path itself; for a fill every chain is closed */
  };
  std::vector<Point> points;
  std::vector<Chain> chains;

  void clear() { points.clear(), chains.clear(); }
  void endChain(bool closed) {
    if (points.size() > (chains.empty() ? 0 : chains.back().end))
      chains.push_back({static_cast<uint32_t>(points.size()), closed});
  }
  Rect bounds() const;
};

/* Adds `path`, mapped by `matrix`, to `out`. The lines stay within `tolerance` of the curves. Points that are
 * no numbers are left out. */
void flatten(const Path& path, const Matrix& matrix, double tolerance, Polygons& out);

}  // namespace tovk::graphics
