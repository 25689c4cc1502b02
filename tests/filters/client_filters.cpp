/* Filters as plug-ins open them. */
#include "filters/client_filters.h"
#include "platform/color/profile.h"

#include <string>

#include "core_tool.h"
#include "hex.h"
#include "raises.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

/* A client's target, which knows when it is closed. */
struct Target {
  Bytes data;
  // A count and not a flag, so that closing twice would show as 2.
  int closed = 0;
  // The stream keeps the address of this object and hands it to both callbacks as `self`, so a
  // Target must stay where it is until its stream is closed. The callbacks capture nothing, as
  // they have to be plain function pointers.
  BXStm open() {
    return BXProcStmWrOpen(
        [](const void* data, int32_t count, void* self) {
          auto* bytes = static_cast<const uint8_t*>(data);
          static_cast<Target*>(self)->data.insert(static_cast<Target*>(self)->data.end(), bytes,
                                                  bytes + count);
          // Reporting the full count tells the stream that all the bytes were taken.
          return count;
        },
        [](void* self) { ++static_cast<Target*>(self)->closed; }, this);
  }
};

// Reads once and at most 2000 bytes, then cuts the string to what came. That is enough for the
// data here, the longest being 1000 bytes; a larger sample would be cut without notice.
std::string readAll(BXStm stream) {
  std::string text(2000, 0);
  text.resize(static_cast<size_t>(BXStmRead(text.data(), 1, 2000, stream)));
  return text;
}

TEST(ClientFilters, CloseWhatIsUnderThemWhenTold) {
  const std::string text(1000, 'x');
  for (uint16_t close : {0, 1}) {
    for (bool flate : {true, false}) {
      Target target;
      BXStm under = target.open();
      BXStm encoder = (flate ? service(135, FlateEncodeStmOpenDefault)
                             : service(136, LZWEncodeStmOpenDefault))(under, close);
      ASSERT_TRUE(encoder);
      EXPECT_EQ(BXStmWrite(text.data(), 1, 1000, encoder), 1000);
      EXPECT_EQ(BXStmClose(encoder), 0);
      EXPECT_EQ(target.closed, close);
      // The stream underneath must still be usable after the encoder is gone. The last letter of
      // "more" arrives behind the encoded data, and the client closes the stream itself, so both
      // ways end with a count of 1.
      if (!close) {
        EXPECT_EQ(BXStmWrite("more", 1, 4, under), 4);
        BXStmClose(under);
        EXPECT_EQ(target.data.back(), 'e');
      }
      EXPECT_EQ(target.closed, 1);
      if (!flate) continue;
      // When `close` was 0, the data still has "more" at its end. The decoder must stop at the end
      // of the Flate data and not take those bytes for part of it.
      BXStm source = BXMemStmRdOpen(target.data.data(), target.data.size());
      BXStm decoder = service(205, FlateDecodeStmOpenDefault)(source, true);
      EXPECT_EQ(readAll(decoder), text);
      BXStmClose(decoder);
    }
  }
  // Seven digits come before the ~> that ends the data: five of them make four bytes and the other
  // two make one, together "Hello".
  BXStm decoder = service(134, ASCII85DecodeStmOpenDefault)(BXMemStmRdOpen("87cURDZ~>", 9), true);
  EXPECT_EQ(readAll(decoder), "Hello");
  BXStmClose(decoder);
  EXPECT_EQ(service(134, ASCII85DecodeStmOpenDefault)(nullptr, true), nullptr);
}

