/* Images as paints. The part of an image that will be seen is converted to the inks of the surface once, made
 * smaller by whole factors where many samples fall on one pixel, and then read as a picture. */
#include <cstring>

#include "platform/graphics/raster/picture.h"

namespace tovk::graphics {
namespace {

/* Converts rows of samples: decode, color key, matte, color space. */
class SampleReader {
 public:
  SampleReader(const Image& image, const ShaderTarget& target)
      : image_(image),
        n_(image.parts.space->colorComponents()),
        all_(image.components()),
        isIndexed_(image.parts.space->family == ColorSpace::indexed),
        converter_(image.parts.space, target.inks, target.options) {
    bool plain = true;
    for (int c = 0; c < n_ && !image.parts.decode.empty(); ++c)
      plain &= !isIndexed_ && image.parts.decode[c] == image.parts.space->rangeOf(c);
    if (!plain) {
      decode_.resize(static_cast<size_t>(256) * n_);
      for (int c = 0; c < n_; ++c) fillDecode(c);
    }
  }

  bool transparent() const { return !image_.parts.colorKey.empty() || all_ > n_; }
  /* Whether means can be taken of samples before they are converted, which is cheaper. */
  bool averagesSamples() const { return !isIndexed_ && !transparent(); }
  int components() const { return n_; }

  /* Samples from (x, y) on as bytes over the components' ranges; the opacities when there are any. */
  const uint8_t* read(int x, int y, int count, uint8_t* alpha) {
    samples_.resize(std::max(samples_.size(), static_cast<size_t>(count) * all_));
    unpackSamples(image_.row(y), (x - image_.parts.bounds.x0) * all_, count * all_, image_.bitsPerComponent(),
                  !isIndexed_, samples_.data());
    if (alpha) std::memset(alpha, 255, count);
    if (!image_.parts.colorKey.empty()) keyOut(alpha, count);
    if (all_ > n_) splitAlpha(alpha, count);
    if (!decode_.empty())
      for (int i = 0; i < count; ++i)
        for (int c = 0; c < n_; ++c) samples_[i * n_ + c] = decode_[c * 256 + samples_[i * n_ + c]];
    return samples_.data();
  }
  void convert(const uint8_t* samples, uint8_t* colors, int count) const {
    converter_.row(samples, colors, count);
  }

 private:
  /* From samples to bytes over the component's range; to indexes for indexed colors. */
  void fillDecode(int c) {
    const Interval range = image_.parts.space->rangeOf(c), decode = image_.parts.decode[c];
    const float highest =
        isIndexed_ ? static_cast<float>((1 << std::min(image_.bitsPerComponent(), 8)) - 1) : 255;
    const float unit = isIndexed_ ? 1 : range.high - range.low, full = isIndexed_ ? 1 : 255;
    const float low = isIndexed_ ? 0 : range.low;
    for (int v = 0; v < 256; ++v) {
      const float value = decode.low + static_cast<float>(v) * (decode.high - decode.low) / highest;
      decode_[c * 256 + v] =
          static_cast<uint8_t>(std::clamp((value - low) / unit * full + 0.5f, 0.0f, 255.0f));
    }
  }

  /* The key holds raw samples: those of fewer than eight bits were scaled up. */
  void keyOut(uint8_t* alpha, int count) const {
    const int bits = image_.bitsPerComponent(),
              factor = isIndexed_ || bits >= 8 ? 1 : 255 / ((1 << bits) - 1);
    for (int i = 0; i < count; ++i) {
      bool within = true;
      for (int c = 0; c < n_; ++c) {
        const int v = samples_[i * all_ + c];
        const auto [low, high] = image_.parts.colorKey[c];
        within &= v >= low * factor && v <= high * factor;
      }
      if (within) alpha[i] = 0;
    }
  }

  /* Opacity comes first in a pixel; the color was mixed with the matte by it. */
  void splitAlpha(uint8_t* alpha, int count) {
    const std::vector<float>& matte = image_.parts.matte;
    for (int i = 0; i < count; ++i) {
      const int a = samples_[i * all_];
      alpha[i] = static_cast<uint8_t>(std::min<int>(alpha[i], a));
      for (int c = 0; c < n_; ++c) {
        int v = samples_[i * all_ + 1 + c];
        if (!matte.empty() && a > 0) {
          const Interval range = image_.parts.space->rangeOf(c);
          const float m = (matte[c] - range.low) / (range.high - range.low) * 255;
          v = static_cast<int>(std::clamp(m + (v - m) * 255 / a + 0.5f, 0.0f, 255.0f));
        }
        samples_[i * n_ + c] = static_cast<uint8_t>(v);
      }
    }
  }

