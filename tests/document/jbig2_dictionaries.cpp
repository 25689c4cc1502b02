/* Images of two pages that share the symbols of one stream. */
#include "document/jbig2_dictionaries.h"

#include <gtest/gtest.h>

#include "document/error_codes.h"
#include "filters/codecs/jbig2/decoder.h"
#include "filters/codecs/jbig2/encoder.h"
#include "objects/streams/stream.h"
#include "pdf.h"
#include "raises.h"
#include "support/atoms.h"

using namespace tovk;

namespace {

using Bytes = Vector<uint8_t>;

std::string stream(const std::string& entries, const Bytes& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" +
         std::string(data.begin(), data.end()) + "\nendstream";
}

/* Two symbols of 32 x 32 pixels with some noise. */
Bytes sharedSymbols() {
  Vector<JBIG2Symbol> symbols;
  uint32_t noise = 1;
  for (int i = 0; i < 2; ++i) {
    JBIG2Budget budget;
    JBIG2Bitmap bitmap = JBIG2BitmapCreate(budget, 32, 32);
    for (uint8_t& byte : bitmap.bytes)
      byte = static_cast<uint8_t>((noise = noise * 1664525 + 1013904223) >> 24);
    symbols.push_back(makeSymbol(std::move(bitmap)));
  }
  Bytes data;
  JBIG2WriteSegment(data, 0, JBIG2Segment::symbolDictionary, {}, 0, JBIG2SymbolDictEncode(symbols, 2));
  return data;
}

/* An image that shows one of them. */
Bytes imageOf(int symbol) {
  Bytes page = {0, 0, 0, 32, 0, 0, 0, 32, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0};
  Bytes text = {0, 0, 0, 32, 0, 0, 0, 32, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x10, 0, 0, 0, 1};
  JBIG2MqEncoder encoder(text);
  JBIG2IntContexts integers(1);
  for (JBIG2Integer kind : {IADT, IADT, IAFS}) JBIG2IntEncode(encoder, integers, kind, 0);
  encoder.encode(integers.symbols[1], symbol);
  JBIG2IntEncode(encoder, integers, IADS, std::nullopt);
  encoder.finish();
  const uint32_t shared[] = {0};
  Bytes data;
  JBIG2WriteSegment(data, 1, JBIG2Segment::pageInformation, {}, 1, page);
  JBIG2WriteSegment(data, 2, JBIG2Segment::textRegion | 2, shared, 1, text);
  return data;
}

const std::string image =
    "/Type/XObject/Subtype/Image/Width 32/Height 32/BitsPerComponent "
    "1/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals 7 0 R>>";
std::map<int, std::string> objects() {
  return {
      {1, "<</Type/Catalog/Pages 2 0 R>>"},
      {2, "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 99 99]>>"},
      {3, "<</Type/Page/Parent 2 0 R/Resources<</XObject<</I 5 0 R>>>>>>"},
      {4, "<</Type/Page/Parent 2 0 R/Resources<</XObject<</I 6 0 R>>>>>>"},
      {5, stream(image, imageOf(0))},
      {6, stream(image, imageOf(1))},
      {7, stream("", sharedSymbols())},
  };
}

KelObj globalsOf(KelObj stream) {
  return KelDictGet(KelDictGet(KelStreamDict(stream), atoms::DecodeParms), atoms::JBIG2Globals);
}

std::string pixels(KelObj stream) {
  std::string data(200, '\0');
  data.resize(KelStreamGetDataStm(stream, KelStmModeDecoded)->Read(data.data(), data.size()));
  return data;
}

TEST(JBIG2Dictionaries, DeletingPagesShortensThem) {
  TestDoc doc(objects());
  KelObj kept = KelDocGetObjByID(PDDocGetKelDoc(doc), 5);
  const std::string before = pixels(kept);
  EXPECT_EQ(before.size(), 128u);
  EXPECT_EQ(PDDocJBIG2DictionariesOnDeletePages(doc, 0, 1), Vector<int32_t>{7});
  PDDocDeletePages(doc, 1, 1, nullptr, nullptr);
  EXPECT_NE(KelObjGetID(globalsOf(kept)), 7);
  EXPECT_LT(KelStreamLength(globalsOf(kept)), static_cast<int32_t>(sharedSymbols().size()) * 3 / 4);
  EXPECT_EQ(pixels(kept), before);

  std::map<int, std::string> elsewhere = objects(); /* the symbols lie in another file */
  elsewhere[7] = stream("/F(symbols.jb2)", sharedSymbols());
  EXPECT_TRUE(PDDocJBIG2DictionariesOnDeletePages(TestDoc(elsewhere), 0, 1).empty());
}

TEST(JBIG2Dictionaries, AnImageThatSharesDecodeParmsKeepsItsSymbols) {
  std::map<int, std::string> sharing = objects();
  const std::string entries = image.substr(0, image.find("<<")) + " 8 0 R";
  sharing[5] = stream(entries, imageOf(0));
  sharing[6] = stream(entries, imageOf(1));
  sharing[8] = "<</JBIG2Globals 7 0 R>>";
  TestDoc doc(sharing);
  const KelObj optimized = KelDocGetObjByID(PDDocGetKelDoc(doc), 5);
  const KelObj other = KelDocGetObjByID(PDDocGetKelDoc(doc), 6);
  const std::string before = pixels(other);
  PDDocOptimizeJBIG2DictionariesForPages(doc, nullptr, 0, 0, false);
  EXPECT_NE(KelObjGetID(globalsOf(optimized)), 7);
  EXPECT_EQ(pixels(other), before);
}

TEST(JBIG2Dictionaries, SavesHandleMarkedImagesOnly) {
  TestDoc doc(objects());
  KelDoc kel = PDDocGetKelDoc(doc);
  KelObj first = KelDocGetObjByID(kel, 5);
  PDDocOptimizeJBIG2Dictionaries(doc, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(KelObjGetID(globalsOf(first)), 7);
  KelDictPutKeyString(KelStreamDict(first), "ZMRA_JBIG2Unoptimized", KelNewBoolean(kel, false, true));
  std::string heard;
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  monitor.setText = [](BXText text, void* data) {
    *static_cast<std::string*>(data) += BXTextGetEncoded(text, PDGetHostEncoding());
  };
  monitor.setCurrValue = [](int32_t value, void* data) {
    *static_cast<std::string*>(data) += ' ' + std::to_string(value);
  };
  auto cancel = [](void*) -> BXBool { return true; };
  EXPECT_RAISE(err::saveCancelled, PDDocOptimizeJBIG2Dictionaries(doc, &monitor, &heard, cancel, nullptr));
  EXPECT_EQ(heard, "Optimizing JBIG2 Dictionaries 0");
  PDDocOptimizeJBIG2Dictionaries(doc, nullptr, nullptr, nullptr, nullptr);
  EXPECT_NE(KelObjGetID(globalsOf(first)), 7);
  EXPECT_EQ(KelObjGetID(globalsOf(KelDocGetObjByID(kel, 6))), 7);
}

}  // namespace