TEST(ClientFilters, DCT) {
  auto* openEncoder = service(98, DCTEncodeStmOpen);
  auto* openDecoder = service(100, DCTDecodeStmOpen);
  DCTEncodeRec params = {};
  params.columns = 16;
  params.rows = 8;
  params.colors = 3;
  params.qFactor = 0.25f;
  params.colorTransform = 1;
  params.hasDensity = 1;
  params.densityUnit = 1;
  params.xDensity = 300;
  params.yDensity = 150;
  params.progressive = 1;
  const std::string pixels(16 * 8 * 3, '\x60');

  Target target;
  BXStm under = target.open();
  // The size says how much of the record the client knows. Nothing, more than there is, and a
  // piece that ends too early are refused, and a refusal must leave the target open although
  // `close` is true; the same stream is used again further down.
  for (uint32_t size : {0u, static_cast<uint32_t>(sizeof params) + 1, 6u}) { /* there must be rows */
    params.size = size;
    EXPECT_EQ(openEncoder(under, true, &params), nullptr);
  }
  EXPECT_EQ(target.closed, 0);
  params.size = sizeof params;
  // 257 is 1 in its low byte, so it would pass if it were narrowed before it is checked.
  params.hSamples[0] = 257; /* not 1 */
  EXPECT_EQ(openEncoder(under, true, &params), nullptr);
  params.hSamples[0] = 0;
  // With three colors the fourth entry means nothing, and even an impossible value there must not
  // matter.
  params.vSamples[3] = 999; /* unused */
  BXStm encoder = openEncoder(under, true, &params);
  ASSERT_TRUE(encoder);
  // An item is one row of 48 bytes, so the result counts rows and not bytes.
  EXPECT_EQ(BXStmWrite(pixels.data(), 16 * 3, 8, encoder), 8);
  EXPECT_EQ(BXStmClose(encoder), 0);
  EXPECT_EQ(target.closed, 1);

  BXStm source = BXMemStmRdOpen(target.data.data(), target.data.size());
  DCTDecodeInfoRec info = {};
  // A refused record is not written to, so the width stays 0, and the source stays open for the
  // next attempt.
  info.size = sizeof info + 1;
  EXPECT_EQ(openDecoder(source, true, nullptr, &info), nullptr);
  EXPECT_EQ(info.width, 0u);
  // The record ends just before yDensity, so the decoder may fill what comes earlier but must not
  // touch that field. The 77 put there has to survive although the file says 150.
  info.size = offsetof(DCTDecodeInfoRec, yDensity); /* an older client's */
  info.yDensity = 77;
  const DCTDecodeRec decode = {sizeof decode, 0};
  BXStm decoder = openDecoder(source, true, &decode, &info);
  ASSERT_TRUE(decoder);
  EXPECT_EQ(info.size, offsetof(DCTDecodeInfoRec, yDensity));
  EXPECT_TRUE(info.width == 16 && info.height == 8 && info.components == 3 && info.colorTransform == 1);
  EXPECT_FLOAT_EQ(info.qFactor, 0.25f);
  EXPECT_TRUE(info.hasDensity == 1 && info.densityUnit == 1 && info.xDensity == 300 && info.yDensity == 77);
  const std::string decoded = readAll(decoder);
  EXPECT_EQ(decoded.size(), pixels.size());
  EXPECT_NEAR(decoded[0], pixels[0], 2);
  BXStmClose(decoder);

  auto* transcode = service<BXStm(BXStm)>(13, DCTTranscodeThroughTempFile);
  source = BXMemStmRdOpen(target.data.data(), target.data.size());
  // The result does not take over `source`, which is closed on its own at the end, after the
  // decoder that reads through it. The coefficients are carried over unchanged, so the pixels must
  // be equal and not merely close.
  BXStm baseline = transcode(source);
  info.size = sizeof info;
  decoder = openDecoder(baseline, true, &decode, &info);
  EXPECT_EQ(readAll(decoder), decoded);
  BXStmClose(decoder);
  BXStmClose(source);
}

