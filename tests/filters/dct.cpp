/* JPEG images against what common tools make of them. */
#include <gtest/gtest.h>

#include <cmath>

#include "filters/image_filters.h"
#include "hex.h"
#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// Reads until a call brings nothing. `broken` is asked for only then, because damage may be met
// anywhere along the way, and the rows before it are still returned.
Bytes readAll(IOStm stream, bool* broken = nullptr) {
  Bytes data;
  for (uint8_t part[1000]; size_t count = stream->Read(part, sizeof part);)
    data.insert(data.end(), part, part + count);
  if (broken) *broken = stream->broken;
  return data;
}

// The stream reads straight from `jpeg`, which is why it is read to its end before this returns; a
// temporary given as the argument lives long enough.
Bytes decode(const Bytes& jpeg, bool* broken = nullptr) {
  return readAll(DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size())), broken);
}

// Each name stands for a .jpg file and a .raw file with the pixels expected from it.
const char* const images[] = {"dct-420", "dct-422-progressive", "dct-440", "dct-grey", "dct-ycck"};

TEST(DCT, DecodesLikeOthers) {
  for (std::string name : images) {
    Bytes jpeg = readFile(name + ".jpg"), expected = readFile(name + ".raw");
    // Two bytes that are not part of the image. The decoder must leave the source exactly behind
    // the end of the JPEG data, so that whoever reads on finds the 'E'. They are added before the
    // stream is made, since growing the vector could move its bytes.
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
    // Early progressive scans hold only a rough form of the whole picture, so a cut file gives
    // pixels that differ from the final ones. In the other files the first rows are complete
    // before the cut, and 24 bytes of them are compared.
    if (name.find("progressive") == std::string::npos) {
      EXPECT_TRUE(std::equal(part.begin(), part.begin() + 24, whole.begin())) << name;
    }
    EXPECT_LE(part.size(), whole.size()) << name;
  }
  bool broken = false;
  // Without any JPEG data there is an empty result and the flag, but no error. The left side of &&
  // runs first, so `broken` is set by the time it is read.
  EXPECT_TRUE(decode(Bytes(100, 7), &broken).empty() && broken);
}

TEST(DCT, AScanNamesEachComponentOnce) {
  Bytes jpeg = readFile("dct-420.jpg");
  // The header of a scan with three components: the marker, the length 12 and the count 3. Pairs
  // of identifier and tables follow, so the identifiers are at 5, 7 and 9.
  const Bytes start = {0xFF, 0xDA, 0, 12, 3};
  auto scan = std::search(jpeg.begin(), jpeg.end(), start.begin(), start.end());
  ASSERT_NE(scan, jpeg.end());
  scan[9] = scan[7]; /* the third is the second again */
  jpeg.resize(jpeg.size() * 2 / 3);
  bool broken = false;
  // A cut alone would still leave some rows, as the test before this one shows. The repeated
  // component must make the decoder give none.
  EXPECT_TRUE(decode(jpeg, &broken).empty() && broken);
}

/* A grey pixel, all of whose coefficients are refined again and again. Each scan has a few bytes for
 * thousands of blocks, and takes as long as if they held something. */
TEST(DCT, ScansBringEachBitOnce) {
  // Builds the file by hand: a quantizer table of 64 ones, a progressive frame of 1 x 1 pixel with
  // one component, two code tables, a first scan for the constant coefficient, and then the
  // refinements. The lengths in the segments include their own two bytes, so the first is 2 + 1 +
  // 64 = 67.
  auto imageOf = [](int refinements) {
    Bytes jpeg = {0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0};
    jpeg.insert(jpeg.end(), 64, 1);
    auto add = [&](std::initializer_list<uint8_t> bytes) { jpeg.insert(jpeg.end(), bytes); };
    add({0xFF, 0xC2, 0, 11, 8, 0, 1, 0, 1, 1, 1, 0x11, 0});
    for (uint8_t table : {0x00, 0x10}) { /* one code of one bit: no difference, or the end of a block */
      // The 1 says that there is one code of one bit. The 16 zeros after it are the counts for the
      // 15 other lengths and then the value of that single code.
      add({0xFF, 0xC4, 0, 20, table, 1});
      jpeg.insert(jpeg.end(), 16, 0);
    }
    add({0xFF, 0xDA, 0, 8, 1, 1, 0, 0, 0, 0, 0x7F});
    // Each of these scans covers coefficients 1 to 63 and claims to add their lowest bit. In its
    // data byte 0x7F the first bit, 0, is the code for the end of the block, and the ones after it
    // only fill the byte.
    for (int i = 0; i < refinements; ++i) add({0xFF, 0xDA, 0, 8, 1, 1, 0, 1, 63, 0x10, 0x7F});
    add({0xFF, 0xD9});
    return jpeg;
  };
  // Thirteen refinements are still accepted, and twenty are reported as damage. The pixel is the
  // middle grey 128 both times, since no scan holds a coefficient other than zero.
  for (int refinements : {13, 20}) {
    bool broken = false;
    EXPECT_EQ(decode(imageOf(refinements), &broken), Bytes{128});
    EXPECT_EQ(broken, refinements > 13);
  }
}

