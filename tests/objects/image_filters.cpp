/* Images in streams, coded as their dictionaries say. */
#include "objects/filters.h"
#include "objects/stream.h"
#include "support/streams/kinds.h"
#include "test_doc.h"

using namespace tovk;

namespace {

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
    encoder->Finish();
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
  EXPECT_NE(doc.through("CCF", fax, inverse, picture), picture);

  KelObj size = doc.params({{"Width", doc.integer(16)}, {"Height", doc.integer(4)}});
  EXPECT_EQ(doc.through("JBIG2Decode", size, kelNullObj, picture), picture);

  /* Two tiles that do not end on whole bytes, and samples with their high byte first. */
  KelObj lossless = doc.params({{"Width", doc.integer(16)},
                                {"Height", doc.integer(4)},
                                {"BitsPerComponent", doc.integer(1)},
                                {"TileWidth", doc.integer(9)},
                                {"EncodeLosslessly", doc.boolean(true)}});
  EXPECT_EQ(doc.through("JPXDecode", lossless, kelNullObj, picture), picture);
  KelObj deep = doc.params({{"Width", doc.integer(2)},
                            {"Height", doc.integer(2)},
                            {"BitsPerComponent", doc.integer(16)},
                            {"EncodeLosslessly", doc.boolean(true)}});
  EXPECT_EQ(doc.through("JPXDecode", deep, kelNullObj, picture), picture);

  KelObj grey =
      doc.params({{"Columns", doc.integer(8)}, {"Rows", doc.integer(8)}, {"Colors", doc.integer(1)}});
  EXPECT_EQ(doc.through("DCTDecode", grey, kelNullObj, std::string(64, '\x80')), std::string(64, '\x80'));
}

TEST(ImageFilters, RefuseWhatCannotBe) {
  ImageDoc doc;
  auto open = [&](const char* filter, KelObj params) {
    KelOpenFilterChain(doc, doc.name(filter), params, true, BXMemReadStmNew("", 0), 0);
  };
  EXPECT_RAISE(err::outOfRange, open("CCITTFaxDecode", doc.params({{"Columns", doc.integer(-5)}})));
  EXPECT_RAISE(err::dctParams, open("DCTDecode", doc.params({{"ColorTransform", doc.integer(5)}})));
  /* Shared segments that are a JBIG2 image, which could name itself. */
  KelObj globals = KelNewEmptyStream(doc);
  KelDictPut(KelStreamDict(globals), atoms::Filter, doc.name("JBIG2Decode"));
  EXPECT_RAISE(err::unknownFilter, open("JBIG2Decode", doc.params({{"JBIG2Globals", globals}})));
}

}  // namespace
