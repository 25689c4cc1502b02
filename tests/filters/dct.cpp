/* JPEG images against what common tools make of them. */
#include <gtest/gtest.h>

#include <cmath>

#include "filters/image_filters.h"
#include "hex.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

Bytes readAll(IOStm stream, bool* broken = nullptr) {
  Bytes data;
  for (uint8_t part[1000]; size_t count = stream->Read(part, sizeof part);)
    data.insert(data.end(), part, part + count);
  if (broken) *broken = stream->broken;
  return data;
}

Bytes decode(const Bytes& jpeg, bool* broken = nullptr) {
  return readAll(DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size())), broken);
}

const char* const images[] = {"dct-420", "dct-422-progressive", "dct-440", "dct-grey", "dct-ycck"};

TEST(DCT, DecodesLikeOthers) {
  for (std::string name : images) {
    Bytes jpeg = readFile(name + ".jpg"), expected = readFile(name + ".raw");
    jpeg.insert(jpeg.end(), {'E', 'I'});
    IOStm source = BXMemReadStmNew(jpeg.data(), jpeg.size());
    bool broken;
    EXPECT_EQ(readAll(DCTDecodeFilterNew(source), &broken), expected) << name;
    EXPECT_FALSE(broken) << name;
    EXPECT_EQ(source->GetByte(), 'E') << name;
  }
}

TEST(DCT, ACutImageGivesItsRowsAndSaysSo) {
  for (std::string name : images) {
    Bytes jpeg = readFile(name + ".jpg"), whole = readFile(name + ".raw");
    jpeg.resize(jpeg.size() * 2 / 3);
    bool broken = false;
    Bytes part = decode(jpeg, &broken);
    EXPECT_TRUE(broken) << name;
    ASSERT_GT(part.size(), 0u) << name;
    if (name.find("progressive") == std::string::npos) {
      EXPECT_TRUE(std::equal(part.begin(), part.begin() + 24, whole.begin())) << name;
    }
    EXPECT_LE(part.size(), whole.size()) << name;
  }
  bool broken = false;
  EXPECT_TRUE(decode(Bytes(100, 7), &broken).empty() && broken);
}

TEST(DCT, AScanNamesEachComponentOnce) {
  Bytes jpeg = readFile("dct-420.jpg");
  const Bytes start = {0xFF, 0xDA, 0, 12, 3};
  auto scan = std::search(jpeg.begin(), jpeg.end(), start.begin(), start.end());
  ASSERT_NE(scan, jpeg.end());
  scan[9] = scan[7]; /* the third is the second again */
  jpeg.resize(jpeg.size() * 2 / 3);
  bool broken = false;
  EXPECT_TRUE(decode(jpeg, &broken).empty() && broken);
}

TEST(DCT, TellsOfTheHeader) {
  Bytes jpeg = readFile("dct-422-progressive.jpg");
  DCTDecodeInfo info;
  DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size()), {}, &info);
  EXPECT_EQ(info.width, 50u);
  EXPECT_EQ(info.height, 37u);
  EXPECT_EQ(info.components, 3u);
  EXPECT_EQ(info.colour, DCTColour::ycc);
  EXPECT_TRUE(info.progressive);
  EXPECT_RAISE(err::badParameter, DCTDecodeFilterNew(BXMemReadStmNew("no", 2), {}, &info));
}

double meanError(const Bytes& a, const Bytes& b) {
  double sum = 0;
  for (size_t i = 0; i < a.size() && i < b.size(); ++i) sum += std::abs(int{a[i]} - int{b[i]});
  return a.size() == b.size() ? sum / static_cast<double>(a.size()) : 1e9;
}

TEST(DCT, WhatItEncodesIsCloseToTheOriginal) {
  struct Case {
    const char* image;
    uint32_t components;
    uint8_t h, v;
    bool optimize;
    float coarseness;
    double error;
  } cases[] = {
      {"dct-440.raw", 3, 1, 1, false, 0.1f, 1.5}, {"dct-440.raw", 3, 1, 1, true, 0.1f, 1.5},
      {"dct-440.raw", 3, 2, 2, false, 0.76f, 6},  {"dct-440.raw", 3, 1, 2, true, 0.76f, 6},
      {"dct-grey.raw", 1, 1, 1, false, 0.1f, 1},  {"dct-ycck.raw", 4, 1, 1, false, 0.1f, 1.5},
  };
  size_t sizes[std::size(cases)];
  for (size_t i = 0; i < std::size(cases); ++i) {
    auto& test = cases[i];
    DCTEncodeParams params;
    params.width = 50;
    params.height = 37;
    params.components = test.components;
    params.h[0] = test.h;
    params.v[0] = test.v;
    params.optimize = test.optimize;
    params.coarseness = test.coarseness;
    Bytes pixels = readFile(test.image), jpeg;
    IOStm encoder = DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params);
    encoder->Write(pixels.data(), pixels.size());
    encoder->Finish();
    sizes[i] = jpeg.size();
    bool broken;
    EXPECT_LT(meanError(decode(jpeg, &broken), pixels), test.error) << i;
    EXPECT_FALSE(broken);
  }
  EXPECT_LT(sizes[1], sizes[0]);
  EXPECT_LT(sizes[2], sizes[0]);
}

TEST(DCT, AnUnfinishedImageRaises) {
  DCTEncodeParams params;
  params.width = params.height = params.components = 1;
  Bytes jpeg;
  EXPECT_RAISE(err::writeError, DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params)->Finish());
  params.components = 5;
  EXPECT_RAISE(err::badParameter, DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params));
}

TEST(DCT, TranscodesWithoutLoss) {
  Bytes progressive = readFile("dct-422-progressive.jpg");
  Bytes baseline = readAll(DCTTranscodeThroughTempFile(BXMemReadStmNew(progressive.data(), progressive.size())));
  DCTDecodeInfo info;
  DCTDecodeFilterNew(BXMemReadStmNew(baseline.data(), baseline.size()), {}, &info);
  EXPECT_FALSE(info.progressive);
  EXPECT_EQ(decode(baseline), decode(progressive));
  EXPECT_RAISE(err::fileIO, DCTTranscodeThroughTempFile(BXMemReadStmNew("no", 2)));
}

}  // namespace
