#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/raster/raster_parts.h"

namespace tovk::graphics {
namespace {

const Inks& grayInks() {
  static const Inks inks{ColorSpace::device(ColorSpace::gray), {}};
  return inks;
}

int byteOf(double part) { return static_cast<int>(part * 255 + 0.5); }

void multiply(uint8_t* by, const uint8_t* with, int count) {
  for (int i = 0; i < count; ++i) by[i] = static_cast<uint8_t>(times(by[i], with[i]));
}
void multiply(uint8_t* by, int with, int count) {
  for (int i = 0; with != 255 && i < count; ++i) by[i] = static_cast<uint8_t>(times(by[i], with));
}

/* A finished group as the paint for what lies below it. */
class GroupShader : public Shader {
 public:
  GroupShader(const Surface& group, const Inks& target, const ColorOptions& options)
      : group_(group), inks_(target.count()), process_(group.inks.space->colorComponents()) {
    if (!group.inks.space->equals(*target.space))
      converter_.emplace(group.inks.space, Inks{target.space, {}}, options);
  }

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    const Plane& own = group_.ownAlpha ? group_.ownAlpha : group_.alpha;
    std::memcpy(alpha, group_.at(own, x, y), count);
    if (static_cast<int>(group_.colors.size()) == 1 && !converter_ && !group_.ownAlpha) {
      std::memcpy(colors, group_.at(group_.colors[0], x, y), static_cast<size_t>(count) * inks_);
      return;
    }
    int first = 0;
    for (size_t p = 0; p < group_.colors.size(); ++p) {
      const int n = group_.colors[p].components;
      plane_.assign(group_.at(group_.colors[p], x, y), group_.at(group_.colors[p], x + count, y));
      if (group_.ownAlpha) removeBackdrop(p, x, y, count, alpha);
      int outputs = n;
      if (p == 0 && converter_) {
        outputs = inks_ - static_cast<int>(group_.colors.size()) + 1;
        converted_.resize(static_cast<size_t>(count) * outputs);
        converter_->row(plane_.data(), converted_.data(), count);
        plane_.swap(converted_);
      }
      for (int i = 0; i < count; ++i) std::memcpy(colors + i * inks_ + first, &plane_[i * outputs], outputs);
      first += outputs;
    }
  }
  const uint8_t* shape(int x, int y) const override {
    return group_.shape ? group_.at(group_.shape, x, y) : nullptr;
  }

 private:
  /* The group's colors still hold what lay under it. */
  void removeBackdrop(size_t p, int x, int y, int count, const uint8_t* alpha) {
    const Surface& base = *group_.backdrop;
    const int n = group_.colors[p].components;
    const uint8_t* under = base.at(base.colors[p], x, y);
    const uint8_t* underAlpha = base.alpha ? base.at(base.alpha, x, y) : nullptr;
    for (int i = 0; i < count; ++i) {
      if (alpha[i] == 0 || alpha[i] == 255) continue;
      const int weight = underAlpha ? underAlpha[i] : 255;
      for (int c = 0; c < n; ++c) {
        const int now = plane_[i * n + c], before = under[i * n + c];
        const int more = (now - before) * weight * (255 - alpha[i]) / (255 * alpha[i]);
        plane_[i * n + c] = static_cast<uint8_t>(std::clamp(now + more, 0, 255));
      }
    }
  }

  const Surface& group_;
  const int inks_, process_;
  std::optional<Converter> converter_;
  std::vector<uint8_t> plane_, converted_;
};

/* Tables for each ink of a surface; functions always see light, not darkness. */
std::vector<uint8_t> transferTables(const FunctionList& functions, const Surface& surface) {
  std::vector<uint8_t> tables;
  if (std::none_of(functions.begin(), functions.end(),
                   [](const FunctionRef& f) { return static_cast<bool>(f); }))
    return tables;
  const int inks = surface.inks.count(), n = surface.colors[0].components;
  tables.resize(static_cast<size_t>(256) * inks);
  for (int ink = 0; ink < inks; ++ink) {
    const FunctionRef& f = functions[n >= 3 && ink < 3 ? ink : 3];
    const bool dark = surface.subtractive(ink < n ? 0 : 1);
    for (int v = 0; v < 256; ++v) {
      float light = static_cast<float>(dark ? 255 - v : v) / 255, out[mostComponents] = {light};
      if (f && f->inputs() == 1) f->apply(&light, out);
      const int byte = byteOf(std::clamp(out[0], 0.0f, 1.0f));
      tables[ink * 256 + v] = static_cast<uint8_t>(dark ? 255 - byte : byte);
    }
  }
  return tables;
}

void transfer(const std::vector<uint8_t>& tables, uint8_t* colors, int inks, int count) {
  for (int i = 0; i < count; ++i)
    for (int ink = 0; ink < inks; ++ink, ++colors) *colors = tables[ink * 256 + *colors];
}

}  // namespace

/* ---- The state that matters ---- */

