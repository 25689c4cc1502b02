/* Generic regions (ITU-T T.88, 6.2): each pixel is coded in the context of neighbors that precede it. */
#include <algorithm>

#include "filters/codecs/ccitt.h"
#include "filters/codecs/jbig2/regions.h"

namespace tovk {
namespace {

/* One of the already decoded pixels that make up a context, as an offset in pixels from the pixel being
 * coded. */
struct Neighbor {
  int x, y;
};

/* The templates, in reading order, with the adaptive pixels at their default places. */
struct Pattern {
  size_t count;
  Neighbor pixels[16];
  std::array<size_t, 4> adaptive; /* the indexes of the adaptive pixels */
  size_t typicalContext;
};

constexpr Pattern patterns[] = {
    {16,
     {{-2, -2},
      {-1, -2},
      {0, -2},
      {1, -2},
      {2, -2},
      {-3, -1},
      {-2, -1},
      {-1, -1},
      {0, -1},
      {1, -1},
      {2, -1},
      {3, -1},
      {-4, 0},
      {-3, 0},
      {-2, 0},
      {-1, 0}},
     {11, 5, 4, 0},
     0x9B25},
    {13,
     {{-1, -2},
      {0, -2},
      {1, -2},
      {2, -2},
      {-2, -1},
      {-1, -1},
      {0, -1},
      {1, -1},
      {2, -1},
      {3, -1},
      {-3, 0},
      {-2, 0},
      {-1, 0}},
     {9},
     0x0795},
    {10,
     {{-1, -2}, {0, -2}, {1, -2}, {-2, -1}, {-1, -1}, {0, -1}, {1, -1}, {2, -1}, {-2, 0}, {-1, 0}},
     {7},
     0x00E5},
    {10,
     {{-3, -1}, {-2, -1}, {-1, -1}, {0, -1}, {1, -1}, {2, -1}, {-4, 0}, {-3, 0}, {-2, 0}, {-1, 0}},
     {5},
     0x0195}};

/* Computes the context of each pixel along a row. Most bits of a context come from shifting the context of
 * the pixel to the left; only the remaining bits are read from the bitmap. */
class ContextWalk {
 public:
  ContextWalk(const JBIG2GenericParameters& parameters, const JBIG2Bitmap& bitmap) : bitmap_(bitmap) {
    const Pattern& pattern = patterns[parameters.pattern];
    pixels_.assign(pattern.pixels, pattern.pixels + pattern.count);
    for (size_t i = 0; i < JBIG2AdaptivePixels(parameters.pattern); ++i) {
      auto [x, y] = parameters.adaptive[i];
      require(y < 0 || (y == 0 && x < 0), JBIG2Error::damaged);
      pixels_[pattern.adaptive[i]] = {x, y};
    }
    const size_t count = pixels_.size();
    for (size_t i = 0; i < count; ++i) {
      bool besideNext =
          i + 1 < count && pixels_[i + 1].y == pixels_[i].y && pixels_[i + 1].x == pixels_[i].x + 1;
      if (besideNext)
        shifted_ |= 1u << (count - 1 - i);
      else
        fetched_.push_back({pixels_[i].x, pixels_[i].y, static_cast<int>(count - 1 - i), nullptr});
    }
  }

  void startRow(int64_t y) {
    context_ = 0;
    for (size_t i = 0; i < pixels_.size(); ++i)
      context_ = context_ << 1 | JBIG2BitmapGetPixel(bitmap_, y + pixels_[i].y, pixels_[i].x - 1);
    for (Fetched& pixel : fetched_)
      pixel.row = y + pixel.y >= 0 ? bitmap_.row(static_cast<size_t>(y + pixel.y)) : nullptr;
  }

  /* The context of the row's next pixel, which is at x. */
  uint32_t next(int64_t x) {
    context_ = context_ << 1 & shifted_;
    for (const Fetched& pixel : fetched_) {
      uint64_t at = static_cast<uint64_t>(x + pixel.x);
      if (pixel.row && at < bitmap_.width)
        context_ |= (pixel.row[at / 8] >> (7 - at % 8) & 1u) << pixel.place;
    }
    return context_;
  }

  /* Whether each step to the right adds to the context only the pixel just decoded and one pixel from each
   * row above. That holds unless the adaptive pixels were moved. */
  bool isUsual() const {
    auto isAbove = [](const Fetched& pixel) { return pixel.y < 0 && pixel.x >= 0 && pixel.x < 8; };
    const Fetched& last = fetched_.back();
    return (fetched_.size() == 2 || fetched_.size() == 3) && last.x == -1 && last.y == 0 &&
           std::all_of(fetched_.begin(), fetched_.end() - 1, isAbove);
  }

