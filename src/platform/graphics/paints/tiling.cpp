/* Rasterizes tiling patterns. A small cell is drawn once into a tile of whole pixels, which is cached with
 * the paint and repeated without seams. A large cell is replayed at each of its positions. The choice
 * depends only on the scale, never on the area requested. */
#include <cstring>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/replayer.h"
#include "platform/graphics/raster/picture.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {

/* One rendered period of a pattern, starting at the corner of its BBox, with the color options and
 * underlying color used to render it. */
struct PatternTile {
  std::shared_ptr<const Surface> pixels;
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
 * that surface. Returns nothing when there are no cells or the replay budget is used up. */
std::optional<Surface> drawCells(const PatternPaint::Parts& parts, const CellRange& cells,
                                 const IntRect& area, const Matrix& toSurface, const ShaderTarget& target) {
  constexpr double costOfCell = 8;
  const double calls = cells.count() * (static_cast<double>(parts.cell->size()) + costOfCell);
  if (calls == 0 || !mayReplay(target, cellIndex(calls), area)) return std::nullopt;
  Replayer replayer(newSurface(area, target.inks, target.wantsShape), target);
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

/* Scales `fine` down to `bounds`. Each result pixel is the mean of a block of `fine`, weighted by opacity. */
Surface reduced(const Surface& fine, const IntRect& bounds) {
  Surface coarse = newSurface(bounds, fine.inks, static_cast<bool>(fine.shape));
  const int across = fine.bounds.width() / bounds.width(), down = fine.bounds.height() / bounds.height();
  const auto sumOver = [&](int x, int y, auto valueAt) {
    int sum = 0;
    for (int j = y * down; j < (y + 1) * down; ++j)
      for (int i = x * across; i < (x + 1) * across; ++i) sum += valueAt(i, j);
    return sum;
  };
  const auto alphaAt = [&](int i, int j) { return *fine.at(fine.alpha, i, j); };
  for (int y = 0; y < bounds.y1; ++y)
    for (int x = 0; x < bounds.x1; ++x) {
      const int opacity = sumOver(x, y, alphaAt);
      *coarse.at(coarse.alpha, x, y) = static_cast<uint8_t>(opacity / (across * down));
      if (fine.shape) {
        const int shape = sumOver(x, y, [&](int i, int j) { return *fine.at(fine.shape, i, j); });
        *coarse.at(coarse.shape, x, y) = static_cast<uint8_t>(shape / (across * down));
      }
      for (size_t plane = 0; opacity > 0 && plane < fine.colors.size(); ++plane)
        for (int c = 0; c < fine.colors[plane].components; ++c) {
          const int sum = sumOver(
              x, y, [&](int i, int j) { return alphaAt(i, j) * fine.at(fine.colors[plane], i, j)[c]; });
          coarse.at(coarse.colors[plane], x, y)[c] = static_cast<uint8_t>((sum + opacity / 2) / opacity);
        }
    }
  return coarse;
}

Matrix cellToTile(const PatternPaint::Parts& parts, const IntRect& tile) {
  return Matrix{1, 0, 0, 1, -parts.box.x0, -parts.box.y0} *
         Matrix{tile.width() / parts.xStep, 0, 0, tile.height() / parts.yStep, 0, 0};
}

/* Renders one period of the pattern into a tile of size `bounds`; returns null on failure. A side of fewer
 * than 4 pixels is drawn 8 times as large and then reduced, because the coverage of shapes much smaller
 * than a pixel does not add up correctly. */
std::shared_ptr<const Surface> drawTile(const PatternPaint::Parts& parts, const IntRect& bounds,
                                        const ShaderTarget& target) {
  const auto finer = [](int side) { return side < 4 ? 8 * side : side; };
  const auto firstReachingIn = [](double size, double step) {
    return -std::clamp<int64_t>(cellIndex(std::ceil(size / step - 1e-4)) - 1, 0, mostOverlappingCells);
  };
  const IntRect fine = {0, 0, finer(bounds.x1), finer(bounds.y1)};
  const CellRange cells = {firstReachingIn(parts.box.width(), parts.xStep),
                           firstReachingIn(parts.box.height(), parts.yStep), 0, 0};
  std::optional<Surface> picture = drawCells(parts, cells, fine, cellToTile(parts, fine), target);
  if (!picture) return nullptr;
  return std::make_shared<Surface>(fine == bounds ? std::move(*picture) : reduced(*picture, bounds));
}

bool sameColor(const PaintRef& a, const PaintRef& b) {
  const auto *first = dynamic_cast<const ConstantPaint*>(a.get()),
             *second = dynamic_cast<const ConstantPaint*>(b.get());
  return first && second ? first->space == second->space && first->values == second->values : !a && !b;
}

std::shared_ptr<const Surface> tileOf(const PatternPaint::Parts& parts, const IntRect& bounds,
                                      const ShaderTarget& target) {
  PatternTile& tile = *parts.tile;
  if (!tile.pixels || tile.pixels->bounds != bounds || tile.pixels->inks != target.inks ||
      tile.options != target.options || !sameColor(tile.underlying, parts.underlying) ||
      (target.wantsShape && !tile.pixels->shape))
    tile = {drawTile(parts, bounds, target), target.options, parts.underlying};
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
  static int wrapped(double place, int size) {
    const int64_t index = cellIndex(std::floor(place)) % size;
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

  /* Returns the length of a tile side in pixels. For an axis-aligned tile it is rounded down: a row of the
   * tile may then show twice, but none is skipped. A rotated tile gets 1.5 times the surface's resolution,
   * because interpolation blurs it. */
  const auto side = [&](double size) {
    const double pixels = upright || size < 2 ? size + 0.01 : 1.5 * size;
    return static_cast<int>(std::clamp(pixels, 1.0, longestTileSide));
  };
  const IntRect bounds = {0, 0, side(width), side(height)};
  std::shared_ptr<const Surface> tile = tileOf(parts, bounds, target);
  if (!tile) return nullptr;
  const Matrix toTile = *toCell * cellToTile(parts, bounds);
  if (upright) return std::make_unique<UprightTileShader>(std::move(tile), toTile, target.area);
  return std::make_unique<TurnedTileShader>(std::move(tile), toTile,
                                            target.smoothImages || target.smoothEdges);
}

}  // namespace tovk::graphics