TEST(DCT, TellsOfTheHeader) {
  Bytes jpeg = readFile("dct-422-progressive.jpg");
  DCTDecodeInfo info;
  // The record is filled while the filter is being made, without a read. For this the header must
  // be parsed at once, so data that is no JPEG raises here and does not wait to be reported
  // through `broken`.
  DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size()), {}, &info);
  EXPECT_EQ(info.width, 50u);
  EXPECT_EQ(info.height, 37u);
  EXPECT_EQ(info.components, 3u);
  EXPECT_EQ(info.color, DCTColor::ycc);
  EXPECT_TRUE(info.progressive);
  EXPECT_RAISE(err::badParameter, DCTDecodeFilterNew(BXMemReadStmNew("no", 2), {}, &info));
}

// Different sizes give an error so large that it fails whatever limit it is held against, so a
// missing row cannot hide behind a good average. Two empty inputs give 0 / 0, which is not a
// number and fails the comparison as well.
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
    float qFactor;
    double error;
  } cases[] = {
      {"dct-440.raw", 3, 1, 1, false, 0.1f, 1.5}, {"dct-440.raw", 3, 1, 1, true, 0.1f, 1.5},
      {"dct-440.raw", 3, 2, 2, false, 0.76f, 6},  {"dct-440.raw", 3, 1, 2, true, 0.76f, 6},
      {"dct-grey.raw", 1, 1, 1, false, 0.1f, 1},  {"dct-ycck.raw", 4, 1, 1, false, 0.1f, 1.5},
  };
  // Kept for the comparisons after the loop, which name the cases by their place in the table:
  // case 1 differs from case 0 only in `optimize`, and case 2 has coarser quantizers and fewer
  // color samples. Reordering the table would break them.
  size_t sizes[std::size(cases)];
  for (size_t i = 0; i < std::size(cases); ++i) {
    auto& test = cases[i];
    DCTParams params;
    params.width = 50;
    params.height = 37;
    params.components = test.components;
    // Only the first component gets factors of its own. Larger ones there mean that the others are
    // stored with fewer samples, which is why those cases are allowed a larger error.
    params.h[0] = test.h;
    params.v[0] = test.v;
    params.optimize = test.optimize;
    params.qFactor = test.qFactor;
    Bytes pixels = readFile(test.image), jpeg;
    IOStm encoder = DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params);
    encoder->Write(pixels.data(), pixels.size());
    // The end of the file is written here, so the size must not be taken before.
    encoder->Finish();
    sizes[i] = jpeg.size();
    bool broken;
    EXPECT_LT(meanError(decode(jpeg, &broken), pixels), test.error) << i;
    EXPECT_FALSE(broken);
  }
  EXPECT_LT(sizes[1], sizes[0]);
  EXPECT_LT(sizes[2], sizes[0]);
}

Bytes encode(const Bytes& pixels, const DCTParams& params) {
  Bytes jpeg;
  IOStm encoder = DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params);
  encoder->Write(pixels.data(), pixels.size());
  encoder->Finish();
  return jpeg;
}

// The size is that of the .raw samples, 50 x 37 pixels, so a caller that changes it must bring
// pixels of its own.
DCTParams paramsFor(uint32_t components) {
  DCTParams params;
  params.width = 50;
  params.height = 37;
  params.components = components;
  params.qFactor = 0.2f;
  return params;
}

