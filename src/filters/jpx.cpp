#include "filters/jpx.h"

#include <algorithm>
#include <array>

#include "filters/image_filters.h"
#include "platform/jpx/encoder.h"
#include "support/checked.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Appends bits to a row whose bytes are 0 after the first `used` bits. */
void appendBits(uint8_t* row, size_t& used, const uint8_t* from, size_t count) {
  const size_t shift = used % 8;
  uint8_t* out = row + used / 8;
  for (size_t bit = 0; bit < count; bit += 8, ++from, ++out) {
    const uint8_t byte = static_cast<uint8_t>(count - bit < 8 ? *from & 0xFF00 >> (count - bit) : *from);
    out[0] |= static_cast<uint8_t>(byte >> shift);
    if (shift > 0) out[1] |= static_cast<uint8_t>(byte << (8 - shift));
  }
  used += count;
}

/* The codec has 16-bit samples in the machine's byte order; streams have the high byte first. */
void swapBytes(std::vector<uint8_t>& samples) {
  for (size_t i = 0; i + 1 < samples.size(); i += 2) std::swap(samples[i], samples[i + 1]);
}

std::vector<uint8_t> readUpTo(uint64_t length, BXStmRec& source) {
  constexpr uint64_t step = 1 << 16;
  std::vector<uint8_t> data;
  if (source.CanSeek()) data.reserve(std::min(length, source.Length()));
  for (bool more = true; more && data.size() < length;) {
    const size_t have = data.size(), wanted = std::min(step, length - have);
    require(have <= static_cast<size_t>(limits::bitmapBytes), err::tooComplex);
    data.resize(have + wanted);
    const size_t got = source.Read(data.data() + have, wanted);
    data.resize(have + got);
    more = got == wanted;
  }
  return data;
}

/* Compresses each row of tiles as soon as its samples are there. The file is written at the end. */
class JPXEncoder final : public EncodeFilter {
 public:
  JPXEncoder(IOStm target, bool finishTarget, const jpx::EncoderOptions& options)
      : EncodeFilter(std::move(target), finishTarget), options_(options), encoder_(options) {
    pixelBits_ = static_cast<size_t>(options.bits) * static_cast<size_t>(options.components);
    stride_ = (static_cast<size_t>(options.width) * pixelBits_ + 7) / 8;
  }

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    for (size_t done = 0; done < count && tileRow_ < encoder_.tilesHigh();) {
      const size_t taken = std::min(count - done, bandBytes() - band_.size());
      band_.insert(band_.end(), data + done, data + done + taken);
      done += taken;
      if (band_.size() == bandBytes()) JP2KFilterEncodeTile();
    }
    return count;
  }

  size_t bandBytes() const {
    return stride_ * static_cast<size_t>(encoder_.GetTileBoundingBox(0, tileRow_).height());
  }

  /* Compresses the current row of tiles. Missing samples become zeros. */
  void JP2KFilterEncodeTile() {
    band_.resize(bandBytes());
    for (int column = 0; column < encoder_.tilesWide(); ++column)
      encoder_.CompressTile(JP2KEncodeGetTileBuffer(encoder_.GetTileBoundingBox(column, tileRow_)));
    band_.clear();
    ++tileRow_;
  }

  void EncodeEnd(const uint8_t* data, size_t count) override {
    Encode(data, count);
    JP2KFilterCloseEncode();
  }

  /* Completes the code stream and writes the file. Raises, after writing it, if rows were missing. */
  void JP2KFilterCloseEncode() {
    const bool complete = tileRow_ == encoder_.tilesHigh();
    while (tileRow_ < encoder_.tilesHigh()) JP2KFilterEncodeTile();
    std::vector<uint8_t> file = encoder_.EncodeImage();
    target->Write(file.data(), file.size());
    require(complete, err::writeError);
  }

  /* Copies the samples of one tile out of `band_`, in the layout that the codec takes. */
  std::vector<uint8_t> JP2KEncodeGetTileBuffer(const jpx::Box& box) {
    const size_t wide = static_cast<size_t>(box.width()) * pixelBits_, tileStride = (wide + 7) / 8;
    std::vector<uint8_t> tile(tileStride * static_cast<size_t>(box.height()));
    for (int y = 0; y < box.height(); ++y) {
      const uint8_t* row = band_.data() + static_cast<size_t>(y) * stride_;
      uint8_t* out = tile.data() + static_cast<size_t>(y) * tileStride;
      for (size_t bit = 0, from = static_cast<size_t>(box.x0) * pixelBits_; bit < wide;
           bit += 8, from += 8, ++out) {
        const unsigned next = from / 8 + 1 < stride_ ? row[from / 8 + 1] : 0;
        *out = static_cast<uint8_t>((row[from / 8] << 8 | next) >> (8 - from % 8));
      }
    }
    if (options_.bits == 16) swapBytes(tile);
    return tile;
  }

  jpx::EncoderOptions options_;
  jpx::Encoder encoder_;
  size_t pixelBits_, stride_;
  int tileRow_ = 0;
  Vector<uint8_t> band_; /* the samples received so far for tile row `tileRow_` */
};

}  // namespace

