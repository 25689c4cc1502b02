/*
 * Reads rows of packed image samples and delivers them as bytes per component, or as surface inks.
 * The constructor reduces the Decode array to lookup tables, and `read` then unpacks a run of
 * pixels, applies the color key, the tables and the matte in that order, and leaves conversion to
 * `convert`. Scratch buffers are kept between calls, so one reader cannot serve two threads at
 * once.
 */
#include "platform/graphics/paints/sample_reader.h"

#include <cstring>

namespace tovk::graphics {
namespace {

// The buffer grows but does not shrink, so it may hold stale bytes from an earlier row; callers
// overwrite what they use.
uint8_t* withRoom(std::vector<uint8_t>& buffer, size_t size) {
  if (buffer.size() < size) buffer.resize(size);
  return buffer.data();
}

// NaN fails the comparison and gives 0; 254.7 gives 255, and so does 300.
uint8_t nearestByte(float value) {
  return value > 0 ? static_cast<uint8_t>(std::min(value + 0.5f, 255.0f)) : 0;
}

}  // namespace

SampleReader::SampleReader(const Image& image, const ShaderTarget& target)
    : parts_(image.parts),
      components_(parts_.space->NumColorComponents()),
      stored_(image.components()),
      bits_(image.bitsPerComponent()),
      isIndexed_(parts_.space->family == ColorSpace::indexed),
      converter_(parts_.space, target.inks, target.options) {
  if (!parts_.decode.empty()) makeDecodeTables();
}

void SampleReader::makeDecodeTables() {
  const int leading = stored_ - components_;
  /* The Decode array may lack a pair for the leading opacity component. `withoutPair` is then 1. */
  const int withoutPair = std::ssize(parts_.decode) >= stored_ ? 0 : leading;
  // The largest sample that reaches the table: palette indexes are not stretched, so a 4-bit index
  // ends at 15, while other samples span 0..255.
  const float highest = isIndexed_ ? static_cast<float>((1 << std::min(bits_, 8)) - 1) : 255;
  bool plain = true;
  inverts_ = true;
  decode_.resize(size_t{256} * stored_);
  for (int c = 0; c < stored_; ++c) {
    const Interval range = c < leading  ? Interval{0, 1}
                           : isIndexed_ ? Interval{0, 255}
                                        : parts_.space->GetRange(c - leading);
    const Interval pair = c < withoutPair ? range : parts_.decode[c - withoutPair];
    // For a range of 0..1 and the pair [1 0], start is 255 and step is -1, so 10 becomes 245 and
    // `inverts_` stays true.
    const float toByte = 255 / (range.high - range.low);
    const float start = (pair.low - range.low) * toByte, step = (pair.high - pair.low) / highest * toByte;
    for (int v = 0; v < 256; ++v) {
      const uint8_t byte = nearestByte(start + static_cast<float>(v) * step);
      decode_[c * 256 + v] = byte;
      plain &= byte == v;
      inverts_ &= byte == 255 - v;
    }
  }
  // An empty table lets `read` skip decoding and `readColors` take its shortcut.
  if (plain) decode_.clear();
}

void SampleReader::decode(uint8_t* samples, int count) const {
  const size_t size = static_cast<size_t>(count) * stored_, step = stored_;
  if (inverts_) {
    for (size_t i = 0; i < size; ++i) samples[i] = static_cast<uint8_t>(~samples[i]);
    return;
  }
  for (size_t c = 0; c < step; ++c) {
    const uint8_t* table = &decode_[c * 256];
    for (size_t i = c; i < size; i += step) samples[i] = table[samples[i]];
  }
}

/* Applies color key masking. Samples of fewer than eight bits were stretched to 0..255 when they were
 * unpacked, so the key's raw values are multiplied by the same factor. */
void SampleReader::keyOut(const uint8_t* samples, uint8_t* alpha, int count) const {
  // For 4 bits the factor is 255 / 15 = 17, so a key of 3..5 matches bytes 51..85.
  const int factor = isIndexed_ || bits_ >= 8 ? 1 : 255 / ((1 << bits_) - 1);
  samples += stored_ - components_;
  for (int i = 0; i < count; ++i, samples += stored_) {
    bool within = true;
    for (int c = 0; c < components_; ++c)
      within &=
          samples[c] >= parts_.colorKey[c].first * factor && samples[c] <= parts_.colorKey[c].second * factor;
    if (within) alpha[i] = 0;
  }
}

/* Separates opacity from color, and undoes the preblending with the matte color. */
void SampleReader::removeMatte(const uint8_t* pixels, uint8_t* samples, uint8_t* alpha, int count) const {
  const bool hasMatte = !parts_.matte.empty();
  float matte[mostComponents] = {};
  for (int c = 0; hasMatte && c < components_; ++c) {
    const Interval range = parts_.space->GetRange(c);
    matte[c] = (parts_.matte[c] - range.low) / (range.high - range.low) * 255;
  }
  for (int i = 0; i < count; ++i) {
    const uint8_t opacity = *pixels++;
    // The minimum preserves a 0 that the color key has already written.
    alpha[i] = std::min(alpha[i], opacity);
    // Opacity 0 would divide by zero, and 255 would change nothing. With a matte of 0, a stored 40
    // at opacity 102 becomes 40 * 255 / 102 = 100.
    const bool mixed = hasMatte && opacity != 0 && opacity != 255;
    for (int c = 0; c < components_; ++c, ++pixels)
      *samples++ = mixed ? nearestByte(matte[c] + (*pixels - matte[c]) * 255 / opacity) : *pixels;
  }
}

void SampleReader::read(const uint8_t* row, int x, int count, uint8_t* samples, uint8_t* alpha) {
  const bool hasOpacity = stored_ > components_;
  uint8_t* pixels = hasOpacity ? withRoom(pixels_, static_cast<size_t>(count) * stored_) : samples;
  unpackSamples(row, (x - parts_.bounds.x0) * stored_, count * stored_, bits_, !isIndexed_, pixels);
  if (alpha) std::memset(alpha, 255, count);
  // The key must be tested before decoding, because it is given in raw sample values.
  if (!parts_.colorKey.empty()) keyOut(pixels, alpha, count);
  if (!decode_.empty()) decode(pixels, count);
  if (hasOpacity) removeMatte(pixels, samples, alpha, count);
}

void SampleReader::readColors(const uint8_t* row, int x, int count, uint8_t* colors, uint8_t* alpha) {
  // Plain 8-bit rows are converted in place, without unpacking or copying.
  if (bits_ == 8 && decode_.empty() && !transparent()) {
    if (alpha) std::memset(alpha, 255, count);
    return convert(row + static_cast<size_t>(x - parts_.bounds.x0) * stored_, colors, count);
  }
  // This buffer is separate from `pixels_`, which `read` fills at the same time when opacity is
  // stored with the colors.
  uint8_t* samples = withRoom(samples_, static_cast<size_t>(count) * components_);
  read(row, x, count, samples, alpha);
  convert(samples, colors, count);
}

}  // namespace tovk::graphics
