/*
 * Checks the limits and rules of documents: how many can be open, what may be the root, which
 * version texts count, how far the table of objects goes and when an object can be read again from
 * its file. TestDoc gives a new document to change, while TestFile and OpenedText give one read
 * from text, which reading again needs.
 */
#include "objects/dictionary.h"
#include "objects/strings.h"
#include "objects/xref/file_places.h"
#include "support/limits.h"
#include "test_doc.h"
#include "test_file.h"

using namespace tovk;

namespace {

// A document left open by an earlier test would take a place in the table and make the loop raise
// before it reached 256. This test closes its own at the end for the same reason.
TEST(Documents, ATableHolds256) {
  std::vector<KelDoc> docs;
  while (docs.size() < 256) docs.push_back(KelDocNew(false));
  EXPECT_RAISE(err::documentTableFull, KelDocNew(false));
  uint32_t lastSerial = KelDocGetSerial(docs[255]), slot = docs[100]->slot;
  KelDocClose(docs[100]);
  docs[100] = KelDocNew(false);
  // A slot is used again after closing, so it does not identify a document for good. The serial
  // goes on rising.
  EXPECT_EQ(docs[100]->slot, slot);
  EXPECT_GT(KelDocGetSerial(docs[100]), lastSerial);
  for (KelDoc doc : docs) KelDocClose(doc);
}

TEST(Documents, TheRootIsAnIndirectCatalog) {
  TestDoc doc;
  KelObj pages = doc.dict(true), catalog = doc.dict(true);
  KelDictPut(pages, atoms::Type, doc.name("Pages"));
  // A direct dictionary, an indirect array and a dictionary of another type are refused. One
  // without a type is accepted below.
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
  // The new document already has 6, so asking for at least 4 changes nothing.
  KelDocSetMinorVersionAtLeast(doc, 4);
  EXPECT_EQ(KelDocGetMinorVersion(doc), 6);
  KelDocSetCatalogVersion(doc);
  EXPECT_EQ(KelNameGetString(KelDictGet(doc.doc->root, atoms::Version)), "1.6");
}

TEST(ObjectTable, GrowsWithoutFillingWhatNobodyLooksAt) {
  TestDoc doc;
  KelDocGetOrAddEntry(doc, limits::objectNumber);
  // Adding the highest number allowed makes the count 0x800000, and 0x800000 itself is refused as
  // a number below.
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

TEST(Documents, AnObjectCanBeReadAgain) {
  TestFile file;
  file.add("<</Type/Catalog>>").add("[1[2]]").end("/Root 1 0 R");
  OpenedText opened(file.text);
  KelObj array = KelDocGetObjByID(opened.doc, 2), inner = KelArrayGet(array, 1);
  EXPECT_FALSE(KelObjIsModified(array));
  // Changes a direct array inside object 2, and object 2 as a whole counts as modified. Reading it
  // again brings back the 2 in place of the 9.
  KelArrayPut(inner, 0, KelNewInteger(nullptr, false, 9));
  EXPECT_TRUE(KelObjIsModified(array));
  EXPECT_RAISE(err::expectedIndirect, KelObjRevert(&inner));
  auto revert = [](KelObj, KelObj, void* obj) { return KelObjRevert(static_cast<KelObj*>(obj)); };
  EXPECT_RAISE(err::objectRefuses, KelObjEnum(array, revert, &array)); /* somebody looks at it */
  EXPECT_TRUE(KelObjRevert(&array));
  EXPECT_FALSE(KelObjIsModified(array));
  EXPECT_EQ(contentsOf(KelArrayGet(array, 1)), "2");
  KelObj fresh = KelNewArray(opened.doc, true, 1);
  EXPECT_FALSE(KelObjRevert(&fresh)); /* the file does not have it */
  EXPECT_EQ(KelObjGetType(fresh), KelTypeArray);
}

}  // namespace
