/* The base of the shaders that compute a color for each point: axial, radial and function-based shadings.
 * It paints the background where the shading has no color, and anti-aliases the shading's border with 16
 * samples per pixel. */
#pragma once

#include <climits>

#include "platform/graphics/paints/shading.h"

namespace tovk::graphics {

class PointShader : public Shader {
 public:
  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) final;

 protected:
  /* `toShading` maps the surface to the space of the points passed to the methods below. `isConvex` says
   * that the points with a color form a convex region. */
  PointShader(const ShadingParts& parts, const Matrix& toShading, const ShaderTarget& target, bool isConvex);

  /* Writes the shading's colors at the centers of `count` surface pixels, from (x, y) rightward. `alpha`
   * receives 255 where the shading has a color, and 0 elsewhere. */
  virtual void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) = 0;
  /* Tests `count` points, starting at `first` and `step()` apart. Writes 1 where the shading has a color,
   * and 0 elsewhere. */
  virtual void findCovered(Point first, int count, uint8_t* covered) = 0;
  virtual bool hasColor(Point point) const = 0;
  virtual void colorAt(Point point, uint8_t* color) const = 0;

  Point pointAt(double x, double y) const { return toShading_.map(Point{x, y}); }
  /* The vector from one pixel to its right neighbor, in the space that `toShading` maps to. */
  Point step() const { return {toShading_.a, toShading_.b}; }

  const int inks_;

 private:
  void findCorners(int x, int y, int count);
  void paintEdge(int x, int y, uint8_t* color, uint8_t& alpha) const;

  const Matrix toShading_;
  const bool smooth_, isConvex_;
  std::vector<uint8_t> background_;             /* empty when there is none */
  std::vector<uint8_t> upper_, lower_;          /* per top and bottom pixel corner of a row: 1 if colored */
  int cornersX_ = INT_MIN, cornersY_ = INT_MIN; /* surface position of the first corner in `lower_` */
};

}  // namespace tovk::graphics
