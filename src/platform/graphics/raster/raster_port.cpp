#include "platform/graphics/raster/raster_port.h"

#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/raster/raster_parts.h"

namespace tovk::graphics {
namespace {

/* How far lines may stray from curves, in pixels. */
double toleranceOf(double flatness) { return std::clamp(flatness / 10, 0.1, 1.0); }

constexpr double negligible = 0.002; /* pixels */

/* The path in device space, if it is one rectangle with horizontal and vertical sides there. A moveto at the
 * end draws nothing; some producers write one after each rectangle. */
std::optional<Rect> asRectangle(const Path& path, const Matrix& matrix) {
  const bool endsInMove = !path.steps.empty() && path.steps.back() == Path::move;
  const size_t count = path.points.size() - endsInMove;
  if ((count != 4 && count != 5) || path.steps.size() < count || path.steps[0] != Path::move)
    return std::nullopt;
  Point p[5];
  for (size_t i = 0; i < count; ++i) {
    p[i] = matrix.map(path.points[i]);
    if (!isFinite(p[i]) || (i > 0 && path.steps[i] != Path::line)) return std::nullopt;
  }
  auto same = [](double a, double b) { return std::fabs(a - b) < negligible; };
  if (count == 5 && !(same(p[4].x, p[0].x) && same(p[4].y, p[0].y))) return std::nullopt;
  if (!same(p[0].y, p[1].y) || !same(p[1].x, p[2].x)) std::swap(p[1], p[3]);
  if (!(same(p[0].y, p[1].y) && same(p[1].x, p[2].x) && same(p[2].y, p[3].y) && same(p[3].x, p[0].x)))
    return std::nullopt;
  return Rect{p[0].x, p[0].y, p[2].x, p[2].y}.normalized();
}

PaintBudget budgetFor(const IntRect& picture) {
  const int64_t pixels = int64_t{picture.width()} * picture.height();
  return {limits::replayedCalls, limits::allMeshWork + limits::allMeshWorkPerPixel * pixels};
}

Plane planeOf(const Image& image) {
  return {image.parts.buffer.data(), static_cast<ptrdiff_t>(image.parts.rowBytes), image.components()};
}

/* Whether the image has 1 bit per pixel. For such an image the port paints on an 8-bit copy, which Flush
 * packs back into the image. */
bool isBitmap(const Image& image) { return image.parts.bitsPerPixel == 1; }

}  // namespace

Shape boxShape(const IntRect& box) {
  Shape shape;
  shape.start(box.y0);
  for (int y = box.y0; y < box.y1 && box.x0 < box.x1; ++y) {
    shape.add(box.x0, box.x1, 255);
    shape.endRow();
  }
  return shape;
}

/* ---- Making ---- */

TAVRef<RasterPort> RasterPort::make(ImageRef image) {
  if (!image || image->IsVirtual() || image->parts.space->HasAlpha()) return {};
  const ColorSpaceRef& space = image->parts.space;
  if (space->family == ColorSpace::indexed || space->family == ColorSpace::lab) return {};
  if (image->bitsPerComponent() != 8 && !(isBitmap(*image) && space->family == ColorSpace::gray)) return {};
  Surface surface;
  surface.bounds = image->parts.bounds;
  surface.inks = {space, {}};
  if (isBitmap(*image)) {
    surface.colors.push_back(surface.newPlane(1));
    for (int y = surface.bounds.y0; y < surface.bounds.y1; ++y)
      unpackSamples(image->row(y), 0, surface.bounds.width(), 1, true,
                    surface.at(surface.colors[0], surface.bounds.x0, y));
  } else {
    surface.colors.push_back(planeOf(*image));
  }
  TAVRef<RasterPort> port = TAVMake<RasterPort>(std::move(surface));
  port->images_ = {std::move(image)};
  return port;
}

TAVRef<RasterPort> RasterPort::makeComposite(ImageList images, ImageRef mask) {
  if (images.empty() || images.size() > mostComponents || !images[0]) return {};
  const IntRect bounds = images[0]->parts.bounds;
  auto suits = [&](const ImageRef& image) {
    return image && !image->IsVirtual() && !image->parts.space->HasAlpha() &&
           image->bitsPerComponent() == 8 && image->parts.bounds == bounds;
  };
  if (!std::all_of(images.begin(), images.end(), suits)) return {};
  const bool hasProcess = images[0]->parts.space->isProcess();
  for (size_t i = hasProcess; i < images.size(); ++i)
    if (images[i]->parts.space->family != ColorSpace::separation) return {};
  if (!hasProcess) return mask ? TAVRef<RasterPort>() : makePlates(std::move(images));

  Surface surface;
  surface.bounds = bounds;
  surface.inks.space = images[0]->parts.space;
  for (const ImageRef& image : images) surface.colors.push_back(planeOf(*image));
  for (size_t i = 1; i < images.size(); ++i)
    surface.inks.spots.push_back(images[i]->parts.space->colorants[0]);
  if (mask && (!suits(mask) || mask->components() != 1)) return {};
  if (mask) surface.alpha = planeOf(*mask);
  TAVRef<RasterPort> port = TAVMake<RasterPort>(std::move(surface));
  port->images_ = std::move(images);
  if (mask) port->images_.push_back(std::move(mask)); /* keeps the mask's memory alive */
  return port;
}

/* Makes a port whose images are single-ink plates. The port paints on a surface of its own, which has all
 * process inks and the spot inks. Flush copies each ink from that surface to the image of its plate. */
TAVRef<RasterPort> RasterPort::makePlates(ImageList images) {
  Surface surface;
  surface.bounds = images[0]->parts.bounds;
  surface.inks.space = ColorSpace::device(ColorSpace::cmyk);
  for (const ImageRef& image : images)
    if (const ColorSpace& ink = *image->parts.space; ink.base->inkNamed(ink.colorants[0]) >= 0)
      surface.inks.space = ink.base;
  surface.colors.push_back(surface.newPlane(surface.inks.space->NumColorComponents()));
  std::vector<std::pair<int, int>> plates;
  for (const ImageRef& image : images) {
    const CTAVStringAtom& name = image->parts.space->colorants[0];
    if (const int ink = surface.inks.space->inkNamed(name); ink >= 0) {
      plates.emplace_back(0, ink);
    } else {
      plates.emplace_back(surface.colors.size(), 0);
      surface.colors.push_back(surface.newPlane(1));
      surface.inks.spots.push_back(name);
    }
  }
  TAVRef<RasterPort> port = TAVMake<RasterPort>(std::move(surface));
  port->images_ = std::move(images);
  port->plates_ = std::move(plates);
  port->Erase();
  return port;
}

RasterPort::RasterPort(Surface surface, int depth, std::shared_ptr<PaintBudget> budget)
    : base_(std::move(surface)),
      depth_(depth),
      budget_(budget ? std::move(budget) : std::make_shared<PaintBudget>(budgetFor(base_.bounds))),
      colorCache_(std::make_unique<ColorCache>()) {
  changed().clip.box = base_.bounds;
}

RasterPort::~RasterPort() { Flush(); }

namespace {

/* Copies what was painted to the images that are not painted in place. */
void updateImages(const Surface& surface, const std::vector<std::pair<int, int>>& plates,
                  const ImageList& images) {
  const IntRect& bounds = surface.bounds;
  for (size_t i = 0; i < plates.size(); ++i) {
    const Plane& plane = surface.colors[plates[i].first];
    const bool isLight = !surface.subtractive(plates[i].first);
    for (int y = bounds.y0; y < bounds.y1; ++y) {
      const uint8_t* from = surface.at(plane, bounds.x0, y) + plates[i].second;
      uint8_t* to = images[i]->row(y);
      for (int x = 0; x < bounds.width(); ++x, from += plane.components)
        to[x] = static_cast<uint8_t>(isLight ? 255 - *from : *from);
    }
  }
  if (images.empty() || !isBitmap(*images[0])) return;
  const Image& image = *images[0];
  for (int y = bounds.y0; y < bounds.y1; ++y) {
    const uint8_t* from = surface.at(surface.colors[0], bounds.x0, y);
    uint8_t* to = image.row(y);
    std::memset(to, 0, (bounds.width() + 7) / 8);
    for (int x = 0; x < bounds.width(); ++x)
      if (from[x] >= 128) to[x / 8] = static_cast<uint8_t>(to[x / 8] | 0x80 >> x % 8);
  }
}

}  // namespace

/* A flush ends a picture, or a band of a large one. The next one gets a new budget. */
void RasterPort::Flush() {
  updateImages(base_, plates_, images_);
  if (depth_ == 0) *budget_ = budgetFor(base_.bounds);
}

ImageRef RasterPort::GetImage(size_t index) {
  updateImages(base_, plates_, images_);
  const size_t count = images_.size() - (base_.alpha && !images_.empty() ? 1 : 0);
  return index < count ? images_[index] : ImageRef{};
}

void RasterPort::Erase() {
  for (size_t p = 0; p < base_.colors.size(); ++p) {
    const uint8_t paper = base_.subtractive(p) || base_.alpha ? 0 : 255;
    for (int y = base_.bounds.y0; y < base_.bounds.y1; ++y)
      std::memset(base_.at(base_.colors[p], base_.bounds.x0, y), paper,
                  static_cast<size_t>(base_.bounds.width()) * base_.colors[p].components);
  }
  for (int y = base_.bounds.y0; base_.alpha && y < base_.bounds.y1; ++y)
    std::memset(base_.at(base_.alpha, base_.bounds.x0, y), 0, base_.bounds.width());
}

bool RasterPort::SetDstProfile(ProfileRef profile) {
  dropBrushes();
  destination_ = std::move(profile);
  return static_cast<bool>(destination_);
}

void RasterPort::SourceCopy() {
  dropBrushes();
  copiesColors_ = true;
  Fill();
  copiesColors_ = false;
  dropBrushes();
}

/* ---- Paths ---- */

void RasterPort::harden(Shape& shape, uint32_t smoothing, bool isThick) const {
  if (options() & smoothing) return;
  const int least = isThick || shape.isThick() ? 128 : 1;
  Shape hard;
  hard.start(shape.top());
  for (int y = shape.top(); y < shape.bottom(); ++y) {
    for (const Run& run : shape.row(y))
      if (static_cast<int>(run.coverage) >= least) hard.add(run.x, run.end(), 255);
    hard.endRow();
  }
  shape = std::move(hard);
}

IntRect RasterPort::areaToShape() const {
  const IntRect& seen = state().clip.box;
  const int margin = options() & smoothLines ? 0 : 2;
  return {seen.x0 - margin, seen.y0 - margin, seen.x1 + margin, seen.y1 + margin};
}

void RasterPort::pathShape(bool evenOdd, const IntRect& area) {
  const auto fill = [&](const IntRect& part) {
    polygons_.clear();
    flatten(state().path, state().matrix, toleranceOf(state().flatness), polygons_, rectOf(part));
    alignDirections(polygons_);
    rasterizer_.fill(polygons_, evenOdd, part, shape_);
  };
  fill(area);
  if (options() & smoothLines) return;
  bool isThick = shape_.empty() || shape_.isThick();
  /* A tile can show only the thin parts of a path, so all of it is looked at. For large paths, like hatching,
   * that would take too long. */
  constexpr int mostPixels = 1000;
  constexpr size_t mostPoints = 1000;
  const Path& path = state().path;
  if (!isThick && path.points.size() <= mostPoints) {
    const IntRect whole = pixelsOf(boxOf(path, state().matrix));
    if (!area.contains(whole) && std::max(whole.width(), whole.height()) <= mostPixels) {
      Shape seen = std::exchange(shape_, {});
      fill(whole);
      isThick = shape_.isThick();
      shape_ = std::move(seen);
    }
  }
  harden(shape_, smoothLines, isThick);
}

namespace {

/* Returns the path in device space, snapped to the pixel grid for strokes that are `pen` pixels wide: `pen.x`
 * is the width of vertical lines, `pen.y` that of horizontal ones. An odd width puts the points on pixel
 * centers, an even one on pixel borders. Returns nothing unless all lines are horizontal or vertical. */
std::optional<Path> onWholePixels(const Path& path, const Matrix& matrix, Point pen) {
  /* Programs that turn by 90 degrees often write a cosine that is not quite 0. */
  const double slant =
      std::min(std::fabs(matrix.b) + std::fabs(matrix.c), std::fabs(matrix.a) + std::fabs(matrix.d));
  if (!(slant <= 1e-6 * matrix.scale())) return std::nullopt;
  Path snapped;
  snapped.append(path, matrix);
  const auto snap = [](double place, double width) {
    const double shift = static_cast<int64_t>(width) % 2 ? 0.5 : 0;
    return std::floor(place - shift + 0.5) + shift;
  };
  Point last;
  size_t at = 0;
  for (Path::Step step : snapped.steps) {
    if (step == Path::curve) return std::nullopt;
    if (step == Path::close) continue;
    Point& p = snapped.points[at++];
    if (!(std::fabs(p.x) < farAway && std::fabs(p.y) < farAway)) return std::nullopt;
    if (step == Path::line && std::fabs(p.x - last.x) > 0.01 && std::fabs(p.y - last.y) > 0.01)
      return std::nullopt;
    last = p;
    p = {snap(p.x, pen.x), snap(p.y, pen.y)};
  }
  return snapped;
}

/* Whether all parts of the path are hardly longer than the visible line is wide, like the modules of a QR
 * code and the smallest marks of a chart. On whole pixels such blocks would no longer touch each other, and
 * those smaller than a pixel could vanish. `unit` is the size of a unit of user space in pixels. A pen that
 * is thinner than a pixel in one direction counts as one pixel wide. */
bool hasOnlyBlocks(const Path& path, const LineStyle& line, Point unit) {
  if (line.cap != LineCap::butt) return false;
  const auto [least, most] = std::minmax(unit.x, unit.y);
  const double longest = 1.5 * (line.width * least < 1 ? 1 / most : line.width);
  const Point* p = path.points.data();
  Point start;
  for (Path::Step step : path.steps) {
    if (step == Path::curve) return false;
    if (step == Path::close) continue;
    if (step == Path::move) start = *p;
    if (std::hypot(p->x - start.x, p->y - start.y) > longest) return false;
    ++p;
  }
  return true;
}

}  // namespace

void RasterPort::strokeShape(const Path& path, const IntRect& area, bool adjusts) {
  const DrawingState& s = state();
  const double tolerance = toleranceOf(s.flatness);
  polygons_.clear();
  LineStyle line = s.line;
  const double scale = s.matrix.scale();
  /* A depth above 0 means that a pattern cell or soft mask is being replayed. Its lines were recorded
   * without knowing the final scale. They get no stroke adjustment, but are widened to at least
   * `faintestLine`. */
  constexpr double faintestLine = 0.25; /* pixels */
  const bool isReplay = depth_ > 0;
  if (isReplay && scale > 0 && (line.width > 0 || fineness_ > 1))
    line.width = std::max(line.width, (line.width > 0 ? faintestLine : hairline_) * fineness_ / scale);
  /* The size of a square unit of user space in pixels. Only counts if the matrix turns it by quarters. */
  Point unit = {std::fabs(s.matrix.a + s.matrix.c), std::fabs(s.matrix.b + s.matrix.d)};
  const bool isSquare = std::fabs(unit.x - unit.y) < 0.01 * scale;
  if (isSquare) unit = {scale, scale};
  const bool whole =
      adjusts && !isReplay && (s.strokeAdjust || options() & wholePixels) && !hasOnlyBlocks(path, line, unit);
  if (whole && (isSquare || line.dashes.empty()) && line.width * std::max(unit.x, unit.y) < 1000) {
    const auto wholeWidth = [&](double size) { return std::max(1.0, std::floor(line.width * size + 0.5)); };
    const Point pen = {wholeWidth(unit.x), wholeWidth(unit.y)};
    if (const std::optional<Path> snapped = onWholePixels(path, s.matrix, pen)) {
      /* Stroked with a pen of width 1 that is stretched to `pen`. */
      line.width = 1;
      line.phase *= scale / pen.x;
      for (double& dash : line.dashes) dash *= scale / pen.x;
      Path unstretched;
      unstretched.append(*snapped, {1 / pen.x, 0, 0, 1 / pen.y, 0, 0});
      stroke(unstretched, line, {pen.x, 0, 0, pen.y, 0, 0}, area, tolerance, polygons_);
      rasterizer_.fill(polygons_, false, area, shape_);
      return harden(shape_);
    }
  }
  if (!(options() & smoothLines) && line.width * scale < 1) line.width = 0;
  stroke(path, line, s.matrix, area, tolerance, polygons_);
  rasterizer_.fill(polygons_, false, area, shape_);
  harden(shape_);
}

void RasterPort::fillPath(bool evenOdd) {
  keepError([&] {
    const bool hard = !(options() & smoothLines);
    const std::optional<Rect> box =
        hard || state().mask ? asRectangle(state().path, state().matrix) : std::nullopt;
    if (box && fillSmallStencil(*box)) return;
    if (box && hard) return paint(boxShape(fittedPixels(*box) & state().clip.box));
    pathShape(evenOdd, areaToShape());
    paint(shape_);
  });
  NewPath();
}

void RasterPort::Stroke() {
  keepError([&] {
    strokeShape(state().path, areaToShape(), true);
    paint(shape_);
  });
  NewPath();
}

/* A rectangular clip is rounded outward to whole pixels: that needs no shape, and leaves no seams between
 * adjacent clips. */
void RasterPort::clipPath(bool evenOdd) {
  keepError([&] {
    if (const std::optional<Rect> box = asRectangle(state().path, state().matrix)) {
      const Rect inner{box->x0 + negligible, box->y0 + negligible, box->x1 - negligible,
                       box->y1 - negligible};
      ClipArea& clip = changed().clip;
      clip.box = box->empty() ? IntRect{} : pixelsOf(inner) & clip.box;
      if (clip.box.empty()) clip = {};
      return;
    }
    pathShape(evenOdd, areaToShape());
    clipTo(std::move(shape_));
  });
}

void RasterPort::clipTo(Shape shape) {
  ClipArea& clip = changed().clip;
  if (clip.shape && clip.shape.use_count() > 1) clip.savedBytes += clip.shape->bytes();
  require(clip.savedBytes <= limits::clipBytes, err::tooComplex);
  if (clip.shape) shape = intersection(shape, *clip.shape);
  clip.box = shape.bounds() & clip.box;
  if (clip.box.empty() || shape.isBox())
    clip.shape = nullptr;
  else
    clip.shape = std::make_shared<const Shape>(std::move(shape));
}

bool RasterPort::touches(const IntRect& box, bool evenOdd, bool stroked) {
  bool any = false;
  keepError([&] {
    const ClipArea& clip = state().clip;
    if (stroked)
      strokeShape(state().path, box & clip.box, true);
    else
      pathShape(evenOdd, box & clip.box);
    any = !(clip.shape ? intersection(shape_, *clip.shape) : shape_).empty();
  });
  return any;
}

/* ---- Images and shadings ---- */

void RasterPort::DrawImage(ImageRef image, const Matrix& matrix, uint32_t flags) {
  if (!image) return;
  GSave();
  keepError([&] {
    const PaintRef picture = ImagePaint::make(image, matrix, flags & ImagePaint::interpolate);
    if (flags & imageIsStencil)
      SetAlphaServer(picture, Matrix{}, true);
    else
      SetColorServer(picture, Matrix{}, false);
    const IntRect& b = image->parts.bounds;
    Path& corners = path();
    corners.clear();
    Path box;
    box.rect(b.x0, b.y0, b.x1, b.y1);
    corners.append(box, matrix);
  });
  Fill();
  GRestore();
}

void RasterPort::ShadingFill(PaintRef shading) {
  GSave();
  SetColorServer(std::move(shading), Matrix{}, false);
  keepError([&] {
    withoutBackground_ = true;
    paint(boxShape(state().clip.box));
  });
  withoutBackground_ = false;
  GRestore();
}

bool RasterPort::IsSpotColorCs(const ColorSpace& space) {
  const std::vector<CTAVStringAtom>& spots = base_.inks.spots;
  return space.family == ColorSpace::separation &&
         std::find(spots.begin(), spots.end(), space.colorants[0]) != spots.end();
}

}  // namespace tovk::graphics