void RasterPort::colorsChanged() { brush_.reset(); }

void RasterPort::SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) {
  if (!colorLocked_) StatePort::SetColorServer(std::move(paint), matrix, alphaIsShape);
}

void RasterPort::lockColor(PaintRef paint, const Matrix& matrix) {
  DrawingState& s = recolored();
  s.color = std::move(paint);
  s.colorMatrix = matrix;
  colorLocked_ = true;
}

Surface& RasterPort::target() {
  for (size_t i = groups_.size(); i-- > 0;)
    if (!groups_[i]->direct) return groups_[i]->surface;
  return base_;
}

ColorOptions RasterPort::colorOptions() const {
  ColorOptions options = givenOptions_;
  if (destination_) options.destination = destination_;
  takeColorOptions(state(), options);
  return options;
}

ShaderTarget RasterPort::shaderTarget(const Inks& inks, const Matrix& matrix, const IntRect& area) const {
  ShaderTarget target{inks, matrix, area, colorOptions()};
  target.smoothImages = options() & smoothImages;
  target.smoothEdges = options() & smoothLines;
  target.options.keepsNumbers = copiesColors_;
  target.background = !withoutBackground_;
  target.depth = depth_;
  target.replays = replays_;
  return target;
}

/* ---- Painting ---- */

/* Paints and masks are made ready for the mark alone at first, and for all that is in sight when more marks
 * come. */
void RasterPort::prepareBrush(const IntRect& mark, const IntRect& sight) {
  if (brush_ && (brush_->isGroup || !brush_->color.empty() || brush_->area.contains(mark))) return;
  const DrawingState& s = state();
  const IntRect needed = brush_ ? sight : mark;
  brush_ = std::make_unique<Brush>();
  brush_->area = needed;
  brush_->alpha = byteOf(s.alpha);
  Surface& to = target();
  brush_->transfer = transferTables(s.transfer, to);

  static const PaintRef black = ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {0});
  const Paint& paint = s.color ? *s.color : *black;
  const ShaderTarget shaded = shaderTarget(to.inks, s.colorMatrix, needed);
  if (s.overprint) brush_->keep = ~paint.namedInks(shaded);
  brush_->shader = paint.shader(shaded);
  if (paint.type != Paint::constant || !brush_->shader) return;

  std::vector<uint8_t>& color = brush_->color;
  color.resize(to.inks.count());
  uint8_t opacity = 0;
  brush_->shader->row(0, 0, 1, color.data(), &opacity);
  brush_->alpha = times(brush_->alpha, opacity);
  const ColorSpace::Family family = paint.space ? paint.space->family : ColorSpace::gray;
  if (s.overprint && s.overprintMode == 1 && family == ColorSpace::cmyk &&
      to.inks.space->family == ColorSpace::cmyk)
    for (int ink = 0; ink < 4; ++ink)
      if (color[ink] == 0) brush_->keep |= uint64_t{1} << ink;
  if (!brush_->transfer.empty()) transfer(brush_->transfer, color.data(), to.inks.count(), 1);
  const uint64_t all = (uint64_t{1} << to.inks.count()) - 1;
  if (s.blend == BlendMode::normal && !s.mask && !(brush_->keep & all) && SolidBrush::suits(to))
    brush_->solid.emplace(to, color.data());
}

Shader* RasterPort::maskShader(const IntRect& mark, const IntRect& sight) {
  const DrawingState& s = state();
  const bool same = mask_ && mask_->paint == s.mask && mask_->matrix == s.maskMatrix;
  if (!same || !mask_->area.contains(mark)) {
    const IntRect needed = same ? sight : mark;
    mask_ = std::make_unique<Mask>(Mask{s.mask, s.maskMatrix, nullptr, needed});
    mask_->shader = s.mask->shader(shaderTarget(grayInks(), s.maskMatrix, needed));
  }
  return mask_->shader.get();
}

void RasterPort::paint(const Shape& shape, int dx, int dy) {
  const ClipArea clip = state().clip;
  Surface& to = target();
  const IntRect area = clip.box & to.bounds;
  const int top = std::max(shape.top() + dy, area.y0), bottom = std::min(shape.bottom() + dy, area.y1);
  if (shape.empty() || area.empty() || top >= bottom) return;
  if (!brush_ || !brush_->solid || !groups_.empty()) {
    const IntRect b = shape.bounds(), mark = IntRect{b.x0 + dx, b.y0 + dy, b.x1 + dx, b.y1 + dy} & area;
    if (mark.empty()) return;
    prepareBrush(mark, area);
    if (brush_->alpha == 0 && !to.shape && !to.knockout) return;
    if (!brush_->solid && !brush_->shader && brush_->color.empty()) return;
    if (state().mask && !maskShader(mark, area)) return;
    to.painted = to.painted | mark;
  }
  coverage_.resize(std::max(coverage_.size(), static_cast<size_t>(area.width())));

  for (int y = top; y < bottom; ++y) {
    Shape::Row clipRow{};
    if (clip.shape) clipRow = clip.shape->row(y);
    const Shape::Row* within = clip.shape ? &clipRow : nullptr;
    if (brush_->solid) {
      SolidBrush& solid = *brush_->solid;
      solid.moveTo(y);
      const int alpha = brush_->alpha;
      eachRun(shape.row(y - dy), dx, within, area.x0, area.x1, [&](int x, int end, int coverage) {
        solid.paint(x, end - x, alpha == 255 ? coverage : times(coverage, alpha));
      });
      continue;
    }
    int start = area.x0, reached = area.x0;
    eachRun(shape.row(y - dy), dx, within, area.x0, area.x1, [&](int x, int end, int coverage) {
      if (x != reached) {
        if (reached > start) paintPixels(start, y, reached - start);
        start = x;
      }
      std::memset(&coverage_[x - start], coverage, end - x);
      reached = end;
    });
    if (reached > start) paintPixels(start, y, reached - start);
  }
}

