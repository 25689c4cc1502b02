/* Rasterizes tiling patterns. A small cell is drawn once into a tile of whole pixels, which is cached with
 * the paint and repeated without seams. The tile holds several periods when one is not nearly as long as a
 * number of whole pixels. A large cell is replayed at each of its positions. The choice depends only on the
 * scale, never on the area requested. */
#include <cstring>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/replayer.h"
#include "platform/graphics/raster/picture.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {

/* One or more rendered periods of a pattern, starting at the corner of its BBox, with the color options and
 * underlying color used to render them. */
struct PatternTile {
  std::shared_ptr<const Surface> pixels;
  int across = 1, down = 1; /* the number of periods */
  ColorOptions options;
  PaintRef underlying;
};

namespace {

constexpr double largestUprightTile = 256 * 256; /* area, in pixels of the surface */
constexpr double largestTurnedTile = 96 * 96;
constexpr double longestTileSide = 4096;
constexpr int64_t mostOverlappingCells = 16; /* most neighboring cells drawn into a tile, per axis */

/* Which cells are drawn, by their indexes along both axes. */
struct CellRange {
  int64_t x0, y0, x1, y1; /* inclusive */
  double count() const { return std::max(0.0, double(x1 - x0 + 1)) * std::max(0.0, double(y1 - y0 + 1)); }
};

int64_t cellIndex(double place) {
  return place == place ? static_cast<int64_t>(std::clamp(place, -1e15, 1e15)) : 0;
}

/* Draws the pattern cells in `cells` on a new surface that covers `area`. `toSurface` maps cell (0, 0) to
 * that surface, which is `fineness` times larger than its picture is shown, with `hairline` pixels for lines
 * of zero width. Returns nothing when there are no cells or the replay budget is used up. */
std::optional<Surface> drawCells(const PatternPaint::Parts& parts, const CellRange& cells,
                                 const IntRect& area, const Matrix& toSurface, const ShaderTarget& target,
                                 double fineness = 1, double hairline = 1) {
  constexpr double costOfCell = 8;
  const double calls = cells.count() * (static_cast<double>(parts.cell->size()) + costOfCell);
  if (calls == 0 || !mayReplay(target, cellIndex(calls), area)) return std::nullopt;
  Replayer replayer(newSurface(area, target.inks, target.wantsShape), target);
  replayer.port().setFineness(fineness, hairline);
  if (parts.flags & PatternPaint::uncolored && parts.underlying)
    replayer.port().lockColor(parts.underlying, target.matrix);
  for (int64_t y = cells.y0; y <= cells.y1; ++y)
    for (int64_t x = cells.x0; x <= cells.x1; ++x)
      replayer.play(*parts.cell,
                    Matrix{1, 0, 0, 1, double(x) * parts.xStep, double(y) * parts.yStep} * toSurface);
  return replayer.take();
}

std::unique_ptr<Shader> cellByCell(const PatternPaint::Parts& parts, const Matrix& toSurface,
                                   const Matrix& toCell, const ShaderTarget& target) {
  const IntRect& area = target.area;
  const Rect seen = toCell.map(Rect{double(area.x0), double(area.y0), double(area.x1), double(area.y1)});
  const CellRange cells = {cellIndex(std::ceil((seen.x0 - parts.box.x1) / parts.xStep)),
                           cellIndex(std::ceil((seen.y0 - parts.box.y1) / parts.yStep)),
                           cellIndex(std::floor((seen.x1 - parts.box.x0) / parts.xStep)),
                           cellIndex(std::floor((seen.y1 - parts.box.y0) / parts.yStep))};
  std::optional<Surface> picture = drawCells(parts, cells, area, toSurface, target);
  return picture ? std::make_unique<PictureShader>(std::move(*picture), Matrix{}, false) : nullptr;
}

/* One side of a tile. */
struct TileSide {
  int pixels, periods = 1;

