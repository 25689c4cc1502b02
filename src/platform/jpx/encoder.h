/* Writes JPEG 2000 images, tile by tile. */
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "platform/jpx/decoder.h"

namespace tovk::jpx {

struct EncoderOptions {
  int width = 0, height = 0, components = 1, bits = 8; /* `bits`: 1 to 16 per sample */
  int tileWidth = 0, tileHeight = 0;                   /* 0: one tile, unless the image is large */
  bool lossless = false;
  int quality = 100;           /* 1 to 100, when lossy */
  double bitsPerPixel = 0;     /* if above 0, a target rate that replaces `quality` */
  bool mixesComponents = true; /* use the multiple component transform, if there are three components */
  int levels = 6;              /* resolution levels: the full image, and copies of half the size each */
  /* If above 0, `levels` is ignored, and the image is halved until no side exceeds this many pixels. */
  int smallestSize = 0;
  Header header; /* colors, palette, channels and pixel density */
};

class Encoder {
 public:
  explicit Encoder(const EncoderOptions& given);
  ~Encoder();

  int tilesWide() const { return tilesWide_; }
  int tilesHigh() const { return tilesHigh_; }
  Box GetTileBoundingBox(int column, int row) const;

  /* Tiles must be passed in order, row by row, with samples laid out as Decoder::DecodeTile returns them. */
  void CompressTile(std::span<const uint8_t> samples);
  /* Returns the whole file. Call it after the last tile. */
  std::vector<uint8_t> EncodeImage();

 private:
  struct Codec;
  void InitEncoder();

  const EncoderOptions options_;
  int tilesWide_, tilesHigh_;
  int next_ = 0; /* the number of the tile that is to be compressed next */
  std::unique_ptr<Codec> codec_;
};

}  // namespace tovk::jpx
