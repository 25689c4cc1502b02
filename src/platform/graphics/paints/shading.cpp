#include "platform/graphics/paints/shading.h"

#include <cstring>

#include "platform/graphics/paints/box_shader.h"
#include "platform/graphics/paints/point_shader.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {

bool Shading::suits(const ShadingParts& parts, int inputs) {
  if (!parts.space || parts.space->family == ColorSpace::indexed || parts.functions.empty()) return false;
  int outputs = 0;
  for (const FunctionRef& function : parts.functions) {
    if (!function || function->GetDimIn() != inputs) return false;
    outputs += function->GetDimOut();
  }
  const size_t n = static_cast<size_t>(parts.space->NumColorComponents());
  return outputs >= static_cast<int>(n) && (parts.background.empty() || parts.background.size() >= n);
}

ColorRamp::ColorRamp(const ShadingParts& parts, Interval domain, const ShaderTarget& target)
    : functions_(parts.functions),
      domain_(domain),
      inks_(target.inks),
      options_(target.options),
      inkCount_(inks_.count()),
      converter_(parts.space, inks_, options_),
      colors_(static_cast<size_t>(steps + 1) * inkCount_) {}

void ColorRamp::compute(int step) const {
  const float t = domain_.low + (domain_.high - domain_.low) * static_cast<float>(step) / steps;
  float color[mostComponents] = {};
  applyAll(functions_, &t, color);
  converter_.one(color, &colors_[static_cast<size_t>(step) * inkCount_]);
  known_[step] = true;
}

std::shared_ptr<const ColorRamp> Shading::ramp(Interval domain, const ShaderTarget& target) const {
  if (!ramp_ || !ramp_->suits(target)) ramp_ = std::make_shared<ColorRamp>(parts, domain, target);
  return ramp_;
}

std::unique_ptr<Shader> Shading::shader(const ShaderTarget& target) const {
  if (!parts.box) return unboundedShader(target);
  const Matrix toSurface = parts.matrix * target.matrix;
  const std::optional<Matrix> toShading = toSurface.inverse();
  ShaderTarget inside = target;
  inside.area = target.area & pixelsOf(toSurface.map(*parts.box));
  if (!toShading || inside.area.empty()) return nullptr;
  std::unique_ptr<Shader> unbounded = unboundedShader(inside);
  return unbounded ? std::make_unique<BoxShader>(std::move(unbounded), *parts.box, *toShading, inside)
                   : nullptr;
}

namespace {

/* The parameter value of a point that the shading does not paint. All other points have a parameter from 0
 * (start of the domain) to 1 (its end). */
constexpr double noColor = -1;

/* Applies Extend: a point beyond an end takes the color of that end, or has none. */
struct Ends {
  Ends(bool extendStart, bool extendEnd)
      : before(extendStart ? 0 : noColor), after(extendEnd ? 1 : noColor) {}
  double limit(double part) const {
    return part < 0 ? before : part <= 1 ? part : part > 1 ? after : noColor;
  }
  double before, after;
};

class AxisGeometry {
 public:
  explicit AxisGeometry(const AxialShading::Axis& axis)
      : start_(axis.start),
        along_((axis.end - axis.start) * (1 / dot(axis.end - axis.start, axis.end - axis.start))),
        ends_(axis.extendStart, axis.extendEnd) {}
  bool isConvex() const { return true; }
  double partAt(Point p) const { return ends_.limit(dot(p - start_, along_)); }

 private:
  const Point start_, along_;
  const Ends ends_;
};

/* The geometry of a radial shading. A point p lies on the circle with parameter s if |p - center(s)| =
 * radius(s). That gives the quadratic equation a*s*s - 2*b*s + c = 0. Later circles cover earlier ones, so
 * the larger valid solution decides the color. */
class CirclesGeometry {
 public:
  explicit CirclesGeometry(const RadialShading::Circles& circles)
      : circles_(circles),
        way_(circles.end - circles.start),
        growth_(circles.endRadius - circles.startRadius),
        a_(dot(way_, way_) - growth_ * growth_),
        inverseA_(1 / a_),
        isLinear_(std::fabs(a_) < 1e-9 * (dot(way_, way_) + growth_ * growth_)),
        ends_(circles.extendStart, circles.extendEnd) {}

  /* True when one circle lies inside the other and the smaller one leaves no unpainted hole. */
  bool isConvex() const {
    return a_ < 0 && !isLinear_ &&
           (growth_ > 0 ? circles_.extendStart || circles_.startRadius == 0
                        : circles_.extendEnd || circles_.endRadius == 0);
  }

