/*
 * Sends images through the JPEG 2000 encoder and decoder and compares what comes out with what
 * went in. The sample pattern is computed from image coordinates, so the expected bytes of a tile
 * follow from its box alone; encode compresses such a pattern tile by tile, and source hands the
 * file to a decoder. Lossless images and those of few bits must come back equal, others within a
 * small bound per sample. Further tests cover headers and colors, the choice of sizes and tiles,
 * and data that is broken, cut off or fails while it is read.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "platform/color/built_in.h"
#include "platform/jpx/encoder.h"
#include "raises.h"
#include "support/files/error_codes.h"

using namespace tovk;
using namespace tovk::jpx;
using namespace std::literals;

namespace {

/* Something that is smooth here and rough there, as bytes of a tile. */
std::vector<uint8_t> samplesOf(const Box& box, int components, int bits) {
  std::vector<uint8_t> out;
  for (int y = box.y0; y < box.y1; ++y) {
    // Each row starts on a new byte: 37 samples of 1 bit take (37 + 7) / 8 = 5 bytes.
    std::vector<uint8_t> row((static_cast<size_t>(box.width()) * components * bits + 7) / 8);
    for (int x = box.x0; x < box.x1; ++x)
      for (int c = 0; c < components; ++c) {
        // Uses the place in the image, not in the tile, so neighboring tiles continue one pattern.
        // The mask lets the values wrap, which makes the rough parts.
        const int value = (x * 13 + y * 7 * (c + 1) + x * y) & ((1 << bits) - 1);
        const size_t at = static_cast<size_t>(x - box.x0) * components + c;
        // 16-bit samples have their low byte first. Smaller ones fill a byte from the top: of two
        // 4-bit samples the first is shifted by 4, the second by 0.
        if (bits == 16) {
          row[2 * at] = static_cast<uint8_t>(value);
          row[2 * at + 1] = static_cast<uint8_t>(value >> 8);
        } else
          row[at * bits / 8] |= static_cast<uint8_t>(value << (8 - bits - at * bits % 8));
      }
    out.insert(out.end(), row.begin(), row.end());
  }
  return out;
}

std::vector<uint8_t> encode(const EncoderOptions& options) {
  // CompressTile is not told which tile it gets, so the tiles must come row by row from the top
  // left, and all of them before EncodeImage.
  Encoder encoder(options);
  for (int row = 0; row < encoder.tilesHigh(); ++row)
    for (int column = 0; column < encoder.tilesWide(); ++column)
      encoder.CompressTile(
          samplesOf(encoder.GetTileBoundingBox(column, row), options.components, options.bits));
  return encoder.EncodeImage();
}

std::unique_ptr<Source> source(std::vector<uint8_t> data) {
  return std::make_unique<MemorySource>(std::move(data));
}

TEST(Jpx, ComesBackAsItWas) {
  // A tile of 0 leaves the size to the encoder. The others leave narrow remains: 70 by 33 in tiles
  // of 32 ends with a tile of 6 by 1.
  const struct {
    int components, bits, width, height, tile;
  } cases[] = {{1, 8, 50, 40, 0}, {3, 8, 70, 33, 32}, {4, 8, 20, 20, 0},
               {1, 1, 37, 9, 0},  {1, 4, 33, 5, 16},  {3, 16, 21, 17, 0}};
  for (const auto& c : cases) {
    EncoderOptions options;
    options.width = c.width;
    options.height = c.height;
    options.components = c.components;
    options.bits = c.bits;
    options.tileWidth = options.tileHeight = c.tile;
    options.lossless = true;
    Decoder decoder(source(encode(options)));
    EXPECT_EQ(decoder.depths(), std::vector<int>(c.components, c.bits));
    std::vector<int> all(c.components);
    std::iota(all.begin(), all.end(), 0);
    /* Last tiles first. */
    for (int row = decoder.tilesHigh(); row-- > 0;)
      for (int column = decoder.tilesWide(); column-- > 0;) {
        // At the highest resolution the box is in coordinates of the full image, which samplesOf
        // needs. Going backwards shows that a tile does not depend on those before it.
        const Box box = decoder.GetTileResolutionBoundingBox(column, row, decoder.GetMaxRes());
        EXPECT_EQ(decoder.DecodeTile(column, row, decoder.GetMaxRes(), c.bits, all),
                  samplesOf(box, c.components, c.bits))
            << c.components << " of " << c.bits << " bits, tile " << column << ", " << row;
      }
  }
}