/* A stretch of a row whose coverage stands in coverage_. */
void RasterPort::paintPixels(int x, int y, int count) {
  const DrawingState& s = state();
  Surface& to = target();
  const int inks = to.inks.count();
  const size_t size = static_cast<size_t>(count);
  if (opacity_.size() < size) opacity_.resize(size), maskRow_.resize(2 * size);
  if (colors_.size() < size * inks) colors_.resize(size * inks);
  uint8_t* shape = coverage_.data();

  if (brush_->shader && brush_->color.empty()) {
    brush_->shader->row(x, y, count, colors_.data(), opacity_.data());
    multiply(opacity_.data(), shape, count);
    if (const uint8_t* covered = brush_->shader->shape(x, y)) multiply(shape, covered, count);
    if (!brush_->transfer.empty() && !brush_->isGroup)
      transfer(brush_->transfer, colors_.data(), inks, count);
  } else {
    std::memcpy(opacity_.data(), shape, size);
    for (int i = 0; i < count; ++i)
      std::memcpy(&colors_[static_cast<size_t>(i) * inks], brush_->color.data(), inks);
  }
  multiply(opacity_.data(), brush_->alpha, count);
  if (s.alphaIsShape) multiply(shape, byteOf(s.alpha), count);
  if (s.mask) {
    uint8_t *gray = maskRow_.data(), *opacity = gray + count;
    mask_->shader->row(x, y, count, gray, opacity);
    multiply(gray, opacity, count);
    multiply(opacity_.data(), gray, count);
    if (s.maskIsShape) multiply(shape, gray, count);
  }
  composite(to, {x, y, count, colors_.data(), shape, opacity_.data()}, s.blend, brush_->keep);
}

/* ---- Groups ---- */

void RasterPort::StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated,
                                        bool knockout) {
  keepError([&] {
    const DrawingState& s = state();
    Surface& parent = target();
    const IntRect box = pixelsOf(s.matrix.map(bounds)) & s.clip.box & parent.bounds;
    const bool plain =
        !isolated && !knockout && !parent.knockout && s.alpha == 1 && !s.mask && s.blend == BlendMode::normal;
    auto group = std::make_unique<Group>();
    const int64_t bytes = box.empty() ? 0 : int64_t{box.width()} * box.height() * (parent.inks.count() + 3);
    group->direct =
        plain || box.empty() || groups_.size() >= limits::groups || groupBytes_ + bytes > limits::groupBytes;
    if (!group->direct) {
      Inks inks = parent.inks;
      if (isolated && space && space->family <= ColorSpace::cmyk) inks.space = std::move(space);
      group->surface = newSurface(box, inks, parent.shape || parent.knockout);
      group->surface.knockout = knockout;
      const Surface* under = parent.knockout ? parent.backdrop : &parent;
      if (!isolated && under) copyBackdrop(*under, group->surface);
      groupBytes_ += group->bytes = bytes;
    }
    groups_.push_back(std::move(group));
    StatePort::StartTransparencyGroup(bounds, {}, isolated, knockout);
    if (groups_.back()->direct && !box.empty()) return;
    /* The clip's shape cuts the finished group; cutting its marks as well would thin the edges twice. */
    changed().clip = {box, nullptr};
  });
}

void RasterPort::EndTransparencyGroup() {
  if (groups_.empty()) return;
  const std::unique_ptr<Group> group = std::move(groups_.back());
  groups_.pop_back();
  StatePort::EndTransparencyGroup();
  if (group->direct) return;
  groupBytes_ -= group->bytes;
  keepError([&] {
    brush_ = std::make_unique<Brush>();
    brush_->isGroup = true;
    brush_->alpha = byteOf(state().alpha);
    brush_->shader = std::make_unique<GroupShader>(group->surface, target().inks, colorOptions());
    paint(boxShape(group->surface.painted));
  });
  brush_.reset();
}

}  // namespace tovk::graphics
