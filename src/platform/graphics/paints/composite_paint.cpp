/* Paints a color-separated rendering (one image of process colors, and one for each spot ink) onto a port. */
#include <cstring>

#include "platform/graphics/paints/sample_reader.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {

// Images must share their bounds because the layers are combined pixel by pixel at equal
// coordinates. The null test comes first, so images[0] is known to exist before its bounds are
// compared.
TAVRef<CompositePaint> CompositePaint::make(ImageList images) {
  if (images.empty()) return {};
  for (const ImageRef& image : images)
    if (!image || image->IsVirtual() || image->bitsPerComponent() != 8 ||
        !(image->parts.bounds == images[0]->parts.bounds))
      return {};
  return TAVMake<CompositePaint>(std::move(images));
}

// With the default matrix the layers are combined directly in the inks of the surface. Any other
// matrix first merges them into one process image, which is then painted as an ordinary image.
std::unique_ptr<Shader> CompositePaint::shader(const ShaderTarget& target) const {
  /* Copies the images to the surface without scaling. Spot inks that the surface lacks are multiplied into
   * its process colors. Where there is none of an ink the paper shows, even if the ink's tint transform has
   * another color for a tint of 0. */
  class Layers : public Shader {
   public:
    Layers(const CompositePaint& paint, const ShaderTarget& target)
        : images_(paint.images),
          bounds_(paint.images[0]->parts.bounds),
          inks_(target.inks.count()),
          subtractive_(target.inks.space->family > ColorSpace::rgb) {
      for (const ImageRef& image : paint.images) readers_.emplace_back(*image, target);
    }
    // The first image sets the colors, and each further image is multiplied into them. Pixels
    // outside the bounds become transparent.
    void row(int x, int y, int count, uint8_t* colors, uint8_t* alpha) override {
      const int first = std::max(x, bounds_.x0), last = std::min(x + count, bounds_.x1);
      if (!bounds_.contains({x, y, x + count, y + 1})) {
        std::memset(alpha, 0, count);
        std::memset(colors, 0, static_cast<size_t>(count) * inks_);
      }
      if (y < bounds_.y0 || y >= bounds_.y1 || first >= last) return;
      alpha += first - x;
      colors += static_cast<size_t>(first - x) * inks_;
      const int width = last - first;
      readers_[0].readColors(images_[0]->row(y), first, width, colors, alpha);
      layer_.resize(static_cast<size_t>(width) * inks_);
      for (size_t i = 1; i < readers_.size(); ++i) {
        readers_[i].readColors(images_[i]->row(y), first, width, layer_.data(), alpha);
        // These are the stored bytes, one per pixel, before conversion to the surface's inks. They
        // show where the ink is absent, which the converted colors cannot. The row begins at the
        // left bound, hence the offset.
        const uint8_t* tints = images_[i]->row(y) + (first - bounds_.x0);
        // Multiplying works on the light that remains. Two subtractive values of 128 leave 127
        // each, whose product is about 63, so the result is about 192; two additive values of 128
        // give about 64.
        for (int pixel = 0; pixel < width; ++pixel)
          for (int k = pixel * inks_; tints[pixel] && k < (pixel + 1) * inks_; ++k)
            colors[k] = static_cast<uint8_t>(subtractive_ ? 255 - times(255 - colors[k], 255 - layer_[k])
                                                          : times(colors[k], layer_[k]));
      }
    }

   private:
    const ImageList images_;
    const IntRect bounds_;
    const int inks_;
    // Relies on the order of the color space families: those after rgb count as subtractive, where
    // larger values mean more ink.
    const bool subtractive_;
    std::vector<SampleReader> readers_;
    std::vector<uint8_t> layer_;
  };
  // ConvertCompositeToProcess calls this method again with a default matrix, so it must end in
  // this branch or the two would call each other forever.
  if (target.matrix == Matrix{}) return std::make_unique<Layers>(*this, target);
  const ImageRef mixed = ConvertCompositeToProcess();
  return mixed ? ImagePaint::make(mixed, {}, 0)->shader(target) : nullptr;
}

// Returns the sole image itself, not a copy, when there are no spot inks. Otherwise it renders all
// layers into a new image in the first one's color space, or returns null if that image or its
// shader cannot be made.
ImageRef CompositePaint::ConvertCompositeToProcess() const {
  if (images.size() == 1) return images[0];
  Image::Parts parts = images[0]->parts;
  // The copied parts still describe the first image's memory and decoding. They are cleared so
  // that the result gets rows of its own and its finished colors are not decoded again.
  parts.buffer = {};
  parts.rowBytes = 0;
  parts.decode = {};
  const ImageRef mixed = Image::make(parts);
  const std::unique_ptr<Shader> layers = mixed ? shader({{parts.space, {}}, {}, parts.bounds, {}}) : nullptr;
  if (!layers) return {};
  // The shader must have somewhere to write opacity, but the merged image does not keep it.
  std::vector<uint8_t> alpha(mixed->width());
  for (int y = parts.bounds.y0; y < parts.bounds.y1; ++y)
    layers->row(parts.bounds.x0, y, mixed->width(), mixed->row(y), alpha.data());
  return mixed;
}

}  // namespace tovk::graphics
