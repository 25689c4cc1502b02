/* Strokes become polygons to be filled by the non-zero rule. */
#pragma once

#include "platform/graphics/raster/polygons.h"

namespace tovk::graphics {

enum class LineCap { butt, round, square };
enum class LineJoin { miter, round, bevel };

struct LineStyle {
  double width = 1; /* 0 is the thinnest line of the device */
  LineCap cap = LineCap::butt;
  LineJoin join = LineJoin::miter;
  double miterLimit = 10;
  std::vector<double> dashes; /* in user space, like the width */
  double phase = 0;
};

/* Adds the outline of the stroked path to `out`, in device space. Dashes are only generated near
 * `visible`, a box of device pixels. A dash pattern too fine to be seen is drawn solid. */
void stroke(const Path& path, const LineStyle& style, const Matrix& matrix, const IntRect& visible,
            double tolerance, Polygons& out);

}  // namespace tovk::graphics
