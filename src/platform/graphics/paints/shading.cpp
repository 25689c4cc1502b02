#include "platform/graphics/paints/shading.h"

#include <climits>
#include <cstring>

#include "platform/graphics/raster/pixel_rows.h"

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

namespace {

/* A shading that has a color at some places and none at others: outside its box, or beyond its ends. Pixels
 * that the border runs through take the mean of sixteen places. */
class PlaceShader : public Shader {
 public:
  /* `convex`: the places that have a color form a convex region. */
  PlaceShader(const ShadingParts& parts, const Matrix& toShading, const ShaderTarget& target, bool convex)
      : inks_(target.inks.count()),
        toShading_(toShading),
        box_(parts.box),
        smooth_(target.smoothEdges),
        convex_(convex),
        background_(parts.background.empty() || !target.background ? 0 : inks_) {
    if (!background_.empty())
      Converter(parts.space, target.inks, target.options).one(parts.background.data(), background_.data());
  }

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) final {
    paintCenters(x, y, count, colors, alpha);
    if (convex_ && covers(placeOf(x, y)) && covers(placeOf(x + count, y)) && covers(placeOf(x, y + 1)) &&
        covers(placeOf(x + count, y + 1)))
      return;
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
  /* The colors at the centers of pixels; the opacity is 0 where there is none, and 255 elsewhere. */
  virtual void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) = 0;
  /* For `count` places a pixel apart: 1 where there is a color, else 0. */
  virtual void findCovered(Point first, int count, uint8_t* covered) {
    for (int i = 0; i < count; ++i) covered[i] = covers(first + step() * i);
  }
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
      findCovered(placeOf(x, line), count + 1, covered.data());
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
  const bool smooth_, convex_;
  std::vector<uint8_t> background_;
  std::vector<uint8_t> upper_, lower_; /* whether it covers the corners of the row's pixels */
  int cornersX_ = INT_MIN, cornersY_ = INT_MIN;
};

/* The parameter of a place is a part of the domain, from 0 to 1, or this where the place has no color. */
constexpr double noColor = -1;

/* A place beyond the ends takes the color of the end, or none. */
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

/* The circles between the two lie one over the other, the later on top. A place takes the color of the last
 * one whose border runs through it: the larger solution of |p - center(s)| = radius(s) that counts. That is
 * the quadratic equation a s s - 2 b s + c = 0. */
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

  /* One circle lies within the other, and leaves no hole. */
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
    if (!(discriminant >= 0)) return a_ < 0 ? partOf(b * inverseA_) : noColor; /* the apex, and rounding */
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

/* A shading whose places have one parameter. */
template <class Geometry>
class RampShader final : public PlaceShader {
 public:
  RampShader(const Shading& shading, Interval domain, const Matrix& toShading, const ShaderTarget& target,
             const Geometry& geometry)
      : PlaceShader(shading.parts, toShading, target, geometry.isConvex()),
        ramp_(shading.ramp(domain, target)),
        geometry_(geometry) {}

 private:
  /* In a pass of its own: stores of bytes would make the compiler load the geometry again for each place. */
  const double* partsAlong(Point first, int count) {
    parts_.resize(std::max<size_t>(parts_.size(), count));
    double* parts = parts_.data();
    const Geometry geometry = geometry_;
    const Point stride = step();
    for (int i = 0; i < count; ++i) parts[i] = geometry.partAt(first + stride * i);
    if (hides(first) || hides(first + stride * count))
      for (int i = 0; i < count; ++i)
        if (hides(first + stride * i)) parts[i] = noColor;
    return parts;
  }

  void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    const double* parts = partsAlong(placeOf(x + 0.5, y + 0.5), count);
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

std::unique_ptr<Shader> AxialShading::shader(const ShaderTarget& target) const {
  return rampShader(*this, axis.domain, target, AxisGeometry(axis));
}

/* ---- Radial ---- */

TAVRef<RadialShading> RadialShading::make(ShadingParts parts, const Circles& circles) {
  if (!suits(parts, 1) || !(circles.startRadius >= 0 && circles.endRadius >= 0)) return {};
  return TAVMake<RadialShading>(std::move(parts), circles);
}

std::unique_ptr<Shader> RadialShading::shader(const ShaderTarget& target) const {
  return rampShader(*this, circles.domain, target, CirclesGeometry(circles));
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
        : PlaceShader(paint.parts, toShading, target, true),
          paint_(paint),
          toDomain_(toDomain),
          components_(paint.space->colorComponents()),
          converter_(paint.space, target.inks, target.options) {}

   private:
    void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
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
