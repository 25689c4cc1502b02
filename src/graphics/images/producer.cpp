#include "graphics/images/producer.h"

#include "graphics/images/sources.h"
#include "platform/graphics/image_rows.h"

namespace tovk {
namespace {

constexpr int32_t imageUnavailable = 0; /* the id for CTAVError::core that means "the image failed" */

qel::IntRect regionOf(const qel::ImageRequest& request, const qel::IntRect& all) {
  return request.region.empty() ? all : request.region & all;
}

/* Iterates over the bands of a source that cover rows [first, end). */
class KelVirtualImageIterator final : public qel::VirtualImageIterator {
 public:
  KelVirtualImageIterator(KelImageProducer& producer, std::unique_ptr<ImageDataProducer> source, int first,
                          int end)
      : producer_(&producer), source_(std::move(source)), nextRow_(first), endRow_(end) {}

  CTAVError Next(CQELVirtualImageTile& tile) override {
    tile = {};
    if (!source_) return {};
    if (nextRow_ < endRow_) {
      if (const BXErrorCode code = attempt([&] { tile = source_->GetRows(nextRow_); }))
        producer_->lastError = code;
      else if (source_->isShort)
        producer_->lastError = err::imageDataShort;
    }
    if (tile.buffer && tile.bounds.y1 > nextRow_)
      nextRow_ = tile.bounds.y1;
    else
      source_.reset();
    return {};
  }

 private:
  const TAVRef<KelImageProducer> producer_;
  std::unique_ptr<ImageDataProducer> source_;
  int nextRow_;
  const int endRow_;
};

class PremattedIterator final : public qel::VirtualImageIterator {
 public:
  PremattedIterator(const CQELImage& colors, const CQELImage& opacities, const qel::ImageRequest& request)
      : colors_(colors, request),
        opacities_(opacities, request),
        colorBits_(colors->bitsPerComponent()),
        opacityBits_(opacities->bitsPerComponent()),
        components_(colors->components()),
        geometry_(colors->width(), colors->height(), 8, components_ + 1),
        rows_(regionOf(request, colors->parts.bounds)) {}

  CTAVError Next(CQELVirtualImageTile& tile) override {
    tile = {};
    if (!colors_.source() || !opacities_.source()) return CTAVError::core(imageUnavailable);
    const uint8_t* colors = rows_.empty() ? nullptr : colors_.row(rows_.y0);
    const uint8_t* opacities = colors ? opacities_.row(rows_.y0) : nullptr;
    if (!opacities) return {};
    return attempt([&] { tile = interleave(colors, opacities); }) ? CTAVError::core(imageUnavailable)
                                                                  : CTAVError();
  }

 private:
  CQELVirtualImageTile interleave(const uint8_t* colors, const uint8_t* opacities) {
    const int width = geometry_.width;
    unpacked_.resize(geometry_.bytesPerRow);
    qel::unpackSamples(opacities, 0, width, opacityBits_, true, unpacked_.data());
    qel::unpackSamples(colors, 0, width * components_, colorBits_, true, &unpacked_[width]);
    CQELVirtualImageTile band = newBand(geometry_, rows_.y0++, 1);
    uint8_t* out = band.buffer.data();
    const uint8_t* color = &unpacked_[width];
    for (int x = 0; x < width; ++x) {
      *out++ = unpacked_[x];
      for (int c = 0; c < components_; ++c) *out++ = *color++;
    }
    return band;
  }

  qel::ImageRows colors_, opacities_;
  const int colorBits_, opacityBits_, components_;
  const ImageGeometry geometry_;
  qel::IntRect rows_; /* the rows not yet delivered */
  std::vector<uint8_t> unpacked_;
};

}  // namespace

CTAVError KelImageProducer::MakeIterator(CQELImage& image, const qel::ImageRequest& given,
                                         CQELVirtualImageIterator& iterator, qel::IntRect& covered) {
  lastError = attempt([&] {
    const qel::IntRect all{0, 0, layout.geometry.width, layout.geometry.height};
    qel::ImageRequest request = given;
    request.region = regionOf(given, all);
    /* An image with a color key is not read at a lower resolution: the key must match exact samples. */
    const bool mayReduce = !(request.flags & qel::ImageRequest::wholeRegion) && image->parts.colorKey.empty();
    std::unique_ptr<ImageDataProducer> source = PlanSource(layout, request, mayReduce);
    source->cancels = [this] { return cancels && cancels(); };

    const ImageGeometry& size = source->geometry;
    if (size != layout.geometry) {
      qel::Image::Parts parts = image->parts;
      parts.bounds = {0, 0, size.width, size.height};
      parts.rowBytes = 0;
      image = QELNewImage(std::move(parts));
      require(static_cast<bool>(image), err::outOfMemory);
      covered = all;
    }
    const int first = static_cast<int>(int64_t{request.region.y0} * size.height / all.height());
    const int end =
        static_cast<int>((int64_t{request.region.y1} * size.height + all.height() - 1) / all.height());
    iterator = TAVMake<KelVirtualImageIterator>(*this, std::move(source), first, end);
  });
  return lastError ? CTAVError::core(imageUnavailable) : CTAVError();
}

CTAVError KelPremattedImageProducer::MakeIterator(CQELImage&, const qel::ImageRequest& given,
                                                  CQELVirtualImageIterator& iterator, qel::IntRect&) {
  const qel::ImageRequest unscaled{.region = given.region};
  const BXErrorCode code =
      attempt([&] { iterator = TAVMake<PremattedIterator>(colors_, opacities_, unscaled); });
  return code ? CTAVError::core(imageUnavailable) : CTAVError();
}

}  // namespace tovk
