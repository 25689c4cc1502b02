/*
 * Turns display lists into pixels for tiling patterns and soft masks. Both shader methods charge
 * the list's calls to an allowance shared with nested replays, let a Replayer draw on a separate
 * surface, and wrap the result in a PictureShader. A pattern becomes either one picture of the
 * whole target area or a picture of one tiling step that is repeated. A mask group is drawn in a
 * color space of its own and then reduced to one opacity byte per pixel.
 */
#include "platform/graphics/paints/replay_paint.h"

#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/raster/picture.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk::graphics {
namespace {

/* Draws a list on a surface of its own, as deep inside other replays as the target is. */
class Replayer {
 public:
  // The port gets the same allowance and a depth one higher, so that patterns met inside the list
  // are counted against the same limits.
  Replayer(Surface surface, const ShaderTarget& target)
      : port_(TAVMake<RasterPort>(std::move(surface), target.depth + 1, target.replays)) {
    port_->setColorOptions(target.options);
  }
  RasterPort& port() { return *port_; }
  void play(const DisplayListPort& list, const Matrix& matrix) {
    // Saving and restoring around the list keeps its state changes from leaking into the next cell
    // drawn on this port.
    port_->GSave();
    port_->SetMatrix(matrix);
    list.Play(*port_);
    port_->GRestore();
  }
  Surface take() { return port_->takeSurface(); }

 private:
  TAVRef<RasterPort> port_;
};

/* Whether `calls` more may be made; patterns inside patterns would multiply without end. */
bool mayReplay(const ShaderTarget& target, int64_t calls) {
  if (target.depth >= limits::replayDepth || !target.replays) return false;
  *target.replays -= calls;
  // A refused request stays deducted. With 100 left, asking for 150 leaves -50, and later requests
  // fail too.
  return *target.replays >= 0;
}

}  // namespace

/* ---- Patterns ---- */

TAVRef<PatternPaint> PatternPaint::make(Parts parts) {
  parts.box = parts.box.normalised();
  // The grid extends both ways, so a step of -10 gives the same tiling as 10. The test below is
  // written as !(step > 0) to reject NaN along with zero, since `shader` divides by the steps.
  parts.xStep = std::fabs(parts.xStep), parts.yStep = std::fabs(parts.yStep);
  if (!parts.cell || parts.box.empty() || !(parts.xStep > 0) || !(parts.yStep > 0)) return {};
  return TAVMake<PatternPaint>(std::move(parts));
}

uint64_t PatternPaint::namedInks(const ShaderTarget& target) const {
  // Without an underlying paint the cell may set any ink, so all bits are set.
  return parts.underlying ? parts.underlying->namedInks(target) : ~uint64_t{0};
}

/* Few cells are drawn one by one, exactly where they belong. Where there would be many, or finer ones than
 * pixels, one cell is drawn with what its neighbours add to it, and repeated as a picture. */
std::unique_ptr<Shader> PatternPaint::shader(const ShaderTarget& target) const {
  const Matrix matrix = parts.matrix * target.matrix;
  const std::optional<Matrix> back = matrix.inverse();
  if (!back || target.area.empty()) return nullptr;
  const Rect& box = parts.box;
  const double xStep = parts.xStep, yStep = parts.yStep;

  // Draws cells x0..x1 by y0..y1, both ends included. Later cells cover earlier ones where their
  // boxes overlap.
  auto draw = [&](Surface surface, const Matrix& to, int64_t x0, int64_t x1, int64_t y0, int64_t y1) {
    Replayer replayer(std::move(surface), target);
    if (parts.flags & uncolored && parts.underlying)
      replayer.port().lockColor(parts.underlying, target.matrix);
    for (int64_t j = y0; j <= y1; ++j)
      for (int64_t i = x0; i <= x1; ++i)
        replayer.play(
            *parts.cell,
            Matrix{1, 0, 0, 1, static_cast<double>(i) * xStep, static_cast<double>(j) * yStep} * to);
    return replayer.take();
  };

  const Rect seen = back->map(Rect{static_cast<double>(target.area.x0), static_cast<double>(target.area.y0),
                                   static_cast<double>(target.area.x1), static_cast<double>(target.area.y1)});
  // NaN becomes 0, and the clamp keeps the cast defined and the later x1 - x0 + 1 from
  // overflowing.
  auto cellAt = [](double place) {
    return place == place ? static_cast<int64_t>(std::clamp(place, -1e15, 1e15)) : 0;
  };
  // Finds the cells whose shifted box touches the visible part. With a box from 0 to 10, a step of
  // 10 and 25 to 42 visible, ceil(1.5) = 2 and floor(4.2) = 4, so cells 2 to 4 are drawn.
  const int64_t x0 = cellAt(std::ceil((seen.x0 - box.x1) / xStep)),
                x1 = cellAt(std::floor((seen.x1 - box.x0) / xStep));
  const int64_t y0 = cellAt(std::ceil((seen.y0 - box.y1) / yStep)),
                y1 = cellAt(std::floor((seen.y1 - box.y0) / yStep));
  // Computed in double because the product of two huge counts would not fit in 64 bits. An empty
  // range counts as 0 cells, as when only a gap between boxes is visible.
  const double cells = std::max(0.0, double(x1 - x0 + 1)) * std::max(0.0, double(y1 - y0 + 1));
  const double calls = cells * static_cast<double>(parts.cell->size() + 8);
  const double width = std::hypot(matrix.a, matrix.b) * xStep,
               height = std::hypot(matrix.c, matrix.d) * yStep;
  if (cells == 0) return nullptr;
  if (calls < 200000 && width >= 1 && height >= 1) {
    if (!mayReplay(target, static_cast<int64_t>(calls))) return nullptr;
    return std::make_unique<PictureShader>(
        draw(newSurface(target.area, target.inks, false), matrix, x0, x1, y0, y1), Matrix{}, false);
  }

  // The picture covers one step, rounded up to whole pixels so that its copies join. A step of 10
  // that spans 12.3 surface pixels gets 13 columns, and `toPicture` scales by 1.3.
  const int columns = static_cast<int>(std::clamp(std::ceil(width), 1.0, 4096.0));
  const int rows = static_cast<int>(std::clamp(std::ceil(height), 1.0, 4096.0));
  auto neighbours = [](double reach) { return static_cast<int64_t>(std::clamp(std::ceil(reach), 0.0, 3.0)); };
  // Counts the cells on each side, at most 3, that reach into the step at the origin. With a step
  // of 10, a box ending at 25 gives ceil(1.5) = 2 earlier cells, which end at 15 and 5.
  const int64_t before = neighbours(box.x1 / xStep - 1), after = neighbours(-box.x0 / xStep);
  const int64_t above = neighbours(box.y1 / yStep - 1), below = neighbours(-box.y0 / yStep);
  if (!mayReplay(target,
                 static_cast<int64_t>(parts.cell->size() + 8) * (before + after + 1) * (above + below + 1)))
    return nullptr;
  const Matrix toPicture{columns / xStep, 0, 0, rows / yStep, 0, 0};
  Surface picture =
      draw(newSurface({0, 0, columns, rows}, target.inks, false), toPicture, -before, after, -above, below);
  return std::make_unique<PictureShader>(std::move(picture), *back * toPicture, target.smoothImages, true);
}