jpx::Decoder& JPXDecodeStream::decoder() {
  if (!decoder_) JP2KFilterInitDecoder();
  return *decoder_;
}

/* Reads all of the encoded data and its header, and chooses the default format and level. */
void JPXDecodeStream::JP2KFilterInitDecoder() {
  decoder_ = std::make_unique<jpx::Decoder>(std::make_unique<jpx::MemorySource>(readUpTo(length_, *source)));
  const int deepest = std::ranges::max(decoder_->depths());
  format_.components = decoder_->colorComponents();
  format_.bits = deepest > 8 ? 16 : deepest == 8 ? 8 : deepest >= 4 ? 4 : deepest >= 2 ? 2 : 1;
  format_.indexes = decoder_->PalettePresent();
  level_ = decoder_->GetMaxRes();
}

jpx::SampleFormat& JPXDecodeStream::format() {
  decoder();
  return format_;
}

void JPXDecodeStream::JP2KImageDataSetResolutionLevel(int level) {
  level_ = std::clamp(level, 1, decoder().GetMaxRes());
}

int JPXDecodeStream::level() {
  decoder();
  return level_;
}

std::vector<uint8_t> JPXDecodeStream::DecodeTile(int column, int row) {
  const jpx::Box box = decoder().GetTileResolutionBoundingBox(column, row, level());
  const uint64_t samples = uint64_t{decoder().depths().size()} * box.width() * box.height();
  require(samples <= mostSamples_, err::tooComplex);
  std::vector<uint8_t> tile = decoder().DecodeTile(column, row, level(), format());
  if (format_.bits == 16) swapBytes(tile);
  return tile;
}

size_t JPXDecodeStream::Decode(uint8_t* data, size_t room) {
  while (delivered_ == band_.size()) {
    if (broken || (decoder_ && tileRow_ >= decoder_->tilesHigh())) return 0;
    if (const BXErrorCode error = unlessDamaged([&] { JP2KFilterDecodeNext(); })) {
      require(error != err::tooComplex, error);
      band_.clear();
      broken = true;
    }
  }
  const size_t count = std::min(room, band_.size() - delivered_);
  std::copy_n(band_.data() + delivered_, count, data);
  delivered_ += count;
  return count;
}

/* Decodes the next row of tiles into `band_`, as full-width rows of samples. */
void JPXDecodeStream::JP2KFilterDecodeNext() {
  band_.clear();
  delivered_ = 0;
  const size_t pixelBits = static_cast<size_t>(format().bits) * format_.components.size();
  const size_t stride =
      (static_cast<size_t>(decoder_->GetImageResolutionBoundingBox(level_).width()) * pixelBits + 7) / 8;
  const size_t rows =
      static_cast<size_t>(decoder_->GetTileResolutionBoundingBox(0, tileRow_, level_).height());
  require(rows * stride <= static_cast<size_t>(limits::bitmapBytes), err::tooComplex);
  size_t before = 0; /* bits that the tiles to the left take in each row of samples */
  for (int column = 0; column < decoder_->tilesWide(); ++column) {
    std::vector<uint8_t> tile;
    const BXErrorCode error = unlessDamaged([&] { tile = DecodeTile(column, tileRow_); });
    if (error && column == 0) BXRaise(error);
    if (error) break; /* the data may be truncated here; keep the tiles decoded so far */
    if (decoder_->tilesWide() == 1) {
      band_ = std::move(tile);
      break;
    }
    band_.resize(rows * stride + 1);
    const size_t wide =
        static_cast<size_t>(decoder_->GetTileResolutionBoundingBox(column, tileRow_, level_).width()) *
        pixelBits;
    for (size_t row = 0; row < rows; ++row) {
      size_t used = before;
      appendBits(band_.data() + row * stride, used, tile.data() + row * ((wide + 7) / 8), wide);
    }
    before += wide;
  }
  band_.resize(rows * stride);
  ++tileRow_;
}

IOStm JPEG2000DecodeFilterNew(IOStm source, uint64_t length, JPXDecodeInfo* info, uint64_t mostSamples) {
  auto* filter = new JPXDecodeStream(std::move(source), length, mostSamples);
  IOStm stream(filter);
  if (info) *info = {&filter->decoder(), filter->format().bits};
  return stream;
}

IOStm JPEG2000EncodeFilterNew(IOStm target, bool finishTarget, const jpx::EncoderOptions& options) {
  require(options.width > 0 && options.height > 0 && options.components > 0);
  require(options.bits == 16 || options.bits == 8 || options.bits == 4 || options.bits == 2 ||
          options.bits == 1);
  return makeStream<JPXEncoder>(std::move(target), finishTarget, options);
}

}  // namespace tovk