TEST(Jpx, KeepsFewBitsAndPaletteIndexes) {
  for (int bits : {1, 2, 4, 8}) {
    EncoderOptions options;
    options.width = options.height = 40;
    options.bits = bits;
    // The samples are now indexes into the palette. Lossless coding is not asked for, yet they
    // must come back exactly, since an index that is off by one means another color; the decoder
    // returns the indexes and not the 7 they stand for.
    if (bits == 8) options.header.palette = Palette{256, {8}, {std::vector<uint16_t>(256, 7)}};
    Decoder decoder(source(encode(options)));
    EXPECT_EQ(decoder.DecodeTile(0, 0, decoder.GetMaxRes(), bits, std::vector{0}),
              samplesOf({0, 0, 40, 40}, 1, bits));
  }
}

/* Each sample is the least or the greatest: the hardest picture to compress. */
TEST(Jpx, KeepsDitheredSamples) {
  // The default seed gives the same picture in each run.
  std::minstd_rand random;
  for (int bits : {1, 2, 4}) {
    EncoderOptions options;
    options.width = options.height = 200;
    options.bits = bits;
    options.components = 3;
    // A row of 600 samples fills whole bytes at each of these depths, 75 at 1 bit, so no padding
    // is needed.
    std::vector<uint8_t> samples(static_cast<size_t>(200 * 200 * 3 * bits / 8));
    const unsigned greatest = (1u << bits) - 1;
    // About one sample in four is set to the greatest value, the others stay 0.
    for (uint8_t& byte : samples)
      for (int shift = 0; shift < 8; shift += bits)
        if (random() % 4 == 0) byte |= static_cast<uint8_t>(greatest << shift);
    Encoder encoder(options);
    encoder.CompressTile(samples);
    Decoder decoder(source(encoder.EncodeImage()));
    EXPECT_TRUE(decoder.DecodeTile(0, 0, decoder.GetMaxRes(), bits, std::vector{0, 1, 2}) == samples) << bits;
  }
}

TEST(Jpx, LossyFlatTilesKeepTheirColor) {
  for (int quality : {100, 50})
    for (uint8_t color : {8, 67, 98, 159, 248}) {
      EncoderOptions options;
      options.width = options.height = 256;
      options.components = 3;
      options.quality = quality;
      Encoder encoder(options);
      // A flat tile has no detail to hide an error in: a wrong average would shift the whole area,
      // so only 1 is allowed, even at quality 50.
      encoder.CompressTile(std::vector<uint8_t>(256 * 256 * 3, color));
      Decoder decoder(source(encoder.EncodeImage()));
      for (const uint8_t found : decoder.DecodeTile(0, 0, decoder.GetMaxRes(), 8, std::vector{0, 1, 2}))
        ASSERT_NEAR(found, color, 1) << quality;
    }
}

/* Strips are too thin to be halved often. */
TEST(Jpx, LossyThinGradientsStaySmooth) {
  for (int height : {1, 3, 9}) {
    EncoderOptions options;
    options.width = 256;
    options.height = height;
    options.quality = 20;
    std::vector<uint8_t> samples(static_cast<size_t>(256 * height));
    // The width is 256, so each row climbs from 0 to 255, one step per column.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<uint8_t>(i % 256);
    Encoder encoder(options);
    encoder.CompressTile(samples);
    Decoder decoder(source(encoder.EncodeImage()));
    const std::vector<uint8_t> found = decoder.DecodeTile(0, 0, decoder.GetMaxRes(), 8, std::vector{0});
    for (size_t i = 0; i < found.size(); ++i) ASSERT_NEAR(found[i], samples[i], 8) << height;
  }
}

TEST(Jpx, GivesSmallerPicturesAndOtherDepths) {
  EncoderOptions options;
  options.width = 100;
  options.height = 61;
  options.quality = 90;
  Decoder decoder(source(encode(options)));
  // Each resolution below 6 halves the sides and rounds up: at 4, 100 becomes 25 and 61 becomes
  // 31, then 16.
  ASSERT_EQ(decoder.GetMaxRes(), 6);
  const Box small = decoder.GetImageResolutionBoundingBox(4);
  EXPECT_EQ(small.width(), 25);
  EXPECT_EQ(small.height(), 16);
  const int first[] = {0};
  EXPECT_EQ(decoder.DecodeTile(0, 0, 4, 8, first).size(), 25u * 16);
  EXPECT_EQ(decoder.DecodeTile(0, 0, 6, 8, first).size(), 100u * 61); /* and back to full size */
  // At resolution 1 the picture is 4 by 2, and four samples of 1 bit share one byte per row.
  EXPECT_EQ(decoder.DecodeTile(0, 0, 1, 1, first).size(), 2u * 1);
  // Resolution 0 is no smaller than 1, so the useful sizes begin at 1.
  EXPECT_EQ(decoder.GetImageResolutionBoundingBox(0).width(),
            decoder.GetImageResolutionBoundingBox(1).width());
}

