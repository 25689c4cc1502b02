/* Clips another shader to the bounding box of its shading, which may lie at any angle on the surface. */
#pragma once

#include "platform/graphics/paints/paint.h"

namespace tovk::graphics {

class BoxShader final : public Shader {
 public:
  /* `toBox` maps pixel coordinates of the surface to the space in which `box` is given. `inner` is only
   * asked for pixels in `target.area`. */
  BoxShader(std::unique_ptr<Shader> inner, const Rect& box, const Matrix& toBox, const ShaderTarget& target);
  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override;

 private:
  struct Span {
    double left, right;
  };
  /* Returns the x range, in surface pixels, in which the horizontal line at `y` lies inside the box.
   * `left` >= `right` when the line misses the box. */
  Span spanAt(double y) const;

  const std::unique_ptr<Shader> inner_;
  const Rect box_;
  const Matrix toBox_;
  const IntRect area_;
  const int inks_;
  const bool smooth_;
};

}  // namespace tovk::graphics
