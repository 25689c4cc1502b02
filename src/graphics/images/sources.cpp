#include "graphics/images/sources.h"

namespace tovk {
namespace {

/* A source that keeps only the band of rows read last. A request for earlier rows restarts decoding from
 * the top. */
class OneBander : public ImageDataProducer {
 public:
  OneBander(const ImageSourceLayout& layout, Resource<ICDataItem> entry)
      : ImageDataProducer(layout.geometry, std::move(entry)), layout_(layout) {}
  ~OneBander() override {
    auto& [reader, band] = item->decoding;
    if (reader && reader->ended()) band = {};
  }

  CQELVirtualImageTile decodeRows(int first) override {
    const auto& [reader, band] = item->decoding;
    const bool canGoOn = reader && first >= (band.buffer ? band.bounds.y0 : reader->nextRow());
    if (!canGoOn) restart();
    return OneBanderReadRows(first) ? band : qel::VirtualImageTile{};
  }

 protected:
  void restart() {
    item->Rewind();
    item->decoding.reader.emplace(layout_);
  }

  /* Reads bands until `row` is decoded. Returns false if the data ends first or the draw is canceled. */
  bool OneBanderReadRows(int row) {
    /* A filter that has raised cannot go on, even when it only lacked bytes that arrive later. */
    auto startOver = onFailure([&] { item->Rewind(); });
    const BandReader& reader = *item->decoding.reader;
    while (reader.nextRow() <= row && !reader.ended() && !isCanceled()) OneBanderReadBand();
    isShort |= reader.isShort();
    return reader.nextRow() > row;
  }

 private:
  void OneBanderReadBand() {
    auto& [reader, band] = item->decoding;
    band = {}; /* frees the old band before the new one is allocated */
    band = reader->read(reader->rowsPerBand());
    if (!band.buffer || !item->keepsBands) return;
    item->bands.push_back(band);
    item->curBytes += band.buffer.size();
  }

  const ImageSourceLayout layout_;
};

/* Keeps all bands, which are decoded from the top as far as they are needed. */
class FullImageInCache final : public OneBander {
 public:
  using OneBander::OneBander;

  CQELVirtualImageTile decodeRows(int first) override {
    if (!item->keepsBands) restart();
    item->keepsBands = true;
    if (!OneBanderReadRows(first)) return {};
    return *std::partition_point(item->bands.begin(), item->bands.end(),
                                 [&](const CQELVirtualImageTile& band) { return band.bounds.y1 <= first; });
  }
};

/* Decodes only the requested JPEG 2000 tiles, at one resolution level, and joins each row of tiles into a
 * band. */
class JP2KTilesInCache final : public ImageDataProducer {
 public:
  struct Plan {
    JPXStream stream; /* already set to the resolution level that is to be decoded */
    int left, right;  /* the range of pixel columns wanted, at that level */
    bool keepsTiles;
  };

  JP2KTilesInCache(const ImageSourceLayout& layout, Resource<ICDataItem> entry, Plan plan)
      : ImageDataProducer(geometryAt(*plan.stream, layout.geometry), std::move(entry)),
        converter_(layout.converter),
        format_(*layout.jpx),
        plan_(std::move(plan)),
        decoder_(plan_.stream->decoder()),
        level_(plan_.stream->level()),
        origin_(decoder_.GetImageResolutionBoundingBox(level_)) {}
  ~JP2KTilesInCache() override { decoder_.JP2KImageReleaseCodecData(); }

  CQELVirtualImageTile decodeRows(int first) override {
    int row = 0;
    while (row + 1 < decoder_.tilesHigh() && boxOf(0, row).y1 <= first) ++row;
    CQELVirtualImageTile band = newBand(geometry, boxOf(0, row).y0, boxOf(0, row).height());
    bool anyDecoded = false;
    for (int column = 0; column < decoder_.tilesWide() && !isCanceled(); ++column) {
      const qel::IntRect box = boxOf(column, row);
      if (box.empty() || box.x1 <= plan_.left || box.x0 >= plan_.right) continue;
      const BXErrorCode error = unlessDamaged([&] { copyTile(column, row, band); });
      require(error != err::tooComplex, error);
      isShort |= error != 0;
      anyDecoded |= error == 0;
    }
    return anyDecoded ? band : CQELVirtualImageTile{};
  }

 private:
  static ImageGeometry geometryAt(JPXDecodeStream& stream, const ImageGeometry& full) {
    const jpx::Box box = JP2KImageGetResBox(stream);
    return {box.width(), box.height(), full.bitsPerComponent, full.components};
  }

  /* Returns the bounds of a tile, in pixels from the top left corner of the image at the chosen level. */
  qel::IntRect boxOf(int column, int row) const {
    const jpx::Box box = decoder_.GetTileResolutionBoundingBox(column, row, level_);
    return qel::moved({box.x0, box.y0, box.x1, box.y1}, -origin_.x0, -origin_.y0);
  }