TEST(Jpx, KeepsWhatTheFileSays) {
  EncoderOptions options;
  options.width = options.height = 8;
  options.lossless = true;
  Header& header = options.header;
  ColorSpec icc;
  icc.method = ColorMethod::restrictedIcc;
  icc.precedence = 1;
  icc.icc = {1, 2, 3};
  ColorSpec lab;
  lab.space = labSpace;
  lab.precedence = 3;
  lab.lab = {100, 0, 170, 128, 200, 96, 0x00443635};
  // Copied for its precedence of 3; the Lab parameters have no place in an sRGB entry.
  ColorSpec other = lab;
  other.space = sRgbSpace;
  other.lab.reset();
  header.colors = {icc, lab, other};
  // More than 256 entries and a column of 12 bits, since 4000 does not fit into a byte.
  header.palette = Palette{300, {8, 12}, {std::vector<uint16_t>(300, 7), std::vector<uint16_t>(300, 4000)}};
  header.resolution = {11811.0, 2834.65};

  const Decoder decoder(source(encode(options)));
  const Header& read = decoder.header();
  ASSERT_EQ(read.colors.size(), 3u);
  EXPECT_EQ(read.colors[0].icc, icc.icc);
  EXPECT_EQ(read.colors[1].lab, lab.lab);
  // Compares addresses, so an equal entry elsewhere would not do. 3 beats 1, and of equal
  // precedences the earlier entry wins.
  EXPECT_EQ(read.bestColor(), &read.colors[1]); /* the first of two */
  ASSERT_TRUE(read.palette);
  EXPECT_EQ(read.palette->columns, header.palette->columns);
  EXPECT_EQ(decoder.colorComponents(), std::vector<int>{0});
  // The resolution comes back only approximately, hence the tolerances.
  EXPECT_NEAR((*read.resolution)[0], 11811, 1);
  EXPECT_NEAR((*read.resolution)[1], 2834.65, 0.2);
}

TEST(Jpx, CompletesColors) {
  // An enumerated entry gets a space other than sRGB, so that the last case can tell a space that
  // was kept from one that was added.
  auto specOf = [](ColorMethod method, std::vector<uint8_t> icc = {}) {
    ColorSpec spec;
    spec.method = method;
    spec.icc = std::move(icc);
    spec.space = method == ColorMethod::enumerated ? rommRgbSpace : 0;
    return spec;
  };
  const std::vector<uint8_t> simple = color::Profile::sRgb()->data(),
                             tables = color::Profile::press()->data();
  using Methods = std::vector<ColorMethod>;
  const struct {
    const char* what;
    std::vector<ColorSpec> given;
    int channels;
    Methods methods;
    uint32_t firstSpace;
  } cases[] = {
      {"nothing", {}, 3, {ColorMethod::enumerated}, sRgbSpace},
      {"nothing for four", {}, 4, {ColorMethod::enumerated}, cmykSpace},
      {"a simple profile",
       {specOf(ColorMethod::anyIcc, simple)},
       3,
       {ColorMethod::enumerated, ColorMethod::restrictedIcc},
       sRgbSpace},
      {"one with tables", {specOf(ColorMethod::anyIcc, tables)}, 4, {ColorMethod::anyIcc}, 0},
      {"RGB with tables",
       {specOf(ColorMethod::anyIcc, color::builtInByDescription("e-sRGB")->data())},
       3,
       {ColorMethod::enumerated, ColorMethod::restrictedIcc, ColorMethod::anyIcc},
       sRgbSpace},
      {"a space and a profile",
       {specOf(ColorMethod::enumerated), specOf(ColorMethod::anyIcc, simple)},
       3,
       {ColorMethod::enumerated, ColorMethod::restrictedIcc},
       rommRgbSpace},
  };
  for (const auto& test : cases) {
    std::vector<ColorSpec> colors = test.given;
    completeColors(colors, test.channels);
    Methods methods;
    for (const ColorSpec& spec : colors) methods.push_back(spec.method);
    EXPECT_EQ(methods, test.methods) << test.what;
    EXPECT_EQ(colors[0].space, test.firstSpace) << test.what;
    // The last entry has the highest precedence, so bestColor would choose it: readers that know
    // more get the more exact description.
    EXPECT_EQ(colors.back().precedence, static_cast<int>(colors.size())) << test.what;
  }
  std::vector<ColorSpec> unreadable = {specOf(ColorMethod::anyIcc, {1, 2, 3})};
  EXPECT_RAISE(err::badParameter, completeColors(unreadable, 3));
}

