/*
 * Plans how a large image is decoded for one drawing request, then hands the decoded bands to the
 * graphics layer one at a time. The iterator owns the planned source and shares the producer,
 * through which decoding errors reach the current reader. Each band's lower bound decides which
 * row is asked for next.
 */
#include "graphics/images/producer.h"

#include "graphics/images/sources.h"

namespace tovk {
namespace {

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
        producer_->fail(code);
      else if (source_->isShort)
        producer_->fail(err::imageDataShort);
    }
    // A band must end beyond the current row, or the loop would never advance. An empty tile,
    // after an error or the last row, frees the source, and later calls return empty tiles too.
    if (tile.buffer && tile.bounds.y1 > nextRow_)
      nextRow_ = tile.bounds.y1;
    else
      source_.reset();
    return {};
  }

 private:
  // Keeps the producer alive, since the source's cancel callback holds a bare pointer to it.
  const TAVRef<KelImageProducer> producer_;
  std::unique_ptr<ImageDataProducer> source_;
  int nextRow_;
  const int endRow_;
};

}  // namespace

CTAVError KelImageProducer::MakeIterator(CQELImage& image, const qel::ImageRequest& given,
                                         CQELVirtualImageIterator& iterator, qel::IntRect& outRect) {
  const BXErrorCode failure = attempt([&] {
    const qel::IntRect all{0, 0, layout.geometry.width, layout.geometry.height};
    qel::ImageRequest request = given;
    request.region = regionOf(given, all);
    /* An image with a color key is not read at a lower resolution: the key must match exact samples. */
    const bool mayReduce = !(request.flags & qel::ImageRequest::wholeRegion) && image->parts.colorKey.empty();
    std::unique_ptr<ImageDataProducer> source = PlanSource(layout, request, mayReduce);
    // Looks up the reader at each poll, because nested drawings replace it.
    source->cancels = [this] { return reader && reader->cancels(); };

    const ImageGeometry& size = source->geometry;
    if (size != layout.geometry) {
      qel::Image::Parts parts = image->parts;
      parts.bounds = {0, 0, size.width, size.height};
      parts.rowBytes = 0;
      image = QELNewImage(std::move(parts));
      require(static_cast<bool>(image), err::outOfMemory);
      outRect = all;
    }
    /* The requested rows, counted in rows of the source and rounded outward. */
    const int first = static_cast<int>(int64_t{request.region.y0} * size.height / all.height());
    // For example, rows 5 to 10 of 100, with a source 25 rows high, give first = 1 and end = 349 /
    // 100 = 3.
    const int end =
        static_cast<int>((int64_t{request.region.y1} * size.height + all.height() - 1) / all.height());
    iterator = TAVMake<KelVirtualImageIterator>(*this, std::move(source), first, end);
  });
  // Stays outside the attempt, so that an error raised here reaches the caller.
  if (failure) fail(failure);
  return failure ? CTAVError::core(imageUnavailable) : CTAVError();
}

void KelImageProducer::fail(BXErrorCode code) {
  require(reader || (isDamage(code) && code != err::tooComplex), code);
  if (reader) reader->lastError = code;
}

}  // namespace tovk
