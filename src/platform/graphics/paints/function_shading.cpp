/* Rasterizes function-based shadings.
 *
 * Evaluating the functions for every pixel is slow. Functions without fine detail are evaluated on a grid
 * of every few pixels; a cell whose corners have nearly the same color is interpolated, and any other is
 * evaluated pixel by pixel. The grid is anchored to the shading, so that separately drawn tiles of a page
 * match. */
#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/paints/point_shader.h"
#include "platform/graphics/raster/pixel_rows.h"
#include "support/vectorized.h"

namespace tovk::graphics {
namespace {

constexpr int usualCellSize = 8;  /* pixels */
constexpr int fixedOne = 1 << 16; /* cells are interpolated in 16.16 fixed point */
/* A cell is interpolated only if its corners differ by at most this much in each ink (0 to 255), and if the
 * color of one pixel inside it is nearly the interpolated one. That pixel lies off the center, where a ridge
 * or a wave between equal corners would often be missed. */
constexpr int largestInterpolatedStep = 16, largestError = 2;
constexpr int testedColumn = 3, testedRow = 5;

/* Whether the function has no detail between points that are `distance` apart in its domain. */
bool isSmooth(const Function& function, double distance) {
  if (function.type == Function::calculator)
    return static_cast<const PostScriptCalculatorFunction&>(function).isContinuous();
  if (function.type != Function::sampled) return false;
  const SampledFunction::Parts& parts = static_cast<const SampledFunction&>(function).parts;
  for (int i = 0; i < function.GetDimIn(); ++i) {
    const double samples =
        parts.encode.empty() ? parts.sizes[i] : std::fabs(parts.encode[i].high - parts.encode[i].low);
    if (4 * distance * samples > function.domain[i].high - function.domain[i].low) return false;
  }
  return true;
}

int costOf(const FunctionShading& shading) {
  int cost = 0;
  for (const FunctionRef& function : shading.parts.functions) cost += function->cost();
  return cost;
}

Rect withRoundingError(const Rect& r) {
  const double x = 1e-9 * r.width(), y = 1e-9 * r.height();
  return {r.x0 - x, r.y0 - y, r.x1 + x, r.y1 + y};
}

int floorDivide(int value, int divisor) { return value / divisor - (value % divisor < 0); }

/* Converts values from 0 to 1 to bytes. */
TOVK_VECTORIZED void toBytes(std::span<const float> values, uint8_t* bytes) {
  for (size_t i = 0; i < values.size(); ++i) bytes[i] = byteOf(values[i]);
}

class FunctionShader final : public PointShader {
 public:
  FunctionShader(const FunctionShading& shading, const Matrix& toDomain, const ShaderTarget& target)
      : PointShader(shading.parts, toDomain, target, true),
        shading_(shading),
        domain_(withRoundingError(shading.domain)),
        components_(shading.space->NumColorComponents()),
        converter_(shading.space, target.inks, target.options) {
    const double pixelSize = std::hypot(toDomain.a, toDomain.b) + std::hypot(toDomain.c, toDomain.d);
    for (const FunctionRef& function : shading.parts.functions)
      if (!isSmooth(*function, usualCellSize * pixelSize / 2)) cellSize_ = 1;
    const int cost = costOf(shading);
    refines_ = cost <= limits::shadingStepsPerPixel;
    if (!refines_)
      for (cellSize_ = 2; cost > cellSize_ * cellSize_ * limits::shadingStepsPerPixel;) cellSize_ *= 2;
    cellScale_ = fixedOne / (cellSize_ * cellSize_);

    /* The grid is anchored at the pixel that holds the origin of the shading's domain. That origin often
     * lies exactly on a pixel border; `offset` moves it off the border, so that rounding errors cannot
     * change the pixel. */
    constexpr double offset = 0.3183;
    const Matrix toSurface = shading.fromDomain * shading.parts.matrix * target.matrix;
    anchorX_ = pixelBelow(toSurface.e + offset) % cellSize_;
    anchorY_ = pixelBelow(toSurface.f + offset) % cellSize_;
    firstCell_ = floorDivide(target.area.x0 - anchorX_, cellSize_);
    cells_ = floorDivide(target.area.x1 - 1 - anchorX_, cellSize_) + 1 - firstCell_;
  }