TEST(Jpx, MakesItsSmallestSizeAsWanted) {
  const struct {
    // The longer side is halved until it is no greater than wanted: 999 needs one halving to 500,
    // 125 needs three. For 1, seven halvings leave 8 by 2, and one more would take the height
    // below a pixel. 0 leaves the choice to the encoder.
    int wanted, levels, width;
  } cases[] = {{0, 6, 32}, {1000, 1, 1000}, {999, 2, 500}, {125, 4, 125}, {1, 8, 8}}; /* 200 pixels high */
  for (const auto& test : cases) {
    EncoderOptions options;
    options.width = 1000;
    options.height = 200;
    options.smallestSize = test.wanted;
    const Decoder decoder(source(encode(options)));
    EXPECT_EQ(decoder.GetMaxRes(), test.levels) << test.wanted;
    EXPECT_EQ(decoder.GetImageResolutionBoundingBox(1).width(), test.width) << test.wanted;
  }
}

/* The last tile is narrow, and begins at an odd place when it is made smaller. */
TEST(Jpx, LossyTilesMayHaveAnySize) {
  const struct {
    // 201 in tiles of 100 leaves a last tile of one column that starts at 200; three halvings
    // bring this start to 25, an odd place.
    int width, height, tile, levels;
  } cases[] = {
      {201, 50, 100, 4}, {50, 601, 300, 4}, {102, 102, 101, 1}, {1024, 8, 1000, 4}, {129, 129, 64, 6}};
  for (const auto& test : cases) {
    EncoderOptions options;
    options.width = test.width;
    options.height = test.height;
    options.tileWidth = options.tileHeight = test.tile;
    Decoder decoder(source(encode(options)));
    EXPECT_EQ(decoder.GetMaxRes(), test.levels) << test.tile;
    // Only the last tile is checked, as it is the one with the odd shape.
    const int column = decoder.tilesWide() - 1, row = decoder.tilesHigh() - 1;
    const Box box = decoder.GetTileResolutionBoundingBox(column, row, test.levels);
    const std::vector<uint8_t> wanted = samplesOf(box, 1, 8),
                               found = decoder.DecodeTile(column, row, test.levels, 8, std::vector{0});
    // The sizes must agree before the loop reads both by the same index.
    ASSERT_EQ(found.size(), wanted.size());
    for (size_t i = 0; i < found.size(); ++i) ASSERT_NEAR(found[i], wanted[i], 8) << test.tile;
  }
}

TEST(Jpx, CutsLargeImagesIntoTiles) {
  const struct {
    // Width and height are chosen separately: 4800 by 0 gives 2 columns and still 5 rows. A tile
    // of 9600, the whole image, is treated as if no size were given.
    int side, tileWidth, tileHeight, wide, high;
  } cases[] = {{9600, 0, 0, 5, 5}, {9600, 4800, 0, 2, 5}, {9600, 9600, 9600, 5, 5}, {3000, 0, 0, 1, 1}};
  for (const auto& test : cases) {
    EncoderOptions options;
    options.width = options.height = test.side;
    options.components = 3;
    options.tileWidth = test.tileWidth;
    options.tileHeight = test.tileHeight;
    const Encoder encoder(options);
    EXPECT_EQ(encoder.tilesWide(), test.wide);
    EXPECT_EQ(encoder.tilesHigh(), test.high);
  }
  /* More tiles than the decoder accepts. */
  EncoderOptions options;
  options.width = options.height = 4000;
  // 200 by 200 makes 40,000 tiles. The constructor raises, before samples are prepared.
  options.tileWidth = options.tileHeight = 20;
  EXPECT_RAISE(err::tooComplex, Encoder{options});
}

