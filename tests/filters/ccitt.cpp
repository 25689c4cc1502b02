/* Fax coding against data that common tools wrote, and through its own encoder. */
#include <gtest/gtest.h>

#include "filters/codecs/ccitt.h"
#include "hex.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;
using namespace fax;

namespace {

using Result = CCITTDecoder::Result;

// `last` is the result that stopped the loop in decode(), so it is never Result::row. `unread`
// counts the bytes of the input behind the point where the decoder stopped.
struct DecodedRows {
  Bytes rows;
  Result last;
  size_t unread;
};

// Collects rows until the decoder answers something other than Result::row. The one row buffer is
// filled again on each turn, so its bytes are copied out before the next call, and what a failing
// call leaves in it is dropped.
DecodedRows decode(const CCITTFaxParams& format, const Bytes& data) {
  IOStm source = BXMemReadStmNew(data.data(), data.size());
  CCITTDecoder decoder(format, *source);
  DecodedRows result;
  Bytes row(format.rowBytes());
  while ((result.last = decoder.decodeRow(row.data())) == Result::row)
    result.rows.insert(result.rows.end(), row.begin(), row.end());
  // This has to come before Tell(): bytes that the decoder took from the stream ahead of its need
  // would otherwise count as read, and `unread` would be too small.
  decoder.giveBack();
  result.unread = data.size() - source->Tell();
  return result;
}

// `rows` must hold a whole number of rows, since encodeRow() is given nothing but a pointer and
// would read past the end of a shorter last one. Without rows the encoder is still made and
// finished, which the test of refused widths relies on.
Bytes encode(const CCITTFaxParams& format, const Bytes& rows) {
  Bytes data;
  IOStm target = BXVectorWriteStmNew(data);
  CCITTEncoder encoder(format, *target);
  for (size_t at = 0; at < rows.size(); at += format.rowBytes()) encoder.encodeRow(rows.data() + at);
  encoder.finish();
  target->Flush();
  return data;
}

// A negative k means two-dimensional coding throughout, 0 one-dimensional, and a positive k a
// mixture of both. With blackIs1 a zero byte stands for eight white pixels, so a fresh Bytes(n) is
// a white picture.
CCITTFaxParams formatOf(int32_t k, uint32_t columns) {
  CCITTFaxParams format;
  format.k = k;
  format.columns = columns;
  format.blackIs1 = true;
  return format;
}

TEST(CCITT, DecodesWhatOthersWrote) {
  struct Case {
    const char* file;
    int32_t k;
    bool marks, byteAlign, endOfBlock;
  } cases[] = {
      {"fax-g4.bin", -1, false, false, true},       {"fax-g3-1d.bin", 0, true, false, false},
      {"fax-g3-2d.bin", 4, true, false, false},     {"fax-g3-1d-fill.bin", 0, true, true, false},
      {"fax-g3-2d-fill.bin", 4, true, true, false},
  };
  for (auto& [file, k, marks, byteAlign, endOfBlock] : cases) {
    CCITTFaxParams format = formatOf(k, width);
    format.endOfLine = marks;
    format.byteAlign = byteAlign;
    format.endOfBlock = endOfBlock;
    DecodedRows decoded = decode(format, readFile(file));
    EXPECT_EQ(decoded.rows, picture()) << file;
    EXPECT_EQ(decoded.last, Result::end) << file;
  }
}

TEST(CCITT, DecodesWhatItEncodes) {
  for (int32_t k : {-1, 0, 1, 4})
    for (int options = 0; options < 16; ++options)
      for (uint32_t columns : {1u, 7u, 201u, 208u, 6000u}) {
        // The four low bits of `options` are one switch each, so 0 to 15 runs through their 16
        // combinations for each k and width.
        CCITTFaxParams format = formatOf(k, columns);
        format.endOfLine = options & 1;
        format.byteAlign = options & 2;
        format.blackIs1 = options & 4;
        format.endOfBlock = options & 8;
        Bytes rows = picture();
        if (columns != width) {
          // For other widths the bytes of the picture are simply cut into rows of another length,
          // and an incomplete last row is dropped. At 6000 columns a row takes 750 bytes; if the
          // picture has fewer, nothing is left and three rows of stripes take its place.
          rows.resize(rows.size() / format.rowBytes() * format.rowBytes());
          if (rows.empty()) rows.resize(3 * format.rowBytes(), 0xF0);
          // `at` is the end of a row, and the bits of its last byte beyond the last pixel are
          // cleared, because the decoded rows are compared as whole bytes. For 7 columns 0xFF00 >>
          // 7 gives 0xFE in its low byte, which clears one bit; for 201 columns the shift is 1 and
          // the mask 0x80.
          for (size_t at = format.rowBytes(); at <= rows.size() && columns % 8; at += format.rowBytes())
            rows[at - 1] &= static_cast<uint8_t>(0xFF00 >> columns % 8);
        }
        // The decoder needs one way to know the end: either the mark, with 0 for an unknown number
        // of rows, or the number itself. With neither, it would go on into the two bytes appended
        // below.
        format.rows = format.endOfBlock ? 0 : static_cast<uint32_t>(rows.size() / format.rowBytes());
        Bytes data = encode(format, rows);
        data.insert(data.end(), {0xAA, 0xAA});
        DecodedRows decoded = decode(format, data);
        EXPECT_EQ(decoded.rows, rows) << k << " " << options << " " << columns;
        EXPECT_EQ(decoded.last, Result::end) << k << " " << options << " " << columns;
        if (format.endOfBlock) {
          EXPECT_EQ(decoded.unread, 2u) << k << " " << options << " " << columns;
        }
      }
}

TEST(CCITT, WritesTheCodesOfTheStandard) {
  // The codes take 9 and 8 bits, 010011011 and 00110101. These 17 bits and seven zeros to fill the
  // byte are 4d 9a 80.
  CCITTFaxParams format = formatOf(0, 1728);
  format.endOfBlock = false;
  /* 1728 white pixels, then 0 of them */
  EXPECT_EQ(hex(encode(format, Bytes(216))), "4d9a80");
  // A white row equals the imagined white row above it and takes the single bit 1. The mark at the
  // end is twice the 12 bits 000000000001, so 25 bits and seven zeros make 80 08 00 80.
  format.k = -1;
  format.endOfBlock = true;
  EXPECT_EQ(hex(encode(format, Bytes(216))),
            "800800"
            "80");
}

TEST(CCITT, ACutStreamGivesItsRowsAndSaysSo) {
  Bytes data = readFile("fax-g4.bin"), all = picture();
  data.resize(data.size() / 2);
  CCITTFaxParams format = formatOf(-1, width);
  DecodedRows cut = decode(format, data);
  EXPECT_EQ(cut.last, Result::damaged);
  ASSERT_GT(cut.rows.size(), all.size() / 4);
  EXPECT_TRUE(std::equal(cut.rows.begin(), cut.rows.end(), all.begin()));

  /* Only the mark at the end is missing: an error when the format promises one. */
  data = readFile("fax-g4.bin");
  while (data.back() == 0) data.pop_back();
  // The mark has 24 bits and ends in a 1. Once the zero bytes are gone, the last byte holds that
  // 1, so three bytes take away at least 17 bits of the mark. At most seven zeros of it stay
  // behind, too few to be read as a mark.
  data.resize(data.size() - 3);
  EXPECT_EQ(decode(format, data).last, Result::damaged);
  format.endOfBlock = false;
  EXPECT_EQ(decode(format, data).last, Result::end);
  format.endOfBlock = true;
  // The mark is still promised and still missing, but after `height` rows the decoder has what it
  // was told to expect and does not look for more.
  format.rows = height;
  EXPECT_EQ(decode(format, data).last, Result::end);
}

TEST(CCITT, DamagedRowsAreReplacedAsFarAsAllowed) {
  /* Rows of 8 pixels: 3 white and 5 black; one that cannot be read; 8 white; one that cannot be read. */
  const uint32_t sound = 0b1000'0011, broken = 0b0000'0000'11;
  Bytes data;
  IOStm target = BXVectorWriteStmNew(data);
  BitWriter bits(*target);
  // Each row follows a 12-bit mark of its own. After a row that cannot be read, the next mark is
  // where decoding can start again.
  auto row = [&](uint32_t code, int length) {
    BitWriterPutBits(bits, 1, 12);
    BitWriterPutBits(bits, code, length);
  };
  row(sound, 8);
  row(broken, 10);
  row(0b10011, 5);
  row(broken, 10);
  for (int i = 0; i < 6; ++i) BitWriterPutBits(bits, 1, 12);
  BitWriterFlush(bits);
  target->Flush();
  CCITTFaxParams format = formatOf(0, 8);
  format.endOfLine = true;
  DecodedRows strict = decode(format, data);
  EXPECT_EQ(hex(strict.rows), "1f");
  EXPECT_EQ(strict.last, Result::damaged);
  // The first broken row is replaced by a copy of the row above, hence 1f twice. A sound row
  // stands between the broken ones, yet the second is refused: the allowance is for the whole
  // picture, not for neighbouring rows.
  format.damagedRowsAllowed = 1;
  DecodedRows once = decode(format, data);
  EXPECT_EQ(hex(once.rows), "1f1f00");
  EXPECT_EQ(once.last, Result::damaged);
  format.damagedRowsAllowed = 2;
  EXPECT_EQ(decode(format, data).last, Result::end);
}

TEST(CCITT, UncompressedPixels) {
  /* Two-dimensional: the extension, pixels 1 0 1 0000 0 1, and the exit with 2 white pixels and black next.
   */
  Bytes data;
  IOStm target = BXVectorWriteStmNew(data);
  BitWriter bits(*target);
  BitWriterPutBits(bits, 0b1111, 10);
  BitWriterPutBits(bits, 0b1, 1);
  BitWriterPutBits(bits, 0b01, 2);
  BitWriterPutBits(bits, 0b000001, 6);
  BitWriterPutBits(bits, 0b1, 1);
  // Eleven pixels are now set, 1010 0000 100. The last bit says that black comes next, and the
  // five black pixels left in the row complete 1010 0000 1001 1111, or a09f.
  BitWriterPutBits(bits, 0b0000000011, 10); /* 00 and then the color */
  BitWriterPutBits(bits, 0b1, 1);           /* the run ends where the row does */
  BitWriterPutBits(bits, 0x1001, 24);
  BitWriterFlush(bits);
  target->Flush();
  CCITTFaxParams format = formatOf(-1, 16);
  EXPECT_EQ(decode(format, data).last, Result::damaged);
  format.uncompressed = true;
  DecodedRows decoded = decode(format, data);
  EXPECT_EQ(hex(decoded.rows), "a09f");
  EXPECT_EQ(decoded.last, Result::end);
}

TEST(CCITT, RefusesRowsThatNobodyHas) {
  // There are no rows, so the loop in encode() does not run, and the error must come from making
  // or finishing the encoder.
  for (uint32_t columns : {0u, 0x80000000u}) EXPECT_RAISE(err::outOfRange, encode(formatOf(0, columns), {}));
}

}  // namespace