  /* Decodes a tile, and converts its samples. */
  std::vector<uint8_t> GetTile(int column, int row) {
    /* Another source may share the stream, when an image is its own mask. */
    plan_.stream->format() = format_;
    plan_.stream->JP2KImageDataSetResolutionLevel(level_);
    std::vector<uint8_t> samples = plan_.stream->DecodeTile(column, row);
    if (!converter_) return samples;
    std::vector<uint8_t> converted(converter_->OutputSize(samples.size()));
    converter_->Convert(samples.data(), converted.data(), samples.size() / converter_->inputPixelBytes);
    return converted;
  }

  void copyTile(int column, int row, const CQELVirtualImageTile& band) {
    const JP2KTileKey key(level_, decoder_.GetTileNum(column, row));
    if (const auto kept = item->tiles.find(key); kept != item->tiles.end())
      return place(kept->second, boxOf(column, row), band);
    std::vector<uint8_t> samples = GetTile(column, row);
    place(samples, boxOf(column, row), band);
    if (plan_.keepsTiles) ImageCacheAddJP2KTileData(*item, key, std::move(samples));
  }

  /* Copies the samples of the tile at `box` into the band of its row of tiles. */
  void place(const std::vector<uint8_t>& samples, const qel::IntRect& box,
             const CQELVirtualImageTile& band) const {
    const int64_t pixelBits = geometry.bitsPerPixel(), rowBits = box.width() * pixelBits;
    const size_t rowBytes = static_cast<size_t>((rowBits + 7) / 8);
    require(samples.size() == rowBytes * box.height(), err::imageDataShort);
    for (int y = 0; y < box.height(); ++y)
      qel::copyBits(&samples[y * rowBytes], rowBits, band.buffer.data() + y * band.rowBytes,
                    box.x0 * pixelBits);
  }

  const ImageDataConverterRef converter_;
  const jpx::SampleFormat format_;
  const Plan plan_;
  jpx::Decoder& decoder_;
  const int level_;
  const jpx::Box origin_;
};

/* Returns the lowest JPEG 2000 resolution level that has as many pixels as will be drawn. */
int levelFor(const jpx::Decoder& decoder, const qel::ImageRequest& request) {
  const jpx::Box full = decoder.GetImageResolutionBoundingBox(decoder.GetMaxRes());
  /* A level that is a pixel or two too small is accepted, because the next level costs four times the
   * work. */
  constexpr double nearlyAll = 0.98;
  for (int level = 1; level < decoder.GetMaxRes(); ++level) {
    const jpx::Box box = decoder.GetImageResolutionBoundingBox(level);
    if (box.width() >= std::max(1.0, full.width() * request.scaleX * nearlyAll) &&
        box.height() >= std::max(1.0, full.height() * request.scaleY * nearlyAll))
      return level;
  }
  return decoder.GetMaxRes();
}

/* With `keeps`, the decoded rows stay in the cache if they fit. */
std::unique_ptr<ImageDataProducer> MakePlainSource(const ImageSourceLayout& layout, Resource<ICDataItem> item,
                                                   bool keeps) {
  if (keeps && layout.geometry.dataLength <= ICDataItem::maxBytes)
    return std::make_unique<FullImageInCache>(layout, std::move(item));
  return std::make_unique<OneBander>(layout, std::move(item));
}

}  // namespace

CQELVirtualImageTile ImageDataProducer::GetRows(int first) {
  const bool before = std::exchange(item->isBeingRead, true);
  const auto end = onExit([&] { item->isBeingRead = before; });
  return decodeRows(first);
}

ImageDataProducer::~ImageDataProducer() {
  ignoreErrors([&] { CachedResResize(*item); });
}

std::unique_ptr<ImageDataProducer> PlanSource(const ImageSourceLayout& layout,
                                              const qel::ImageRequest& request, bool mayReduce) {
  const ImageGeometry& geometry = layout.geometry;
  Resource<ICDataItem> item = ImageCacheFindItem(layout);
  if (item->isBeingRead) item = makeResource<ICDataItem>();
  const bool isPart = request.region != qel::IntRect{0, 0, geometry.width, geometry.height};
  const bool keeps = std::exchange(item->wasDrawn, true) || isPart;
  if (!layout.jpx) return MakePlainSource(layout, item, keeps);

  const JPXStream stream = item->jpxStream ? item->jpxStream : layout.openJPX();
  if (keeps) item->jpxStream = stream;
  const jpx::Decoder& decoder = stream->decoder();
  const bool reduces = mayReduce && !layout.jpx->indexes && geometry.bitsPerComponent == 8;
  stream->JP2KImageDataSetResolutionLevel(reduces ? levelFor(decoder, request) : decoder.GetMaxRes());
  const double scale = static_cast<double>(JP2KImageGetResBox(*stream).width()) / geometry.width;
  return std::make_unique<JP2KTilesInCache>(
      layout, item,
      JP2KTilesInCache::Plan{stream, saturate<int>(request.region.x0 * scale),
                             saturate<int>(std::ceil(request.region.x1 * scale)), keeps});
}

}  // namespace tovk
