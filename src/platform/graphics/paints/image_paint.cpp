/* Images as paints.
 *
 * The visible part of an image is scaled, as its rows arrive, into a "picture": a bitmap in the inks of
 * the surface. An axis-aligned image is fitted to whole pixels and scaled to exactly that size, so that
 * painting is a plain copy. Any other is reduced to about one sample per pixel, and then sampled through
 * its matrix. */
#include <cstring>

#include "platform/graphics/image_rows.h"
#include "platform/graphics/paints/sample_reader.h"
#include "platform/graphics/raster/picture.h"
#include "platform/graphics/raster/pixel_rows.h"
#include "platform/graphics/raster/scaler.h"

namespace tovk::graphics {
namespace {

/* Samples that are enlarged beyond this size are drawn as sharp squares instead of being smoothed. */
constexpr double largestSmoothedSample = 3.3; /* side of a sample, in surface pixels */

/* Where the scaled picture of the whole image lies on the surface. */
struct Placement {
  int width, height;
  Matrix toPicture;
  bool onPixels; /* the picture's pixels coincide with those of the surface */
};

/* `toSurface` maps the unit square, which the image fills. Returns nothing when the image is invisible. */
std::optional<Placement> place(const Image& image, Matrix toSurface) {
  const Rect box = toSurface.map(Rect{0, 0, 1, 1});
  constexpr double negligible = 0.01; /* skew, in pixels across the whole image */
  const bool upright = std::fabs(toSurface.b) + std::fabs(toSurface.c) < negligible;
  const bool turned = !upright && std::fabs(toSurface.a) + std::fabs(toSurface.d) < negligible;
  const bool isNear = box.x0 > -farAway && box.y0 > -farAway && box.x1 < farAway && box.y1 < farAway;
  const bool onPixels = (upright || turned) && isNear;
  double width = std::hypot(toSurface.a, toSurface.b), height = std::hypot(toSurface.c, toSurface.d);
  if (!toSurface.inverse()) return std::nullopt;
  if (onPixels) {
    const auto [x0, y0, x1, y1] = fittedPixels(box);
    const bool leftward = (upright ? toSurface.a : toSurface.c) < 0;
    const bool upward = (upright ? toSurface.d : toSurface.b) < 0;
    const double across = leftward ? -1 : 1, down = upward ? -1 : 1;
    const double x = leftward ? x1 : x0, y = upward ? y1 : y0;
    const Matrix fromPicture = upright ? Matrix{across, 0, 0, down, x, y} : Matrix{0, down, across, 0, x, y};
    return Placement{upright ? x1 - x0 : y1 - y0, upright ? y1 - y0 : x1 - x0, *fromPicture.inverse(), true};
  }
  width = std::clamp(pixelAbove(width), 1, image.width());
  height = std::clamp(pixelAbove(height), 1, image.height());
  return Placement{static_cast<int>(width), static_cast<int>(height),
                   *toSurface.inverse() * Matrix{width, 0, 0, height, 0, 0}, false};
}

/* Returns the part of the picture needed to paint `area` of the surface, with a margin for interpolation.
 * The result is clamped to the picture and never empty. */
IntRect windowOf(const Placement& placement, const IntRect& area) {
  const IntRect seen = pixelsOf(placement.toPicture.map(rectOf(area)));
  const int margin = placement.onPixels ? 0 : 1;
  const int x0 = std::clamp(seen.x0 - margin, 0, placement.width - 1);
  const int y0 = std::clamp(seen.y0 - margin, 0, placement.height - 1);
  return {x0, y0, std::clamp(seen.x1 + margin, x0 + 1, placement.width),
          std::clamp(seen.y1 + margin, y0 + 1, placement.height)};
}

ImageRequest requestFor(const Image& image, const Placement& placement, const IntRect& window) {
  ImageRequest request;
  request.flags = ImageRequest::jpxTileRows;
  request.scaleX = static_cast<double>(placement.width) / image.width();
  request.scaleY = static_cast<double>(placement.height) / image.height();
  const IntRect& all = image.parts.bounds;
  /* Converts `window` to image samples, with a margin both before and after scaling. The margin allows for
   * a producer that delivers a lower resolution, and for interpolation, which reads neighboring samples. */
  constexpr double margin = 2;
  auto below = [&](int pixel, double scale) {
    return static_cast<int>(std::max(0.0, (pixel - margin) / scale - margin));
  };
  auto above = [&](int pixel, double scale, double size) {
    return static_cast<int>(std::min(size, (pixel + margin) / scale + margin));
  };
  request.region = {all.x0 + below(window.x0, request.scaleX), all.y0 + below(window.y0, request.scaleY),
                    all.x0 + above(window.x1, request.scaleX, all.width()),
                    all.y0 + above(window.y1, request.scaleY, all.height())};
  return request;
}

enum class Enlarging { nearest, squares, smooth };

/* Returns the Scaler from the source rows to `window` of the picture. */
Scaler scalerFor(const Image& image, const ImageRows& rows, const Placement& placement, const IntRect& window,
                 Enlarging enlarging) {
  const IntRect &all = image.parts.bounds, &source = rows.source()->parts.bounds, &covered = rows.covered();
  const double reducedX = static_cast<double>(source.width()) / covered.width();
  const double reducedY = static_cast<double>(source.height()) / covered.height();
  auto windowFor = [&](double step) {
    return step >= 1 || enlarging == Enlarging::squares ? step : enlarging == Enlarging::smooth ? 1 : 0;
  };
  const double stepX = reducedX * all.width() / placement.width,
               stepY = reducedY * all.height() / placement.height;
  return Scaler({source.x0, source.x1, source.x0 + (all.x0 - covered.x0) * reducedX, stepX, windowFor(stepX),
                 window.x0, window.width()},
                {source.y0, source.y1, source.y0 + (all.y0 - covered.y0) * reducedY, stepY, windowFor(stepY),
                 window.y0, window.height()});
}

/* Builds the scaled picture. Color conversion costs more than scaling. Where the samples can be averaged,
 * colors are therefore converted after scaling if that leaves fewer pixels to convert. */
class PictureMaker {
 public:
  PictureMaker(ImageRows& rows, Scaler& scaler, const ShaderTarget& target)
      : rows_(rows),
        scaler_(scaler),
        reader_(*rows.source(), target),
        inks_(target.inks),
        inkCount_(inks_.count()),
        samples_(scaler.columns().high - scaler.columns().low) {}