  /* How many times larger one period is drawn. Where the tile holds several, each begins between pixels;
   * enlarged by their number, one is as long as the tile, so it has whole pixels. A single period of fewer
   * than 4 pixels is enlarged because the coverage of shapes much smaller than a pixel does not add up
   * correctly. */
  int fineness() const { return periods > 1 ? periods : pixels < 4 ? 8 : 1; }
  int drawnPixels() const { return fineness() * pixels / periods; } /* the length of that one period */
};

int wholePixels(double size) { return static_cast<int>(std::clamp(size + 0.01, 1.0, longestTileSide)); }

/* Returns the side of an axis-aligned tile for a period of `size` pixels. One period is rounded down: a row
 * of the tile may then show twice, but none is skipped. If that happened often, thin lines would break up, so
 * the tile then holds as many periods as come closest to whole pixels. */
TileSide uprightSide(double size) {
  constexpr int mostPeriods = 8;
  constexpr double shortestPeriod = 2, longestSide = 128; /* pixels */
  constexpr double seldom = 0.125, unseen = 0.03;         /* rows repeated or skipped in each period */
  TileSide best = {wholePixels(size)};
  double least = size - best.pixels;
  if (size < shortestPeriod || least <= seldom) return best;
  for (int n = 2; n <= mostPeriods && n * size <= longestSide && least > unseen; ++n) {
    const double pixels = std::round(n * size), drift = std::fabs(n * size - pixels) / n;
    if (drift < least) {
      least = drift;
      best = {static_cast<int>(pixels), n};
    }
  }
  return best;
}

/* Repeats one period, drawn larger, into a tile. Each pixel of the tile is the mean of a block of pixels,
 * weighted by opacity. */
Surface reduced(const Surface& fine, const TileSide& width, const TileSide& height) {
  Surface coarse = newSurface({0, 0, width.pixels, height.pixels}, fine.inks, static_cast<bool>(fine.shape));
  const int across = width.fineness(), down = height.fineness();
  /* For each pixel of row `y`, the sum over its block. */
  const auto sumsOfRow = [&](int y, const Plane& plane, int component, bool isWeighted) {
    const int period = fine.bounds.x1, stride = plane.components;
    std::vector<int> columns(period), sums(width.pixels);
    for (int j = y * down; j < (y + 1) * down; ++j) {
      const uint8_t* value = fine.at(plane, 0, j % fine.bounds.y1) + component;
      const uint8_t* alpha = fine.at(fine.alpha, 0, j % fine.bounds.y1);
      for (int i = 0; i < period; ++i) columns[i] += value[i * stride] * (isWeighted ? alpha[i] : 1);
    }
    int column = 0;
    for (int& sum : sums)
      for (int i = 0; i < across; ++i) {
        sum += columns[column];
        if (++column == period) column = 0;
      }
    return sums;
  };
  const auto setMeans = [&](const Plane& plane, int y, const std::vector<int>& sums) {
    for (int x = 0; x < width.pixels; ++x)
      *coarse.at(plane, x, y) = static_cast<uint8_t>(sums[x] / (across * down));
  };
  for (int y = 0; y < height.pixels; ++y) {
    const std::vector<int> opacity = sumsOfRow(y, fine.alpha, 0, false);
    setMeans(coarse.alpha, y, opacity);
    if (fine.shape) setMeans(coarse.shape, y, sumsOfRow(y, fine.shape, 0, false));
    for (size_t plane = 0; plane < fine.colors.size(); ++plane)
      for (int c = 0; c < fine.colors[plane].components; ++c) {
        const std::vector<int> sums = sumsOfRow(y, fine.colors[plane], c, true);
        for (int x = 0; x < width.pixels; ++x)
          if (opacity[x] > 0)
            coarse.at(coarse.colors[plane], x, y)[c] =
                static_cast<uint8_t>((sums[x] + opacity[x] / 2) / opacity[x]);
      }
  }
  return coarse;
}

/* The matrix from the first cell to a tile with periods of `width` by `height` pixels. */
Matrix cellToTile(const PatternPaint::Parts& parts, double width, double height) {
  return Matrix{1, 0, 0, 1, -parts.box.x0, -parts.box.y0} *
         Matrix{width / parts.xStep, 0, 0, height / parts.yStep, 0, 0};
}

/* Renders a tile; returns null on failure. */
std::shared_ptr<const Surface> drawTile(const PatternPaint::Parts& parts, const TileSide& width,
                                        const TileSide& height, const ShaderTarget& target) {
  const auto firstReachingIn = [](double size, double step) {
    return -std::clamp<int64_t>(cellIndex(std::ceil(size / step - 1e-4)) - 1, 0, mostOverlappingCells);
  };
  const IntRect period = {0, 0, width.drawnPixels(), height.drawnPixels()};
  const CellRange cells = {firstReachingIn(parts.box.width(), parts.xStep),
                           firstReachingIn(parts.box.height(), parts.yStep), 0, 0};
  const double fineness = std::sqrt(width.fineness() * height.fineness());
  /* Whole pixels would turn dense hatching black at low zoom. */
  const bool isDense = width.pixels < 4 * width.periods || height.pixels < 4 * height.periods;
  std::optional<Surface> picture = drawCells(parts, cells, period, cellToTile(parts, period.x1, period.y1),
                                             target, fineness, isDense ? 0.25 : 1);
  if (!picture) return nullptr;
  return std::make_shared<Surface>(fineness == 1 ? std::move(*picture) : reduced(*picture, width, height));
}

bool sameColor(const PaintRef& a, const PaintRef& b) {
  const auto *first = dynamic_cast<const ConstantPaint*>(a.get()),
             *second = dynamic_cast<const ConstantPaint*>(b.get());
  return first && second ? first->space == second->space && first->values == second->values : !a && !b;
}

std::shared_ptr<const Surface> tileOf(const PatternPaint::Parts& parts, const TileSide& width,
                                      const TileSide& height, const ShaderTarget& target) {
  PatternTile& tile = *parts.tile;
  if (!tile.pixels || tile.pixels->bounds != IntRect{0, 0, width.pixels, height.pixels} ||
      tile.across != width.periods || tile.down != height.periods || tile.pixels->inks != target.inks ||
      tile.options != target.options || !sameColor(tile.underlying, parts.underlying) ||
      (target.wantsShape && !tile.pixels->shape))
    tile = {drawTile(parts, width, height, target), width.periods, height.periods, target.options,
            parts.underlying};
  return tile.pixels;
}

/* Repeats an axis-aligned tile without interpolation. */
class UprightTileShader : public Shader {
 public:
  UprightTileShader(std::shared_ptr<const Surface> tile, const Matrix& toTile, const IntRect& area)
      : tile_(std::move(tile)), toTile_(toTile), turned_(toTile.a == 0), left_(area.x0) {
    for (int x = area.x0; x < area.x1; ++x) {
      const Point place = toTile.map(Point{x + 0.5, 0});
      alongRow_.push_back(turned_ ? wrapped(place.y, tile_->bounds.y1) : wrapped(place.x, tile_->bounds.x1));
    }
  }

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    const int inks = tile_->inks.count();
    gather(tile_->alpha, x, y, count, alpha, 1);
    for (const Plane& plane : tile_->colors) {
      gather(plane, x, y, count, colors, inks);
      colors += plane.components;
    }
    if (!tile_->shape) return;
    shape_.resize(count);
    gather(tile_->shape, x, y, count, shape_.data(), 1);
  }
  bool alphaIsShape() const override { return !tile_->shape; }
  const uint8_t* shape(int, int) const override { return shape_.data(); }

