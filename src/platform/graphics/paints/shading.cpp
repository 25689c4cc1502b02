#include "platform/graphics/paints/shading.h"

#include <climits>
#include <cstring>

namespace tovk::graphics {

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
    const float t = domain.low + (domain.high - domain.low) * static_cast<float>(i) / steps;
    float color[mostComponents] = {};
    applyAll(parts.functions, &t, color);
    converter.one(color, &colors_[static_cast<size_t>(i) * inks_]);
  }
}

namespace {

/* A shading that has a color at some places and none at others: outside its box, or beyond its ends. Pixels
 * that the border runs through take the mean of sixteen places. */
class PlaceShader : public Shader {
 public:
  PlaceShader(const ShadingParts& parts, const Matrix& toShading, const ShaderTarget& target)
      : inks_(target.inks.count()),
        toShading_(toShading),
        box_(parts.box),
        smooth_(target.smoothEdges),
        background_(parts.background.empty() || !target.background ? 0 : inks_) {
    if (!background_.empty())
      Converter(parts.space, target.inks, target.options).one(parts.background.data(), background_.data());
  }

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) final {
    paintCentres(x, y, count, colors, alpha);
    for (int i = 0; i < count; ++i)
      if (!alpha[i]) surround(colors + i * inks_, alpha[i]);
    if (!smooth_) return;
    findCorners(x, y, count);
    for (int i = 0; i < count; ++i) {
      const int corners = upper_[i] + upper_[i + 1] + lower_[i] + lower_[i + 1];
      if (corners % 4) paintEdge(x + i, y, colors + i * inks_, alpha[i]);
    }
  }

 protected:
  /* The colors at the centres of pixels; the opacity is 0 where there is none, and 255 elsewhere. */
  virtual void paintCentres(int x, int y, int count, uint8_t* colors, uint8_t* alpha) = 0;
  /* Both take places of the shading. */
  virtual bool hasColor(Point p) const = 0;
  virtual void colorAt(Point p, uint8_t* color) const = 0;

  Point placeOf(double x, double y) const { return toShading_.map(Point{x, y}); }
  Point step() const { return {toShading_.a, toShading_.b}; }
  bool hides(Point p) const {
    return box_ && (p.x < box_->x0 || p.x > box_->x1 || p.y < box_->y0 || p.y > box_->y1);
  }
  const int inks_;

 private:
  bool covers(Point p) const { return !hides(p) && hasColor(p); }

  void surround(uint8_t* color, uint8_t& alpha) const {
    if (background_.empty()) {
      std::memset(color, 0, inks_);
      alpha = 0;
    } else {
      std::memcpy(color, background_.data(), inks_);
      alpha = 255;
    }
  }

  /* Rows come from the top down, mostly, and share their corners with the one before. */
  void findCorners(int x, int y, int count) {
    auto find = [&](int line, std::vector<uint8_t>& covered) {
      covered.resize(static_cast<size_t>(count) + 1);
      Point p = placeOf(x, line);
      for (uint8_t& corner : covered) corner = covers(p), p = p + step();
    };
    if (x == cornersX_ && y == cornersY_ && lower_.size() == static_cast<size_t>(count) + 1)
      upper_.swap(lower_);
    else
      find(y, upper_);
    find(y + 1, lower_);
    cornersX_ = x, cornersY_ = y + 1;
  }

  void paintEdge(int x, int y, uint8_t* color, uint8_t& alpha) const {
    uint8_t sample[mostComponents * 2];
    int sums[mostComponents * 2] = {}, covered = 0;
    for (int i = 0; i < 16; ++i) {
      const Point p = placeOf(x + (i % 4 + 0.5) / 4, y + (i / 4 + 0.5) / 4);
      if (covers(p))
        colorAt(p, sample), ++covered;
      else if (!background_.empty())
        std::memcpy(sample, background_.data(), inks_);
      else
        continue;
      for (int ink = 0; ink < inks_; ++ink) sums[ink] += sample[ink];
    }
    const int counted = background_.empty() ? covered : 16;
    for (int ink = 0; counted && ink < inks_; ++ink)
      color[ink] = static_cast<uint8_t>((sums[ink] + counted / 2) / counted);
    alpha = static_cast<uint8_t>(counted * 255 / 16);
  }

  const Matrix toShading_;
  const std::optional<Rect> box_;
  const bool smooth_;
  std::vector<uint8_t> background_;
  std::vector<uint8_t> upper_, lower_; /* whether it covers the corners of the row's pixels */
  int cornersX_ = INT_MIN, cornersY_ = INT_MIN;
};

/* A shading whose places have one parameter; `Geometry` answers it as a part of the domain, or nothing. */
template <class Geometry>
class RampShader : public PlaceShader {
 public:
  RampShader(const ShadingParts& parts, Interval domain, const Matrix& toShading, const ShaderTarget& target,
             Geometry geometry)
      : PlaceShader(parts, toShading, target), ramp_(parts, domain, target), geometry_(geometry) {}