  Surface make(const IntRect& window) {
    const int width = window.width();
    const bool reduces = scaler_.columns().step * scaler_.rows().step > 1;
    convertsLast_ = reader_.averagesSamples() && (reader_.components() == 1 || reduces);
    const int channels = convertsLast_ ? reader_.components() : inkCount_ + reader_.transparent();
    scaler_.start(channels, [this](int y, uint8_t* out) { return readRow(y, out); });

    Surface picture;
    picture.bounds = window;
    picture.inks = inks_;
    picture.colors = {picture.newPlane(inkCount_)}; /* all inks interleaved in one plane */
    if (reader_.transparent()) picture.alpha = picture.newPlane(1);
    std::vector<uint8_t> scaled(static_cast<size_t>(width) * channels);
    for (int y = window.y0; y < window.y1; ++y) {
      uint8_t* colors = picture.at(picture.colors[0], window.x0, y);
      const bool direct = !convertsLast_ && !reader_.transparent();
      if (!scaler_.row(y - window.y0, direct ? colors : scaled.data()))
        leaveOut(picture, y);
      else if (convertsLast_)
        reader_.convert(scaled.data(), colors, width);
      else if (!direct)
        divideByOpacity(scaled.data(), colors, picture.at(picture.alpha, window.x0, y), width);
    }
    return picture;
  }

 private:
  bool readRow(int y, uint8_t* out) {
    const uint8_t* row = rows_.row(y);
    if (!row) return false;
    const int x = scaler_.columns().low;
    if (convertsLast_) {
      reader_.read(row, x, samples_, out, nullptr);
    } else if (!reader_.transparent()) {
      reader_.readColors(row, x, samples_, out, nullptr);
    } else {
      colors_.resize(static_cast<size_t>(samples_) * inkCount_);
      alpha_.resize(samples_);
      reader_.readColors(row, x, samples_, colors_.data(), alpha_.data());
      multiplyByOpacity(out);
    }
    return true;
  }

