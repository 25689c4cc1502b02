/*
 * Turns an image's stored samples into rows that can be written to the printer. ImageSource
 * fetches packed rows one by one and counts them in its grid, so the grid's height is final only
 * once next() has returned null. ColorTransformReader builds on it: each row is unpacked to bytes,
 * mapped through decode tables, then converted, expanded from the palette or handed on as it is.
 * Unpacked, decoded and converted rows lie in the reader's own buffers, which the next call
 * overwrites. The color key function drains an ImageSource of its own into a one-bit stencil.
 */
#include "printing/port/images/sample_rows.h"
#include "printing/port/color/device_space.h"

#include <algorithm>

namespace tovk {
namespace {

using graphics::Interval;
using graphics::Matrix;
using Space = graphics::ColorSpace;

constexpr int rowsBetweenCancelChecks = 256;

// The 256-entry tables below are filled up to this index, so they need at most 8 bits per
// component.
int highestSample(const graphics::Image& image) { return (1 << image.bitsPerComponent()) - 1; }

/* Maps a sample from 0 to `highest` onto the range `decode`. */
double LinearInterpolate(Interval decode, int sample, int highest) {
  // A reversed range works too: with decode 1 to 0 and 4-bit samples, sample 5 gives 1 - 5/15 =
  // 0.667.
  return decode.low + (static_cast<double>(decode.high) - decode.low) * sample / highest;
}

/* Returns the Decode ranges of an image that has none of its own. An alpha component comes first. */
std::vector<Interval> DefaultSourceDecode(const graphics::Image& image) {
  const Space& space = *image.parts.space;
  // This range maps each sample to itself, so an undecoded sample is already the palette index.
  if (space.family == Space::indexed) return {{0, static_cast<float>(highestSample(image))}};
  std::vector<Interval> ranges = DefaultDecodeRanges(space);
  if (space.HasAlpha()) ranges.insert(ranges.begin(), Interval{0, 1});
  return ranges;
}

graphics::ImageRequest requestFor(const PDPSPrintPortImpl& port, const PlacedImage& placed) {
  constexpr double oversampling = 2, pointsPerInch = 72;
  if (port.job.params.decodedJPEG2000) return {};
  const Matrix toPage = placed.toUser * port.state().matrix;
  // The scales are samples wanted per image pixel. At 600 dpi this factor is 2 * 600 / 72 = 16.67,
  // so a pixel 0.03 points wide gives scaleX 0.5. Taking lengths with hypot keeps the result
  // independent of rotation.
  const double dotsPerPoint = oversampling * port.job.params.rasterResolution / pointsPerInch;
  return {.flags = 0,
          .scaleX = std::hypot(toPage.a, toPage.b) * dotsPerPoint,
          .scaleY = std::hypot(toPage.c, toPage.d) * dotsPerPoint};
}

/* Returns a table from raw sample to decoded value. The value is a palette index for an Indexed image;
 * otherwise 0 to 255 spans the component's range. */
std::array<uint8_t, 256> decodeTable(const graphics::Image& image, int component) {
  const Space& space = *image.parts.space;
  const bool isIndex = space.family == Space::indexed;
  // `component` counts color components only, while the Decode ranges start with alpha if there is
  // one, hence the offset.
  const Interval decode = decodeOf(image)[static_cast<size_t>(component + space.HasAlpha())];
  const Interval range = isIndex ? Interval{0, 255} : space.GetRange(component);
  // Capping at the last palette entry keeps expandIndexes inside the palette: with 16 entries, a
  // decoded value of 200 becomes 15.
  const int most = isIndex ? space.entries - 1 : 255;
  std::array<uint8_t, 256> table = {};
  // For 4-bit gray with default decode, sample 5 gives 5/15 * 255 + 0.5 = 85.5, stored as 85.
  // Entries above the highest sample stay 0.
  for (int sample = 0; sample <= highestSample(image); ++sample) {
    const double part =
        (LinearInterpolate(decode, sample, highestSample(image)) - range.low) / (range.high - range.low);
    table[static_cast<size_t>(sample)] =
        static_cast<uint8_t>(std::clamp(saturate<int>(part * 255 + 0.5), 0, most));
  }
  return table;
}

// Fails for images with fewer than 8 bits, because their unused upper entries are 0.
bool changesNothing(const std::array<uint8_t, 256>& table) {
  for (size_t i = 0; i < table.size(); ++i)
    if (table[i] != i) return false;
  return true;
}

}  // namespace

SampleGrid gridOf(const PlacedImage& placed) {
  const graphics::IntRect& box = placed.image->parts.bounds;
  // The translation puts sample (0, 0) at the corner of the image's bounds, which need not be the
  // origin.
  return {box.width(), box.height(), Matrix{1, 0, 0, 1, 1.0 * box.x0, 1.0 * box.y0} * placed.toUser,
          (placed.flags & graphics::Port::imageInterpolated) != 0};
}

std::vector<Interval> DefaultDecodeRanges(const Space& space) {
  std::vector<Interval> ranges;
  for (int c = 0; c < space.NumColorComponents(); ++c) ranges.push_back(space.GetRange(c));
  return ranges;
}

std::vector<Interval> decodeOf(const graphics::Image& image) {
  // A Decode array of the wrong length is ignored as a whole, so callers can index the result by
  // component.
  const bool hasDecode = std::ssize(image.parts.decode) == image.parts.space->NumComponents();
  return hasDecode ? image.parts.decode : DefaultSourceDecode(image);
}

ImageSource::ImageSource(PDPSPrintPortImpl& port, const PlacedImage& placed)
    : port_(port), placed_(placed), rows_(placed.image, requestFor(port, placed)), grid_(gridOf(placed)) {
  if (const graphics::ImageRef& source = rows_.source()) {
    // The source may have other dimensions than the placed image. If 1000 pixels are read as 500
    // samples, each sample is scaled by 2 to cover the same area. This must precede the changes to
    // width and height below, which it reads.
    grid_.toUser = Matrix{1.0 * grid_.width / source->width(), 0, 0, 1.0 * grid_.height / source->height()} *
                   grid_.toUser;
    grid_.width = source->width();
  }
  // From here on the height counts the rows delivered, so a truncated image gets a grid that
  // matches its data.
  grid_.height = 0;
}

const uint8_t* ImageSource::next() {
  const graphics::ImageRef& source = rows_.source();
  if (!source || grid_.height == source->height()) return nullptr;
  const uint8_t* row = nullptr;
  const BXErrorCode error = attempt([&] { row = rows_.row(source->parts.bounds.y0 + grid_.height); });
  // Only tooComplex is tolerated: the row stays null, which ends the image for the caller. Any
  // other error is raised.
  require(error == 0 || error == err::tooComplex, error);
  if (error) port_.job.pageFailure = err::drawingFailed;
  // A null row is not counted, because the increment runs only after the test of `row`.
  if (row && ++grid_.height % rowsBetweenCancelChecks == 0) port_.checkCancel();
  return row;
}

const uint8_t* ImageSource::nextUnpacked() {
  const uint8_t* row = next();
  if (!row || image().bitsPerComponent() == 8) return row;
  const int count = width() * image().components();
  unpacked_.resize(static_cast<size_t>(count));
  // Samples keep their raw values, 0 to 15 for 4 bits, since the decode tables and color key
  // ranges are applied to raw samples.
  graphics::unpackSamples(row, 0, count, image().bitsPerComponent(), false, unpacked_.data());
  return unpacked_.data();
}

ColorTransformReader::ColorTransformReader(PDPSPrintPortImpl& port, const PlacedImage& placed,
                                           graphics::ColorSpaceRef to)
    : samples_(port, placed), from_(placed.image->parts.space), to_(std::move(to)) {
  for (int c = 0; c < from_->NumColorComponents(); ++c) tables_.push_back(decodeTable(*placed.image, c));
  // Images with alpha keep even identity tables, because DecodeRow drops the alpha samples only
  // when it has tables.
  if (!from_->HasAlpha() && std::all_of(tables_.begin(), tables_.end(), changesNothing)) tables_.clear();
  const bool isOwnSpace = to_ == from_ || (from_->family == Space::indexed && to_ == from_->base);
  if (!isOwnSpace) converter_.emplace(from_, graphics::Inks{to_, {}}, port.colorOptions());
  // next() also takes this size as the length of a row that it returns unconverted.
  pixels_.resize(static_cast<size_t>(width()) * static_cast<size_t>(to_->NumColorComponents()));
}

/* Applies the decode tables to a row, and drops each pixel's leading alpha sample if there is one. */
const uint8_t* ColorTransformReader::DecodeRow(const uint8_t* samples) {
  if (tables_.empty()) return samples;
  decoded_.resize(static_cast<size_t>(width()) * tables_.size());
  for (uint8_t *out = decoded_.data(), *end = out + decoded_.size(); out != end;) {
    samples += from_->HasAlpha();
    for (const ByteTable& table : tables_) *out++ = table[*samples++];
  }
  return decoded_.data();
}

// Needs indexes that have been through DecodeRow, whose tables limit them to existing entries.
void ColorTransformReader::expandIndexes(const uint8_t* indexes) {
  const int components = to_->NumColorComponents();
  uint8_t* out = pixels_.data();
  for (int x = 0; x < width(); ++x)
    out = std::copy_n(from_->table.data() + indexes[x] * from_->bytesPerEntry, components, out);
}

std::span<const uint8_t> ColorTransformReader::next() {
  const uint8_t* samples = samples_.nextUnpacked();
  if (!samples) return {};
  const uint8_t* bytes = DecodeRow(samples);
  // The converter is tested first because an Indexed image bound for another space has one too,
  // and it takes the palette indexes directly.
  if (converter_)
    converter_->ConvertColors(bytes, pixels_.data(), width());
  else if (from_->family == Space::indexed)
    expandIndexes(bytes);
  else
    return {bytes, pixels_.size()};
  return pixels_;
}

std::optional<PlacedImage> ColorTransGenMaskReader(PDPSPrintPortImpl& port, const PlacedImage& placed) {
  ImageSource rows(port, placed);
  const auto& key = placed.image->parts.colorKey;
  const size_t rowBytes = (static_cast<size_t>(rows.width()) + 7) / 8;
  Vector<uint8_t> bits;
  while (const uint8_t* pixel = rows.nextUnpacked()) {
    // The number of rows is unknown until reading ends, so the bitmap grows row by row. `row` is
    // taken after the resize, which may move the storage.
    bits.resize(bits.size() + rowBytes);
    uint8_t* row = &bits[bits.size() - rowBytes];
    for (int x = 0; x < rows.width(); ++x, pixel += placed.image->components()) {
      size_t c = 0;
      while (c < key.size() && pixel[c] >= key[c].first && pixel[c] <= key[c].second) ++c;
      // The scan stops at the first component outside its key range, so the pixel is painted
      // unless all of them match. With a key of 10 to 20, a sample of 15 leaves the bit 0 and 25
      // sets it; for x = 10 that is bit 0x20 of byte 1.
      if (c < key.size()) row[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
    }
  }
  if (bits.empty()) return std::nullopt;
  const graphics::ImageRef stencil = QELNewImage({.space = newDeviceSpace(Space::gray),
                                                  .bounds = {0, 0, rows.width(), rows.grid().height},
                                                  .bitsPerPixel = 1});
  require(static_cast<bool>(stencil), err::outOfMemory);
  for (int y = 0; y < stencil->height(); ++y)
    std::copy_n(&bits[static_cast<size_t>(y) * rowBytes], rowBytes, stencil->row(y));
  // The stencil's bounds start at (0, 0), so it takes the grid's matrix, which already includes
  // the offset and scale of the original image.
  return PlacedImage{stencil, rows.grid().toUser, graphics::Port::imageIsStencil};
}

std::array<bool, 256> paintingSamples(const graphics::Image& mask) {
  const Interval opacity = decodeOf(mask)[0];
  std::array<bool, 256> paints = {};
  // With 8 bits and default decode, 127 gives 0.498 and does not paint, while 128 does. A decode
  // of 1 to 0 reverses this.
  for (int sample = 0; sample <= highestSample(mask); ++sample)
    paints[static_cast<size_t>(sample)] = LinearInterpolate(opacity, sample, highestSample(mask)) >= 0.5;
  return paints;
}

}  // namespace tovk
