/* Decodes JPEG 2000 images, a tile at a time, at any resolution level.
 *
 * Levels run from 1 to GetMaxRes(), which is the full size; each lower level is half as wide and high. An
 * error raised by the source reaches the caller, and the decoder cannot be used afterwards. In a truncated
 * image, every tile whose data has begun can be decoded; the last one has less detail. */
#pragma once

#include <memory>
#include <span>

#include "platform/jpx/header.h"

namespace tovk::jpx {

inline constexpr int mostLevels = 33;             /* the limit of the JPEG 2000 standard */
inline constexpr int64_t mostTiles = 1 << 14;     /* the codec keeps some kilobytes for each tile */
inline constexpr int64_t mostTileParts = 1 << 16; /* limit on tiles times components */

struct Box {
  int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  int width() const { return x1 - x0; }
  int height() const { return y1 - y0; }
};

/* Which components of each pixel DecodeTile returns, and at what depth. */
struct SampleFormat {
  std::vector<int> components;
  int bits = 8;         /* 1, 2, 4, 8 or 16 */
  bool indexes = false; /* samples keep their values, instead of being scaled to `bits` */
};

class Decoder {
 public:
  /* Reads the header. Raises when it is invalid, or the image exceeds the limits. `length` is the size of the
   * file in bytes; 0 means all of `source`. */
  explicit Decoder(std::unique_ptr<Source> source, int64_t length = 0);
  ~Decoder();

  const Header& header() const { return header_; }
  const std::vector<int>& depths() const { return depths_; } /* bits per sample of each component */
  /* Whether the code stream uses the multiple component transform. */
  bool mixesComponents() const { return mixesComponents_; }
  int GetMaxRes() const { return levels_; }
  int tilesWide() const { return tilesWide_; }
  int tilesHigh() const { return tilesHigh_; }
  /* Tiles are numbered row by row, from 0. */
  int GetTileNum(int column, int row) const { return row * tilesWide_ + column; }
  /* The bounds of the image and of a tile, in pixels of `level`. */
  Box GetImageResolutionBoundingBox(int level) const;
  Box GetTileResolutionBoundingBox(int column, int row, int level) const;

  bool PalettePresent() const { return header_.palette.has_value(); }
  /* The components that hold colors, in the order of the colors. A palette's index counts as one. */
  const std::vector<int>& colorComponents() const { return colors_; }
  /* The component with the opacity of the whole image, and whether the colors are premultiplied by that
   * opacity. */
  std::optional<int> GetGlobalTransparencyChannelNum() const { return opacity_; }
  bool premultiplied() const { return premultiplied_; }

  /* Returns the samples of a tile, interleaved by pixel in rows of whole bytes. 16-bit samples are in
   * native byte order. */
  std::vector<uint8_t> DecodeTile(int column, int row, int level, const SampleFormat& format);
  /* Like the overload above. Samples are unscaled palette indexes if the file has a palette. */
  std::vector<uint8_t> DecodeTile(int column, int row, int level, int bits, std::span<const int> components) {
    return DecodeTile(column, row, level, {{components.begin(), components.end()}, bits, PalettePresent()});
  }

  /* Frees the codec with its decoded tile, which takes four bytes per sample. The next DecodeTile starts a
   * new codec. */
  void JP2KImageReleaseCodecData() noexcept;
  /* The size of the file in bytes. */
  int64_t length() const { return end_; }

 private:
  struct Stream;
  struct Codec;
  struct Completion;
  void InitDecoder();
  void GetGeometryParams();
  void findColors();
  std::unique_ptr<Completion> findCut() const;
  void complete();
  void decode(int tile, int level);

  const std::unique_ptr<Source> source_;
  int64_t end_ = 0; /* position of the end of the data in `source_` */
  Header header_;
  std::unique_ptr<Completion> completion_; /* bytes that complete truncated data; null when not needed */
  std::unique_ptr<Stream> stream_;
  std::unique_ptr<Codec> codec_;
  std::vector<int> depths_, colors_;
  std::vector<bool> signed_;
  std::optional<int> opacity_;
  bool premultiplied_ = false, mixesComponents_ = false;
  int levels_ = 1, tilesWide_ = 0, tilesHigh_ = 0;
  Box image_;
  /* The origin of the tile grid and the size of a tile, in pixels of the full size. */
  int tileX_ = 0, tileY_ = 0, tileWidth_ = 0, tileHeight_ = 0;
};

}  // namespace tovk::jpx
