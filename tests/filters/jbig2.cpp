/* JBIG2 against the test sequences of ITU-T T.88, Annex H, and through its own encoder. */
#include <gtest/gtest.h>

#include <algorithm>

#include "filters/codecs/jbig2/decoder.h"
#include "filters/codecs/jbig2/encoder.h"
#include "filters/codecs/jbig2/optimizer.h"
#include "hex.h"

using namespace tovk;

namespace {

TEST(JBIG2, ArithmeticCoderOnTheTestSequence) {
  /* H.2: one context for all bits */
  const Bytes bits = unhex("00020051000000C003 52872AAAAAAAAA82C02000FCD79EF6BF7FED904F46A3BF");
  const Bytes coded = unhex("84C73BFCE1A1430402 20000041 0DBB86F4317FFF88FF37471ADB6ADFFFAC");
  // The coder adapts this state with each bit, so both directions must start from the same value
  // and see the bits in the same order, highest bit first.
  uint8_t context = 0;
  Bytes written;
  JBIG2MqEncoder encoder(written);
  for (uint8_t byte : bits)
    for (int i = 7; i >= 0; --i) encoder.encode(context, byte >> i & 1);
  encoder.finish();
  EXPECT_EQ(hex(written), hex(coded));

  // Decoding starts afresh; the state left by the encoder would make the decoder's estimates
  // differ from the first bit on.
  context = 0;
  JBIG2MqDecoder decoder(coded);
  Bytes read;
  for (size_t i = 0; i < bits.size(); ++i) {
    int byte = 0;
    for (int bit = 0; bit < 8; ++bit) byte = byte << 1 | decoder.decode(context);
    read.push_back(static_cast<uint8_t>(byte));
  }
  EXPECT_EQ(hex(read), hex(bits));
  // Taking exactly the 256 bits that were coded must not count as running past the end.
  EXPECT_FALSE(decoder.exhausted());
}

TEST(JBIG2, IntegersOfAllSizes) {
  // The values sit on both sides of the limits where the code changes its length: 4 to 19 is an
  // offset of 4 bits, 20 to 83 one of 6, 84 to 339 one of 8. The empty value is the out-of-band
  // mark, which must come back as such and not as a number.
  const std::optional<int32_t> values[] = {0,     3,       4,         -4,         19,          20,
                                           83,    -84,     339,       340,        4435,        4436,
                                           -4436, 1000000, INT32_MAX, -INT32_MAX, std::nullopt};
  Bytes data;
  JBIG2MqEncoder encoder(data);
  // All values share the contexts of one integer kind, so each depends on those before it. The
  // decoder gets a fresh set and must read in the same order.
  JBIG2IntContexts contexts(0), sameContexts(0);
  for (auto& value : values) JBIG2IntEncode(encoder, contexts, IADW, value);
  encoder.finish();
  JBIG2MqDecoder decoder(data);
  for (auto& value : values) EXPECT_EQ(JBIG2IntDecode(decoder, sameContexts, IADW), value);
}

/* The bitmap as lines of text. */
String draw(const JBIG2Bitmap& bitmap) {
  // Each row takes width + 1 characters with its line break; other tests count on that to find a
  // pixel in the text.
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
    // The bitmap is dereferenced below, so the test has to stop here without one.
    ASSERT_TRUE(image.bitmap);
    // The word stands at (4, 1) on the first two pages and at the corner of the third.
    int64_t x = page == 2 ? 0 : 4, y = page == 2 ? 0 : 1;
    EXPECT_EQ(draw(JBIG2BitmapExtract(budget, *image.bitmap, x, y, 37, 8)), text) << page;
    pages[page] = draw(*image.bitmap);
  }
  EXPECT_EQ(pages[0], pages[1]);
  // The cut above covers only the word. This count, with the equality of the two pages, also
  // watches over the rest of them.
  EXPECT_EQ(std::ranges::count(pages[0], '#'), 1027);
}

/* A picture, and a part of it that is 201 pixels wide. */
JBIG2Bitmap testBitmap() {
  Bytes file = readFile("fax.pbm");
  JBIG2Budget budget;
  JBIG2Bitmap bitmap = JBIG2BitmapCreate(budget, 201, 90);
  // The pixels are the last bytes of the file, so counting back from the end skips the header
  // without parsing it. This works because the bitmap packs its rows just as the file does.
  std::copy(file.end() - static_cast<ptrdiff_t>(bitmap.bytes.size()), file.end(), bitmap.bytes.begin());
  return bitmap;
}

