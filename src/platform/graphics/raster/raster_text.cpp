/* Text on a raster port, and the small stencil masks that bitmap fonts are made of. */
#include <cstring>
#include <numeric>

#include "platform/graphics/raster/glyph_cache.h"
#include "platform/graphics/raster/raster_parts.h"

namespace tovk::graphics {
namespace {

constexpr double glyphTolerance = 0.1; /* pixels that lines may stray from curves */

/* Adds the glyph outlines to `out`, in user space; returns whether there were any. Baselines are snapped
 * to pixel rows wherever the glyph cache would snap them, so that a glyph's stroke lines up with its fill. */
bool addOutlines(const TextList& texts, const Matrix& toUser, const Matrix& userToDevice, Path& out) {
  const std::optional<Matrix> back = userToDevice.inverse();
  for (const TextRef& text : texts) {
    if (!text || !text->font) continue;
    const bool snaps = back && GlyphStrike::standsOnWholeRows(text->matrix * toUser * userToDevice);
    CachedOutlines outlines(*text->font);
    for (const Glyph& glyph : text->glyphs) {
      Matrix place = text->glyphMatrix(glyph) * toUser;
      if (snaps) {
        const double y = userToDevice.map(Point{place.e, place.f}).y;
        const Point shift = back->mapVector({0, std::floor(y + GlyphStrike::roundingOffset) - y});
        place = place * Matrix{1, 0, 0, 1, shift.x, shift.y};
      }
      out.append(outlines.of(glyph.id), place);
    }
  }
  return !out.empty();
}

/* Calls visit(strike, placed) for each glyph of a text that is small enough for the glyph cache. */
template <class Visit>
void eachPlacedGlyph(const GlyphRun& text, const Matrix& toDevice, Visit&& visit) {
  GlyphStrike strike(*text.font, text.matrix * toDevice);
  for (const Glyph& glyph : text.glyphs)
    if (const PlacedGlyph placed = strike.place(glyph.id, toDevice.map(glyph.origin)); placed.glyph)
      visit(strike, placed);
}

/* Returns the least coverage at which a pixel is painted without smoothing. It is half a pixel, or less for a
 * thin shape, so that about as many pixels are painted as the shape's area has. */
int leastCoverage(const Shape& shape) {
  int64_t pixels[256] = {}, area = 0; /* `pixels` counts them by coverage */
  for (int y = shape.top(); y < shape.bottom(); ++y)
    for (const Run& run : shape.row(y)) {
      pixels[run.coverage] += run.length;
      area += int64_t{run.length} * run.coverage;
    }
  int least = 128;
  int64_t painted = std::accumulate(pixels + least, std::end(pixels), int64_t{0});
  for (int next = least - 1; next > 0; --next) {
    if (pixels[next] == 0) continue;
    /* Stop where the next pixels would lead farther from the area. One pixel is always painted. */
    if (painted > 0 && (2 * painted + pixels[next]) * 255 > 2 * area) break;
    painted += pixels[next];
    least = next;
  }
  return least;
}

/* The coverage of several shapes together, within a box. */
class CoverageSum {
 public:
  explicit CoverageSum(const IntRect& box)
      : box_(box), bytes_(static_cast<size_t>(box.width()) * box.height()) {}

  /* If `smooth` is not set, the coverage is scaled so that the pixels to paint have 128 or more. It is added
   * up all the same: a line of underscores has no gaps. */
  void add(const Shape& shape, const PlacedGlyph& placed, bool smooth) {
    const IntRect part = placed.bounds() & box_;
    const int least = smooth ? 0 : leastCoverage(shape);
    for (int y = part.y0; y < part.y1; ++y) {
      uint8_t* row = rowAt(y);
      eachRun(shape.row(y - placed.dy), placed.dx - box_.x0, nullptr, 0, box_.width(),
              [&](int x, int end, int coverage) {
                if (least) coverage = std::min(255, (coverage * 128 + least - 1) / least);
                for (; x < end; ++x) row[x] = static_cast<uint8_t>(std::min(255, row[x] + coverage));
              });
    }
  }

