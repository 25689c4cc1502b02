/* How the raster port fills a shape: the brush for each kind of paint, the soft mask, and the blending of a
 * finished transparency group. */
#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/raster/raster_parts.h"

namespace tovk::graphics {
namespace {

// The single ink of soft masks. The object is never destroyed, so references to it stay valid
// until the program ends.
const Inks& grayInks() {
  static const auto& inks = *new Inks{ColorSpace::device(ColorSpace::gray), {}};
  return inks;
}

/* A shader that paints a finished transparency group onto the surface below it. */
class GroupShader : public Shader {
 public:
  // Keeps a reference to `group`, which must outlive the shader. A converter is made only if the
  // color spaces differ.
  GroupShader(const Surface& group, const Inks& target, const ColorOptions& options)
      : group_(group), inks_(target.count()) {
    if (!ColorSpaceEqual(*group.inks.space, *target.space))
      converter_.emplace(group.inks.space, Inks{target.space, {}}, options);
  }

  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    // A group that started with a copy of its backdrop tracks its own opacity in `ownAlpha`; that
    // one counts here, since the backdrop is already on the surface below.
    const Plane& own = group_.ownAlpha ? group_.ownAlpha : group_.alpha;
    std::memcpy(alpha, group_.at(own, x, y), count);
    // With one plane and neither conversion nor backdrop, the bytes already have the layout of the
    // target.
    if (group_.colors.size() == 1 && !converter_ && !group_.ownAlpha) {
      std::memcpy(colors, group_.at(group_.colors[0], x, y), static_cast<size_t>(count) * inks_);
      return;
    }
    int first = 0;
    for (size_t p = 0; p < group_.colors.size(); ++p) {
      const int n = group_.colors[p].components;
      plane_.assign(group_.at(group_.colors[p], x, y), group_.at(group_.colors[p], x + count, y));
      // This must precede the conversion, because the backdrop is compared with the group's colors
      // as they are stored.
      if (group_.ownAlpha) removeBackdrop(p, x, y, count, alpha);
      int outputs = n;
      if (p == 0 && converter_) {
        // Only the first plane is converted; each later plane counts as one ink. With 6 target
        // inks and 3 planes, the first must yield 6 - 3 + 1 = 4.
        outputs = inks_ - static_cast<int>(group_.colors.size()) + 1;
        converted_.resize(static_cast<size_t>(count) * outputs);
        converter_->ConvertColors(plane_.data(), converted_.data(), count);
        plane_.swap(converted_);
      }
      if (outputs == inks_)
        std::memcpy(colors, plane_.data(), static_cast<size_t>(count) * inks_);
      else
        for (int i = 0; i < count; ++i)
          std::memcpy(colors + i * inks_ + first, &plane_[i * outputs], outputs);
      first += outputs;
    }
  }
  bool alphaIsShape() const override { return false; }
  const uint8_t* shape(int x, int y) const override {
    return group_.shape ? group_.at(group_.shape, x, y) : nullptr;
  }

 private:
  /* Removes the contribution of the backdrop from the colors of a non-isolated group. */
  void removeBackdrop(size_t p, int x, int y, int count, const uint8_t* alpha) {
    const Surface& base = *group_.backdrop;
    const int n = group_.colors[p].components;
    const uint8_t* under = base.at(base.colors[p], x, y);
    const uint8_t* underAlpha = base.alpha ? base.at(base.alpha, x, y) : nullptr;
    for (int i = 0; i < count; ++i) {
      // At 0 there is no color to recover, and the division below would fail. At 255 nothing of
      // the backdrop shows through.
      if (alpha[i] == 0 || alpha[i] == 255) continue;
      const int weight = underAlpha ? underAlpha[i] : 255;
      for (int c = 0; c < n; ++c) {
        const int now = plane_[i * n + c], before = under[i * n + c];
        // Undoes the blend with the backdrop. With an opacity of 51 (a fifth), a result of 110
        // over an opaque backdrop of 100 gives 110 + 10 * 204 / 51 = 150.
        const int more = (now - before) * weight * (255 - alpha[i]) / (255 * alpha[i]);
        plane_[i * n + c] = static_cast<uint8_t>(std::clamp(now + more, 0, 255));
      }
    }
  }