TEST(Jpx, FindsColorsAndOpacity) {
  EncoderOptions options;
  options.width = options.height = 8;
  options.components = 4;
  // Each entry holds a component, its kind and the color it belongs to. Colors 1, 2 and 3 are in
  // the components 2, 3 and 1, the order expected below.
  options.header.channels = {{0, Channel::premultipliedOpacity, 0},
                             {1, Channel::color, 3},
                             {2, Channel::color, 1},
                             {3, Channel::color, 2}};
  const Decoder decoder(source(encode(options)));
  EXPECT_EQ(decoder.colorComponents(), (std::vector<int>{2, 3, 1}));
  EXPECT_EQ(decoder.GetGlobalTransparencyChannelNum(), 0);
  EXPECT_TRUE(decoder.premultiplied());
}

TEST(Jpx, AComponentIsOneColor) {
  EncoderOptions options;
  options.width = options.height = 8;
  options.components = 1;
  // 60,000 entries say the same of component 0; it must be listed once and not once per entry.
  options.header.channels.assign(60000, {0, Channel::color, 1});
  const Decoder decoder(source(encode(options)));
  EXPECT_EQ(decoder.colorComponents(), std::vector<int>{0});
}

TEST(Jpx, RefusesWhatIsBroken) {
  EncoderOptions options;
  options.width = 60;
  options.height = 60;
  options.components = 3;
  const std::vector<uint8_t> sound = encode(options);
  EXPECT_RAISE(err::badParameter, Decoder(source({})));
  EXPECT_RAISE(err::badParameter, Decoder(source(std::vector<uint8_t>(1000, 9))));
  EXPECT_RAISE(err::badParameter, Decoder(source({sound.begin(), sound.begin() + 100})));
  /* Bytes that flip anywhere end in an error or in a picture. */
  std::mt19937 random(3);
  const int all[] = {0, 1, 2};
  // Odd rounds change three of the first 250 bytes, where the headers are; even rounds change
  // bytes anywhere. The fixed seed makes a crash repeatable.
  for (int i = 0; i < 300; ++i) {
    std::vector<uint8_t> broken = sound;
    for (int k = 0; k < 3; ++k)
      broken[random() % (i % 2 ? 250 : broken.size())] = static_cast<uint8_t>(random());
    ignoreErrors([&] {
      Decoder decoder(source(broken));
      // The list asks for components 0 to 2, so there must be three. The limit on the width keeps
      // a damaged size from asking for an enormous picture.
      if (decoder.depths().size() == 3 &&
          decoder.GetImageResolutionBoundingBox(decoder.GetMaxRes()).width() < 5000)
        decoder.DecodeTile(0, 0, 3, 8, all);
    });
  }
}

/* Each palette of these has 261,120 values, and needs none in the file. */
TEST(Jpx, ReadsOnePalette) {
  EncoderOptions options;
  options.width = options.height = 8;
  std::vector<uint8_t> file = encode(options), boxes;
  // Writes the length in four bytes, highest first, and then the type with the contents. The
  // length counts its own four bytes.
  auto box = [&](uint32_t length, std::string_view rest) {
    for (int shift = 24; shift >= 0; shift -= 8) boxes.push_back(static_cast<uint8_t>(length >> shift));
    boxes.insert(boxes.end(), rest.begin(), rest.end());
  };
  constexpr uint32_t count = 200000;
  box(8 + 11 * count, "jp2h");
  // 4 bytes of length, 4 of type and 3 of contents make 11: the contents declare 1024 entries (4,
  // 0) and 255 columns (FF), but no values. The sv suffix is needed because the literal contains a
  // zero byte.
  for (uint32_t i = 0; i < count; ++i) box(11, "pclr\4\0\xFF"sv);
  // The signature box takes 12 bytes and the file type box 20, so the new header box comes before
  // the one the encoder wrote.
  constexpr ptrdiff_t behindFileType = 32;
  file.insert(file.begin() + behindFileType, boxes.begin(), boxes.end());
  const Decoder decoder(source(file));
  // Building all 200,000 palettes would mean some 52 billion values.
  EXPECT_EQ(decoder.header().palette->entries, 1024);
}

