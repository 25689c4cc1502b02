/* JBIG2 against the test sequences of ITU-T T.88, Annex H, and through its own encoder. */
#include <gtest/gtest.h>

#include <algorithm>

#include "filters/codecs/jbig2/decoder.h"
#include "hex.h"

using namespace tovk;

namespace {

TEST(JBIG2, ArithmeticCoderOnTheTestSequence) {
  /* H.2: one context for all bits */
  const Bytes bits = unhex("00020051000000C003 52872AAAAAAAAA82C02000FCD79EF6BF7FED904F46A3BF");
  const Bytes coded = unhex("84C73BFCE1A1430402 20000041 0DBB86F4317FFF88FF37471ADB6ADFFFAC");
  uint8_t context = 0;
  Bytes written;
  JBIG2MqEncoder encoder(written);
  for (uint8_t byte : bits)
    for (int i = 7; i >= 0; --i) encoder.encode(context, byte >> i & 1);
  encoder.finish();
  EXPECT_EQ(hex(written), hex(coded));

  context = 0;
  JBIG2MqDecoder decoder(coded);
  Bytes read;
  for (size_t i = 0; i < bits.size(); ++i) {
    int byte = 0;
    for (int bit = 0; bit < 8; ++bit) byte = byte << 1 | decoder.decode(context);
    read.push_back(static_cast<uint8_t>(byte));
  }
  EXPECT_EQ(hex(read), hex(bits));
  EXPECT_FALSE(decoder.exhausted());
}

TEST(JBIG2, IntegersOfAllSizes) {
  const std::optional<int32_t> values[] = {0,     3,       4,         -4,         19,          20,
                                           83,    -84,     339,       340,        4435,        4436,
                                           -4436, 1000000, INT32_MAX, -INT32_MAX, std::nullopt};
  Bytes data;
  JBIG2MqEncoder encoder(data);
  JBIG2IntContexts contexts(0), sameContexts(0);
  for (auto& value : values) JBIG2IntEncode(encoder, contexts, IADW, value);
  encoder.finish();
  JBIG2MqDecoder decoder(data);
  for (auto& value : values) EXPECT_EQ(JBIG2IntDecode(decoder, sameContexts, IADW), value);
}

/* The bitmap as lines of text. */
String draw(const JBIG2Bitmap& bitmap) {
  String text;
  for (uint32_t y = 0; y < bitmap.height; ++y, text += '\n')
    for (uint32_t x = 0; x < bitmap.width; ++x) text += JBIG2BitmapGetPixel(bitmap, y, x) ? '#' : '.';
  return text;
}

const char text[] =
    ".####....####...####....####....####.\n"
    "#....#.......#..#...#.......#..#....#\n"
    "#........#####..#...#...#####..#.....\n"
    "#.......#....#..#...#..#....#..#.....\n"
    "#....#..#....#..####...#....#..#....#\n"
    ".####....#####..#.......#####...####.\n"
    "................#....................\n"
    "................#....................\n";

/* H.1: the first page in Huffman and fax coding, the second the same in arithmetic coding, the third with
 * refined symbols. */
TEST(JBIG2, DecodesThePagesOfTheStandard) {
  JBIG2Budget budget;
  String pages[3];
  for (int page = 0; page < 3; ++page) {
    JBIG2Image image = JBIG2DecodeToBitmap({}, readFile("annex-h-" + std::to_string(page + 1) + ".jb2"));
    EXPECT_EQ(image.error, JBIG2Error::none) << page;
    ASSERT_TRUE(image.bitmap);
    int64_t x = page == 2 ? 0 : 4, y = page == 2 ? 0 : 1;
    EXPECT_EQ(draw(JBIG2BitmapExtract(budget, *image.bitmap, x, y, 37, 8)), text) << page;
    pages[page] = draw(*image.bitmap);
  }
  EXPECT_EQ(pages[0], pages[1]);
  EXPECT_EQ(std::ranges::count(pages[0], '#'), 1027);
}

}  // namespace