 private:
  void paintCentres(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    Point p = placeOf(x + 0.5, y + 0.5);
    for (int i = 0; i < count; ++i, p = p + step(), colors += inks_) {
      const std::optional<double> part = hides(p) ? std::nullopt : geometry_(p);
      alpha[i] = part ? 255 : 0;
      if (part) std::memcpy(colors, ramp_.at(*part), inks_);
    }
  }
  bool hasColor(Point p) const override { return geometry_(p).has_value(); }
  void colorAt(Point p, uint8_t* color) const override {
    std::memcpy(color, ramp_.at(geometry_(p).value_or(0)), inks_);
  }

  const ColorRamp ramp_;
  const Geometry geometry_;
};

template <class Geometry>
std::unique_ptr<Shader> rampShader(const ShadingParts& parts, Interval domain, const ShaderTarget& target,
                                   Geometry geometry) {
  const std::optional<Matrix> back = (parts.matrix * target.matrix).inverse();
  if (!back) return nullptr;
  return std::make_unique<RampShader<Geometry>>(parts, domain, *back, target, geometry);
}

/* A place beyond the ends takes the color of the end, or none. */
std::optional<double> limited(double part, bool extendStart, bool extendEnd) {
  if (part < 0) return extendStart ? std::optional(0.0) : std::nullopt;
  if (part > 1) return extendEnd ? std::optional(1.0) : std::nullopt;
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
  const Axis a = axis;
  return rampShader(parts, axis.domain, target, [=](Point p) -> std::optional<double> {
    return limited(dot(p - a.start, along) / square, a.extendStart, a.extendEnd);
  });
}

/* ---- Radial ---- */

TAVRef<RadialShading> RadialShading::make(ShadingParts parts, const Circles& circles) {
  if (!suits(parts, 1) || !(circles.startRadius >= 0 && circles.endRadius >= 0)) return {};
  return TAVMake<RadialShading>(std::move(parts), circles);
}

/* The circles between the two lie one over the other, the later on top. A place takes the color of the last
 * one whose border runs through it: the larger solution of |p - centre(s)| = radius(s) that counts. */
std::unique_ptr<Shader> RadialShading::shader(const ShaderTarget& target) const {
  const Circles k = circles;
  const Point way = k.end - k.start;
  const double growth = k.endRadius - k.startRadius, a = dot(way, way) - growth * growth;
  return rampShader(parts, circles.domain, target, [=](Point p) -> std::optional<double> {
    const Point from = p - k.start;
    const double b = dot(from, way) + k.startRadius * growth,
                 c = dot(from, from) - k.startRadius * k.startRadius;
    double solutions[2];
    if (std::fabs(a) < 1e-9 * (dot(way, way) + growth * growth)) {
      solutions[0] = solutions[1] = c / (2 * b);
    } else {
      const double root = b * b - a * c;
      if (!(root >= 0)) return std::nullopt;
      const double r = std::sqrt(root);
      solutions[0] = std::max((b + r) / a, (b - r) / a), solutions[1] = std::min((b + r) / a, (b - r) / a);
    }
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
  class ByPlace : public PlaceShader {
   public:
    ByPlace(const FunctionShading& paint, const Matrix& toShading, const Matrix& toDomain,
            const ShaderTarget& target)
        : PlaceShader(paint.parts, toShading, target),
          paint_(paint),
          toDomain_(toDomain),
          components_(paint.space->colorComponents()),
          converter_(paint.space, target.inks, target.options) {}

   private:
    void paintCentres(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
      values_.resize(static_cast<size_t>(count) * components_);
      for (int i = 0; i < count; ++i) {
        const Point p = placeOf(x + i + 0.5, y + 0.5);
        alpha[i] = !hides(p) && hasColor(p) ? 255 : 0;
        if (!alpha[i]) continue;
        float color[mostComponents] = {};
        calculate(p, color);
        for (int c = 0; c < components_; ++c) {
          const Interval range = paint_.space->rangeOf(c);
          const float part = (color[c] - range.low) / (range.high - range.low);
          values_[i * components_ + c] = static_cast<uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f);
        }
      }
      converter_.row(values_.data(), colors, count);
    }
    bool hasColor(Point p) const override {
      const Rect& domain = paint_.domain;
      const Point q = toDomain_.map(p);
      return q.x >= domain.x0 && q.x <= domain.x1 && q.y >= domain.y0 && q.y <= domain.y1;
    }
    void colorAt(Point p, uint8_t* out) const override {
      float color[mostComponents] = {};
      calculate(p, color);
      converter_.one(color, out);
    }
    void calculate(Point p, float* color) const {
      const Point q = toDomain_.map(p);
      const float in[2] = {static_cast<float>(q.x), static_cast<float>(q.y)};
      applyAll(paint_.parts.functions, in, color);
    }

    const FunctionShading& paint_;
    const Matrix toDomain_;
    const int components_;
    const Converter converter_;
    std::vector<uint8_t> values_;
  };
  const std::optional<Matrix> toShading = (parts.matrix * target.matrix).inverse(),
                              toDomain = fromDomain.inverse();
  if (!toShading || !toDomain) return nullptr;
  return std::make_unique<ByPlace>(*this, *toShading, *toDomain, target);
}

}  // namespace tovk::graphics
