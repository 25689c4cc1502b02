/*
 * Turns shadings into shaders that write rows of ink values and opacity for a target. The make
 * functions return an empty reference for parts that `suits` rejects, so the shaders can rely on
 * the number of functions' inputs and outputs. Axial and radial shadings reduce a place to one
 * parameter, whose color RampShader takes from a ramp converted beforehand; a function shading
 * evaluates its functions at each pixel inside its domain. Both kinds map pixels back through an
 * inverted matrix, leave places without a color to Surroundings, and give a null shader when there
 * is no inverse.
 */
#include "platform/graphics/shading.h"

#include <cstring>

namespace tovk::graphics {

// The outputs of the functions are added up, so for three components one function with three
// outputs will do, and so will three functions with one each. Surplus outputs are accepted.
bool Shading::suits(const ShadingParts& parts, int inputs) {
  if (!parts.space || parts.space->family == ColorSpace::indexed || parts.functions.empty()) return false;
  int outputs = 0;
  for (const FunctionRef& function : parts.functions) {
    if (!function || function->inputs() != inputs) return false;
    outputs += function->outputs();
  }
  const size_t n = static_cast<size_t>(parts.space->colorComponents());
  return outputs >= static_cast<int>(n) && (parts.background.empty() || parts.background.size() >= n);
}

ColorRamp::ColorRamp(const ShadingParts& parts, Interval domain, const ShaderTarget& target)
    : inks_(target.inks.count()), colors_(static_cast<size_t>(steps + 1) * inks_) {
  const Converter converter(parts.space, target.inks, target.options);
  for (int i = 0; i <= steps; ++i) {
    // With steps + 1 entries both ends of the domain get a color of their own: for a domain from 2
    // to 4, the first entry is at 2 and the last at 4.
    const float t = domain.low + (domain.high - domain.low) * static_cast<float>(i) / steps;
    float color[mostComponents] = {};
    applyAll(parts.functions, &t, color);
    converter.one(color, &colors_[static_cast<size_t>(i) * inks_]);
  }
}

namespace {

/* What lies around a shading, and its box. */
class Surroundings {
 public:
  Surroundings(const ShadingParts& parts, const ShaderTarget& target) : box_(parts.box) {
    // An empty `background_` is what later tells `paint` to leave a place transparent.
    if (parts.background.empty() || !target.background) return;
    background_.resize(target.inks.count());
    Converter(parts.space, target.inks, target.options).one(parts.background.data(), background_.data());
  }
  // Expects a point in the shading's space, not in pixels. The edges belong to the box, and
  // without a box nothing is hidden.
  bool hides(Point p) const {
    return box_ && (p.x < box_->x0 || p.x > box_->x1 || p.y < box_->y0 || p.y > box_->y1);
  }
  void paint(uint8_t* color, size_t inks, uint8_t& alpha) const {
    if (background_.empty()) {
      std::memset(color, 0, inks);
      alpha = 0;
    } else {
      std::memcpy(color, background_.data(), inks);
      alpha = 255;
    }
  }

 private:
  const std::optional<Rect> box_;
  std::vector<uint8_t> background_;
};

/* A shading whose places have one parameter; `Geometry` answers it as a part of the domain, or nothing. */
template <class Geometry>
class RampShader : public Shader {
 public:
  RampShader(const ShadingParts& parts, Interval domain, const Matrix& toShading, const ShaderTarget& target,
             Geometry geometry)
      : toShading_(toShading),
        inks_(target.inks.count()),
        ramp_(parts, domain, target),
        around_(parts, target),
        geometry_(geometry) {}

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    // Samples at pixel centers. The matrix is affine, so one pixel to the right always adds the
    // same step (a, b), and only the first point needs the full mapping.
    Point p = toShading_.map(Point{x + 0.5, y + 0.5});
    const Point step{toShading_.a, toShading_.b};
    for (int i = 0; i < count; ++i, p = p + step, colors += inks_) {
      const std::optional<double> part = around_.hides(p) ? std::nullopt : geometry_(p);
      alpha[i] = 255;
      if (part)
        std::memcpy(colors, ramp_.at(*part), inks_);
      else
        around_.paint(colors, inks_, alpha[i]);
    }
  }

 private:
  const Matrix toShading_;
  const size_t inks_;
  const ColorRamp ramp_;
  const Surroundings around_;
  const Geometry geometry_;
};

template <class Geometry>
std::unique_ptr<Shader> rampShader(const ShadingParts& parts, Interval domain, const ShaderTarget& target,
                                   Geometry geometry) {
  // The product leads from the shading's space to the device; the shader needs the way back.
  const std::optional<Matrix> back = (parts.matrix * target.matrix).inverse();
  if (!back) return nullptr;
  return std::make_unique<RampShader<Geometry>>(parts, domain, *back, target, geometry);
}

/* A place beyond the ends takes the colour of the end, or none. */
std::optional<double> limited(double part, bool extendStart, bool extendEnd) {
  if (part < 0) return extendStart ? std::optional(0.0) : std::nullopt;
  if (part > 1) return extendEnd ? std::optional(1.0) : std::nullopt;
  // NaN passes both comparisons above. It arises for an axis whose ends coincide, where the
  // division is 0 / 0, and such a place gets no color.
  if (part != part) return std::nullopt;
  return part;
}

}  // namespace

/* ---- Axial ---- */

TAVRef<AxialShading> AxialShading::make(ShadingParts parts, const Axis& axis) {
  if (!suits(parts, 1)) return {};
  return TAVMake<AxialShading>(std::move(parts), axis);
}