TEST(ClientFilters, JPEG2000) {
  auto* openEncoder = service(99, JPXEncodeStmOpen);
  auto* openDecoder = service(101, JPXDecodeStmOpen);

  const uint8_t red[] = {0, 255, 10, 20}, green[] = {1, 2, 3, 4};
  // Four entries for two channels, given as one array for each channel. The decoder hands them
  // back in the same order, the four of `red` and then the four of `green`.
  const JPXEncodePaletteRec palette = {4, 2, {7, 7}, {red, green}};
  const std::vector<uint8_t>& profile = color::Profile::sRgb()->data();
  const JPXColorSpecRec colors[] = {
      {2, 0, static_cast<uint32_t>(profile.size()), profile.data(), {}, 0, 0, 0}};
  JPXEncodeRec params = {};
  params.encodeLosslessly = true;
  params.width = 5;
  params.height = 3;
  params.colors = 1;
  params.bitsPerComponent = 8;
  params.resolutionUnit = 2;
  params.resolutionX = 100;
  params.resolutionY = 50;
  params.colorSpecs = colors;
  params.palette = &palette;

  Target target;
  BXStm under = target.open();
  for (uint32_t size : {0u, static_cast<uint32_t>(sizeof params) + 1, static_cast<uint32_t>(sizeof params)}) {
    params.size = size; /* the last one is sound, but there are no colors */
    EXPECT_EQ(openEncoder(under, true, &params), nullptr);
  }
  EXPECT_EQ(target.closed, 0);
  params.colorSpecCount = 1;
  BXStm encoder = openEncoder(under, true, &params);
  ASSERT_TRUE(encoder);
  // One palette index for each of the 5 x 3 pixels, none above 3. The length is given because the
  // text starts with a zero byte.
  const std::string pixels("\0\1\2\3\0\3\2\1\0\3\1\1\1\1\2", 15);
  EXPECT_EQ(BXStmWrite(pixels.data(), 15, 1, encoder), 1);
  EXPECT_EQ(BXStmClose(encoder), 0);
  EXPECT_EQ(target.closed, 1);

  BXStm source = BXMemStmRdOpen(target.data.data(), target.data.size());
  JPXDecodeInfoRec info = {};
  info.size = sizeof info + 1;
  EXPECT_EQ(openDecoder(source, true, nullptr, &info), nullptr);
  EXPECT_EQ(info.width, 0u);
  info.size = sizeof info;
  const JPXDecodeRec decode = {sizeof decode, 0};
  BXStm decoder = openDecoder(source, true, &decode, &info);
  ASSERT_TRUE(decoder);
  EXPECT_EQ(info.size, sizeof info);
  // Two channels are reported although one component was written, since the palette turns each
  // index into two values. The stream itself still gives the 15 indexes.
  EXPECT_TRUE(info.width == 5 && info.height == 3 && info.channels == 2 && info.sampleBits == 8 &&
              info.filled == 1);
  // The resolution went in per centimeter and comes back per inch: 100 x 2.54 is 254, and 50 x
  // 2.54 is 127.
  EXPECT_NEAR(info.resolutionX, 254, 0.1);
  EXPECT_NEAR(info.resolutionY, 127, 0.1);
  EXPECT_EQ(info.colorMethod, 2);
  // The two blocks now belong to the caller. They are taken into owners before the first ASSERT,
  // which may leave the function early and would otherwise leak them.
  Owned<void> profileOut(info.iccData), paletteOut(info.paletteTable);
  ASSERT_EQ(info.iccSize, profile.size());
  EXPECT_EQ(std::memcmp(info.iccData, profile.data(), profile.size()), 0);
  ASSERT_EQ(info.paletteEntries, 4u);
  EXPECT_EQ(std::string(static_cast<char*>(info.paletteTable), 8), std::string("\0\xFF\x0A\x14\1\2\3\4", 8));
  EXPECT_EQ(readAll(decoder), pixels);
  BXStmClose(decoder);

  source = BXMemStmRdOpen("no picture", 10);
  EXPECT_EQ(openDecoder(source, true, &decode, &info), nullptr);
  EXPECT_EQ(BXStmClose(source), 0); /* it is still the client's */

  // An error of the stream itself is not a bad picture: it has to reach the caller as it was
  // raised, and not become a null result. The source is again left for the client to close.
  source = BXProcStmRdOpen([](void*, int32_t, void*) -> int32_t { BXRaise(err::bytesNotReady); }, nullptr);
  EXPECT_RAISE(err::bytesNotReady, openDecoder(source, true, &decode, &info));
  BXStmClose(source);
}

}  // namespace