 private:
  void paintCenters(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    const auto [first, end] = markCovered(centerOf(x, y), count, 255, alpha);
    if (first == end) return;
    if (cellSize_ == 1)
      evaluate(x + first, y, end - first, 1, colors + first * inks_);
    else
      paintCells(x + first, y, end - first, colors + first * inks_);
  }

  void findCovered(Point first, int count, uint8_t* covered) override {
    markCovered(first, count, 1, covered);
  }

  /* Writes `mark` for the points of a row that lie in the domain, and 0 for the others. Returns the index
   * range of the points in the domain. */
  std::pair<int, int> markCovered(Point start, int count, uint8_t mark, uint8_t* marks) const {
    int first = 0, end = count;
    while (first < end && !hasColor(start + step() * first)) ++first;
    while (first < end && !hasColor(start + step() * (end - 1))) --end;
    std::memset(marks, 0, count);
    std::memset(marks + first, mark, end - first);
    return {first, end};
  }

  bool hasColor(Point point) const override {
    return point.x >= domain_.x0 && point.x <= domain_.x1 && point.y >= domain_.y0 && point.y <= domain_.y1;
  }

  void colorAt(Point point, uint8_t* color) const override {
    const float in[] = {static_cast<float>(point.x), static_cast<float>(point.y)};
    float components[mostComponents] = {};
    applyAll(shading_.parts.functions, in, components);
    converter_.one(components, color);
  }

  Point centerOf(int x, int y) const { return pointAt(x + 0.5, y + 0.5); }

  /* Writes the colors of `count` surface pixels of row `y`: the pixel at `x`, and every `stride`-th after
   * it. */
  void evaluate(int x, int y, int count, int stride, uint8_t* colors) {
    inputs_.resize(2 * static_cast<size_t>(count));
    float* inputs = inputs_.data();
    for (int i = 0; i < count; ++i) {
      const Point point = centerOf(x + i * stride, y);
      inputs[2 * i] = static_cast<float>(point.x);
      inputs[2 * i + 1] = static_cast<float>(point.y);
    }
    samples_.resize(static_cast<size_t>(count) * components_);
    int component = 0;
    for (const FunctionRef& function : shading_.parts.functions) {
      const int outputs = function->GetDimOut();
      outputs_.resize(static_cast<size_t>(count) * outputs);
      function->ApplyFunction(inputs_.data(), outputs_.data(), count);
      if (component == 0 && outputs == components_ && shading_.space->range.empty()) {
        toBytes(outputs_, samples_.data());
        break;
      }
      for (int k = 0; k < outputs && component < components_; ++k)
        storeComponent(component++, &outputs_[k], outputs, count);
    }
    converter_.ConvertColors(samples_.data(), colors, count);
  }

  /* Puts one component of `count` pixels into `samples_`. Its `values` lie `stride` floats apart. */
  void storeComponent(int component, const float* values, int stride, int count) {
    const Interval range = shading_.space->GetRange(component);
    const float scale = 1 / (range.high - range.low);
    uint8_t* samples = &samples_[component];
    for (int i = 0, step = components_; i < count; ++i)
      samples[i * step] = byteOf((values[i * stride] - range.low) * scale);
  }

  /* Evaluates the corners of a row of cells, and marks as steep each cell that cannot be interpolated. */
  void loadCells(int cellRow) {
    const auto load = [&](int line, std::vector<uint8_t>& corners) {
      corners.resize(static_cast<size_t>(cells_ + 1) * inks_);
      evaluate(anchorX_ + firstCell_ * cellSize_, anchorY_ + line * cellSize_, cells_ + 1, cellSize_,
               corners.data());
    };
    if (cellRow == cellRow_ + 1)
      top_.swap(bottom_);
    else
      load(cellRow, top_);
    load(cellRow + 1, bottom_);
    cellRow_ = cellRow;
    isSteep_.assign(cells_, false);
    if (!refines_) return;
    inside_.resize(static_cast<size_t>(cells_) * inks_);
    evaluate(anchorX_ + firstCell_ * cellSize_ + testedColumn, anchorY_ + cellRow * cellSize_ + testedRow,
             cells_, cellSize_, inside_.data());
    for (int cell = 0; cell < cells_; ++cell) {
      uint8_t expected[mostComponents * 2];
      interpolate(cell, testedColumn, testedRow, 1, expected);
      for (int ink = 0, i = cell * inks_; ink < inks_; ++ink, ++i) {
        const auto [low, high] = std::minmax({top_[i], top_[i + inks_], bottom_[i], bottom_[i + inks_]});
        if (high - low > largestInterpolatedStep || std::abs(inside_[i] - expected[ink]) > largestError)
          isSteep_[cell] = true;
      }
    }
  }