std::unique_ptr<Shader> AxialShading::shader(const ShaderTarget& target) const {
  const Point along = axis.end - axis.start;
  const double square = dot(along, along);
  // The lambda captures this copy instead of `this`, so the shader does not depend on the
  // shading's lifetime.
  const Axis a = axis;
  return rampShader(parts, axis.domain, target, [=](Point p) -> std::optional<double> {
    // Projects the place onto the axis: for an axis from (0, 0) to (10, 0), the point (5, 3) gives
    // 50 / 100 = 0.5.
    return limited(dot(p - a.start, along) / square, a.extendStart, a.extendEnd);
  });
}

/* ---- Radial ---- */

TAVRef<RadialShading> RadialShading::make(ShadingParts parts, const Circles& circles) {
  // Written as a negation so that a NaN radius is refused too.
  if (!suits(parts, 1) || !(circles.startRadius >= 0 && circles.endRadius >= 0)) return {};
  return TAVMake<RadialShading>(std::move(parts), circles);
}

/* The circles between the two lie one over the other, the later on top. A place takes the colour of the last
 * one whose border runs through it: the larger solution of |p - centre(s)| = radius(s) that counts. */
std::unique_ptr<Shader> RadialShading::shader(const ShaderTarget& target) const {
  const Circles k = circles;
  const Point way = k.end - k.start;
  // Squaring both sides of the equation gives a * s * s - 2 * b * s + c = 0, with b and c
  // depending on the place.
  const double growth = k.endRadius - k.startRadius, a = dot(way, way) - growth * growth;
  return rampShader(parts, circles.domain, target, [=](Point p) -> std::optional<double> {
    const Point from = p - k.start;
    const double b = dot(from, way) + k.startRadius * growth,
                 c = dot(from, from) - k.startRadius * k.startRadius;
    double solutions[2];
    // When one circle touches the other from inside, the quadratic term vanishes and a linear
    // equation remains. The test is relative, so it works at any scale.
    if (std::fabs(a) < 1e-9 * (dot(way, way) + growth * growth)) {
      solutions[0] = solutions[1] = c / (2 * b);
    } else {
      const double root = b * b - a * c;
      // No circle runs through this place.
      if (!(root >= 0)) return std::nullopt;
      const double r = std::sqrt(root);
      // The sign of `a` decides which root is larger. For concentric circles with radii 0 and 10
      // and a place at distance 5, a = -100, b = 0 and r = 50, so the roots are -0.5 and 0.5, and
      // 0.5 is tried first.
      solutions[0] = std::max((b + r) / a, (b - r) / a), solutions[1] = std::min((b + r) / a, (b - r) / a);
    }
    // The smaller solution gets its turn when the larger has a negative radius or lies beyond an
    // end that is not extended.
    for (double s : solutions)
      if (k.startRadius + s * growth >= 0)
        if (const auto part = limited(s, k.extendStart, k.extendEnd)) return part;
    return std::nullopt;
  });
}

/* ---- By function ---- */

TAVRef<FunctionShading> FunctionShading::make(ShadingParts parts, const Matrix& fromDomain,
                                              const Rect& domain) {
  if (!suits(parts, 2)) return {};
  return TAVMake<FunctionShading>(std::move(parts), fromDomain, domain);
}

std::unique_ptr<Shader> FunctionShading::shader(const ShaderTarget& target) const {
  class ByPlace : public Shader {
   public:
    ByPlace(const FunctionShading& paint, const Matrix& toShading, const Matrix& toDomain,
            const ShaderTarget& target)
        : paint_(paint),
          toShading_(toShading),
          toDomain_(toDomain),
          inks_(target.inks.count()),
          components_(paint.space->colorComponents()),
          converter_(paint.space, target.inks, target.options),
          around_(paint.parts, target) {}

    // Works in three passes: evaluate the functions into bytes, convert the whole row at once,
    // then set the final opacity. Until the last pass, `alpha` only holds 1 for places with a
    // color and 0 for the others.
    void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
      values_.resize(static_cast<size_t>(count) * components_);
      const Rect& domain = paint_.domain;
      for (int i = 0; i < count; ++i) {
        const Point p = toShading_.map(Point{x + i + 0.5, y + 0.5}), q = toDomain_.map(p);
        alpha[i] =
            !around_.hides(p) && q.x >= domain.x0 && q.x <= domain.x1 && q.y >= domain.y0 && q.y <= domain.y1;
        if (!alpha[i]) continue;
        const float in[2] = {static_cast<float>(q.x), static_cast<float>(q.y)};
        float color[mostComponents] = {};
        applyAll(paint_.parts.functions, in, color);
        for (int c = 0; c < components_; ++c) {
          const Interval range = paint_.space->rangeOf(c);
          const float part = (color[c] - range.low) / (range.high - range.low);
          // Scales the component's range to a byte: 50 in a range from -100 to 100 is 0.75 of it,
          // which gives 191.
          values_[i * components_ + c] = static_cast<uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f);
        }
      }
      // Places that were skipped are converted as well, from leftover values; the loop below
      // paints over them.
      converter_.row(values_.data(), colors, count);
      for (int i = 0; i < count; ++i)
        if (alpha[i])
          alpha[i] = 255;
        else
          around_.paint(colors + i * inks_, inks_, alpha[i]);
    }

   private:
    // A reference, so the shading must outlive this shader, unlike with RampShader.
    const FunctionShading& paint_;
    const Matrix toShading_, toDomain_;
    const size_t inks_;
    const int components_;
    const Converter converter_;
    const Surroundings around_;
    std::vector<uint8_t> values_;
  };
  const std::optional<Matrix> toShading = (parts.matrix * target.matrix).inverse(),
                              toDomain = fromDomain.inverse();
  if (!toShading || !toDomain) return nullptr;
  return std::make_unique<ByPlace>(*this, *toShading, *toDomain, target);
}

}  // namespace tovk::graphics
