/*
 * Lets an inner shader paint a row of pixels, then lowers the opacity of those that the box covers
 * partly or not at all. Each row is cut with the box along a few horizontal lines, and the
 * resulting x ranges give each pixel's coverage. Colors from the inner shader stay as they are;
 * only alpha is scaled.
 */
#include "platform/graphics/paints/box_shader.h"

#include <cstring>

namespace tovk::graphics {

// Takes ownership of `inner`, which must write as many inks per pixel as `target` has, because
// both share the same color buffer.
BoxShader::BoxShader(std::unique_ptr<Shader> inner, const Rect& box, const Matrix& toBox,
                     const ShaderTarget& target)
    : inner_(std::move(inner)),
      box_(box),
      toBox_(toBox),
      area_(target.area),
      inks_(target.inks.count()),
      smooth_(target.smoothEdges) {}

// Starts with an unlimited range and narrows it once for each pair of parallel sides. Moving one
// pixel right adds (a, b) to the mapped point, so the range can be solved for directly at any
// angle.
BoxShader::Span BoxShader::spanAt(double y) const {
  Span span = {-farAway, farAway};
  const auto limit = [&](double start, double step, double low, double high) {
    // The coordinate is constant along the line, so this pair of sides admits all of it or
    // nothing, and a division by zero is avoided.
    if (step == 0) {
      if (start < low || start > high) span = {farAway, -farAway};
      return;
    }
    // With start -4, step 2 and sides at 0 and 10, the line is inside from x = 2 to x = 7. A
    // negative step swaps the two ends, hence the min and max below.
    const double first = (low - start) / step, second = (high - start) / step;
    span = {std::max(span.left, std::min(first, second)), std::min(span.right, std::max(first, second))};
  };
  const Point start = toBox_.map(Point{0, y});
  limit(start.x, toBox_.a, box_.x0, box_.x1);
  limit(start.y, toBox_.b, box_.y0, box_.y1);
  return span;
}

void BoxShader::row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) {
  const IntRect asked = {x, y, x + count, y + 1}, seen = asked & area_;
  // The inner shader will not write the pixels outside the area, so they are made transparent here
  // first.
  if (seen != asked) {
    std::memset(alpha, 0, count);
    std::memset(colors, 0, static_cast<size_t>(count) * inks_);
  }
  if (seen.empty()) return;
  inner_->row(seen.x0, y, seen.width(), colors + (seen.x0 - x) * inks_, alpha + (seen.x0 - x));

  constexpr int lines = 4; /* scanlines sampled per row of pixels */
  // `whole` is the intersection of all the spans. A pixel within it is fully covered and keeps its
  // opacity without further work.
  Span spans[lines], whole = {-farAway, farAway};
  for (int line = 0; line < lines; ++line) {
    spans[line] = spanAt(y + (smooth_ ? (line + 0.5) / lines : 0.5));
    whole = {std::max(whole.left, spans[line].left), std::min(whole.right, spans[line].right)};
  }
  for (int column = seen.x0; column < seen.x1; ++column) {
    if (column >= whole.left && column + 1 <= whole.right) continue;
    double covered = 0;
    for (const Span& span : spans)
      covered +=
          std::max(0.0, std::min(column + 1.0, span.right) - std::max<double>(column, span.left)) / lines;
    uint8_t& opacity = alpha[column - x];
    // An opacity of 200 at half coverage becomes 100 with smooth edges. Without them the
    // comparison yields 0 or 1, so the pixel keeps 200 or vanishes.
    opacity = static_cast<uint8_t>(opacity * (smooth_ ? covered : covered >= 0.5) + 0.5);
  }
}

}  // namespace tovk::graphics