  const Surface& group_;
  const int inks_;
  std::optional<Converter> converter_;
  std::vector<uint8_t> plane_, converted_;
};

/* Makes a 256-byte transfer table for each ink of a surface; none if all functions are null. Transfer
 * functions work on additive values, so the value of a subtractive ink is inverted before and after. */
std::vector<uint8_t> makeTransferTables(const FunctionList& functions, const Surface& surface) {
  std::vector<uint8_t> tables;
  if (std::none_of(functions.begin(), functions.end(),
                   [](const FunctionRef& f) { return static_cast<bool>(f); }))
    return tables;
  const int inks = surface.inks.count(), n = surface.colors[0].components;
  tables.resize(static_cast<size_t>(256) * inks);
  for (int ink = 0; ink < inks; ++ink) {
    // The first three inks have their own functions only if the first plane has at least three
    // components. A gray ink, a fourth ink and the inks of later planes use the last function.
    const FunctionRef& f = functions[n >= 3 && ink < 3 ? ink : 3];
    const bool dark = surface.subtractive(ink < n ? 0 : 1);
    for (int v = 0; v < 256; ++v) {
      // `out` starts with the input value, so an ink without a usable function keeps its value.
      float light = static_cast<float>(dark ? 255 - v : v) / 255, out[mostComponents] = {light};
      if (f && f->GetDimIn() == 1) f->ApplyFunction(&light, out);
      const int byte = byteOf(out[0]);
      tables[ink * 256 + v] = static_cast<uint8_t>(dark ? 255 - byte : byte);
    }
  }
  return tables;
}

// Each ink has 256 entries of its own: value 10 of ink 2 is looked up at 522. `tables` must not be
// empty.
void transfer(const std::vector<uint8_t>& tables, uint8_t* colors, int inks, int count) {
  for (int i = 0; i < count; ++i)
    for (int ink = 0; ink < inks; ++ink, ++colors) *colors = tables[ink * 256 + *colors];
}

}  // namespace

/* ---- The state that matters ---- */

const Converter& RasterPort::ColorCache::converter(const ColorSpaceRef& from, const Inks& to,
                                                   const ColorOptions& options) {
  constexpr size_t mostKept = 8;
  for (const KeptConverter& kept : converters)
    if (kept.from == from && kept.to == to.space && kept.options == options) return *kept.converter;
  // The converter added first goes when there are eight, even if it was used recently. A returned
  // reference is therefore good only until later calls push its converter out.
  if (converters.size() == mostKept) converters.erase(converters.begin());
  converters.push_back({from, to.space, options, std::make_unique<Converter>(from, to, options)});
  return *converters.back().converter;
}

const std::vector<uint8_t>& RasterPort::ColorCache::transferTables(const FunctionList& functions,
                                                                   const Surface& surface) {
  // Only the latest set is kept. The returned reference shows other tables once this is called
  // with other functions or another color space.
  if (functions != transfer || surface.inks.space != transferSpace) {
    tables = makeTransferTables(functions, surface);
    transfer = functions;
    transferSpace = surface.inks.space;
  }
  return tables;
}

// Needed whenever the target surface changes, because a brush holds color bytes and a solid brush
// made for one surface.
void RasterPort::dropBrushes() {
  brush_.reset();
  savedBrush_.reset();
}

void RasterPort::SetColorServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) {
  if (!colorLocked_) StatePort::SetColorServer(std::move(paint), matrix, alphaIsShape);
}

// Sets the color directly in the state, as `SetColorServer` does nothing once the lock is on.
void RasterPort::lockColor(PaintRef paint, const Matrix& matrix) {
  DrawingState& s = recolored();
  s.color = std::move(paint);
  s.colorMatrix = matrix;
  colorLocked_ = true;
}

Surface& RasterPort::target() {
  // Searches from the innermost group outwards. A direct group has no surface of its own, so its
  // content goes to the nearest one around it.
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
  // Shaders report their errors through this shared budget, where `takeShaderError` picks them up.
  target.budget = budget_;
  return target;
}

/* ---- Painting ---- */

/* Sets `brush_` to the current paint, prepared for the target surface; a cached brush is reused if
 * possible. `mark` is the pixel box about to be painted, and `sight` is the whole visible area. A new
 * shader covers only `mark`. If the same paint is later needed outside that box, the shader is remade for
 * all of `sight`. */
