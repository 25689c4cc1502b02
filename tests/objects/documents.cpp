#include "test_doc.h"
#include "objects/dictionary.h"
#include "objects/strings.h"
#include "support/limits.h"

using namespace tovk;

namespace {

TEST(Documents, ATableHolds256) {
  std::vector<KelDoc> docs;
  while (docs.size() < 256) docs.push_back(KelDocNew(false));
  EXPECT_RAISE(err::documentTableFull, KelDocNew(false));
  uint32_t lastSerial = KelDocGetSerial(docs[255]), slot = docs[100]->slot;
  KelDocClose(docs[100]);
  docs[100] = KelDocNew(false);
  EXPECT_EQ(docs[100]->slot, slot);
  EXPECT_GT(KelDocGetSerial(docs[100]), lastSerial);
  for (KelDoc doc : docs) KelDocClose(doc);
}

TEST(Documents, TheRootIsAnIndirectCatalog) {
  TestDoc doc;
  KelObj pages = doc.dict(true), catalog = doc.dict(true);
  KelDictPut(pages, atoms::Type, doc.name("Pages"));
  for (KelObj wrong : {doc.dict(), doc.array(true), pages})
    EXPECT_RAISE(err::badParameter, KelDocSetRoot(doc, wrong));
  KelDocSetRoot(doc, catalog);
  KelDictPut(catalog, atoms::Type, doc.name("Catalog"));
  KelDocSetRoot(doc, catalog);
  EXPECT_TRUE(KelObjEqual(KelDocGetRoot(doc), catalog));
}

TEST(Documents, VersionsInTheCatalog) {
  TestDoc doc;
  struct {
    const char* text;
    int minor; /* -1: no version */
  } const cases[] = {{"1.7", 7},   {"1.7a", -1},    {"1.", -1}, {".7", -1},
                     {"a1.7", -1}, {"1.99999", -1}, {"1", -1}};
  for (const auto& each : cases) {
    KelDictPut(doc.doc->root, atoms::Version, doc.name(each.text));
    KelVersion version;
    EXPECT_EQ(KelDocGetCatalogVersion(doc, &version), each.minor >= 0) << each.text;
    if (each.minor >= 0) {
      EXPECT_EQ(version, (KelVersion{1, 7}));
    }
  }
  KelDocSetMinorVersionAtLeast(doc, 4);
  EXPECT_EQ(KelDocGetMinorVersion(doc), 6);
  KelDocSetCatalogVersion(doc);
  EXPECT_EQ(KelNameGetString(KelDictGet(doc.doc->root, atoms::Version)), "1.6");
}

TEST(ObjectTable, GrowsWithoutFillingWhatNobodyLooksAt) {
  TestDoc doc;
  KelDocGetOrAddEntry(doc, limits::objectNumber);
  EXPECT_EQ(KelDocGetNumObjects(doc), 0x800000);
  size_t filled = 0;
  for (const auto& block : doc.doc->indirect.blocks) filled += !block.entries.empty();
  EXPECT_LE(filled, 2u);
  EXPECT_RAISE(err::badMasterIndex, KelDocGetOrAddEntry(doc, limits::objectNumber + 1));
  EXPECT_RAISE(err::badMasterIndex, KelDocLookupIndirect(doc, 0x800000));
  EXPECT_RAISE(err::objectRefuses, KelDocTranslateObjNum(doc, 0x800000));
}

/* A number that no section lists reads as null, and asking is no change. */
TEST(ObjectTable, AskingChangesNothing) {
  TestDoc doc;
  KelDocEnsureIndirectBlocks(doc, 50);
  KelDocSetDirty(doc, false);
  KelObj obj = KelDocGetObjByID(doc, 40);
  EXPECT_TRUE(KelObjIsNull(obj));
  EXPECT_FALSE(KelObjIsModifiedIndirect(obj));
  EXPECT_FALSE(KelDocIsDirty(doc));
}

/* ---- Leaving memory ---- */

TEST(Storage, ValuesComeBackAsTheyWere) {
  TestDoc doc;
  KelObj dict = doc.dict(true), list = doc.integers({1, 2, 3}), string = doc.string("some text", true);
  KelDictPutKeyString(dict, "List", list);
  KelDictPutKeyString(dict, "OwnName", doc.name("AnotherName"));
  for (KelObj obj : {dict, list, string}) {
    KelObjUnload(obj);
    EXPECT_EQ(KelObjGetEntry(obj.value)->state, kelUnloaded);
  }
  EXPECT_EQ(contentsOf(KelDictGetKeyString(dict, "List")), "1 2 3");
  EXPECT_EQ(keysOf(dict), "List OwnName ");
  EXPECT_EQ(KelStringValueAsView(string), "some text");
  EXPECT_EQ(KelObjGetEntry(dict.value)->state, kelSaved);
  KelDictPutKeyString(dict, "More", doc.integer(1));
  EXPECT_EQ(KelObjGetEntry(dict.value)->state, kelLoaded);
  KelObjUnload(dict);
  EXPECT_TRUE(KelDictKnownKeyString(dict, "More"));
}

TEST(Storage, MuchDataLeavesMemoryAndNothingIsLost) {
  TestDoc doc;
  KelObj all = doc.array(true), locked = doc.string("locked", true);
  KelObjEntryLock lock(KelObjGetEntry(locked.value));
  constexpr int count = 60000;
  for (int number = 0; number < count; ++number) {
    KelObj dict = doc.dict(number % 2);
    KelDictPut(dict, atoms::Length, doc.integer(number));
    KelDictPut(dict, atoms::Type, doc.string("number " + std::to_string(number)));
    KelArrayPut(all, number, dict);
  }
  EXPECT_LT(doc.doc->storage, 3 << 20);
  EXPECT_EQ(KelObjGetEntry(locked.value)->state, kelLoaded);
  for (int number = 0; number < count; number += 7) {
    KelObj dict = KelArrayGet(all, number);
    ASSERT_EQ(KelIntegerValue(KelDictGet(dict, atoms::Length)), number);
    ASSERT_EQ(KelStringValueAsView(KelDictGet(dict, atoms::Type)), "number " + std::to_string(number));
  }
}

/* Comparing two strings must not read what the second one has driven out. */
TEST(Storage, StringsHandedOutStayAWhile) {
  TestDoc doc;
  KelObj string = doc.string("first", true);
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  for (int number = 0; number < 100; ++number) doc.string(std::string(50000, 'x'));
  EXPECT_EQ(KelObjGetEntry(string.value)->state, kelLoaded);
  EXPECT_EQ(std::string_view(bytes, 5), "first");
}

}  // namespace