  double partAt(Point p) const {
    const Point from = p - circles_.start;
    const double radius = circles_.startRadius;
    const double b = dot(from, way_) + radius * growth_, c = dot(from, from) - radius * radius;
    if (isLinear_) return partOf(c / (2 * b));
    const double discriminant = b * b - a_ * c;
    /* With nested circles (a_ < 0) the discriminant is negative only through rounding, at the cone's apex. */
    if (!(discriminant >= 0)) return a_ < 0 ? partOf(b * inverseA_) : noColor;
    const double middle = b * inverseA_, spread = std::sqrt(discriminant) * std::fabs(inverseA_);
    const double larger = partOf(middle + spread);
    return larger != noColor ? larger : partOf(middle - spread);
  }

 private:
  double partOf(double solution) const {
    return circles_.startRadius + solution * growth_ >= 0 ? ends_.limit(solution) : noColor;
  }

  const RadialShading::Circles circles_;
  const Point way_;
  const double growth_, a_, inverseA_;
  const bool isLinear_;
  const Ends ends_;
};

/* The shader of axial and radial shadings, whose color depends on one parameter. */
template <class Geometry>
class RampShader final : public PointShader {
 public:
  RampShader(const Shading& shading, Interval domain, const Matrix& toShading, const ShaderTarget& target,
             const Geometry& geometry)
      : PointShader(shading.parts, toShading, target, geometry.isConvex()),
        ramp_(shading.ramp(domain, target)),
        geometry_(geometry) {}

 private:
  /* Returns the parameter of each of `count` points in a row. This is kept apart from the loop that writes
   * the colors: byte stores may alias the geometry, so the compiler would reload the geometry for each
   * point. */
  const double* partsAlong(Point first, int count) {
    parts_.resize(std::max<size_t>(parts_.size(), count));
    double* parts = parts_.data();
    const Geometry geometry = geometry_;
    const Point stride = step();
    for (int i = 0; i < count; ++i) parts[i] = geometry.partAt(first + stride * i);
    return parts;
  }

  void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    const double* parts = partsAlong(pointAt(x + 0.5, y + 0.5), count);
    const ColorRamp& ramp = *ramp_;
    withPixelSize(inks_, [=, &ramp](auto bytes) {
      for (int i = 0; i < count; ++i) {
        alpha[i] = parts[i] >= 0 ? 255 : 0;
        std::memcpy(colors + i * bytes, ramp.at(parts[i]), bytes);
      }
    });
  }
  void findCovered(Point first, int count, uint8_t* covered) override {
    const double* parts = partsAlong(first, count);
    for (int i = 0; i < count; ++i) covered[i] = parts[i] >= 0;
  }
  bool hasColor(Point p) const override { return geometry_.partAt(p) >= 0; }
  void colorAt(Point p, uint8_t* color) const override {
    std::memcpy(color, ramp_->at(geometry_.partAt(p)), inks_);
  }

  const std::shared_ptr<const ColorRamp> ramp_;
  const Geometry geometry_;
  std::vector<double> parts_;
};

template <class Geometry>
std::unique_ptr<Shader> rampShader(const Shading& shading, Interval domain, const ShaderTarget& target,
                                   const Geometry& geometry) {
  const std::optional<Matrix> back = (shading.parts.matrix * target.matrix).inverse();
  if (!back) return nullptr;
  return std::make_unique<RampShader<Geometry>>(shading, domain, *back, target, geometry);
}

}  // namespace

/* ---- Axial ---- */

TAVRef<AxialShading> AxialShading::make(ShadingParts parts, const Axis& axis) {
  if (!suits(parts, 1)) return {};
  return TAVMake<AxialShading>(std::move(parts), axis);
}

std::unique_ptr<Shader> AxialShading::unboundedShader(const ShaderTarget& target) const {
  return rampShader(*this, axis.domain, target, AxisGeometry(axis));
}

/* ---- Radial ---- */

TAVRef<RadialShading> RadialShading::make(ShadingParts parts, const Circles& circles) {
  if (!suits(parts, 1) || !(circles.startRadius >= 0 && circles.endRadius >= 0)) return {};
  return TAVMake<RadialShading>(std::move(parts), circles);
}

std::unique_ptr<Shader> RadialShading::unboundedShader(const ShaderTarget& target) const {
  return rampShader(*this, circles.domain, target, CirclesGeometry(circles));
}

}  // namespace tovk::graphics