  /* Premultiplies the colors by their opacity, so that scaling does not mix a transparent sample's color
   * into its neighbors. */
  void multiplyByOpacity(uint8_t* out) const {
    const uint8_t* color = colors_.data();
    for (const uint8_t opacity : alpha_) {
      for (int ink = 0; ink < inkCount_; ++ink) *out++ = static_cast<uint8_t>(times(*color++, opacity));
      *out++ = opacity;
    }
  }

  void divideByOpacity(const uint8_t* pixels, uint8_t* colors, uint8_t* alpha, int count) const {
    for (int i = 0; i < count; ++i, pixels += inkCount_ + 1) {
      alpha[i] = pixels[inkCount_];
      for (int ink = 0; ink < inkCount_; ++ink)
        *colors++ = static_cast<uint8_t>(shareOf(std::min(pixels[ink], alpha[i]), alpha[i]));
    }
  }

  static void leaveOut(Surface& picture, int y) {
    const size_t width = picture.bounds.width();
    if (!picture.alpha) {
      picture.alpha = picture.newPlane(1);
      std::memset(picture.alpha.data, 255, width * picture.bounds.height());
    }
    std::memset(picture.at(picture.alpha, picture.bounds.x0, y), 0, width);
  }

  ImageRows& rows_;
  Scaler& scaler_;
  SampleReader reader_;
  const Inks inks_;
  const int inkCount_;
  const int samples_; /* source samples used per row */
  bool convertsLast_ = false;
  std::vector<uint8_t> colors_, alpha_;
};

/* Shades from an in-memory image whose samples map one-to-one to the pixels of the surface. */
class UnscaledShader : public Shader {
 public:
  UnscaledShader(ImageRef image, const ShaderTarget& target, bool translucent)
      : image_(std::move(image)), reader_(*image_, target), translucent_(translucent) {}
  bool alphaIsShape() const override { return !translucent_; }
  void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
    reader_.readColors(image_->row(y), x, count, colors, alpha);
  }

 private:
  const ImageRef image_;
  SampleReader reader_;
  const bool translucent_;
};

}  // namespace

TAVRef<ImagePaint> ImagePaint::make(ImageRef image, const Matrix& matrix, uint32_t flags) {
  if (!image) return {};
  return TAVMake<ImagePaint>(std::move(image), matrix, flags);
}

std::unique_ptr<Shader> ImagePaint::shader(const ShaderTarget& target) const {
  if (target.area.empty() || space->marksNothing()) return nullptr;
  const Matrix toSurface = matrix * target.matrix;
  const IntRect& all = picture->parts.bounds;
  const bool translucent = space->HasAlpha() && !(flags & alphaIsShape);
  if (toSurface == Matrix{} && !picture->IsVirtual() && all.contains(target.area))
    return std::make_unique<UnscaledShader>(picture, target, translucent);

  const Matrix fromSquare{double(all.width()), 0, 0, double(all.height()), double(all.x0), double(all.y0)};
  const std::optional<Placement> placement = place(*picture, fromSquare * toSurface);
  if (!placement) return nullptr;
  const IntRect window = windowOf(*placement, target.area);
  ImageRows rows(picture, requestFor(*picture, *placement, window));
  if (!rows.source()) return nullptr;

  const double sampleSize =
      std::max(std::hypot(toSurface.a, toSurface.b), std::hypot(toSurface.c, toSurface.d));
  const bool smooth = (flags & interpolate) || (target.smoothImages && sampleSize < largestSmoothedSample);
  const Enlarging enlarging = smooth                ? Enlarging::smooth
                              : target.smoothImages ? Enlarging::squares
                                                    : Enlarging::nearest;
  Scaler scaler = scalerFor(*picture, rows, *placement, window, enlarging);
  Surface scaled = PictureMaker(rows, scaler, target).make(window);
  rows.finish();
  auto shader = std::make_unique<PictureShader>(std::move(scaled), placement->toPicture,
                                                smooth && !placement->onPixels);
  shader->endAt(rectOf({0, 0, placement->width, placement->height}));
  shader->setTranslucent(translucent);
  return shader;
}

}  // namespace tovk::graphics