 private:
  /* A place between two pixels of the tile always counts to the second, whatever its rounding error. */
  static int wrapped(double place, int size) {
    constexpr double roundingError = 0.01;
    const int64_t index = cellIndex(std::floor(place + roundingError)) % size;
    return static_cast<int>(index < 0 ? index + size : index);
  }

  void gather(const Plane& plane, int x, int y, int count, uint8_t* to, int toStride) const {
    const Point place = toTile_.map(Point{0, y + 0.5});
    const uint8_t* line = turned_ ? tile_->at(plane, wrapped(place.x, tile_->bounds.x1), 0)
                                  : tile_->at(plane, 0, wrapped(place.y, tile_->bounds.y1));
    const ptrdiff_t stride = turned_ ? plane.rowBytes : plane.components;
    const int* indexes = &alongRow_[x - left_];
    withPixelSize(plane.components, [&](auto bytes) {
      for (int i = 0; i < count; ++i) std::memcpy(to + i * toStride, line + indexes[i] * stride, bytes);
    });
  }

  const std::shared_ptr<const Surface> tile_;
  const Matrix toTile_;
  const bool turned_; /* rotated by 90 degrees: a surface row runs down a tile column */
  const int left_;
  /* For each column of the area: the tile column it shows, or the tile row if `turned_`. */
  std::vector<int> alongRow_;
  std::vector<uint8_t> shape_; /* of the last row */
};

