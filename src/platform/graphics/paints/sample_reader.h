/* Turns image samples into colors: unpacks them, and applies the decode ranges, color key and matte. */
#pragma once

#include "platform/graphics/paints/paint.h"

namespace tovk::graphics {

class SampleReader {
 public:
  /* The image must outlive the reader. */
  SampleReader(const Image& image, const ShaderTarget& target);

  bool transparent() const { return !parts_.colorKey.empty() || stored_ > components_; }
  /* Whether samples may be averaged before their colors are converted. */
  bool averagesSamples() const { return !isIndexed_ && !transparent(); }
  int components() const { return components_; }

  /* Reads `count` pixels of `row`, starting at the image's column `x`. `samples` receives one byte per
   * component: a palette index, or 0..255 spanning the component's range. `alpha` receives the opacities,
   * and may be null unless `transparent()` is true. */
  void read(const uint8_t* row, int x, int count, uint8_t* samples, uint8_t* alpha);
  /* Converts the output of `read` to the inks of the surface. */
  void convert(const uint8_t* samples, uint8_t* colors, int count) const {
    converter_.ConvertColors(samples, colors, count);
  }
  /* Calls `read`, then `convert`. */
  void readColors(const uint8_t* row, int x, int count, uint8_t* colors, uint8_t* alpha);

 private:
  void makeDecodeTables();
  void decode(uint8_t* samples, int count) const;
  void keyOut(const uint8_t* samples, uint8_t* alpha, int count) const;
  void removeMatte(const uint8_t* pixels, uint8_t* samples, uint8_t* alpha, int count) const;

  const Image::Parts& parts_;
  const int components_; /* color components per pixel */
  const int stored_;     /* components per pixel including the opacity, which comes first */
  const int bits_;
  const bool isIndexed_;
  const Converter converter_;
  std::vector<uint8_t> decode_; /* 256 bytes for each stored component; empty when samples stay as they are */
  bool inverts_ = false;        /* every table in `decode_` maps v to 255 - v */
  std::vector<uint8_t> pixels_, samples_;
};

}  // namespace tovk::graphics