TEST(JBIG2, DecodesWhatItEncodes) {
  // The same entry point has to accept both forms, bare segments and a file with a header; the
  // header must be written before the page.
  for (bool inFile : {false, true}) {
    Bytes data;
    if (inFile) JBIG2EncoderWriteFileHeader(data);
    JBIG2EncoderEncodePage(data, testBitmap(), inFile, false);
    JBIG2Image image = JBIG2DecodeToBitmap({}, data);
    EXPECT_EQ(image.error, JBIG2Error::none);
    EXPECT_EQ(draw(*image.bitmap), draw(testBitmap()));
  }
}

TEST(JBIG2, BitmapsAreCombinedWhereverTheyMeet) {
  JBIG2Budget budget;
  const JBIG2Bitmap page = testBitmap(), stamp = JBIG2BitmapExtract(budget, page, 20, 10, 29, 13);
  // The number doubles as the operator and as the index into results below, so the order of that
  // array has to match the operators' values.
  for (uint8_t how = 0; how < 5; ++how)
    for (auto [x, y] :
         {std::pair(0, 0), {-1, -3}, {-13, 5}, {-28, 80}, {17, 33}, {190, -12}, {-29, 0}, {201, 4}}) {
      // The positions cover partial overlap at the edges and none at all. At (-28, 80) only the
      // stamp's last column and its first 10 rows meet the page; at (-29, 0) and (201, 4) the page
      // must stay unchanged.
      JBIG2Bitmap result = page;
      JBIG2BitmapCompose(result, stamp, x, y, JBIG2Operator{how});
      String expected = draw(page);
      for (int row = 0; row < 13; ++row)
        for (int column = 0; column < 29; ++column) {
          const int atX = x + column, atY = y + row;
          if (atX < 0 || atX >= 201 || atY < 0 || atY >= 90) continue;
          const bool a = JBIG2BitmapGetPixel(page, atY, atX), b = JBIG2BitmapGetPixel(stamp, row, column);
          const bool results[] = {a || b, a && b, a != b, a == b, b};
          // 202 is the row of 201 pixels and its line break.
          expected[static_cast<size_t>(atY * 202 + atX)] = results[how] ? '#' : '.';
        }
      EXPECT_EQ(draw(result), expected) << int{how} << ' ' << x << ' ' << y;
    }
}

TEST(JBIG2, HalftonesAreCodedShorter) {
  /* Dots 7 pixels apart, in rows that are shifted, and larger from left to right. */
  JBIG2Budget budget;
  JBIG2Bitmap dots = JBIG2BitmapCreate(budget, 400, 300);
  for (uint32_t y = 0; y < dots.height; ++y)
    for (uint32_t x = 0; x < dots.width; ++x) {
      // Distances from the centre of a 7 by 7 cell, from -3 to 3. Each row of cells is shifted by
      // 3 pixels against the one above.
      const int dx = static_cast<int>((x + y / 7 * 3) % 7) - 3, dy = static_cast<int>(y % 7) - 3;
      // The square of the radius grows as x / 25: at x = 0 nothing is set, from 1 on the centre,
      // from 26 on its four neighbours. Cell corners have 18 * 25 = 450, beyond the width, and
      // stay white.
      if ((dx * dx + dy * dy) * 25 < static_cast<int>(x)) JBIG2BitmapSetPixel(dots, y, x);
    }
  size_t sizes[2];
  for (bool halftones : {false, true}) {
    Bytes data;
    JBIG2EncoderEncodePage(data, dots, false, halftones);
    // The saving below counts only if the image comes back exactly in both modes.
    EXPECT_EQ(draw(*JBIG2DecodeToBitmap({}, data).bitmap), draw(dots));
    sizes[halftones] = data.size();
  }
  EXPECT_LT(sizes[1], sizes[0] * 3 / 4);
}

