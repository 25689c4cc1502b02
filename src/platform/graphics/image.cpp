/*
 * Validates image descriptions, gathers the samples of producer-backed images into memory,
 * converts between packed samples and bytes, and resizes images by averaging. Image::make settles
 * the row stride and buffer size that the row access elsewhere relies on. InstantiateImage pulls
 * rows in order through ImageRows and copies them into an image made that way. Resample starts
 * from its result, widens each source row to 16 bits, averages, and narrows the means into a fresh
 * image. A failure is passed on as a null reference.
 */
#include "platform/graphics/image.h"

#include <array>
#include <bit>
#include <cstring>

#include "platform/graphics/image_rows.h"
#include "platform/graphics/limits.h"
#include "platform/graphics/paints/bit_reader.h"
#include "support/errors.h"

namespace tovk::graphics {

ImageRef Image::make(Parts parts) {
  if (!parts.space || parts.bounds.empty()) return {};
  const int64_t width = int64_t{parts.bounds.x1} - parts.bounds.x0,
                height = int64_t{parts.bounds.y1} - parts.bounds.y0;
  const int components = parts.space->NumComponents();
  const int bits = parts.bitsPerPixel / components;
  // The product differs when the bits do not divide evenly: 25 bits for 3 components give 8 each,
  // but 8 * 3 is 24, so the image is refused.
  if (bits * components != parts.bitsPerPixel ||
      (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 16))
    return {};
  // The width was computed in 64 bits because x1 - x0 can exceed an int. These limits let width()
  // and height() fit an int, and keep the bit count below from overflowing.
  if (width > INT32_MAX || height > INT32_MAX || width > INT64_MAX / 8 / parts.bitsPerPixel) return {};
  const int64_t packed = (width * parts.bitsPerPixel + 7) / 8;
  if (parts.rowBytes == 0) parts.rowBytes = packed;
  if (parts.rowBytes < packed) return {};
  const auto fits = [&](size_t given) {
    return given == 0 || given >= static_cast<size_t>(parts.space->NumColorComponents());
  };
  if (!fits(parts.decode.size()) || !fits(parts.colorKey.size()) || !fits(parts.matte.size())) return {};
  if (!parts.producer) {
    // Dividing bounds the total size before it is multiplied out. The last row may lack its
    // padding: with 3 packed bytes, a stride of 4 and 2 rows, 4 * 1 + 3 = 7 bytes suffice.
    if (height > limits::imageBytes / parts.rowBytes) return {};
    const size_t needed = static_cast<size_t>(parts.rowBytes * (height - 1) + packed);
    if (!parts.buffer) parts.buffer = CTAVSharedBuff(static_cast<size_t>(parts.rowBytes * height));
    if (parts.buffer.size() < needed) return {};
  }
  return TAVMake<Image>(std::move(parts));
}

CTAVError ImageProducer::GetExistingCompressionParams(TAVRef<VYSDict>& params) {
  params = {};
  return {};
}

CTAVError ImageProducer::GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) {
  stream = {};
  return CTAVError("Unimplemented GetExistingCompressionStream");
}

ImageRef InstantiateImage(const ImageRef& image, const ImageRequest& request, IntRect& covered,
                          int* missing) {
  ImageRows rows(image, request);
  covered = rows.covered();
  if (missing) *missing = 0;
  if (!rows.source() || rows.inMemory()) return rows.source();
  Image::Parts parts = rows.source()->parts;
  // With neither producer nor buffer, make allocates packed rows. The copy below therefore takes
  // one packed row, even where the source's stride is wider.
  parts.producer = {};
  parts.buffer = {};
  parts.rowBytes = 0;
  const ImageRef whole = Image::make(parts);
  if (!whole) return {};
  int reached = parts.bounds.y0;
  for (int y = parts.bounds.y0; y < parts.bounds.y1; ++y) {
    const uint8_t* row = rows.row(y);
    if (!row) continue;
    std::memcpy(whole->row(y), row, static_cast<size_t>(whole->parts.rowBytes));
    // Gaps above a delivered row are not counted as missing. For rows 0 to 9 with row 6 delivered
    // last, `reached` is 7 and 3 rows are missing.
    reached = y + 1;
  }
  rows.finish();
  if (missing) *missing = parts.bounds.y1 - reached;
  return whole;
}

namespace {

/* Expands each bit of a byte to a byte of 0 or 1. */
constexpr auto bitsAsBytes = [] {
  std::array<std::array<uint8_t, 8>, 256> table{};
  for (int byte = 0; byte < 256; ++byte)
    for (int bit = 0; bit < 8; ++bit) table[byte][bit] = byte >> (7 - bit) & 1;
  return table;
}();

void unpackOneByOne(const uint8_t* row, int first, int count, int bits, int factor, uint8_t* out) {
  const int mask = (1 << bits) - 1;
  for (int i = 0; i < count; ++i) {
    // Samples here have 1, 2 or 4 bits, so none straddles two bytes. Sample 5 of 2 bits starts at
    // bit 10: byte 1, shifted right by 8 - 2 - 2 = 4.
    const uint64_t bit = static_cast<uint64_t>(first + i) * bits;
    out[i] = static_cast<uint8_t>((row[bit / 8] >> (8 - bits - bit % 8) & mask) * factor);
  }
}

void unpackBits(const uint8_t* row, int first, int count, int factor, uint8_t* out) {
  // The leading samples run up to the next byte boundary, 5 of them when `first` is 3, so that the
  // table can then handle whole bytes.
  const int leading = std::min(count, -first & 7), bytes = (count - leading) / 8;
  unpackOneByOne(row, first, leading, 1, factor, out);
  const uint8_t* from = row + (first + leading) / 8;
  for (int i = 0; i < bytes; ++i) {
    // Each of the eight bytes is 0 or 1 and the factor is at most 255, so one multiplication
    // scales them all without a carry between bytes. Byte order does not matter, since the value
    // is stored back the way it was loaded.
    const uint64_t eight = std::bit_cast<uint64_t>(bitsAsBytes[from[i]]) * factor;
    std::memcpy(out + leading + 8 * i, &eight, sizeof eight);
  }
  const int done = leading + 8 * bytes;
  unpackOneByOne(row, first + done, count - done, 1, factor, out + done);
}

}  // namespace