/* However the coefficients are spread over scans, they are the same. */
TEST(DCT, EachKindOfFileHoldsTheSameImage) {
  const struct {
    const char* image;
    uint8_t components, h, v;
  } images[] = {{"dct-grey.raw", 1, 1, 1},
                {"dct-440.raw", 3, 2, 1},
                {"dct-440.raw", 3, 4, 4},
                {"dct-ycck.raw", 4, 1, 2}};
  for (auto& image : images) {
    const Bytes pixels = readFile(image.image);
    DCTParams params = paramsFor(image.components);
    params.h[0] = image.h;
    params.v[0] = image.v;
    const Bytes plain = decode(encode(pixels, params));
    // The files below are compared with `plain` and not with the source, so this makes sure that
    // they are not all equal to something wrong.
    EXPECT_LT(meanError(plain, pixels), 8) << image.image;
    // Five progressions, three ways to optimize and restarts on or off make 30 files for each
    // image. These settings change how the coefficients are stored but not their values, so the
    // pixels must be equal to the last bit.
    for (int progression = 0; progression <= 4; ++progression)
      for (int optimize = 0; optimize <= 2; ++optimize)
        for (bool restarts : {false, true}) {
          params.progression = progression;
          params.optimize = optimize;
          params.restarts = restarts;
          bool broken;
          EXPECT_EQ(decode(encode(pixels, params), &broken), plain)
              << image.image << " " << progression << optimize << restarts;
          EXPECT_FALSE(broken);
        }
  }
}

TEST(DCT, TheTransformForFourComponentsIsRefusedForThree) {
  DCTParams params = paramsFor(3);
  params.color = DCTColor::ycck;
  EXPECT_RAISE(err::badParameter, encode(readFile("dct-440.raw"), params));
}

TEST(DCT, ComponentsMayShareAnIdentifier) {
  Bytes jpeg = encode(readFile("dct-440.raw"), paramsFor(3));
  // Decoded before the identifiers are overwritten, as the reference for the changed file.
  const Bytes expected = decode(jpeg);
  const uint8_t frameMarker[] = {0xFF, SOF0}, scanMarker[] = {0xFF, SOS};
  const auto find = [&](const uint8_t(&marker)[2]) {
    return std::search(jpeg.begin(), jpeg.end(), marker, std::end(marker));
  };
  const auto frame = find(frameMarker), scan = find(scanMarker);
  // In the frame header the first identifier is at 10 and each component takes 3 bytes; in the
  // scan header it is at 5 with 2 bytes for each. With zeros in all six places, the decoder can
  // match the components only by their order.
  for (int i = 0; i < 3; ++i) frame[10 + 3 * i] = scan[5 + 2 * i] = 0;
  EXPECT_EQ(decode(jpeg), expected);
}

/* The file's word on its colors counts more than the reader's, unless it leaves them to the reader. */
TEST(DCT, KnowsWhoseWordCounts) {
  Bytes jpeg = encode(readFile("dct-440.raw"), paramsFor(3));
  // The start of an APP14 segment with the length 14. Counted from the marker, its flags begin at
  // 11, and the byte at 15, its last, names the color transform.
  const Bytes start = {0xFF, 0xEE, 0, 14};
  const size_t segment =
      static_cast<size_t>(std::search(jpeg.begin(), jpeg.end(), start.begin(), start.end()) - jpeg.begin());
  ASSERT_LT(segment, jpeg.size());
  // These are references into `jpeg`, and read() opens the same bytes anew on each call, so an
  // assignment to one of them changes the file that is decoded next.
  uint8_t &flags = jpeg[segment + 11], &transform = jpeg[segment + 15];
  auto read = [&](std::optional<DCTColor> given) {
    return readAll(DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size()), given));
  };
  const Bytes converted = read({});
  transform = 0;
  // With transform 0 the file says that its colors are not converted, and the reader's wish for
  // ycc is ignored. With 1 it is the other way round: they are converted although the reader says
  // plain.
  const Bytes plain = read(DCTColor::ycc);
  EXPECT_NE(plain, converted);
  transform = 1;
  EXPECT_EQ(read(DCTColor::plain), converted);
  // This flag leaves the choice to the reader, so plain is now obeyed with the same transform
  // byte. If the reader says nothing, the file's own value still holds.
  flags |= 0x04;
  EXPECT_EQ(read(DCTColor::plain), plain);
  EXPECT_EQ(read({}), converted);
}