void RasterPort::prepareBrush(const IntRect& mark, const IntRect& sight) {
  const DrawingState& s = state();
  // `EndTransparencyGroup` has set this brush itself; the current color must not replace it.
  if (brush_ && brush_->isGroup) return;
  if (!brush_ || brush_->serial != s.colorSerial) {
    if (savedBrush_ && savedBrush_->serial == s.colorSerial) {
      brush_ = std::move(savedBrush_);
    } else {
      // The old brush is kept if a saved state still uses its color, so that returning to that
      // color needs no new brush.
      if (brush_ && colorIsSaved(brush_->serial)) savedBrush_ = std::move(brush_);
      brush_.reset();
    }
  }
  const uint32_t smoothing = options() & (smoothImages | smoothLines);
  // A constant color fits any area and any smoothing; a shader must match in both.
  if (brush_ && (!brush_->color.empty() || (brush_->area.contains(mark) && brush_->smoothing == smoothing)))
    return;

  // This must be worked out before the old brush is replaced below.
  const IntRect needed = brush_ && !brush_->area.contains(mark) ? sight : mark;
  // The new brush gets its serial number before its content. If a later step throws, it must go,
  // or the next call would take it for finished.
  auto dropHalfMade = onFailure([&] { brush_.reset(); });
  brush_ = std::make_unique<Brush>();
  brush_->serial = s.colorSerial;
  brush_->smoothing = smoothing;
  brush_->area = needed;
  brush_->alpha = byteOf(s.alpha);
  static const auto& black = *new PaintRef(ConstantPaint::make(ColorSpace::device(ColorSpace::gray), {0}));
  const Paint& paint = s.color ? *s.color : *black;
  if (paint.type == Paint::constant) return makeConstantBrush(static_cast<const ConstantPaint&>(paint));

  brush_->transfer = colorCache_->transferTables(s.transfer, target());
  ShaderTarget shaded = shaderTarget(target().inks, s.colorMatrix, needed);
  shaded.wantsShape = target().knockout || target().shape;
  // Each bit set in `keep` stands for an ink that compositing leaves as it is: here, those that
  // the paint does not name.
  if (s.overprint) brush_->keep = ~paint.namedInks(shaded);
  brush_->shader = paint.shader(shaded);
  takeShaderError();
}

/* Makes what went wrong inside a pattern, soft mask or mesh an error of this port. */
void RasterPort::takeShaderError() {
  // The error is cleared as it is read, so it is raised only once. If the port already has an
  // error, that one stays.
  if (const BXErrorCode error = std::exchange(budget_->error, 0); error && !HasError())
    keepError([&] { BXRaise(error); });
}

void RasterPort::makeConstantBrush(const ConstantPaint& paint) {
  const DrawingState& s = state();
  Surface& to = target();
  ColorOptions options = colorOptions();
  options.keepsNumbers = copiesColors_;
  const Converter& converter = colorCache_->converter(paint.space, to.inks, options);
  std::vector<uint8_t>& color = brush_->color;
  color.resize(to.inks.count());
  converter.one(paint.values.data(), color.data());
  const int opacity = converter.invisible() ? 0 : byteOf(paint.alpha());
  // Both opacities end up in one byte: 128 and 128 give 64.
  brush_->alpha = times(brush_->alpha, opacity);

  if (s.overprint) brush_->keep = ~converter.named();
  // In this mode, an ink whose value is 0 is left as it is: for 0, 255, 0, 0, bits 0, 2 and 3 are
  // set. This must look at the color before the transfer tables, which may change a 0.
  if (s.overprint && s.overprintMode == 1 && paint.space->family == ColorSpace::cmyk &&
      to.inks.space->family == ColorSpace::cmyk)
    for (int ink = 0; ink < 4; ++ink)
      if (color[ink] == 0) brush_->keep |= uint64_t{1} << ink;
  if (const std::vector<uint8_t>& tables = colorCache_->transferTables(s.transfer, to); !tables.empty())
    transfer(tables, color.data(), to.inks.count(), 1);
  // `keep` may have bits set beyond the last ink, because it comes from an inversion. Masking them
  // off tells whether any real ink is kept; with 4 inks the mask is 15.
  const uint64_t all = (uint64_t{1} << to.inks.count()) - 1;
  if (s.blend == BlendMode::normal && !(brush_->keep & all) && SolidBrush::suits(to))
    brush_->solid.emplace(to, color.data(), brush_->alpha);
}

