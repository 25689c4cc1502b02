/* Images in streams, coded as their dictionaries say. */
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "platform/jpx/header.h"
#include "support/streams/kinds.h"
#include "test_doc.h"

using namespace tovk;

namespace {

// Adds to the test document what the filter tests share: parameter dictionaries built from key and
// value pairs, direct booleans, and a round trip through a filter.
struct ImageDoc : TestDoc {
  KelObj params(std::initializer_list<std::pair<const char*, KelObj>> entries) {
    KelObj all = dict();
    for (auto& [key, value] : entries) KelDictPutKeyString(all, key, value);
    return all;
  }
  KelObj boolean(bool value) { return KelNewBoolean(doc, false, value); }

  /* Encodes the text with a filter, and decodes it again with the same parameters. */
  std::string through(const char* filter, KelObj encodeParams, KelObj decodeParams, const std::string& text) {
    Vector<uint8_t> coded;
    IOStm encoder = KelOpenFilterChain(doc, name(filter), encodeParams, false, BXVectorWriteStmNew(coded), 0);
    encoder->Write(text.data(), text.size());
    // The coded bytes are complete only after this, and the decoder below takes their address and
    // size when it is opened.
    encoder->Finish();
    // Ten bytes more than the text, so that a decoder that returns too much yields a longer string
    // and fails the comparison.
    std::string back(text.size() + 10, '\0');
    IOStm decoder = KelOpenFilterChain(doc, name(filter), decodeParams, true,
                                       BXMemReadStmNew(coded.data(), coded.size()), coded.size());
    back.resize(decoder->Read(back.data(), back.size()));
    return back;
  }
};

const std::string picture = "\xF0\x0F\x3C\xC3\xAA\x55\xFF\x80"; /* 16 x 4 black and white pixels */

TEST(ImageFilters, ReadTheirParameters) {
  ImageDoc doc;
  KelObj fax =
      doc.params({{"K", doc.integer(-1)}, {"Columns", doc.integer(16)}, {"BlackIs1", doc.boolean(true)}});
  EXPECT_EQ(doc.through("CCITTFaxDecode", fax, fax, picture), picture);
  KelObj inverse = doc.params({{"K", doc.integer(-1)}, {"Columns", doc.integer(16)}});
  // Without BlackIs1 the decoder gives the pixels inverted, so a difference shows that the
  // parameter is read. The filter goes by its short name here, which must work too.
  EXPECT_NE(doc.through("CCF", fax, inverse, picture), picture);

  KelObj size = doc.params({{"Width", doc.integer(16)}, {"Height", doc.integer(4)}});
  // The decoder gets no parameters and has to learn the width and height from the coded data.
  EXPECT_EQ(doc.through("JBIG2Decode", size, kelNullObj, picture), picture);

  /* From a file of its own, with a few bytes in the document that do not matter. */
  Vector<uint8_t> coded;
  IOStm encoder =
      KelOpenFilterChain(doc, doc.name("JBIG2Decode"), size, false, BXVectorWriteStmNew(coded), 0);
  encoder->Write(picture.data(), picture.size());
  encoder->Finish();
  // Length counts the few bytes in the document and not those of the file, so it must not end the
  // reading: all 8 bytes of the picture are expected. The filter is named by FFilter, as the data
  // lies outside the document.
  IOStm external = KelStreamOpenExternalFilters(
      doc, doc.params({{"FFilter", doc.name("JBIG2Decode")}, {"Length", doc.integer(5)}}),
      BXMemReadStmNew(coded.data(), coded.size()));
  std::string pixels(picture.size(), '\0');
  EXPECT_EQ(external->Read(pixels.data(), pixels.size()), picture.size());
  EXPECT_EQ(pixels, picture);

  /* Two tiles that do not end on whole bytes, and samples with their high byte first. */
  KelObj lossless = doc.params({{"Width", doc.integer(16)},
                                {"Height", doc.integer(4)},
                                {"BitsPerComponent", doc.integer(1)},
                                {"TileWidth", doc.integer(9)},
                                {"EncodeLosslessly", doc.boolean(true)}});
  // A tile width of 9 splits the 16 columns into tiles of 9 and 7 pixels. At one bit for each
  // pixel neither row fills whole bytes, so the decoder has to join the tiles bit by bit.
  EXPECT_EQ(doc.through("JPXDecode", lossless, kelNullObj, picture), picture);
  // 2 x 2 samples of 16 bits are 8 bytes, so the same picture serves as data. If the two bytes of
  // a sample were swapped, the result would differ.
  KelObj deep = doc.params({{"Width", doc.integer(2)},
                            {"Height", doc.integer(2)},
                            {"BitsPerComponent", doc.integer(16)},
                            {"EncodeLosslessly", doc.boolean(true)}});
  EXPECT_EQ(doc.through("JPXDecode", deep, kelNullObj, picture), picture);

  KelObj grey =
      doc.params({{"Columns", doc.integer(8)}, {"Rows", doc.integer(8)}, {"Colors", doc.integer(1)}});
  // This coding loses detail in general, but an even area of the middle value 0x80 comes back
  // exactly: 8 x 8 samples of one colour are the 64 bytes compared here.
  EXPECT_EQ(doc.through("DCTDecode", grey, kelNullObj, std::string(64, '\x80')), std::string(64, '\x80'));
}

/* The parameters tell neither the depth nor that the samples are palette indexes. */
TEST(ImageFilters, JPXReadsTheImageDictionary) {
  ImageDoc doc;
  std::string samples;
  // The cast keeps the low byte of each square, which gives 256 bytes without a simple pattern.
  for (int i = 0; i < 256; ++i) samples += static_cast<char>(i * i);
  for (const int bits : {4, 8, 16}) {
    KelObj indexed = doc.array();
    KelArrayPut(indexed, 0, doc.name("Indexed"));
    KelObj image = doc.params({{"Filter", doc.name("JPXDecode")}, {"BitsPerComponent", doc.integer(bits)}});
    // Only the image of 8 bits has palette indexes. The array holds just the name, without a base
    // or a table, and that must be enough to recognise them.
    if (bits == 8) KelDictPut(image, atoms::ColorSpace, indexed);
    // The height makes each image fill the 256 bytes: 32 rows of 8 bytes at 4 bits, 16 rows of 16
    // at 8 bits, and 8 rows of 32 at 16 bits. Lossless coding is requested for 16 bits alone, yet
    // the samples of all three must come back unchanged.
    KelObj size = doc.params({{"Width", doc.integer(16)},
                              {"Height", doc.integer(128 / bits)},
                              {"EncodeLosslessly", doc.boolean(bits == 16)}});
    KelObj stream = KelNewStreamInternal(doc, BXMemReadStmNew(samples.data(), samples.size()), 0, true, image,
                                         size, -1, false);
    // Has room for one byte more than there are samples, so that a surplus byte would be noticed.
    std::string found(samples.size() + 1, '\0');
    found.resize(static_cast<size_t>(KelStreamReadData(stream, found.data(), 257)));
    EXPECT_EQ(found, samples) << bits;
  }
}

// Encodes a small image with the given parameters and reads back only the header of the result.
// The 12 bytes are enough for 4 x 1 pixels with three colours of one byte each.
jpx::Header headerOf(ImageDoc& doc, KelObj params) {
  Vector<uint8_t> coded;
  IOStm encoder =
      KelOpenFilterChain(doc, doc.name("JPXDecode"), params, false, BXVectorWriteStmNew(coded), 0);
  encoder->Write("\0\1\2\3\0\0\0\0\0\0\0\0", 12);
  encoder->Finish();
  jpx::MemorySource source(std::vector<uint8_t>(coded.begin(), coded.end()));
  return jpx::readHeader(source);
}

TEST(ImageFilters, JPXKeepsPalettesAndLabColors) {
  ImageDoc doc;
  auto indexed = [&](int colors, int entries) {
    // The array holds the number of entries, their depth of 12 bits, and then one string for each
    // column. The lengths are given because the strings begin with a zero byte.
    KelObj palette = doc.integers({entries, 12});
    KelArrayPut(palette, 2, doc.string({"\0\1\x0F\xFF", 4}));
    KelArrayPut(palette, 3, doc.string({"\0\2\0\3", 4}));
    return doc.params({{"Width", doc.integer(4)},
                       {"Height", doc.integer(1)},
                       {"Colors", doc.integer(colors)},
                       {"Palette", palette}});
  };
  const jpx::Header header = headerOf(doc, indexed(1, 2));
  ASSERT_TRUE(header.palette);
  EXPECT_EQ(header.palette->depths, (std::vector<int>{12, 12}));
  // Each entry takes two bytes, the high one first: 00 01 0F FF becomes 1 and 0xFFF. Four bytes
  // are thus two entries, which is why a count of 3 is refused below.
  EXPECT_EQ(header.palette->columns, (std::vector<std::vector<uint16_t>>{{1, 0xFFF}, {2, 3}}));
  // A palette is looked up with a single index, so an image of three colours cannot have one.
  EXPECT_RAISE(err::objectRefuses, headerOf(doc, indexed(3, 2)));
  EXPECT_RAISE(err::objectRefuses, headerOf(doc, indexed(1, 3))); /* more entries than there are */

  using Lab = std::optional<std::array<uint32_t, 7>>;
  // The first six numbers are the range, with defaults when none is given. The last one holds the
  // characters of the illuminant's name, as 0x44 0x36 0x35 for D65, and those of D50 when there is
  // none. The name D93 gives 0, and an integer is added to 0x43540000.
  const struct {
    KelObj range, illuminant;
    Lab lab;
  } cases[] = {
      {kelNullObj, kelNullObj, Lab({100, 0, 170, 128, 200, 96, 0x00443530})},
      {doc.integers({90, 1, 180, 2, 210, 3}), doc.name("D65"), Lab({90, 1, 180, 2, 210, 3, 0x00443635})},
      {kelNullObj, doc.name("F11"), Lab({100, 0, 170, 128, 200, 96, 0x00463131})},
      {kelNullObj, doc.name("D93"), Lab({100, 0, 170, 128, 200, 96, 0})},
      {kelNullObj, doc.integer(9300), Lab({100, 0, 170, 128, 200, 96, 0x43540000 + 9300})},
  };
  for (auto& test : cases) {
    KelObj space = doc.params({{"Method", doc.integer(14)}});
    // A null in the table means that the entry is left out, so that the defaults are tested.
    if (!KelObjIsNull(test.range)) KelDictPut(space, atoms::Range, test.range);
    if (!KelObjIsNull(test.illuminant)) KelDictPut(space, atoms::Illuminant, test.illuminant);
    KelObj spaces = doc.array();
    KelArrayPut(spaces, 0, space);
    const jpx::Header read = headerOf(doc, doc.params({{"Width", doc.integer(4)},
                                                       {"Height", doc.integer(1)},
                                                       {"Colors", doc.integer(3)},
                                                       {"ColorSpace", spaces}}));
    // Has to stop the test on failure, as the next line reads the first element.
    ASSERT_EQ(read.colors.size(), 1u);
    EXPECT_EQ(read.colors[0].lab, test.lab);
  }
}

TEST(ImageFilters, RefuseWhatCannotBe) {
  ImageDoc doc;
  // Opens a decoder on empty data. Nothing is read from it, so the error must come from the
  // parameters while the filter is being opened.
  auto open = [&](const char* filter, KelObj params) {
    KelOpenFilterChain(doc, doc.name(filter), params, true, BXMemReadStmNew("", 0), 0);
  };
  EXPECT_RAISE(err::outOfRange, open("CCITTFaxDecode", doc.params({{"Columns", doc.integer(-5)}})));
  KelObj jbig2 =
      doc.params({{"Width", doc.integer(16)}, {"Height", doc.integer(4)}, {"JB2Quality", doc.integer(256)}});
  EXPECT_RAISE(err::outOfRange, doc.through("JBIG2Decode", jbig2, kelNullObj, picture));
  EXPECT_RAISE(err::outOfMemory, open("DCTDecode", doc.params({{"ColorTransform", doc.integer(5)}})));
  /* Shared segments that are a JBIG2 image, which could name itself. */
  KelObj globals = KelNewEmptyStream(doc);
  KelDictPut(KelStreamDict(globals), atoms::Filter, doc.name("JBIG2Decode"));
  // The outer filter is known, as the first test shows. What is refused is the filter in the
  // dictionary of the shared segments.
  EXPECT_RAISE(err::unknownFilter, open("JBIG2Decode", doc.params({{"JBIG2Globals", globals}})));
}

}  // namespace