class TurnedTileShader : public PictureShader {
 public:
  TurnedTileShader(std::shared_ptr<const Surface> tile, const Matrix& toTile, bool smooth)
      : PictureShader(viewOf(*tile), toTile, smooth, true), tile_(std::move(tile)) {}

 private:
  static Surface viewOf(const Surface& owner) {
    Surface view;
    view.bounds = owner.bounds;
    view.inks = owner.inks;
    view.colors = owner.colors;
    view.alpha = owner.alpha;
    return view;
  }
  const std::shared_ptr<const Surface> tile_;
};

}  // namespace

TAVRef<PatternPaint> PatternPaint::make(Parts parts) {
  parts.box = parts.box.normalized();
  parts.xStep = std::fabs(parts.xStep);
  parts.yStep = std::fabs(parts.yStep);
  if (!parts.cell || parts.box.empty() || !(parts.xStep > 0) || !(parts.yStep > 0)) return {};
  if (!parts.tile) parts.tile = std::make_shared<PatternTile>();
  return TAVMake<PatternPaint>(std::move(parts));
}

uint64_t PatternPaint::namedInks(const ShaderTarget& target) const {
  return parts.underlying ? parts.underlying->namedInks(target) : ~uint64_t{0};
}

std::unique_ptr<Shader> PatternPaint::shader(const ShaderTarget& target) const {
  const Matrix toSurface = parts.matrix * target.matrix;
  const std::optional<Matrix> toCell = toSurface.inverse();
  if (!toCell || target.area.empty()) return nullptr;
  const double width = std::hypot(toSurface.a, toSurface.b) * parts.xStep;
  const double height = std::hypot(toSurface.c, toSurface.d) * parts.yStep;
  if (!std::isfinite(width * height)) return nullptr;
  const bool upright = toSurface.axisParallel();
  const bool isLarge = width * height > (upright ? largestUprightTile : largestTurnedTile) ||
                       std::max(width, height) > longestTileSide;
  if (isLarge && std::min(width, height) >= 1) return cellByCell(parts, toSurface, *toCell, target);

  /* A rotated tile gets 1.5 times the surface's resolution, because interpolation blurs it. */
  const auto side = [&](double size) {
    return upright ? uprightSide(size) : TileSide{wholePixels(size < 2 ? size : 1.5 * size)};
  };
  const TileSide across = side(width), down = side(height);
  std::shared_ptr<const Surface> tile = tileOf(parts, across, down, target);
  if (!tile) return nullptr;
  const Matrix toTile =
      *toCell * cellToTile(parts, double(across.pixels) / across.periods, double(down.pixels) / down.periods);
  if (upright) return std::make_unique<UprightTileShader>(std::move(tile), toTile, target.area);
  return std::make_unique<TurnedTileShader>(std::move(tile), toTile,
                                            target.smoothImages || target.smoothEdges);
}

}  // namespace tovk::graphics