Shader* RasterPort::maskShader(const IntRect& mark, const IntRect& sight) {
  const DrawingState& s = state();
  const bool same = mask_ && mask_->paint == s.mask && mask_->matrix == s.maskMatrix;
  if (!same || !mask_->area.contains(mark)) {
    // As with brushes, a new mask covers only the marked box, and is remade for the whole visible
    // area once it proves too small.
    const IntRect needed = same ? sight : mark;
    mask_ = std::make_unique<Mask>(Mask{s.mask, s.maskMatrix, nullptr, needed});
    // May yield null; `paint` then draws nothing, rather than drawing without the mask.
    mask_->shader = s.mask->shader(shaderTarget(grayInks(), s.maskMatrix, needed));
    takeShaderError();
  }
  return mask_->shader.get();
}

void RasterPort::paint(const Shape& shape, const IntRect& bounds, Offset offset, Masking masking) {
  // The surface of a lost group does not exist, so its content is dropped instead of landing on
  // the surface below.
  if (lostGroups_ > 0) return;
  const ClipArea& clip = state().clip;
  Surface& to = target();
  const IntRect sight = clip.box & to.bounds, mark = bounds & sight;
  if (mark.empty()) return;
  prepareBrush(mark, sight);
  // Even a fully transparent mark counts where the target records shape or belongs to a knockout
  // group.
  if (brush_->alpha == 0 && !to.shape && !to.knockout) return;
  if (!brush_->shader && brush_->color.empty()) return;
  const bool masked = masking == Masking::applied && state().mask;
  Shader* mask = masked ? maskShader(mark, sight) : nullptr;
  if (masked && !mask) return;
  // `EndTransparencyGroup` later paints only this box of a group, so it must include every mark.
  to.painted = to.painted | mark;
  // The solid brush writes to the surface directly and needs none of the row buffers below.
  if (brush_->solid && !masked)
    return brush_->solid->paint(shape, offset.dx, offset.dy, mark, clip.shape.get());

  const size_t width = static_cast<size_t>(mark.width());
  // The buffers only grow. `coverage_` comes last because its size is the one tested: if an
  // earlier resize throws, the next call tries again. `maskRow_` holds the mask's values followed
  // by their opacities.
  if (coverage_.size() < width) {
    opacity_.resize(width);
    maskRow_.resize(2 * width);
    coverage_.resize(width);
  }
  colors_.resize(std::max(colors_.size(), width * to.inks.count()));
  // A constant color is laid out once here and serves all rows.
  if (!brush_->shader) repeatPixel(colors_.data(), brush_->color.data(), to.inks.count(), mark.width());
  for (int y = mark.y0; y < mark.y1; ++y) {
    const Shape::Row clipRow = clip.shape ? clip.shape->row(y) : Shape::Row{};
    int start = mark.x0, reached = mark.x0;
    eachRun(shape.row(y - offset.dy), offset.dx, clip.shape ? &clipRow : nullptr, mark.x0, mark.x1,
            [&](int x, int end, int coverage) {
              // Runs that touch are gathered and painted together. Runs 3 to 5, 5 to 9 and 12 to
              // 14 give two calls, for 3 to 9 and 12 to 14.
              if (x != reached) {
                if (reached > start) paintPixels(start, y, reached - start, mask);
                start = x;
              }
              std::memset(&coverage_[x - start], coverage, end - x);
              reached = end;
            });
    // The last stretch has no gap after it that would trigger its painting.
    if (reached > start) paintPixels(start, y, reached - start, mask);
  }
}

/* Paints `count` pixels from (x, y) rightward. The caller has put their coverage in `coverage_` and, if
 * the paint is a constant color, that color in `colors_`. */
void RasterPort::paintPixels(int x, int y, int count, Shader* mask) {
  const DrawingState& s = state();
  Surface& to = target();
  uint8_t *shape = coverage_.data(), *opacity = opacity_.data(), *masked = maskRow_.data();
  if (mask) {
    mask->row(x, y, count, masked, masked + count);
    // Where the mask itself is transparent, it hides the paint, whatever its gray value.
    multiplyRow(masked, masked + count, count);
    if (!to.shape && !to.knockout && allAre(0, masked, count)) return;
  }
  if (brush_->shader) {
    brush_->shader->row(x, y, count, colors_.data(), opacity);
    // Coverage must be multiplied in before `opacity` is copied to `shape` below. The constant
    // alpha follows later, so it enters the shape only through `alphaIsShape`.
    multiplyRow(opacity, shape, count);
    if (brush_->shader->alphaIsShape())
      std::memcpy(shape, opacity, count);
    else if (const uint8_t* covered = brush_->shader->shape(x, y))
      multiplyRow(shape, covered, count);
    // Constant colors went through the tables in `makeConstantBrush`.
    if (!brush_->transfer.empty()) transfer(brush_->transfer, colors_.data(), to.inks.count(), count);
  } else {
    std::memcpy(opacity, shape, count);
  }
  multiplyRow(opacity, brush_->alpha, count);
  if (s.alphaIsShape) multiplyRow(shape, byteOf(s.alpha), count);
  if (mask) multiplyRow(opacity, masked, count);
  if (mask && s.maskIsShape) multiplyRow(shape, masked, count);
  composite(to, {x, y, count, colors_.data(), shape, opacity}, s.blend, brush_->keep);
}