TEST(JBIG2, ACutStreamGivesItsRowsAndSaysSo) {
  Bytes data;
  JBIG2EncoderEncodePage(data, testBitmap(), false, false);
  String whole = draw(testBitmap());
  for (size_t length : {data.size() - 20, data.size() / 2}) {
    JBIG2Image image = JBIG2DecodeToBitmap({}, std::span(data).first(length));
    EXPECT_EQ(image.error, JBIG2Error::damaged);
    ASSERT_TRUE(image.bitmap);
    String part = draw(*image.bitmap);
    // The length of the common beginning, in characters of the drawing; more than a fifth has to
    // be right even when half of the data is gone.
    size_t same = static_cast<size_t>(std::ranges::mismatch(part, whole).in1 - part.begin());
    EXPECT_GT(same, whole.size() / 5);
    EXPECT_EQ(part.substr(part.size() - 202), String(201, '.') + '\n'); /* and no noise after them */
  }
}

/* Two symbols that a text region uses, and one that none does. */
TEST(JBIG2, SharedDictionaries) {
  JBIG2Budget budget;
  JBIG2Bitmap all = testBitmap();
  Vector<JBIG2Symbol> symbols;
  // Neighbouring pieces 12 pixels wide and 21, 18 and 15 high. The different heights make a
  // mixed-up symbol visible.
  for (int i = 0; i < 3; ++i)
    symbols.push_back(
        makeSymbol(JBIG2BitmapExtract(budget, all, 5 + 12 * i, 8, 12, static_cast<uint32_t>(21 - 3 * i))));
  Bytes globals, data;
  for (uint32_t number : {6, 7}) /* the first of them is for nobody */
    JBIG2WriteSegment(globals, number, JBIG2Segment::symbolDictionary, {}, 0,
                      JBIG2SymbolDictEncode(symbols, 3));

  const uint32_t dictionary[] = {7};
  // Both begin with width 24, just enough for two symbols side by side, and height 21, that of the
  // tallest symbol.
  Bytes page = unhex("00000018 00000015 00000000 00000000 01 0000"),
        text = unhex("00000018 00000015 00000000 00000000 00");
  text.insert(text.end(), {0x00, 0x10, 0, 0, 0, 2}); /* arithmetic, corner at the top left, two symbols */
  JBIG2MqEncoder encoder(text);
  // Three symbols need codes of 2 bits.
  JBIG2IntContexts integers(2);
  auto symbol = [&](uint32_t id) {
    // The bits sent so far, behind a leading 1, choose the context for the next one. Symbol 2
    // sends 1 in context 1 and then 0 in context 3; symbol 0 uses contexts 1 and 2.
    for (uint32_t path = 1, i = 2; i-- > 0;) {
      encoder.encode(integers.symbols[path], id >> i & 1);
      path = path << 1 | (id >> i & 1);
    }
  };
  JBIG2IntEncode(encoder, integers, IADT, 0);
  JBIG2IntEncode(encoder, integers, IADT, 0);
  JBIG2IntEncode(encoder, integers, IAFS, 0);
  symbol(0);
  // After a symbol the position is on its last column, here 11, so a distance of 1 puts the next
  // one at 12, as in the expected bitmap.
  JBIG2IntEncode(encoder, integers, IADS, 1);
  symbol(2);
  // The out-of-band value ends the strip.
  JBIG2IntEncode(encoder, integers, IADS, std::nullopt);
  encoder.finish();
  JBIG2WriteSegment(data, 8, JBIG2Segment::pageInformation, {}, 1, page);
  JBIG2WriteSegment(data, 9, JBIG2Segment::textRegion | 2, dictionary, 1, text);

  JBIG2Image image = JBIG2DecodeToBitmap(globals, data);
  EXPECT_EQ(image.error, JBIG2Error::none);
  JBIG2Bitmap expected = JBIG2BitmapCreate(budget, 24, 21);
  JBIG2BitmapCompose(expected, *symbols[0], 0, 0, JBIG2Operator::or_);
  JBIG2BitmapCompose(expected, *symbols[2], 12, 0, JBIG2Operator::or_);
  EXPECT_EQ(draw(*image.bitmap), draw(expected));

  JBIG2UsedSymbols used;
  JBIG2Segments segments = JBIG2DecoderParse(globals);
  EXPECT_TRUE(JBIG2MarkUsedSymbols(segments, data, used));
  // One flag for each symbol of segment 7: the text names 0 and 2.
  EXPECT_EQ(used[7], (Vector<bool>{true, false, true}));

  EXPECT_EQ(JBIG2DecodeToBitmap({}, data).error, JBIG2Error::missingReference);

  /* Without the symbol that nothing uses, the image stays as it is. */
  const Vector<uint8_t> images[] = {data};
  // The segment that nobody refers to goes as a whole, and symbol 1 goes from the other. The page
  // data is not rewritten, so its 2-bit codes 0 and 2 must still find the same shapes in the new
  // dictionary.
  std::optional<Bytes> shorter = JBIG2OptOptimizeGroup(globals, images);
  ASSERT_TRUE(shorter);
  EXPECT_EQ(JBIG2DecoderParse(*shorter).list.size(), 1u);
  EXPECT_LT(shorter->size(), globals.size() / 2);
  EXPECT_EQ(draw(*JBIG2DecodeToBitmap(*shorter, data).bitmap), draw(expected));
  // The second image brings dictionaries of its own under the same numbers, and the group is then
  // left as it is.
  const Vector<uint8_t> withOwn[] = {data, globals};
  EXPECT_FALSE(JBIG2OptOptimizeGroup(globals, withOwn));
  /* Flags are kept by segment number, which must therefore name one dictionary. */
  JBIG2WriteSegment(globals, 7, JBIG2Segment::symbolDictionary, {}, 0, JBIG2SymbolDictEncode(symbols, 3));
  EXPECT_FALSE(JBIG2OptOptimizeGroup(globals, images));
}

