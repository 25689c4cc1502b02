/* The filters that hold images, as streams. */
#include "filters/image_filters.h"

#include <gtest/gtest.h>

#include <functional>

#include "hex.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;
using namespace fax;

namespace {

// Pieces of 1000 bytes are no multiple of the 26-byte rows, so the encoder has to put rows
// together across calls.
Bytes encoded(const Bytes& data, const std::function<IOStm(IOStm)>& make) {
  Bytes result;
  IOStm encoder = make(BXVectorWriteStmNew(result));
  for (size_t at = 0; at < data.size(); at += 1000)
    encoder->Write(data.data() + at, std::min<size_t>(1000, data.size() - at));
  encoder->Finish();
  return result;
}

struct DecodedImage {
  Bytes data;
  bool broken;
};

// The flag is read after the last byte, because a stream turns broken only as it is read.
DecodedImage decoded(IOStm stream) {
  DecodedImage result;
  for (uint8_t part[100]; size_t count = stream->Read(part, sizeof part);)
    result.data.insert(result.data.end(), part, part + count);
  result.broken = stream->broken;
  return result;
}

TEST(ImageFilters, FaxComesBackAndLeavesWhatFollows) {
  // A negative k selects pure two-dimensional coding. No height is set, so the end has to be found
  // in the code itself.
  CCITTFaxParams format;
  format.k = -1;
  format.columns = width;
  format.blackIs1 = true;
  Bytes data =
      encoded(picture(), [&](IOStm target) { return CCITTFaxEncodeFilterNew(target, true, format); });
  data.insert(data.end(), {'E', 'I'});
  IOStm source = BXMemReadStmNew(data.data(), data.size());
  DecodedImage result = decoded(CCITTFaxDecodeFilterNew(source, format));
  EXPECT_EQ(result.data, picture());
  EXPECT_FALSE(result.broken);
  // The decoder may not keep bytes it read ahead: the next one in the source must be the first
  // behind the image.
  EXPECT_EQ(source->GetByte(), 'E');

  // Half of the code lacks its end, which has to be reported and not taken for a short image.
  data.resize(data.size() / 2);
  EXPECT_TRUE(decoded(CCITTFaxDecodeFilterNew(BXMemReadStmNew(data.data(), data.size()), format)).broken);

  Bytes unfinished;
  IOStm encoder = CCITTFaxEncodeFilterNew(BXVectorWriteStmNew(unfinished), true, format);
  // One whole row and one byte of the next. Only Finish can know that the row stays incomplete, so
  // the error is expected there. The bytes serve as arbitrary pixels.
  encoder->Write(data.data(), rowBytes + 1);
  EXPECT_RAISE(err::writeError, encoder->Finish());
}

TEST(ImageFilters, JBIG2ComesBack) {
  JBIG2EncodeParams params;
  params.width = width;
  params.height = height;
  for (bool blackIs1 : {false, true}) {
    params.blackIs1 = blackIs1;
    Bytes data = encoded(picture(), [&](IOStm target) { return JBIG2EncodeFilterNew(target, true, params); });
    // The plain picture takes 26 * 90 = 2340 bytes, so it must shrink to about half.
    EXPECT_LT(data.size(), 1200u);
    DecodedImage result = decoded(JBIG2DecodeFilterNew(BXMemReadStmNew(data.data(), data.size())));
    EXPECT_FALSE(result.broken);
    Bytes expected = picture(); /* black is always 0 on the way out, and the spare bits are 1 */
    for (size_t i = 0; i < expected.size(); ++i) {
      // If black was 1 going in, each pixel comes out inverted; otherwise the bytes already match.
      if (blackIs1) expected[i] = static_cast<uint8_t>(~expected[i]);
      // A row has 208 bits for 201 pixels. The mask sets the 7 spare ones and leaves the last
      // pixel in the top bit; it follows the inversion, which would otherwise clear them.
      if (i % rowBytes == rowBytes - 1) expected[i] |= 0x7F;
    }
    EXPECT_EQ(result.data, expected);
  }
  Bytes junk(50, 1);
  DecodedImage broken = decoded(JBIG2DecodeFilterNew(BXMemReadStmNew(junk.data(), junk.size())));
  EXPECT_TRUE(broken.broken && broken.data.empty());
  // The refusal has to come from the constructor, before there is any data.
  EXPECT_RAISE(err::badParameter, JBIG2EncodeFilterNew(nullptr, true, {}));
}

}  // namespace