/* The first two quantizers and the last, of brightness and of differences. */
TEST(DCT, QuantizersFollowSizeAndCoarseness) {
  const struct {
    uint32_t width, height;
    uint8_t samples;
    float qFactor;
    std::array<int, 3> brightness, differences;
  } cases[] = {{500, 400, 2, 1, {16, 11, 64}, {17, 13, 57}},
               {500, 400, 2, 2, {24, 22, 77}, {26, 28, 77}},
               {1000, 500, 1, 0.76f, {12, 8, 59}, {13, 17, 64}},
               {1000, 500, 1, 1.5f, {20, 17, 71}, {21, 41, 71}}};
  for (auto& test : cases) {
    DCTParams params = paramsFor(3);
    params.width = test.width;
    params.height = test.height;
    params.h[0] = params.v[0] = test.samples;
    params.qFactor = test.qFactor;
    const Bytes jpeg = encode(Bytes(size_t{test.width} * test.height * 3, 99), params);
    // Both tables are in one segment, whose length is 2 + 65 + 65 = 132. The 0 is the number of
    // the first table, and its quantizers start right behind it.
    const Bytes start = {0xFF, 0xDB, 0, 132, 0};
    const uint8_t* table = &*std::search(jpeg.begin(), jpeg.end(), start.begin(), start.end()) + start.size();
    using Three = std::array<int, 3>;
    EXPECT_EQ((Three{table[0], table[1], table[63]}), test.brightness) << test.qFactor;
    // Steps over the 64 quantizers and the byte with the number of the second table.
    table += 65;
    EXPECT_EQ((Three{table[0], table[1], table[63]}), test.differences) << test.qFactor;
  }
}

TEST(DCT, CarriesNotes) {
  DCTParams params = paramsFor(3);
  params.progression = 2;
  params.qFactor = 0.76f;
  params.notes.density = DCTDensity{1, 300, 200};
  params.notes.comment = bytesOf("a comment");
  params.notes.caption = bytesOf("a caption");
  params.notes.creator = 0x1234;
  const Bytes jpeg = encode(readFile("dct-440.raw"), params);
  DCTDecodeInfo info;
  DCTDecodeFilterNew(BXMemReadStmNew(jpeg.data(), jpeg.size()), {}, &info);
  EXPECT_EQ(info.notes.density->unit, 1);
  EXPECT_EQ(info.notes.density->x, 300);
  EXPECT_EQ(info.notes.density->y, 200);
  EXPECT_EQ(info.notes.comment, params.notes.comment);
  EXPECT_EQ(info.notes.caption, params.notes.caption);
  EXPECT_EQ(info.notes.creator, 0x1234);
  EXPECT_EQ(info.qFactor, 0.76f);
  /* Each end that is told is one: what stands before it makes an image, and the last is the file's. */
  ASSERT_EQ(info.notes.scanEnds.size(), 3u);
  for (size_t i = 0; i < 3; ++i) {
    const DCTNotes::ScanEnd end = info.notes.scanEnds[i];
    // This progression has nine scans, and an end is noted after each third one: 3, 6 and 9.
    EXPECT_EQ(end.scan, 3 * (i + 1));
    Bytes part(jpeg.begin(), jpeg.begin() + end.offset);
    // The offset lies before the end marker, so each part needs one of its own. With it the last
    // part is the whole file again, byte for byte, and the earlier ones are complete images of
    // lower quality.
    part.insert(part.end(), {0xFF, 0xD9});
    bool broken;
    EXPECT_EQ(decode(part, &broken).size(), 50u * 37 * 3);
    EXPECT_FALSE(broken);
    EXPECT_EQ(part == jpeg, i == 2);
  }

  const struct {
    const char* what;
    void (*spoil)(DCTParams&);
  } bad[] = {{"unit", [](DCTParams& p) { p.notes.density = DCTDensity{3, 1, 1}; }},
             {"comment", [](DCTParams& p) { p.notes.comment.resize(65534); }},
             {"caption", [](DCTParams& p) { p.notes.caption.resize(32768); }},
             {"qFactor", [](DCTParams& p) { p.qFactor = -1; }},
             {"progression", [](DCTParams& p) { p.progression = 5; }}};
  for (auto& test : bad) {
    // Fresh settings for each case, so that one wrong value alone must cause the error.
    DCTParams spoilt = paramsFor(3);
    test.spoil(spoilt);
    Bytes none;
    EXPECT_RAISE(err::badParameter, DCTEncodeFilterNew(BXVectorWriteStmNew(none), true, spoilt)) << test.what;
  }
}