  /* Fast path if isUsual(): decodes the row begun with startRow, a byte at a time. */
  void decodeUsualRow(JBIG2MqDecoder& decoder, uint8_t* contexts, uint8_t* row) const {
    const Fetched upper = fetched_[0], lower = fetched_[fetched_.size() - 2];
    const size_t stride = bitmap_.stride;
    auto nextEight = [&](const Fetched& pixel, size_t byte) -> uint32_t {
      if (!pixel.row) return 0;
      const uint32_t two = pixel.row[byte] << 8 | (byte + 1 < stride ? pixel.row[byte + 1] : 0);
      return (two >> (8 - pixel.x) & 0xFF) << pixel.place;
    };
    const uint32_t shifted = shifted_, upperBit = 1u << upper.place, lowerBit = 1u << lower.place;
    uint32_t context = context_, pixels = 0;
    for (size_t byte = 0; byte < stride; ++byte) {
      const uint32_t uppers = nextEight(upper, byte), lowers = nextEight(lower, byte);
      const int unused = static_cast<int>(8 - std::min<size_t>(8, bitmap_.width - 8 * byte));
      /* Most of a scanned page is blank: try to decode eight white pixels at once, which all have the
       * context 0. */
      const bool amidWhite = ((context << 1 & shifted) | uppers | lowers | (pixels & 1)) == 0;
      if (amidWhite && unused == 0 && decoder.skipZeros(contexts[0], 8)) {
        context = pixels = 0;
        row[byte] = 0;
        continue;
      }
      for (int bit = 7; bit >= unused; --bit) {
        context =
            (context << 1 & shifted) | (uppers >> bit & upperBit) | (lowers >> bit & lowerBit) | (pixels & 1);
        pixels <<= 1;
        /* A branch is faster here than arithmetic on the decoded bit: the branch is usually predictable,
         * so the processor can run ahead of the decoder. */
        if (decoder.decode(contexts[context])) [[unlikely]]
          pixels |= 1;
      }
      row[byte] = static_cast<uint8_t>(pixels << unused);
    }
  }

 private:
  /* A neighbor that must be read from the bitmap: its offset, its bit number in the context, and its row of
   * the bitmap (null above the top). */
  struct Fetched {
    int x, y, place;
    const uint8_t* row;
  };
  const JBIG2Bitmap& bitmap_;
  Vector<Neighbor> pixels_;
  Vector<Fetched> fetched_;
  uint32_t shifted_ = 0; /* the bits of a context that come from the context to the left */
  uint32_t context_ = 0;
};

}  // namespace

void JBIG2GenericDecode(JBIG2MqDecoder& decoder, JBIG2Contexts& contexts,
                        const JBIG2GenericParameters& parameters, JBIG2Bitmap& bitmap) {
  ContextWalk walk(parameters, bitmap);
  const bool isUsual = walk.isUsual() && !parameters.skip;
  bool asAbove = false;
  for (uint32_t y = 0; y < bitmap.height; ++y) {
    decoder.checkData();
    if (parameters.typical) asAbove ^= decoder.decode(contexts[patterns[parameters.pattern].typicalContext]);
    if (asAbove) {
      if (y > 0) std::copy_n(bitmap.row(y - 1), bitmap.stride, bitmap.row(y));
      continue;
    }
    walk.startRow(y);
    if (isUsual) {
      walk.decodeUsualRow(decoder, contexts.data(), bitmap.row(y));
      continue;
    }
    for (uint32_t x = 0; x < bitmap.width; ++x) {
      uint32_t context = walk.next(x);
      if (parameters.skip && JBIG2BitmapGetPixel(*parameters.skip, y, x)) continue;
      if (decoder.decode(contexts[context])) JBIG2BitmapSetPixel(bitmap, y, x);
    }
  }
}

void JBIG2GenericEncode(JBIG2MqEncoder& encoder, JBIG2Contexts& contexts,
                        const JBIG2GenericParameters& parameters, const JBIG2Bitmap& bitmap) {
  ContextWalk walk(parameters, bitmap);
  bool wasAsAbove = false;
  for (uint32_t y = 0; y < bitmap.height; ++y) {
    if (parameters.typical) {
      const uint8_t* row = bitmap.row(y);
      bool asAbove = y > 0 ? std::equal(row, row + bitmap.stride, bitmap.row(y - 1))
                           : std::all_of(row, row + bitmap.stride, [](uint8_t byte) { return byte == 0; });
      encoder.encode(contexts[patterns[parameters.pattern].typicalContext], asAbove != wasAsAbove);
      wasAsAbove = asAbove;
      if (asAbove) continue;
    }
    walk.startRow(y);
    for (uint32_t x = 0; x < bitmap.width; ++x)
      encoder.encode(contexts[walk.next(x)], JBIG2BitmapGetPixel(bitmap, y, x));
  }
}

void JBIG2MmrDecode(JBIG2ByteReader& in, JBIG2Bitmap& bitmap) {
  if (bitmap.width == 0 || bitmap.height == 0) return;
  CCITTFaxParams format;
  format.k = -1;
  format.columns = bitmap.width;
  format.rows = bitmap.height;
  format.endOfBlock = false;
  format.blackIs1 = true;
  CCITTDecoder decoder(format, in.stream());
  for (uint32_t y = 0; y < bitmap.height; ++y)
    require(decoder.decodeRow(bitmap.row(y)) == CCITTDecoder::Result::row, JBIG2Error::damaged);
  decoder.finishBlock();
}

}  // namespace tovk