  void toShape(Shape& shape) const { shape.assign(bytes_.data(), box_.width(), box_); }

 private:
  uint8_t* rowAt(int y) { return &bytes_[static_cast<size_t>(y - box_.y0) * box_.width()]; }
  const IntRect box_;
  std::vector<uint8_t> bytes_;
};

}  // namespace

void RasterPort::paintGlyph(GlyphStrike& strike, const PlacedGlyph& placed, Masking masking) {
  const IntRect box = placed.bounds();
  const DrawingState& s = state();
  const bool unmasked = masking == Masking::ignored || !s.mask;
  if (placed.glyph->stamp.coverage && unmasked && !s.clip.shape && s.clip.box.contains(box)) {
    if (!brush_ || brush_->serial != s.colorSerial) prepareBrush(box, s.clip.box);
    if (brush_->solid && brush_->solid->paint(placed.glyph->stamp, box)) {
      if (!groups_.empty()) target().painted = target().painted | box;
      return;
    }
  }
  paint(strike.shapeOf(*placed.glyph), box, {placed.dx, placed.dy}, masking);
}

void RasterPort::fillGlyphs(const GlyphRun& text, const Matrix& toDevice) {
  if (GlyphStrike::suits(text.matrix * toDevice))
    return eachPlacedGlyph(text, toDevice, [&](GlyphStrike& strike, const PlacedGlyph& placed) {
      paintGlyph(strike, placed, Masking::applied);
    });
  CachedOutlines outlines(*text.font);
  for (const Glyph& glyph : text.glyphs) {
    outlineShape(outlines.of(glyph.id), text.glyphMatrix(glyph) * toDevice);
    paint(shape_);
  }
}

void RasterPort::outlineShape(const Path& outlines, const Matrix& toDevice) {
  polygons_.clear();
  flatten(outlines, toDevice, glyphTolerance, polygons_, rectOf(state().clip.box));
  rasterizer_.fill(polygons_, false, state().clip.box, shape_);
}

/* Sets `shape_` to all glyphs together: from their cached shapes if they lie close together, else from
 * their outlines. */
void RasterPort::textShape(const TextList& texts, const Matrix& matrix) {
  const Matrix toDevice = matrix * state().matrix;
  IntRect box;
  int64_t glyphPixels = 0;
  bool cached = true;
  for (const TextRef& text : texts) {
    if (!text || !text->font || !(cached &= GlyphStrike::suits(text->matrix * toDevice))) continue;
    eachPlacedGlyph(text->run(), toDevice, [&](GlyphStrike&, const PlacedGlyph& placed) {
      const IntRect seen = placed.bounds() & state().clip.box;
      if (seen.empty()) return;
      box = box | seen;
      glyphPixels += int64_t{seen.width()} * seen.height();
    });
  }
  constexpr int sparsest = 256; /* largest ratio of the area of `box` to that of the glyphs */
  if (!cached || int64_t{box.width()} * box.height() > sparsest * glyphPixels) {
    Path outlines;
    addOutlines(texts, matrix, state().matrix, outlines);
    return outlineShape(outlines, state().matrix);
  }
  CoverageSum sum(box);
  for (const TextRef& text : texts)
    if (text && text->font)
      eachPlacedGlyph(text->run(), toDevice, [&](GlyphStrike& strike, const PlacedGlyph& placed) {
        sum.add(strike.shapeOf(*placed.glyph), placed, options() & smoothText);
      });
  sum.toShape(shape_);
  harden(shape_, smoothText, true);
}

/* Whether any glyph, visible or not, covers half a pixel. */
bool RasterPort::hasThickGlyph(const TextList& texts, const Matrix& matrix) const {
  const Matrix toDevice = matrix * state().matrix;
  for (const TextRef& text : texts) {
    if (!text || !text->font) continue;
    if (!GlyphStrike::suits(text->matrix * toDevice)) return true; /* large */
    GlyphStrike strike(*text->font, text->matrix * toDevice);
    for (const Glyph& glyph : text->glyphs)
      if (const PlacedGlyph placed = strike.place(glyph.id, toDevice.map(glyph.origin));
          placed.glyph && strike.shapeOf(*placed.glyph).isThick())
        return true;
  }
  return false;
}

/* Whether the glyphs are merged into one shape before painting, so that overlapping glyphs do not show
 * through each other. */
bool RasterPort::showsTextAsOneShape() const {
  return state().alpha < 1 || state().blend != BlendMode::normal || !(options() & smoothText);
}

void RasterPort::FillGlyphs(const GlyphRun& run) {
  if (!run.font) return;
  keepError([&] {
    if (!showsTextAsOneShape()) return fillGlyphs(run, state().matrix);
    Show({TAVMake<Text>(run.font, run.matrix, std::vector(run.glyphs.begin(), run.glyphs.end()))}, showFill,
         {});
  });
}

void RasterPort::Show(const TextList& texts, ShowMode mode, const Matrix& matrix) {
  keepError([&] {
    const DrawingState& s = state();
    if (mode & showFill && showsTextAsOneShape()) {
      textShape(texts, matrix);
      harden(shape_, smoothText, !(options() & smoothText) && hasThickGlyph(texts, matrix));
      paint(shape_);
    } else if (mode & showFill) {
      const Matrix toDevice = matrix * s.matrix;
      for (const TextRef& text : texts)
        if (text && text->font) fillGlyphs(text->run(), toDevice);
    }
    if (Path outlines; mode & showStroke && addOutlines(texts, matrix, state().matrix, outlines)) {
      strokeShape(outlines, areaToShape(), false);
      paint(shape_);
    }
  });
}

/* Text without any outline leaves the clip unchanged. */
void RasterPort::TextClip(const TextList& texts) {
  keepError([&] {
    Path outlines;
    if (!addOutlines(texts, Matrix{}, state().matrix, outlines)) return;
    outlineShape(outlines, state().matrix);
    clipTo(std::move(shape_));
  });
}

/* Paints a small stencil mask, probably a glyph of a bitmap font, through the glyph cache. Ordinary images
 * are stretched to whole pixels, which would give such glyphs uneven weights. Stencils of a single row or
 * column are excluded: they are ruled lines, or slices of a larger image that must not show seams. */
bool RasterPort::fillSmallStencil(const Rect& filled) {
  constexpr int64_t mostSamples = 1 << 16;
  constexpr double largestSide = 128; /* pixels */
  const DrawingState& s = state();
  if (!s.mask || s.mask->type != Paint::image || !(options() & smoothText)) return false;
  const auto& paint = static_cast<const ImagePaint&>(*s.mask);
  Image& stencil = *paint.picture;
  if (stencil.parts.bitsPerPixel != 1 || !stencil.parts.isStencil || stencil.IsVirtual()) return false;
  if (stencil.width() == 1 || stencil.height() == 1) return false;
  if (int64_t{stencil.width()} * stencil.height() > mostSamples) return false;
  if (s.color && s.color->type != Paint::constant) return false;

  const Matrix toDevice = paint.matrix * s.maskMatrix;
  const Rect box = toDevice.map(rectOf(stencil.parts.bounds));
  const double misfit = std::fabs(box.x0 - filled.x0) + std::fabs(box.y0 - filled.y0) +
                        std::fabs(box.x1 - filled.x1) + std::fabs(box.y1 - filled.y1);
  if (!(misfit < 0.01 && box.width() < largestSide && box.height() < largestSide)) return false;
  const bool reduces = box.width() * box.height() < double(stencil.width()) * stencil.height();
  if (!reduces) return false;
  GlyphStrike strike(stencil, toDevice);
  if (const PlacedGlyph placed = strike.place(0, {toDevice.e, toDevice.f}); placed.glyph)
    paintGlyph(strike, placed, Masking::ignored);
  return true;
}

}  // namespace tovk::graphics