TEST(JBIG2, SegmentsAndContextsCountAgainstTheBudget) {
  Bytes many;
  // The segments are empty, so it is their number alone that has to stop the parser, before half
  // of them are listed.
  for (uint32_t number = 0; number < 1000000; ++number)
    JBIG2WriteSegment(many, number, JBIG2Segment::extension, {}, 1, {});
  const JBIG2Segments parsed = JBIG2DecoderParse(many);
  EXPECT_EQ(parsed.error, JBIG2Error::damaged);
  EXPECT_LT(parsed.list.size(), 500000u);

  /* Each of these empty dictionaries retains 72 KB of contexts. */
  Bytes dictionary = JBIG2SymbolDictEncode({}, 0), retaining;
  // Sets bit 9 of the flags, whose high byte comes first: the contexts are to be kept for a later
  // dictionary.
  dictionary[0] = 0x02;
  for (uint32_t number = 0; number < 10; ++number)
    JBIG2WriteSegment(retaining, number, JBIG2Segment::symbolDictionary, {}, 0, dictionary);
  // One budget goes to all the calls, so that their charges can add up although each result is
  // dropped at once.
  JBIG2Budget budget(8 * 200000);
  auto decodeAll = [&] {
    for (const JBIG2Segment& segment : JBIG2DecoderParse(retaining).list)
      JBIG2SymbolDictDecode(budget, segment.data, {}, {}, nullptr);
  };
  // At this level the error is thrown; JBIG2DecodeToBitmap hands it back in the image instead.
  EXPECT_THROW(decodeAll(), JBIG2Error);
}

TEST(JBIG2, StructureThatCannotBe) {
  // The last three differ in the page's height and striping. Height FFFFFFFF means unknown, which
  // is an error of its own without stripes; with the striping flag 8000 it is allowed, but no
  // stripe follows to settle it. The last page states its height, but is far too large.
  struct Case {
    const char* data;
    JBIG2Error error;
  } cases[] = {
      {"", JBIG2Error::damaged},                                     /* no page */
      {"974A42320D0A1A00 01", JBIG2Error::badFileHeader},            /* a broken identification */
      {"974A42320D0A1A0A 00 00000001", JBIG2Error::damaged},         /* segments in no order */
      {"00000000 01 00 01 00000000", JBIG2Error::unknownType},       /* type 1 */
      {"00000000 30 A0 01 00000000", JBIG2Error::badReferenceCount}, /* 5 references in the short form */
      {"00000000 30 00 01 FFFFFFFF", JBIG2Error::lengthMissing},     /* a page without length */
      {"00000000 30 00 01 00000013 00000010 FFFFFFFF 00000000 00000000 00 0000", JBIG2Error::heightMissing},
      {"00000000 30 00 01 00000013 00000010 FFFFFFFF 00000000 00000000 00 8000", JBIG2Error::damaged},
      {"00000000 30 00 01 00000013 FFFFFFFF FFFFFFF0 00000000 00000000 00 0000", JBIG2Error::damaged},
  };
  for (auto& [data, error] : cases) EXPECT_EQ(JBIG2DecodeToBitmap({}, unhex(data)).error, error) << data;
}

}  // namespace