/* ---- Groups ---- */

void RasterPort::StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated,
                                        bool knockout) {
  bool isOpen = false;
  if (lostGroups_ == 0)
    keepError([&] {
      openGroup(bounds, std::move(space), isolated, knockout);
      // Reached only if `openGroup` did not throw.
      isOpen = true;
    });
  if (isOpen) return;
  // Once a group is lost, those nested in it are lost too. Each saves the state so that its end
  // has something to restore.
  ++lostGroups_;
  GSave();
}

void RasterPort::openGroup(const Rect& bounds, ColorSpaceRef space, bool isolated, bool knockout) {
  const DrawingState& s = state();
  Surface& parent = target();
  const IntRect box = pixelsOf(s.matrix.map(bounds)) & s.clip.box & parent.bounds;
  // With these settings, painting straight onto the parent gives the same result, so no surface is
  // needed.
  const bool plain =
      !isolated && !knockout && !parent.knockout && s.alpha == 1 && !s.mask && s.blend == BlendMode::normal;
  auto group = std::make_unique<Group>();
  group->direct = plain || box.empty();
  if (!group->direct) {
    // For a box of 1000 by 1000 pixels with four inks, this is 7,000,000 bytes. The limit is
    // checked before the surface is allocated.
    group->bytes = int64_t{box.width()} * box.height() * (parent.inks.count() + 3);
    require(groups_.size() < limits::groups && groupBytes_ + group->bytes <= limits::groupBytes,
            err::tooComplex);
    Inks inks = parent.inks;
    // Only an isolated group may have its own space. Others start from the parent's colors and
    // keep its space.
    if (isolated && space && space->family <= ColorSpace::cmyk) inks.space = std::move(space);
    group->surface = newSurface(box, inks, parent.shape || parent.knockout);
    group->surface.knockout = knockout;
    // In a knockout group, each element is composed with the group's initial backdrop, not with
    // the elements painted before it. Without such a backdrop, nothing is copied.
    const Surface* under = parent.knockout ? parent.backdrop : &parent;
    if (!isolated && under) copyBackdrop(*under, group->surface);
    dropBrushes();
  }
  groupBytes_ += group->bytes;
  groups_.push_back(std::move(group));
  StatePort::StartTransparencyGroup(bounds, {}, isolated, knockout);
  // A direct group with an empty box goes on to get the empty clip, so `paint` returns early for
  // everything in it.
  if (groups_.back()->direct && !box.empty()) return;
  /* Inside the group, clip only to its box. The clip shape is applied later, to the finished group;
   * applying it to the content too would anti-alias the clip's edges twice. */
  changed().clip = {box, nullptr};
}

void RasterPort::EndTransparencyGroup() {
  // Lost groups are always the innermost ones, so they end first.
  if (lostGroups_ > 0) {
    --lostGroups_;
    return GRestore();
  }
  if (groups_.empty()) return;
  const std::unique_ptr<Group> group = std::move(groups_.back());
  // The group must be off the stack before `target` is called below, or it would be painted onto
  // itself.
  groups_.pop_back();
  // From here on, the state is the one around the group, whose alpha, mask, blend mode and clip
  // apply to the group as a whole.
  StatePort::EndTransparencyGroup();
  if (group->direct) return;
  groupBytes_ -= group->bytes;
  dropBrushes();
  keepError([&] {
    brush_ = std::make_unique<Brush>();
    brush_->isGroup = true;
    brush_->alpha = byteOf(state().alpha);
    brush_->shader = std::make_unique<GroupShader>(group->surface, target().inks, colorOptions());
    paint(boxShape(group->surface.painted));
  });
  // The brush refers to the surface of `group`, so it must go before `group` is destroyed on
  // return, also after an error.
  brush_.reset();
}

}  // namespace tovk::graphics