/* Damage reaches no further than the next restart marker, even if a marker is lost with it. */
TEST(DCT, GoesOnAtTheNextRestartMarker) {
  DCTParams params = paramsFor(3);
  params.restarts = true; /* one after each 8 rows */
  const Bytes sound = encode(readFile("dct-440.raw"), params), image = decode(sound);
  // Gives the offset of a restart marker. In coded data a byte of FF is followed by a zero, so the
  // pair found there is a real marker. Marker 0 comes after rows 0 to 7, marker 1 after rows 8 to
  // 15, and so on.
  auto marker = [&](uint8_t number) {
    const Bytes code = {0xFF, static_cast<uint8_t>(0xD0 + number)};
    return std::search(sound.begin(), sound.end(), code.begin(), code.end()) - sound.begin();
  };
  const ptrdiff_t first = marker(0), second = marker(1), third = marker(2);
  const struct {
    // The rows from `lostFrom` up to `lostTo` may hold anything. In the second case the cut goes
    // 20 bytes past marker 1, so the 8 rows after it lose their beginning too, and only marker 2
    // brings the decoder back, at row 24.
    const char* what;
    ptrdiff_t from, to;      /* cut out */
    size_t lostFrom, lostTo; /* rows */
  } cases[] = {{"half of a row", first + 20, second, 8, 16},
               {"a marker too", first + 20, second + 20, 8, 24},
               {"two markers", first - 30, third - 10, 0, 24}};
  for (auto& test : cases) {
    Bytes damaged = sound;
    damaged.erase(damaged.begin() + test.from, damaged.begin() + test.to);
    bool broken;
    const Bytes result = decode(damaged, &broken);
    EXPECT_TRUE(broken) << test.what;
    // Lost rows are filled in and not left out. Otherwise the sound rows behind the damage would
    // move up, and the comparison from `lostTo` on would fail.
    ASSERT_EQ(result.size(), image.size()) << test.what;
    constexpr size_t row = 50 * 3;
    EXPECT_TRUE(std::equal(image.begin(), image.begin() + test.lostFrom * row, result.begin())) << test.what;
    EXPECT_TRUE(
        std::equal(image.begin() + test.lostTo * row, image.end(), result.begin() + test.lostTo * row))
        << test.what;
  }
  /* Sound data does not need their numbers, which some writers get wrong. */
  Bytes uncounted = sound;
  // The markers now count 0, 0, 0, 3. No data is missing between them, so the decoder must go by
  // what it has read and not take the wrong numbers for a gap.
  uncounted[static_cast<size_t>(second) + 1] = uncounted[static_cast<size_t>(third) + 1] = 0xD0;
  bool broken;
  EXPECT_EQ(decode(uncounted, &broken), image);
  EXPECT_FALSE(broken);
}

TEST(DCT, AnUnfinishedImageRaises) {
  DCTParams params;
  params.width = params.height = params.components = 1;
  Bytes jpeg;
  // Finishing before the single pixel was written must raise, as the file would otherwise promise
  // a row that it does not hold.
  EXPECT_RAISE(err::writeError, DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params)->Finish());
  params.components = 5;
  EXPECT_RAISE(err::badParameter, DCTEncodeFilterNew(BXVectorWriteStmNew(jpeg), true, params));
}

TEST(DCT, TranscodesWithoutLoss) {
  Bytes progressive = readFile("dct-422-progressive.jpg");
  Bytes baseline =
      readAll(DCTTranscodeThroughTempFile(BXMemReadStmNew(progressive.data(), progressive.size())));
  DCTDecodeInfo info;
  DCTDecodeFilterNew(BXMemReadStmNew(baseline.data(), baseline.size()), {}, &info);
  EXPECT_FALSE(info.progressive);
  // The coefficients are stored in another order but not computed again, so the pixels are
  // compared for equality and not within a limit.
  EXPECT_EQ(decode(baseline), decode(progressive));
  // The data is read while the call runs, so a source that is no JPEG raises here and not when the
  // result is read.
  EXPECT_RAISE(err::fileIO, DCTTranscodeThroughTempFile(BXMemReadStmNew("no", 2)));
}

}  // namespace