/* ---- Soft masks ---- */

TAVRef<SoftMaskPaint> SoftMaskPaint::make(Parts parts) {
  if (!parts.group || !parts.space || !parts.space->isProcess()) return {};
  if (!parts.backdrop.empty() && static_cast<int>(parts.backdrop.size()) < parts.space->colorComponents())
    return {};
  if (parts.transfer && (parts.transfer->inputs() != 1 || parts.transfer->outputs() != 1)) return {};
  return TAVMake<SoftMaskPaint>(std::move(parts));
}

/* The gray that comes out is the opacity. */
std::unique_ptr<Shader> SoftMaskPaint::shader(const ShaderTarget& target) const {
  // The allowance is tested last, so a target that is refused for its inks or area costs nothing.
  if (target.inks.count() != 1 || target.area.empty() ||
      !mayReplay(target, static_cast<int64_t>(parts.group->size())))
    return nullptr;
  // A Lab group is drawn in device RGB; the backdrop below is converted to match.
  const Inks inks{parts.space->family == ColorSpace::lab ? ColorSpace::device(ColorSpace::rgb) : parts.space,
                  {}};
  const IntRect& area = target.area;
  Surface surface = newSurface(area, inks, false);
  const int n = inks.count();
  // Only a luminosity mask starts from an opaque backdrop, whose gray remains where the group
  // paints nothing. An alpha mask keeps the opacity plane, which is read back below.
  if (parts.kind == luminosity) {
    surface.alpha = {}; /* the backdrop covers everything */
    std::vector<uint8_t> color(n);
    const std::vector<float> backdrop = parts.backdrop.empty() ? parts.space->initialColor() : parts.backdrop;
    Converter(parts.space, inks, target.options).one(backdrop.data(), color.data());
    for (int y = area.y0; y < area.y1; ++y) {
      uint8_t* to = surface.at(surface.colors[0], area.x0, y);
      for (int x = 0; x < area.width(); ++x, to += n) std::memcpy(to, color.data(), n);
    }
  }
  Replayer replayer(std::move(surface), target);
  // Only the target's matrix is used: the group's own is already in its list, and would otherwise
  // apply twice.
  replayer.play(*parts.group, target.matrix);
  surface = replayer.take();

  Surface mask;
  mask.bounds = area;
  mask.inks = target.inks;
  mask.colors = {mask.newPlane(1)};
  /* By the device formulas: through a profile, black ink would not hide all. */
  const Converter toGray(ColorSpace::device(inks.space->family),
                         Inks{ColorSpace::device(ColorSpace::gray), {}}, ColorOptions());
  // Tabulating the transfer function costs 256 calls instead of one per pixel. For 1 - x, entry 51
  // is 0.2 in, 0.8 out, and so 204.
  uint8_t table[256];
  for (int v = 0; v < 256; ++v) {
    float in = static_cast<float>(v) / 255, out = in;
    if (parts.transfer) parts.transfer->apply(&in, &out);
    table[v] = static_cast<uint8_t>(std::clamp(out, 0.0f, 1.0f) * 255 + 0.5f);
  }
  for (int y = area.y0; y < area.y1; ++y) {
    uint8_t* to = mask.at(mask.colors[0], area.x0, y);
    if (parts.kind == alpha)
      std::memcpy(to, surface.at(surface.alpha, area.x0, y), area.width());
    else
      toGray.row(surface.at(surface.colors[0], area.x0, y), to, area.width());
    if (parts.transfer)
      for (int x = 0; x < area.width(); ++x) to[x] = table[to[x]];
  }
  return std::make_unique<PictureShader>(std::move(mask), Matrix{}, false);
}

}  // namespace tovk::graphics