void unpackSamples(const uint8_t* row, int first, int count, int bits, bool scale, uint8_t* out) {
  // A 16-bit sample is reduced to its first, more significant byte, whatever `scale` says. For 2
  // and 4 bits the factors are 85 and 17, which take the largest sample to 255.
  if (bits == 8)
    std::memcpy(out, row + first, count);
  else if (bits == 16)
    for (int i = 0; i < count; ++i) out[i] = row[2 * (first + i)];
  else if (bits == 1)
    unpackBits(row, first, count, scale ? 255 : 1, out);
  else
    unpackOneByOne(row, first, count, bits, scale ? 255 / ((1 << bits) - 1) : 1, out);
}

void copyBits(const uint8_t* from, int64_t count, uint8_t* row, int64_t firstBit) {
  int64_t done = 0;
  // On a byte boundary whole bytes are copied, and the loop adds just the last few bits. Elsewhere
  // it moves every bit, and as it only sets ones, old ones in the row would survive.
  if (firstBit % 8 == 0) {
    std::memcpy(row + firstBit / 8, from, static_cast<size_t>(count / 8));
    done = count / 8 * 8;
  }
  for (; done < count; ++done)
    if (from[done / 8] & 0x80 >> done % 8)
      row[(firstBit + done) / 8] |= static_cast<uint8_t>(0x80 >> (firstBit + done) % 8);
}

namespace {

/* Scales the samples of a row to 16 bits. Indexes are not scaled. */
void widenSamples(const Image& image, int y, std::vector<uint8_t>& bytes, std::vector<uint16_t>& out) {
  const uint8_t* row = image.row(y);
  const bool isIndexed = image.parts.space->family == ColorSpace::indexed;
  const int bits = image.bitsPerComponent(), count = static_cast<int>(out.size());
  if (bits == 16) {
    for (int i = 0; i < count; ++i) out[i] = static_cast<uint16_t>(row[2 * i] << 8 | row[2 * i + 1]);
    return;
  }
  unpackSamples(row, 0, count, bits, !isIndexed, bytes.data());
  // Multiplying by 257 repeats the byte, so 0x80 becomes 0x8080 and 255 becomes exactly 65535.
  for (int i = 0; i < count; ++i) out[i] = static_cast<uint16_t>(isIndexed ? bytes[i] : bytes[i] * 257);
}

/* The reverse of widenSamples, for an image of 8 or 16 bits or of indexes. The row must be all zeros. */
void narrowSamples(const std::vector<uint16_t>& samples, Image& image, int y) {
  uint8_t* row = image.row(y);
  const bool isIndexed = image.parts.space->family == ColorSpace::indexed;
  const int bits = image.bitsPerComponent(), count = static_cast<int>(samples.size());
  for (int i = 0; i < count; ++i) {
    if (bits == 16) {
      row[2 * i] = static_cast<uint8_t>(samples[i] >> 8);
      row[2 * i + 1] = static_cast<uint8_t>(samples[i]);
    } else if (!isIndexed) {
      // Rounds to the nearest byte and undoes the factor 257 exactly; 65535 gives 255, without
      // overflow.
      row[i] = static_cast<uint8_t>((samples[i] + 128) / 257);
    } else {
      row[i * bits / 8] |= static_cast<uint8_t>(samples[i] << (8 - bits - i * bits % 8));
    }
  }
}

}  // namespace

ImageRef Resample(const ImageRef& image, int width, int height, bool sixteenBits) {
  if (width < 1 || height < 1) return {};
  IntRect covered;
  ImageRequest request;
  // The scale lets a producer answer with a smaller image, so the sizes used below come from
  // `source` and not from `image`.
  request.scaleX = static_cast<double>(width) / image->width();
  request.scaleY = static_cast<double>(height) / image->height();
  if (sixteenBits) request.flags |= ImageRequest::sixteenBits;
  const ImageRef source = InstantiateImage(image, request, covered);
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
  std::vector<uint16_t> samples(bytes.size()), averages(static_cast<size_t>(width) * n);
  std::vector<uint64_t> sums(averages.size()), weights(width);
  for (int y = 0; y < height; ++y) {
    // Source rows are shared out by integer division: 3 rows over 2 give row 0, then rows 1 and 2.
    // When enlarging, a share could be empty, so it is raised to one row, which keeps the weights
    // above zero. Columns work the same way.
    const int top = static_cast<int>(int64_t{y} * source->height() / height);
    const int bottom = std::max(top + 1, static_cast<int>(int64_t{y + 1} * source->height() / height));
    std::fill(sums.begin(), sums.end(), 0);
    std::fill(weights.begin(), weights.end(), 0);
    /* Sum the source pixels under each result pixel. Palette indexes cannot be averaged, so an Indexed
     * image uses only the top left one. */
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
    // Adding half the weight rounds to nearest. An index has weight 1 and passes through
    // unchanged.
    for (int i = 0; i < width * n; ++i)
      averages[i] = static_cast<uint16_t>((sums[i] + weights[i / n] / 2) / weights[i / n]);
    narrowSamples(averages, *result, y);
  }
  return result;
}

}  // namespace tovk::graphics
