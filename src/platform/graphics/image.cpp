#include "platform/graphics/image.h"

#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/paints/bit_reader.h"
#include "support/errors.h"

namespace tovk::graphics {

ImageRef Image::make(Parts parts) {
  if (!parts.space || parts.bounds.empty()) return {};
  const int64_t width = int64_t{parts.bounds.x1} - parts.bounds.x0,
                height = int64_t{parts.bounds.y1} - parts.bounds.y0;
  const int components = parts.space->components();
  const int bits = parts.bitsPerPixel / components;
  if (bits * components != parts.bitsPerPixel ||
      (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 16))
    return {};
  if (width > INT32_MAX || height > INT32_MAX || width > INT64_MAX / 8 / parts.bitsPerPixel) return {};
  const int64_t packed = (width * parts.bitsPerPixel + 7) / 8;
  if (parts.rowBytes == 0) parts.rowBytes = packed;
  if (parts.rowBytes < packed) return {};
  const auto fits = [&](size_t given) {
    return given == 0 || given >= static_cast<size_t>(parts.space->colorComponents());
  };
  if (!fits(parts.decode.size()) || !fits(parts.colorKey.size()) || !fits(parts.matte.size())) return {};
  if (!parts.producer) {
    if (height > limits::imageBytes / parts.rowBytes) return {};
    const size_t needed = static_cast<size_t>(parts.rowBytes * (height - 1) + packed);
    if (!parts.buffer) parts.buffer = CTAVSharedBuff(static_cast<size_t>(parts.rowBytes * height));
    if (parts.buffer.size() < needed) return {};
  }
  return TAVMake<Image>(std::move(parts));
}

ImageRef instantiate(const ImageRef& image, const ImageRequest& request, IntRect& covered, int* missing) {
  covered = image->parts.bounds;
  if (!image->isVirtual()) return image;
  covered = {};
  ImageRef source = image;
  TAVRef<ImageIterator> iterator;
  if (image->parts.producer->makeIterator(source, request, iterator, covered)) return {};
  if (!source || (!iterator && source->isVirtual())) return {};
  if (covered.empty()) covered = source->parts.bounds;
  if (!iterator) return source;

  Image::Parts parts = source->parts;
  parts.producer = {};
  parts.buffer = {};
  parts.rowBytes = 0;
  const ImageRef whole = Image::make(parts);
  if (!whole) return {};
  const IntRect& bounds = whole->parts.bounds;
  const int bits = parts.bitsPerPixel;
  int reached = bounds.y0;
  ImageTile tile;
  while (!iterator->next(tile) && tile.buffer) {
    const IntRect part = tile.bounds & bounds;
    const int64_t packed = (int64_t{tile.bounds.width()} * bits + 7) / 8;
    for (int y = part.y0; y < part.y1 && !part.empty(); ++y) {
      const int64_t offset = (y - tile.bounds.y0) * tile.rowBytes;
      if (tile.rowBytes < packed || offset + packed > static_cast<int64_t>(tile.buffer.size())) break;
      const uint8_t* from = tile.buffer.data() + offset;
      uint8_t* to = whole->row(y);
      const int64_t fromBit = int64_t{part.x0 - tile.bounds.x0} * bits,
                    toBit = int64_t{part.x0 - bounds.x0} * bits;
      if (fromBit % 8 == 0 && toBit % 8 == 0) {
        std::memcpy(to + toBit / 8, from + fromBit / 8, (static_cast<size_t>(part.width()) * bits + 7) / 8);
      } else {
        for (int64_t i = 0; i < int64_t{part.width()} * bits; ++i) {
          const int64_t f = fromBit + i, t = toBit + i;
          if (from[f / 8] >> (7 - f % 8) & 1) to[t / 8] = static_cast<uint8_t>(to[t / 8] | 0x80 >> t % 8);
        }
      }
    }
    reached = std::max(reached, part.y1);
    tile = {};
  }
  if (missing) *missing = bounds.y1 - reached;
  return whole;
}

void unpackSamples(const uint8_t* row, int first, int count, int bits, bool scale, uint8_t* out) {
  if (bits == 8) {
    std::memcpy(out, row + first, count);
  } else if (bits == 16) {
    for (int i = 0; i < count; ++i) out[i] = row[2 * (first + i)];
  } else {
    const int mask = (1 << bits) - 1, factor = scale ? 255 / mask : 1;
    for (int i = 0; i < count; ++i) {
      const int64_t bit = int64_t{first + i} * bits;
      out[i] = static_cast<uint8_t>((row[bit / 8] >> (8 - bits - bit % 8) & mask) * factor);
    }
  }
}

namespace {

/* Samples of a row over 16 bits, or indexes as they are. */
void widenSamples(const Image& image, int y, std::vector<uint8_t>& bytes, std::vector<uint16_t>& out) {
  const uint8_t* row = image.row(y);
  const bool isIndexed = image.parts.space->family == ColorSpace::indexed;
  const int bits = image.bitsPerComponent(), count = static_cast<int>(out.size());
  if (bits == 16) {
    for (int i = 0; i < count; ++i) out[i] = static_cast<uint16_t>(row[2 * i] << 8 | row[2 * i + 1]);
    return;
  }
  unpackSamples(row, 0, count, bits, !isIndexed, bytes.data());
  for (int i = 0; i < count; ++i) out[i] = static_cast<uint16_t>(isIndexed ? bytes[i] : bytes[i] * 257);
}

}  // namespace

ImageRef resample(const ImageRef& image, int width, int height, bool sixteenBits) {
  if (width < 1 || height < 1) return {};
  IntRect covered;
  ImageRequest request;
  request.scaleX = static_cast<double>(width) / image->width();
  request.scaleY = static_cast<double>(height) / image->height();
  if (sixteenBits) request.flags |= ImageRequest::sixteenBits;
  const ImageRef source = instantiate(image, request, covered);
  if (!source) return {};
  const int n = source->components(), from = source->width();
  const bool isIndexed = source->parts.space->family == ColorSpace::indexed;

  Image::Parts parts = source->parts;
  parts.bounds = {0, 0, width, height};
  parts.bitsPerPixel = isIndexed ? source->parts.bitsPerPixel : (sixteenBits ? 16 : 8) * n;
  parts.buffer = {};
  parts.rowBytes = 0;
  const ImageRef result = Image::make(parts);
  if (!result) return {};

  std::vector<uint8_t> bytes(static_cast<size_t>(from) * n);
  std::vector<uint16_t> samples(bytes.size());
  std::vector<uint64_t> sums(static_cast<size_t>(width) * n), weights(width);
  for (int y = 0; y < height; ++y) {
    const int top = static_cast<int>(int64_t{y} * source->height() / height);
    const int bottom = std::max(top + 1, static_cast<int>(int64_t{y + 1} * source->height() / height));
    std::fill(sums.begin(), sums.end(), 0);
    std::fill(weights.begin(), weights.end(), 0);
    /* Indexes have no mean: the first one stands for all. */
    for (int row = top; row < (isIndexed ? top + 1 : bottom); ++row) {
      widenSamples(*source, source->parts.bounds.y0 + row, bytes, samples);
      for (int x = 0; x < width; ++x) {
        const int left = static_cast<int>(int64_t{x} * from / width);
        const int right =
            isIndexed ? left + 1 : std::max(left + 1, static_cast<int>(int64_t{x + 1} * from / width));
        for (int i = left; i < right; ++i)
          for (int c = 0; c < n; ++c) sums[x * n + c] += samples[i * n + c];
        weights[x] += right - left;
      }
    }
    uint8_t* out = result->row(y);
    const int bits = result->bitsPerComponent();
    for (int i = 0; i < width * n; ++i) {
      const uint64_t value = (sums[i] + weights[i / n] / 2) / weights[i / n];
      if (bits == 16)
        out[2 * i] = static_cast<uint8_t>(value >> 8), out[2 * i + 1] = static_cast<uint8_t>(value);
      else if (!isIndexed)
        out[i] = static_cast<uint8_t>((value + 128) / 257);
      else
        out[i * bits / 8] |= static_cast<uint8_t>(value << (8 - bits - i * bits % 8));
    }
  }
  return result;
}

}  // namespace tovk::graphics