  void paintCells(int x, int y, int count, uint8_t* colors) {
    if (const int cellRow = floorDivide(y - anchorY_, cellSize_); cellRow != cellRow_) loadCells(cellRow);
    const int down = y - anchorY_ - cellRow_ * cellSize_, left = anchorX_ + firstCell_ * cellSize_;
    for (int at = x, cell = (x - left) / cellSize_; at < x + count;) {
      int next = cell + 1;
      while (isSteep_[cell] && next < cells_ && isSteep_[next]) ++next;
      const int pixels = std::min(left + next * cellSize_, x + count) - at;
      if (isSteep_[cell])
        evaluate(at, y, pixels, 1, colors);
      else
        interpolate(cell, at - left - cell * cellSize_, down, pixels, colors);
      colors += pixels * inks_;
      at += pixels;
      cell = next;
    }
  }

  /* Interpolates `count` pixels of one row of a cell. The first lies `across` pixels right of the cell's
   * top left corner and `down` pixels below it. */
  void interpolate(int cell, int across, int down, int count, uint8_t* colors) const {
    const int size = cellSize_, scale = cellScale_;
    withPixelSize(inks_, [=, this](auto inks) {
      const uint8_t *top = &top_[cell * inks], *bottom = &bottom_[cell * inks];
      for (int ink = 0; ink < inks; ++ink) {
        const int left = top[ink] * (size - down) + bottom[ink] * down;
        const int right = top[inks + ink] * (size - down) + bottom[inks + ink] * down;
        const int step = (right - left) * scale;
        int value = left * size * scale + across * step + fixedOne / 2;
        for (int i = 0; i < count; ++i, value += step)
          colors[i * inks + ink] = static_cast<uint8_t>(value >> 16);
      }
    });
  }

  const FunctionShading& shading_;
  const Rect domain_; /* with points on its border, however they were rounded */
  const int components_;
  const Converter converter_;
  int cellSize_ = usualCellSize; /* a power of two; 1: every pixel is evaluated */
  int cellScale_;                /* 1 divided by the pixels of a cell, in fixed point */
  bool refines_;                 /* steep cells are evaluated pixel by pixel */
  int anchorX_, anchorY_;        /* the surface position of one grid corner, in pixels */
  int firstCell_, cells_;        /* first index and number of the cell columns in the target's area */
  int cellRow_ = INT_MIN;        /* the cell row that `top_`, `bottom_` and `isSteep_` describe */
  std::vector<uint8_t> top_, bottom_, inside_;
  std::vector<bool> isSteep_;
  std::vector<float> inputs_, outputs_;
  std::vector<uint8_t> samples_;
};

}  // namespace

TAVRef<FunctionShading> FunctionShading::make(ShadingParts parts, const Matrix& fromDomain,
                                              const Rect& domain) {
  if (!suits(parts, 2)) return {};
  return TAVMake<FunctionShading>(std::move(parts), fromDomain, domain);
}

std::unique_ptr<Shader> FunctionShading::unboundedShader(const ShaderTarget& target) const {
  const std::optional<Matrix> toDomain = (fromDomain * parts.matrix * target.matrix).inverse();
  if (!toDomain || target.area.empty()) return nullptr;
  ShaderTarget affordable = target;
  if (costOf(*this) > limits::shadingStepsPerPixel) affordable.smoothEdges = false;
  return std::make_unique<FunctionShader>(*this, *toDomain, affordable);
}

}  // namespace tovk::graphics