/* Half of the data holds everything but the finest detail. */
TEST(Jpx, MakesTheBestOfWhatWasCutOff) {
  EncoderOptions options;
  options.width = 120;
  options.height = 90;
  options.lossless = true;
  auto half = [](const std::vector<uint8_t>& data) {
    return source({data.begin(), data.begin() + static_cast<ptrdiff_t>(data.size() / 2)});
  };
  const int first[] = {0};

  Encoder encoder(options);
  std::vector<uint8_t> samples(120 * 90);
  // Column plus row plus 0 to 4 of roughness: at most 119 + 89 + 4 = 212, so no value wraps.
  for (int i = 0; i < 120 * 90; ++i) samples[i] = static_cast<uint8_t>(i % 120 + i / 120 + i * 7 % 5);
  encoder.CompressTile(samples);
  const std::vector<uint8_t> data = encoder.EncodeImage();
  Decoder whole(source(data)), cut(half(data));
  const int full = whole.GetMaxRes();
  // The finest detail comes last in the data, so one resolution lower the cut file must decode
  // exactly like the whole one.
  EXPECT_EQ(cut.DecodeTile(0, 0, full - 1, 8, first), whole.DecodeTile(0, 0, full - 1, 8, first));
  const std::vector<uint8_t> rough = cut.DecodeTile(0, 0, full, 8, first);
  ASSERT_EQ(rough.size(), samples.size());
  for (size_t i = 0; i < samples.size(); ++i) ASSERT_NEAR(rough[i], samples[i], 12);

  // Four tiles now. The first lies complete within the half and must be exact; the last has no
  // data at all and raises instead of giving an empty picture.
  options.tileWidth = options.tileHeight = 64;
  Decoder tiles(half(encode(options)));
  EXPECT_EQ(tiles.DecodeTile(0, 0, full, 8, first),
            samplesOf(tiles.GetTileResolutionBoundingBox(0, 0, full), 1, 8));
  EXPECT_RAISE(err::badParameter, tiles.DecodeTile(1, 1, full, 8, first));
}

/* A document that is still arriving raises while it is read. */
TEST(Jpx, PassesErrorsOfTheSourceOn) {
  struct Arriving : MemorySource {
    using MemorySource::MemorySource;
    size_t read(int64_t position, void* buffer, size_t count) override {
      // Reads that reach byte 700 or beyond fail. The code must arrive unchanged, not as
      // badParameter, so that a caller can tell waiting from damage.
      require(position + static_cast<int64_t>(count) < 700, err::bytesNotReady);
      return MemorySource::read(position, buffer, count);
    }
  };
  EncoderOptions options;
  options.width = options.height = 200;
  const std::vector<uint8_t> sound = encode(options);
  EXPECT_RAISE(err::bytesNotReady,
               Decoder(std::make_unique<Arriving>(sound)).DecodeTile(0, 0, 6, 8, std::array{0}));
}

/* One failed read must not pass for the end of the data, nor for a wrong guess where a truncated packet ends.
 */
TEST(Jpx, AFailedReadChangesNoPicture) {
  struct Flaky : MemorySource {
    Flaky(std::vector<uint8_t> data, int reads) : MemorySource(std::move(data)), readsLeft(reads) {}
    size_t read(int64_t position, void* buffer, size_t count) override {
      // Exactly one read fails: the one that finds the counter at 0. It then goes below 0 and
      // later reads succeed; starting at -1, none fails.
      require(readsLeft-- != 0, err::fileIO);
      return MemorySource::read(position, buffer, count);
    }
    int readsLeft;
  };
  EncoderOptions options;
  options.width = options.height = 60;
  std::vector<uint8_t> cut = encode(options);
  cut.resize(cut.size() / 2);
  const auto decode = [&](int reads) {
    return Decoder(std::make_unique<Flaky>(cut, reads)).DecodeTile(0, 0, 6, 8, std::array{0});
  };
  const std::vector<uint8_t> right = decode(-1);
  int reads = 0;
  // Lets the first read fail, then the second, and so on, until a decode gets by without an error.
  for (BXErrorCode code = err::fileIO; code != 0; ++reads) {
    // Starts as the right picture, so a decode that raises leaves it equal; only one that swallows
    // the failure and returns something else is caught.
    std::vector<uint8_t> samples = right;
    code = attempt([&] { samples = decode(reads); });
    EXPECT_EQ(samples, right) << reads;
    EXPECT_TRUE(code == 0 || code == err::fileIO) << reads;
  }
  // Guards against a loop that ended early because a failure was swallowed without changing the
  // picture.
  EXPECT_GT(reads, 20);
}

}  // namespace