  const Image& image_;
  const int n_, all_;
  const bool isIndexed_;
  const Converter converter_;
  std::vector<uint8_t> samples_, decode_;
};

/* The region of the image in the surface's inks, `fx` by `fy` samples to a pixel. Rows from `end` on are
 * missing. */
Surface convertRegion(const Image& image, const IntRect& region, int fx, int fy, int end,
                      const ShaderTarget& target) {
  SampleReader reader(image, target);
  const int width = (region.width() + fx - 1) / fx, height = (region.height() + fy - 1) / fy;
  const int inks = target.inks.count();
  Surface picture;
  picture.bounds = {0, 0, width, height};
  picture.inks = target.inks;
  const Plane colors = picture.newPlane(inks);
  const bool transparent = reader.transparent() || end < region.y1;
  if (transparent) picture.alpha = picture.newPlane(1);

  const bool early = reader.averagesSamples();
  const int m = early ? reader.components() : inks;
  std::vector<uint8_t> converted(static_cast<size_t>(region.width()) * inks), alpha(region.width(), 255);
  std::vector<uint8_t> means(static_cast<size_t>(width) * m);
  std::vector<uint64_t> sums(static_cast<size_t>(width) * m), weights(width);
  for (int row = 0; row < height; ++row) {
    uint8_t* out = colors.data + row * colors.rowBytes;
    uint8_t* outAlpha = transparent ? picture.alpha.data + row * picture.alpha.rowBytes : nullptr;
    const int top = region.y0 + row * fy, bottom = std::min({top + fy, region.y1, end});
    if (top >= bottom) break;
    if (fx == 1 && fy == 1) {
      reader.convert(reader.read(region.x0, top, width, outAlpha), out, width);
      continue;
    }
    std::fill(sums.begin(), sums.end(), 0);
    std::fill(weights.begin(), weights.end(), 0);
    for (int y = top; y < bottom; ++y) {
      const uint8_t* from = reader.read(region.x0, y, region.width(), alpha.data());
      if (!early) reader.convert(from, converted.data(), region.width()), from = converted.data();
      for (int x = 0, i = 0; x < width; ++x) {
        for (const int last = std::min((x + 1) * fx, region.width()); i < last; ++i, from += m) {
          const uint64_t a = early ? 1 : alpha[i];
          for (int c = 0; c < m; ++c) sums[x * m + c] += a * from[c];
          weights[x] += a;
        }
      }
    }
    for (int x = 0; x < width; ++x) {
      const uint64_t weight = std::max<uint64_t>(weights[x], 1);
      for (int c = 0; c < m; ++c)
        means[x * m + c] = static_cast<uint8_t>((sums[x * m + c] + weight / 2) / weight);
      if (outAlpha) {
        const int samples = std::min(fx, region.width() - x * fx) * (bottom - top);
        outAlpha[x] = early ? 255 : static_cast<uint8_t>(weights[x] / samples);
      }
    }
    if (early)
      reader.convert(means.data(), out, width);
    else
      std::memcpy(out, means.data(), means.size());
  }
  /* All inks lie together; they are read as one plane. */
  picture.colors = {colors};
  return picture;
}

}  // namespace

TAVRef<ImagePaint> ImagePaint::make(ImageRef image, const Matrix& matrix, uint32_t flags) {
  if (!image) return {};
  return TAVMake<ImagePaint>(std::move(image), matrix, flags);
}

std::unique_ptr<Shader> ImagePaint::shader(const ShaderTarget& target) const {
  const std::optional<Matrix> toSamples = (matrix * target.matrix).inverse();
  if (!toSamples || target.area.empty()) return nullptr;
  /* Samples to a pixel, and the samples that matter. */
  const double sx = std::hypot(toSamples->a, toSamples->c), sy = std::hypot(toSamples->b, toSamples->d);
  const Rect area{static_cast<double>(target.area.x0), static_cast<double>(target.area.y0),
                  static_cast<double>(target.area.x1), static_cast<double>(target.area.y1)};
  const Rect seen = toSamples->map(area);
  const IntRect all = picture->parts.bounds;
  auto margins = [](const IntRect& r, int x, int y) {
    return IntRect{r.x0 - x, r.y0 - y, r.x1 + x, r.y1 + y};
  };
  IntRect wanted = margins(pixelsOf(seen), 2, 2) & all;
  if (wanted.empty()) /* only the last samples are seen, going on beyond the border */
    wanted = IntRect{std::clamp(wanted.x0, all.x0, all.x1 - 1), std::clamp(wanted.y0, all.y0, all.y1 - 1),
                     all.x1, all.y1};

  ImageRequest request;
  request.region = wanted;
  request.scaleX = 1 / std::max(sx, 1e-9);
  request.scaleY = 1 / std::max(sy, 1e-9);
  IntRect covered;
  int missing = 0;
  const ImageRef source = instantiate(picture, request, covered, &missing);
  if (!source) return nullptr;

  /* The producer may have made the picture smaller. */
  const IntRect& bounds = source->parts.bounds;
  const double rx = static_cast<double>(bounds.width()) / covered.width();
  const double ry = static_cast<double>(bounds.height()) / covered.height();
  const Matrix toSource =
      *toSamples * Matrix{rx, 0, 0, ry, bounds.x0 - covered.x0 * rx, bounds.y0 - covered.y0 * ry};
  IntRect region = margins(pixelsOf(toSource.map(area)), 2, 2) & bounds;
  if (region.empty()) region = bounds;

  auto factor = [](double samples) { return std::clamp(pixelBelow(samples + 0.01), 1, 1000000); };
  const int fx = factor(sx * rx), fy = factor(sy * ry);
  region.x0 -= (region.x0 - bounds.x0) % fx; /* the same samples go together whatever part is drawn */
  region.y0 -= (region.y0 - bounds.y0) % fy;
  const Matrix toPicture = toSource * Matrix{1, 0, 0, 1, -double(region.x0), -double(region.y0)} *
                           Matrix{1.0 / fx, 0, 0, 1.0 / fy, 0, 0};
  /* Neighbours are mixed unless samples are pixels, or so large that they are meant to be seen. */
  const double x = sx * rx, y = sy * ry, most = std::max(x, y), least = std::min(x, y);
  const bool exact = toSamples->axisParallel() && std::fabs(x - 1) < 0.01 && std::fabs(y - 1) < 0.01;
  const bool smooth = (flags & interpolate) || (target.smoothImages && !exact && (most > 1 || least > 0.3));
  auto shader = std::make_unique<PictureShader>(
      convertRegion(*source, region, fx, fy, bounds.y1 - missing, target), toPicture, smooth);
  const Matrix fromSource = toSource.inverse().value_or(Matrix{}) * toPicture;
  shader->endAt(
      fromSource.map(Rect{double(bounds.x0), double(bounds.y0), double(bounds.x1), double(bounds.y1)}));
  return shader;
}

/* ---- Composites ---- */

TAVRef<CompositePaint> CompositePaint::make(ImageList images) {
  if (images.empty()) return {};
  for (const ImageRef& image : images)
    if (!image || image->isVirtual() || image->bitsPerComponent() != 8 ||
        !(image->parts.bounds == images[0]->parts.bounds))
      return {};
  return TAVMake<CompositePaint>(std::move(images));
}

std::unique_ptr<Shader> CompositePaint::shader(const ShaderTarget& target) const {
  /* Pixel for pixel. Inks that the surface lacks are mixed into its process colors, each dimming what it
   * lies on. */
  class Layers : public Shader {
   public:
    Layers(const CompositePaint& paint, const ShaderTarget& target)
        : bounds_(paint.images[0]->parts.bounds),
          inks_(target.inks.count()),
          subtractive_(target.inks.space->family > ColorSpace::rgb) {
      for (const ImageRef& image : paint.images) readers_.emplace_back(*image, target);
    }
    void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
      std::memset(alpha, 0, count);
      std::memset(colors, 0, static_cast<size_t>(count) * inks_);
      const int first = std::max(x, bounds_.x0), last = std::min(x + count, bounds_.x1);
      if (y < bounds_.y0 || y >= bounds_.y1 || first >= last) return;
      std::memset(alpha + first - x, 255, last - first);
      colors += static_cast<size_t>(first - x) * inks_;
      const int width = last - first;
      readers_[0].convert(readers_[0].read(first, y, width, nullptr), colors, width);
      layer_.resize(static_cast<size_t>(width) * inks_);
      for (size_t i = 1; i < readers_.size(); ++i) {
        readers_[i].convert(readers_[i].read(first, y, width, nullptr), layer_.data(), width);
        for (size_t k = 0; k < layer_.size(); ++k)
          colors[k] = static_cast<uint8_t>(subtractive_ ? 255 - times(255 - colors[k], 255 - layer_[k])
                                                        : times(colors[k], layer_[k]));
      }
    }

   private:
    static int times(int a, int b) { return (a * b + 127) / 255; }
    const IntRect bounds_;
    const int inks_;
    const bool subtractive_;
    std::vector<SampleReader> readers_;
    std::vector<uint8_t> layer_;
  };
  if (target.matrix == Matrix{}) return std::make_unique<Layers>(*this, target);
  const ImageRef mixed = ConvertCompositeToProcess();
  return mixed ? ImagePaint::make(mixed, {}, 0)->shader(target) : nullptr;
}

ImageRef CompositePaint::ConvertCompositeToProcess() const {
  if (images.size() == 1) return images[0];
  Image::Parts parts = images[0]->parts;
  parts.buffer = {};
  parts.rowBytes = 0;
  parts.decode = {};
  const ImageRef mixed = Image::make(parts);
  const std::unique_ptr<Shader> layers = mixed ? shader({{parts.space, {}}, {}, parts.bounds, {}}) : nullptr;
  if (!layers) return {};
  std::vector<uint8_t> alpha(mixed->width());
  for (int y = parts.bounds.y0; y < parts.bounds.y1; ++y)
    layers->row(parts.bounds.x0, y, mixed->width(), mixed->row(y), alpha.data());
  return mixed;
}

}  // namespace tovk::graphics
