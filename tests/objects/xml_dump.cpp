#include "objects/walks/walker.h"
#include "support/streams/kinds.h"
#include "test_doc.h"

using namespace tovk;

namespace {

std::string dump(KelDoc doc, void (*prepare)(KelObjWalker) = nullptr) {
  Vector<uint8_t> text;
  IOStm stream = BXVectorWriteStmNew(text);
  KelObjWalker walker = KelObjWalkerNew();
  KelObjWalkerSetStream(walker, stream.get());
  if (prepare) prepare(walker);
  XMLDumpDocument(walker, doc);
  KelObjWalkerDestroy(walker);
  stream->Finish();
  return {text.begin(), text.end()};
}

/* What stands for one value under the key K of the catalog. */
std::string dumpValue(TestDoc& doc, KelObj value) {
  KelDictPutKeyString(KelDocGetRoot(doc), "K", value);
  std::string text = dump(doc);
  size_t start = text.find(" KEY=\"K\"") + 8;
  return text.substr(start, text.find("</DICT>") - start - 1);
}

TEST(XMLDump, Documents) {
  TestDoc doc;
  KelObj root = KelDocGetRoot(doc), pages = doc.dict(true);
  KelDictPut(root, atoms::Type, doc.name("Catalog"));
  KelDictPut(root, atoms::Pages, pages);
  KelDictPut(pages, atoms::Type, doc.name("Pages"));
  KelDictPut(pages, atoms::Kids, doc.array());
  KelDictPut(pages, atoms::Count, doc.integer(0));
  KelDictPut(pages, atoms::Parent, pages);
  EXPECT_EQ(dump(doc),
            "<PDF>\n<CATALOG>\n<DICT DEFINE=\"1/0\">\n<DICT KEY=\"Pages\" DEFINE=\"2/0\">\n"
            "<DICT KEY=\"Parent\" REF=\"2/0\"/>\n<INT KEY=\"Count\" VAL=\"0\"/>\n"
            "<NAME KEY=\"Type\" VAL=\"Pages\"/>\n<ARRAY KEY=\"Kids\">\n</ARRAY>\n</DICT>\n"
            "<NAME KEY=\"Type\" VAL=\"Catalog\"/>\n</DICT>\n</CATALOG>\n<INFO>\n<NULL/>\n</INFO>\n</PDF>\n");
  auto hideLeaves = [](KelObjWalker walker) {
    KelObjWalkerAddLeafProc(walker, [](KelObj, BXBool, BXStm, void*) -> BXBool { return true; }, nullptr);
  };
  EXPECT_EQ(dump(doc, hideLeaves).find("VAL"), std::string::npos);
}

TEST(XMLDump, ValuesCanBeReadBack) {
  TestDoc doc;
  struct {
    KelObj value;
    const char* text;
  } const cases[] = {
      {KelNewInteger64(doc, false, 5000000000), " VAL=\"5000000000\"/>"},
      {KelNewFloat(doc, false, 100000.5f), " VAL=\"100000.5\"/>"},
      {doc.name("a b&c"), " VAL=\"a b&amp;c\"/>"},
      {doc.name("50% <\x80"), " VAL=\"50%25 %3C%80\"/>"},
      {doc.string(""), "></STRING>"},
      {doc.string("a<b\r"), " ENCODING=\"ASCII\">a&lt;b&#13;</STRING>"},
      {doc.string("a\x01"), " ENCODING=\"HEX\">6101</STRING>"},
      {doc.string({"\xFE\xFF\0A\0\xE9", 6}), " ENCODING=\"Unicode\">A&#233;</STRING>"},
      {doc.string({"\xFE\xFF\xD8\x3D\xDE\x00", 6}), " ENCODING=\"HEX\">FEFFD83DDE00</STRING>"},
  };
  for (const auto& each : cases) EXPECT_EQ(dumpValue(doc, each.value), each.text);
}

/* Bookmarks are a chain of references that may be as long as a file likes. */
TEST(XMLDump, LongChains) {
  TestDoc doc;
  KelObj last = KelDocGetRoot(doc);
  for (int number = 0; number < 100000; ++number) {
    KelObj next = doc.dict(true);
    KelDictPut(last, atoms::Next, next);
    last = next;
  }
  EXPECT_GT(dump(doc).size(), 1000000u);
}

/* A procedure that walks on by itself leaves the outer walk, and its path, as they were. */
TEST(XMLDump, WalksInsideWalks) {
  TestDoc doc;
  KelObj outer = doc.integers({1, 2}), inner = doc.integers({3, 4});
  struct Data {
    KelObjWalker walker;
    KelObj inner;
    std::string seen;
  } data = {KelObjWalkerNew(), inner, ""};
  auto leaf = [](KelObj obj, BXBool, BXStm, void* clientData) -> BXBool {
    auto& data = *static_cast<Data*>(clientData);
    int32_t depth = KelObjWalkerGetDepth(data.walker);
    data.seen += std::to_string(KelIntegerValue(obj)) + "@" +
                 std::to_string(KelObjWalkerGetPathKey(data.walker, depth)) + " ";
    if (KelIntegerValue(obj) == 1) KelObjWalkerWalk(data.walker, data.inner);
    return true;
  };
  auto skip = [](KelObj, BXBool, BXStm, void*) -> BXBool { return true; };
  KelObjWalkerAddLeafProc(data.walker, leaf, &data);
  KelObjWalkerAddBeginProc(data.walker, skip, nullptr);
  KelObjWalkerAddEndProc(data.walker, skip, nullptr);
  KelObjWalkerWalk(data.walker, outer);
  EXPECT_EQ(data.seen, "1@0 3@0 4@1 2@1 ");
  EXPECT_EQ(KelObjWalkerGetDepth(data.walker), -1);
  KelObjWalkerDestroy(data.walker);
}

TEST(XMLDump, IsWithinReachOfPlugIns) {
  HFT table = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0);
  ASSERT_TRUE(table);
  EXPECT_EQ(table[51], reinterpret_cast<BXProcedure>(XMLDumpDocument));
  EXPECT_EQ(table[52], reinterpret_cast<BXProcedure>(KelObjWalkerNew));
  EXPECT_EQ(table[61], reinterpret_cast<BXProcedure>(KelObjWalkerAddFinishProc));
}

}  // namespace
