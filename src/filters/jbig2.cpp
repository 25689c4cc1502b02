/* The JBIG2Decode filter and its encoder: streams around the codec of codecs/jbig2/. */
#include <algorithm>

#include "filters/codecs/jbig2/decoder.h"
#include "filters/codecs/jbig2/encoder.h"
#include "filters/filter_stream.h"
#include "filters/image_filters.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* JBIG2 is not read piece by piece: the first read decodes the whole image. */
class JBIG2Decoder final : public DecodeFilter {
 public:
  JBIG2Decoder(IOStm source, JBIG2DecodeParams params)
      : DecodeFilter(std::move(source)), length_(params.length), globals_(std::move(params.globals)) {}

 private:
  // Must not be called again after it has returned 0: `pixels_` is then released while
  // `delivered_` keeps its value, and the subtraction would wrap around.
  size_t Decode(uint8_t* data, size_t room) override {
    if (!decoded_) decodeImage();
    size_t count = std::min(room, pixels_.size() - delivered_);
    std::copy_n(pixels_.data() + delivered_, count, data);
    delivered_ += count;
    if (count == 0) pixels_ = {};
    return count;
  }

  // The shared segments are read first and handed to the codec together with the image's own data.
  // An error sets `broken`, but a bitmap that the codec still returns is delivered.
  void decodeImage() {
    decoded_ = true;
    Vector<uint8_t> shared, own;
    if (globals_) readAll(*globals_, limits::filterInput, shared);
    globals_ = nullptr;
    readAll(*source, length_, own);
    JBIG2Image image = JBIG2DecodeToBitmap(shared, own);
    if (image.error != JBIG2Error::none) broken = true;
    if (!image.bitmap) return;
    JBIG2BitmapInvert(*image.bitmap); /* black is 1 in JBIG2, but 0 in the filter's output */
    pixels_ = std::move(image.bitmap->bytes);
  }

  // The flush moves what the collecting stream still buffers into `bytes`. Damage in `from` marks
  // this filter broken too, yet decoding goes on with what was read.
  void readAll(BXStmRec& from, uint64_t length, Vector<uint8_t>& bytes) {
    IOStm collected = BXVectorWriteStmNew(bytes);
    IOStmCopyBytes(length, from, collected.get());
    collected->Flush();
    if (from.broken) broken = true;
  }

  uint64_t length_;
  IOStm globals_;
  Vector<uint8_t> pixels_;
  size_t delivered_ = 0;
  bool decoded_ = false;
};

// Collects the whole image in `bitmap_`; nothing reaches the target before EncodeEnd.
class JBIG2Encoder final : public EncodeFilter {
 public:
  JBIG2Encoder(IOStm target, bool finishTarget, const JBIG2EncodeParams& params)
      : EncodeFilter(std::move(target), finishTarget), params_(params) {
    require(params.width > 0 && params.height > 0, err::badParameter);
    // The 7 covers the padding of each row to whole bytes: a width of 10 is stored as 16 bits and
    // counted as 17. Checked before the bitmap is allocated.
    require((uint64_t{params.width} + 7) * params.height <= limits::bitmapPixels, err::outOfMemory);
    bitmap_ = JBIG2BitmapAlloc(params.width, params.height);
  }

 private:
  size_t Encode(const uint8_t* data, size_t count) override {
    size_t fits = std::min(count, bitmap_.bytes.size() - taken_);
    std::copy_n(data, fits, bitmap_.bytes.data() + taken_);
    taken_ += fits;
    // Reports everything as taken, even bytes beyond the bitmap; otherwise the base class would
    // offer the surplus again.
    return count;
  }

  void EncodeEnd(const uint8_t* data, size_t count) override {
    Encode(data, count);
    if (!params_.blackIs1) JBIG2BitmapInvertRows(bitmap_);
    // Comes after the inversion, so that the unused bits at the end of each row, 6 for a width of
    // 10, end up the same whatever the caller left there.
    JBIG2BitmapSetPadding(bitmap_, false);
    Vector<uint8_t> encoded;
    if (params_.completeFile) JBIG2EncoderWriteFileHeader(encoded);
    JBIG2EncoderEncodePage(encoded, bitmap_, params_.completeFile, params_.halftones);
    target->Write(encoded.data(), encoded.size());
  }

  JBIG2EncodeParams params_;
  JBIG2Bitmap bitmap_;
  // Bytes of `bitmap_` filled so far, at most its size.
  size_t taken_ = 0;
};

}  // namespace

IOStm JBIG2DecodeFilterNew(IOStm source, JBIG2DecodeParams params) {
  return makeStream<JBIG2Decoder>(std::move(source), std::move(params));
}

// A zero or too large size raises here, in the constructor, before any data is written.
IOStm JBIG2EncodeFilterNew(IOStm target, bool finishTarget, const JBIG2EncodeParams& params) {
  return makeStream<JBIG2Encoder>(std::move(target), finishTarget, params);
}

}  // namespace tovk
