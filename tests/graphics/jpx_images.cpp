/*
 * Encodes small JPEG 2000 pictures, puts them into image objects and checks what comes out. A
 * JPXPicture describes a picture of two halves; encode() packs its samples into a file, and
 * jpxImage() wraps this as an image whose dictionary may add to the file or contradict it. The
 * tests draw such pages and probe both halves, or read rows straight from the image to see which
 * resolution and tiles were decoded.
 */
#include <gtest/gtest.h>

#include "filters/image_filters.h"
#include "image_page.h"
#include "platform/graphics/image_rows.h"
#include "platform/jpx/encoder.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// `left` and `right` must have the same length, since the number of components is taken from
// `left` alone.
struct JPXPicture {
  int bits;
  std::vector<int> left, right; /* the samples of a pixel in each half */
  uint32_t space;
  std::optional<jpx::Palette> palette = {};
  std::vector<jpx::Channel> channels = {};
  std::optional<jpx::ColorSpec> preferred = {}; /* a color specification before that of `space` */
};

/* 160 by 120 pixels in tiles of 50, whose rows do not end with a byte at 1, 2 or 4 bits. */
std::string encode(const JPXPicture& picture) {
  // Lossless, so that samples that are indices into a palette come back exactly. The tiles form a
  // grid of 4 by 3, with smaller ones at the right and at the bottom.
  jpx::EncoderOptions options{.width = 160,
                              .height = 120,
                              .components = static_cast<int>(picture.left.size()),
                              .bits = picture.bits,
                              .tileWidth = 51,
                              .tileHeight = 51,
                              .lossless = true,
                              .levels = 3};
  options.header = {
      .colors = {{.space = picture.space}}, .palette = picture.palette, .channels = picture.channels};
  // Put in front, so that a reader meets it before the specification it can use.
  if (picture.preferred) options.header.colors.insert(options.header.colors.begin(), *picture.preferred);
  Vector<uint8_t> coded;
  const IOStm encoder = JPEG2000EncodeFilterNew(BXVectorWriteStmNew(coded), true, options);
  uint32_t pending = 0;
  int pendingBits = 0;
  for (int i = 0; i < 160 * 120; ++i)
    for (const int sample : i % 160 < 80 ? picture.left : picture.right) {
      // Packs the samples without gaps, highest bit first. Two samples of 4 bits, 1 and 1, leave
      // as the byte 0x11; one of 16 bits, 999, leaves as 0x03 and 0xE7. Bits already written stay
      // in `pending`, but the cast cuts them off. A row of 160 pixels fills whole bytes at each
      // depth used here, so it needs no padding.
      pending = pending << picture.bits | sample;
      for (pendingBits += picture.bits; pendingBits >= 8; pendingBits -= 8)
        encoder->PutByte(static_cast<uint8_t>(pending >> (pendingBits - 8)));
    }
  encoder->Finish();
  return {coded.begin(), coded.end()};
}

std::string jpxImage(const std::string& entries, const JPXPicture& picture) {
  return imageOf("/Width 160/Height 120/Filter/JPXDecode" + entries, encode(picture));
}

/* Red at index 1, blue at the last one. */
jpx::Palette paletteOf(int entries, int depth) {
  jpx::Palette palette{entries, {depth, depth, depth}, std::vector(3, std::vector<uint16_t>(entries))};
  // The largest value of the depth: 255 at 8 bits, 65535 at 16.
  palette.columns[0][1] = palette.columns[2].back() = static_cast<uint16_t>((1 << depth) - 1);
  return palette;
}

/* The same, half opaque at index 1 and transparent at the last one. */
jpx::Palette paletteWithOpacity() {
  jpx::Palette palette = paletteOf(16, 8);
  palette.depths.push_back(8);
  // The new column starts as 16 zeros, so the last index stays transparent without being set.
  palette.columns.emplace_back(16)[1] = 128;
  return palette;
}

