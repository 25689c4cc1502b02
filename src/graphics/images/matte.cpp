#include "graphics/images/matte.h"

#include "graphics/images/producer.h"
#include "platform/graphics/image_rows.h"

namespace tovk {
namespace {

constexpr uint32_t spaceWithOpacity = 0x11; /* color space option flags; bit 0 adds an alpha component */

/* One row of the color image and of its mask, with each sample unpacked to a byte. */
struct UnpackedRow {
  std::vector<uint8_t> colors, opacities;
};

/* Writes the pixels of the new image for one row. */
using CombineRow = std::function<void(const UnpackedRow& row, uint8_t* out)>;

class PremattedIterator final : public qel::VirtualImageIterator {
 public:
  PremattedIterator(const CQELImage& colors, const CQELImage& opacities, const qel::IntRect& region,
                    int outComponents, CombineRow combine)
      : colors_(colors, {.region = region}),
        opacities_(opacities, {.region = region}),
        geometry_(colors->width(), colors->height(), 8, outComponents),
        combine_(std::move(combine)),
        rows_(region) {}

  CTAVError Next(qel::VirtualImageTile& tile) override {
    tile = {};
    if (!colors_.source() || !opacities_.source() || attempt([&] { tile = nextRow(); }))
      return CTAVError::core(imageUnavailable);
    return {};
  }

 private:
  /* Returns false when the image has no data for the row. */
  bool unpack(qel::ImageRows& rows, std::vector<uint8_t>& samples) const {
    const uint8_t* packed = rows.row(rows_.y0);
    if (!packed) return false;
    const qel::Image& image = *rows.source();
    const bool isIndexed = image.parts.space->family == qel::ColorSpace::indexed;
    const int count = image.width() * image.components();
    samples.resize(count);
    qel::unpackSamples(packed, 0, count, image.bitsPerComponent(), !isIndexed, samples.data());
    return true;
  }

  qel::VirtualImageTile nextRow() {
    if (rows_.empty() || !unpack(colors_, row_.colors) || !unpack(opacities_, row_.opacities)) return {};
    qel::VirtualImageTile band = newBand(geometry_, rows_.y0++, 1);
    combine_(row_, band.buffer.data());
    return band;
  }

  qel::ImageRows colors_, opacities_;
  const ImageGeometry geometry_;
  const CombineRow combine_;
  qel::IntRect rows_; /* the rows not yet delivered */
  UnpackedRow row_;
};

/* Produces an image of 8-bit samples from the rows of a color image and of its mask, at full resolution. */
class KelPremattedImageProducer final : public qel::ImageProducer {
 public:
  KelPremattedImageProducer(CQELImage colors, CQELImage opacities, CombineRow combine)
      : colors_(std::move(colors)), opacities_(std::move(opacities)), combine_(std::move(combine)) {}

  CTAVError MakeIterator(CQELImage& image, const qel::ImageRequest& request,
                         CQELVirtualImageIterator& iterator, qel::IntRect&) override {
    const BXErrorCode code = attempt([&] {
      iterator = TAVMake<PremattedIterator>(colors_, opacities_, regionOf(request, colors_->parts.bounds),
                                            image->components(), combine_);
    });
    return code ? CTAVError::core(imageUnavailable) : CTAVError();
  }

 private:
  const CQELImage colors_, opacities_;
  const CombineRow combine_;
};

/* Makes the image that `parts` describes. Its bounds and its OPI record are taken from `colors`. */
CQELImage combinedImage(qel::Image::Parts parts, const CQELImage& colors, const CQELImage& opacities,
                        CombineRow combine) {
  require(static_cast<bool>(parts.space), err::badImage);
  parts.bounds = colors->parts.bounds;
  parts.opi = colors->parts.opi;
  parts.bitsPerPixel = 8 * parts.space->NumComponents();
  parts.producer = TAVMake<KelPremattedImageProducer>(colors, opacities, std::move(combine));
  const CQELImage image = QELNewImage(std::move(parts));
  require(static_cast<bool>(image), err::badImage);
  return image;
}

/* Writes each pixel as its opacity followed by its color. */
void interleave(const UnpackedRow& row, uint8_t* out) {
  const size_t components = row.colors.size() / row.opacities.size();
  const uint8_t* color = row.colors.data();
  for (const uint8_t opacity : row.opacities) {
    *out++ = opacity;
    for (size_t c = 0; c < components; ++c) *out++ = *color++;
  }
}

/* Returns the value of component `c` of pixel `x` in an unpacked row of `image`. For an Indexed image, that
 * is a component of the base space. */
float valueAt(const qel::Image& image, const std::vector<uint8_t>& row, size_t x, int c) {
  const qel::ColorSpace& space = *image.parts.space;
  if (space.family != qel::ColorSpace::indexed)
    return image.parts.decode[c].atByte(row[x * image.components() + c]);
  const auto [low, high] = image.parts.decode[0];
  const float step = (high - low) / static_cast<float>((1 << image.bitsPerComponent()) - 1);
  return space.base->GetRange(c).atByte(space.entryAt(low + row[x] * step + 0.5f)[c]);
}

}  // namespace

CQELImage withOpacityAndMatte(const CQELImage& colors, const CQELImage& opacities, std::vector<float> matte) {
  const qel::ColorSpace& space = *colors->parts.space;
  qel::Image::Parts parts = {.decode = colors->parts.decode, .matte = std::move(matte)};
  parts.space = space.profile ? QELNewCalColorSpace(space.profile, spaceWithOpacity, space.range)
                              : QELNewBaseColorSpace(space.family, spaceWithOpacity);
  parts.decode.insert(parts.decode.begin(), opacities->parts.decode[0]);
  return combinedImage(std::move(parts), colors, opacities, interleave);
}

CQELImage withoutMatte(const CQELImage& colors, const CQELImage& opacities, std::vector<float> matte) {
  const CQELColorSpace& given = colors->parts.space;
  const CQELColorSpace space = given->family == qel::ColorSpace::indexed ? given->base : given;
  const auto unblend = [=](const UnpackedRow& row, uint8_t* out) {
    for (size_t x = 0; x < row.opacities.size(); ++x) {
      const float opacity = valueAt(*opacities, row.opacities, x, 0);
      for (int c = 0; c < std::ssize(matte); ++c) {
        const float blended = valueAt(*colors, row.colors, x, c);
        const float value = opacity > 0 ? matte[c] + (blended - matte[c]) / opacity : blended;
        *out++ = saturate<uint8_t>(space->GetRange(c).partOf(value) * 255 + 0.5);
      }
    }
  };
  return combinedImage({.space = space}, colors, opacities, unblend);
}

}  // namespace tovk
