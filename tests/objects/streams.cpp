#include "objects/stream.h"

#include "objects/filters.h"
#include "support/streams/kinds.h"
#include "test_doc.h"

using namespace tovk;

namespace {

std::string all(IOStm stream) {
  std::string data(100000, 0);
  data.resize(stream->Read(data.data(), data.size()));
  return data;
}
std::string decodedData(KelObj stream) { return all(KelStreamGetDataStm(stream, KelStmModeDecoded)); }
std::string storedData(KelObj stream) { return all(KelStreamGetDataStm(stream, KelStmModeRaw)); }

struct StreamDoc : TestDoc {
  IOStm memory(std::string_view text) { return BXMemReadStmNew(text.data(), text.size()); }
  KelObj filtered(std::initializer_list<const char*> filters) {
    KelObj attributes = dict(), list = array();
    for (const char* filter : filters) KelArrayPut(list, KelArrayLength(list), name(filter));
    KelDictPutKeyString(attributes, "Filter", filters.size() == 1 ? KelArrayGet(list, 0) : list);
    return attributes;
  }
  KelObj stream(std::string_view text, KelObj attributes = {}, bool encode = false, bool byReference = false) {
    return KelNewStreamInternal(doc, memory(text), 0, encode, attributes, kelNullObj, -1, byReference);
  }
};

const std::string text = "a text of a few words, and of a few more words, and of a few more words again";

TEST(KelStreams, KeepTheirDataAsTheyGotIt) {
  StreamDoc doc;
  KelObj stream = doc.stream(text);
  EXPECT_EQ(decodedData(stream), text);
  EXPECT_EQ(KelStreamLength(stream), static_cast<int32_t>(text.size()));
  EXPECT_TRUE(KelObjEqual(KelDictGet(stream, atoms::Length), KelDictGet(KelStreamDict(stream), atoms::Length)));
  EXPECT_EQ(keysOf(KelStreamDict(KelNewEmptyStream(doc))), "Length ");
  EXPECT_EQ(decodedData(KelNewEmptyStream(doc)), "");

  /* Data that is encoded already is taken to its end, whatever length was given. */
  BXStm source = BXMemStmRdOpen(text.data(), text.size());
  stream = KelNewStream(doc, true, source, 2, false, kelNullObj, kelNullObj, 5);
  EXPECT_EQ(decodedData(stream), text.substr(2));
  KelStreamSetData(stream, source, -1, true, kelNullObj, kelNullObj, 5);
  EXPECT_EQ(decodedData(stream), text.substr(0, 5));
  EXPECT_RAISE(err::sourceTooShort, KelStreamSetData(stream, source, 70, true, kelNullObj, kelNullObj, 50));
  EXPECT_EQ(decodedData(stream), text.substr(0, 5));
  BXStmClose(source);
  EXPECT_RAISE(err::expectedIndirect, KelNewStream(doc, false, nullptr, 0, false, kelNullObj, kelNullObj, 0));
  EXPECT_RAISE(err::expectedDirect, KelNewStream(doc, true, nullptr, 0, false, doc.dict(true), kelNullObj, 0));
}

TEST(KelStreams, AreEncodedByTheFiltersOfTheirDictionary) {
  StreamDoc doc;
  for (auto filters : {std::initializer_list<const char*>{"FlateDecode"}, {"ASCII85Decode", "LZWDecode"}, {"AHx"}, {"A85", "RL", "Fl"}}) {
    for (bool byReference : {false, true}) {
      KelObj stream = doc.stream(text, doc.filtered(filters), true, byReference);
      EXPECT_EQ(decodedData(stream), text);
      EXPECT_NE(storedData(stream), text);
      if (!byReference) {
        EXPECT_EQ(KelStreamLength64(stream), static_cast<int64_t>(storedData(stream).size()));
      }
      KelObj copy = doc.stream(storedData(stream), doc.filtered(filters));
      EXPECT_EQ(decodedData(copy), text);
    }
  }
  EXPECT_RAISE(err::noEncodeFilter2, doc.stream(text, doc.filtered({"Nonsense"}), true));
  EXPECT_RAISE(err::noDecodeFilter2, decodedData(doc.stream(text, doc.filtered({"Nonsense"}))));
  KelObj many = doc.filtered({});
  for (int i = 0; i < 33; ++i) KelArrayPut(KelDictGet(many, atoms::Filter), i, doc.name("FlateDecode"));
  EXPECT_RAISE(err::tooComplex, decodedData(doc.stream(text, many)));
}

TEST(KelStreams, FilterParametersAreReadAndChecked) {
  StreamDoc doc;
  struct {
    const char* filter;
    const char* key;
    int32_t value;
    BXErrorCode code;
  } cases[] = {{"FlateDecode", "Predictor", 12, 0},          {"FlateDecode", "Predictor", 3, err::flateParams},
               {"FlateDecode", "Columns", 0, 0},             {"LZWDecode", "EarlyChange", 0, 0},
               {"LZWDecode", "EarlyChange", -3, err::lzwParams}, {"LZWDecode", "Predictor", 99, err::lzwParams}};
  for (auto& c : cases) {
    KelObj params = doc.dict(), attributes = doc.filtered({"ASCII85Decode", c.filter}), list = doc.array();
    KelDictPutKeyString(params, c.key, doc.integer(c.value));
    KelArrayPut(list, 1, params);
    BXErrorCode code = attempt([&] {
      KelObj stream = KelNewStreamInternal(doc, doc.memory(text), 0, true, attributes, list, -1, false);
      KelDictPutKeyString(stream, "DecodeParms", list);
      EXPECT_EQ(decodedData(stream), text);
    });
    EXPECT_EQ(code, c.code) << c.filter << c.key << c.value;
  }
}

TEST(KelStreams, DataHeldByReferenceIsAWindowOfItsSource) {
  StreamDoc doc;
  IOStm source = doc.memory(text);
  source->SeekTo(10);
  KelObj stream = KelNewStreamInternal(doc, source, -1, false, kelNullObj, kelNullObj, -1, true);
  EXPECT_EQ(KelStreamPos(stream), 10);
  EXPECT_EQ(KelStreamLength(stream), static_cast<int32_t>(text.size()) - 10);
  IOStm one = KelStreamGetDataStm(stream, KelStmModeDecoded), two = KelStreamGetDataStm(stream, KelStmModeDecoded);
  EXPECT_EQ(one->Tell(), 0u);
  for (size_t i = 10; i < 20; ++i) {
    EXPECT_EQ(one->GetByte(), text[i]);
    EXPECT_EQ(two->GetByte(), text[i]);
  }
  EXPECT_EQ(source->Tell(), 10u);
}

TEST(KelStreams, ChangingTheDataKeepsOrReplacesTheDictionary) {
  StreamDoc doc;
  KelObj stream = doc.stream(text, doc.filtered({"FlateDecode"}), true);
  KelObj dict = KelStreamDict(stream);
  KelStreamSetDataInternal(stream, doc.memory("new"), 0, true, dict, kelNullObj, -1, false);
  EXPECT_EQ(decodedData(stream), "new");
  EXPECT_TRUE(KelObjEqual(KelStreamDict(stream), dict));
  EXPECT_RAISE(err::hasContainer, doc.stream("x", dict)); /* it belongs to the stream */
  KelStreamSetDataInternal(stream, doc.memory("plain"), 0, true, kelNullObj, kelNullObj, -1, false);
  EXPECT_EQ(storedData(stream), "plain");
  doc.stream("x", dict);
}

TEST(KelStreams, ContentsMayBeSeveralStreams) {
  StreamDoc doc;
  auto contents = [&](std::initializer_list<KelObj> streams) {
    KelObj list = doc.array();
    for (KelObj stream : streams) KelArrayPut(list, KelArrayLength(list), stream);
    return all(KelContentsOpenStm(list));
  };
  KelObj q = doc.stream("q"), end = doc.stream("Q");
  EXPECT_EQ(contents({q, end}), "q Q");
  EXPECT_EQ(contents({q}), "q");
  EXPECT_EQ(contents({}), "");
  EXPECT_EQ(contents({q, doc.integer(5), end}), "q Q");
  EXPECT_EQ(all(KelContentsOpenStm(q)), "q");
}

TEST(KelStreams, InlineImagesNameTheirFiltersInShort) {
  StreamDoc doc;
  IOStm source = doc.memory("/W 4 /H 1 /BPC 8 /CS /G /F /AHx ID 41424344>EI");
  KelObj dict = KelReadInlineImageDict(doc, source);
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(dict, "W")), 4);
  EXPECT_EQ(all(KelStreamOpenDecodeFilters(dict, kelNullObj, true, source, true)), "ABCD");
  EXPECT_EQ(all(source), "EI");
  EXPECT_RAISE(err::badDictKey, KelReadInlineImageDict(doc, doc.memory("/W 4 5 ID")));
  EXPECT_RAISE(err::badDictKey, KelReadInlineImageDict(doc, doc.memory("/W 4 ")));
}

}  // namespace