std::vector<jpx::Channel> withOpacity(jpx::Channel::Type type) {
  // The colors belong to the components 1 to 3 of the space; 0 ties the opacity to the whole
  // image.
  return {
      {0, jpx::Channel::color, 1}, {1, jpx::Channel::color, 2}, {2, jpx::Channel::color, 3}, {3, type, 0}};
}

TEST(JPXImages, TakeTheirColorsFromDataOrDictionary) {
  using namespace jpx;
  const JPXPicture redAndBlue{8, {255, 0, 0}, {0, 0, 255}, sRgbSpace};
  // Some of the values: in `sYCC` the last sample, 170, is 42 above the middle, so red is 128 +
  // 1.402 x 42 = 187 (0xBB) and green 128 - .714 x 42 = 98 (0x62). Index 999 lies beyond the 300
  // entries and takes the last one, blue. With the dictionary's Decode the red sample is turned
  // round, so red becomes black and blue becomes 0xFF00FF.
  const struct {
    const char* name;
    std::string entries;
    JPXPicture picture;
    uint32_t left, right;
    std::vector<BXErrorCode> faults = {};
  } cases[] = {
      {"sRGB; Decode does not count", "/Decode[1 0 1 0 1 0]", redAndBlue, red, blue},
      {"the dictionary's space and Decode", "/ColorSpace/DeviceRGB/Decode[1 0 0 1 0 1]", redAndBlue, black,
       0xFF00FF},
      {"16 bits", "", {16, {65535, 0, 0}, {0, 0, 65535}, sRgbSpace}, red, blue},
      {"16 bits in a given space",
       "/ColorSpace/DeviceGray",
       {16, {0x80FF}, {0x2000}, graySpace},
       0x808080,
       0x202020},
      {"1 bit", "", {1, {0}, {1}, graySpace}, black, white},
      {"stencil", "/ImageMask true", {1, {1}, {0}, graySpace}, white, black},
      {"sYCC", "", {8, {128, 128, 170}, {200, 128, 128}, sYccSpace}, 0xBB6280, 0xC8C8C8},
      {"Lab", "", {8, {137, 128, 96}, {255, 128, 96}, labSpace}, 0x808080, white},
      {"palette", "", {4, {1}, {15}, sRgbSpace, paletteOf(16, 8)}, red, blue},
      {"deep palette", "", {8, {1}, {15}, sRgbSpace, paletteOf(16, 16)}, red, blue},
      {"large palette, an index beyond it", "", {16, {1}, {999}, sRgbSpace, paletteOf(300, 8)}, red, blue},
      {"palette in a given space",
       "/ColorSpace/DeviceRGB",
       {4, {1}, {15}, sRgbSpace, paletteOf(16, 8)},
       red,
       blue},
      {"Indexed",
       "/ColorSpace[/Indexed/DeviceRGB 2<000000FF00000000FF>]",
       {8, {1}, {2}, graySpace},
       red,
       blue},
      {"opacity",
       "/SMaskInData 1",
       {8, {255, 0, 0, 128}, {0, 0, 255, 0}, sRgbSpace, {}, withOpacity(Channel::opacity)},
       0xFF7F7F,
       white},
      {"opacity in the palette",
       "/SMaskInData 1",
       {4, {1}, {15}, sRgbSpace, paletteWithOpacity(), withOpacity(Channel::opacity)},
       0xFF7F7F,
       white},
      {"the same, not asked for or declared", "", {4, {1}, {15}, sRgbSpace, paletteWithOpacity()}, red, blue},
      {"opacity that is not asked for", "", {8, {255, 0, 0, 128}, {0, 0, 255, 0}, sRgbSpace}, red, blue},
      {"premultiplied",
       "/SMaskInData 2",
       {8, {128, 0, 0, 128}, {0, 0, 255, 255}, sRgbSpace, {}, withOpacity(Channel::premultipliedOpacity)},
       0xFF7F7F,
       blue},
      {"no opacity channel", "/SMaskInData 1", redAndBlue, red, blue, {err::badImage}},
      {"YCC on one channel, which becomes gray", "", {8, {0}, {255}, sYccSpace}, black, white},
      {"a vendor's colors before sRGB",
       "",
       {8, {255, 0, 0}, {0, 0, 255}, sRgbSpace, {}, {}, ColorSpec{ColorMethod::vendor, 9}},
       red,
       blue},
      {"an unknown space alone", "", {8, {255, 0, 0}, {0, 0, 255}, 0}, red, blue},
      {"too few channels for the space",
       "/ColorSpace/DeviceCMYK",
       redAndBlue,
       red,
       blue,
       {err::badColorSpace}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    ImagePage page({jpxImage(test.entries, test.picture)});
    page.draw();
    EXPECT_EQ(page.faults, test.faults);
    // The two points are near opposite corners, in the first and the last tile.
    page.expectNear(2, 1, test.left, 4);
    page.expectNear(17, 18, test.right, 4);
  }
}

TEST(JPXImages, HaveColorKeysOfTheirOwnDepth) {
  for (const int bits : {9, 12, 16}) {
    jpx::Encoder encoder({.width = 2, .height = 1, .bits = bits, .lossless = true, .levels = 1});
    // The 8-bit value 0x20 at the depth of the file: 64 at 9 bits, 512 at 12. The other sample is
    // four times as large, about half of the range, thus 0x80.
    const int key = 0x20 << (bits - 8);
    const uint16_t samples[] = {static_cast<uint16_t>(key), static_cast<uint16_t>(4 * key)};
    uint8_t bytes[sizeof samples];
    // The samples are handed over as two bytes each, in the byte order of the machine.
    std::memcpy(bytes, samples, sizeof samples);
    encoder.CompressTile(bytes);
    const std::vector<uint8_t> file = encoder.EncodeImage();
    const std::string entries = "/Width 2/Height 1/Filter/JPXDecode/ColorSpace/DeviceGray/Mask[" +
                                std::to_string(key) + " " + std::to_string(key + 1) + "]";
    ImagePage page({imageOf(entries, {file.begin(), file.end()})});
    page.draw();
    page.expectNear(2, 1, white);
    page.expectNear(17, 18, 0x808080);
  }
}

TEST(JPXImages, DecodeOnlyTheLevelAndTilesThatAreSeen) {
  const ObjectsDoc doc({jpxImage("", {8, {50}, {200}, jpx::graySpace})});
  const Resource<ImageXObject> image(doc.object());
  // The region lies within a single tile, columns 102 to 152 and rows 51 to 101. For scales of .4
  // and .3 the half size is enough, so the bounds are 80 by 60.
  qel::ImageRows rows(image->image,
                      {.flags = 0, .region = {110, 60, 150, 100}, .scaleX = 0.4, .scaleY = 0.3});
  ASSERT_EQ(rows.source()->parts.bounds, (qel::IntRect{0, 0, 80, 60}));
  // In half size the region covers rows 30 to 49. Rows 10 and 55 belong to other tiles and are
  // missing. Row 40 is there, with its sample at column 70 and zero at column 10, whose tile was
  // not decoded.
  EXPECT_EQ(rows.row(10), nullptr);
  EXPECT_EQ(rows.row(40)[70], 200);
  EXPECT_EQ(rows.row(40)[10], 0);
  EXPECT_EQ(rows.row(55), nullptr);

  /* A later request for the full size shares the open data with the one that is still under way. */
  qel::ImageRows full(image->image, {});
  ASSERT_EQ(full.source()->parts.bounds, (qel::IntRect{0, 0, 160, 120}));
  EXPECT_EQ(full.row(0)[79], 50);
  // Ending the first reader must not close the data under the second, which still has to read its
  // last row.
  rows.finish();
  EXPECT_EQ(full.row(119)[80], 200);
}

}  // namespace
}  // namespace tovk
