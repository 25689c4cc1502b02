/*
 * Checks copies of objects inside a document and across documents, the collections that gather
 * objects for compression, and the typed accessors of dictionaries and arrays. For a copy into
 * another document, the last argument of KelObjCopy decides whether the objects behind references
 * come along, while KelObjCopyToDoc can ask a procedure about them. The copy tests look at the
 * target through contentsOf, keysOf and its count of objects. The accessor tests tell missing
 * values from present ones.
 */
#include "objects/walks/copy.h"

#include "objects/accessors.h"
#include "objects/dictionary.h"
#include "objects/strings.h"
#include "test_doc.h"

using namespace tovk;

namespace {

TEST(Copy, SharesReferencesInsideADocumentAndDropsThemOutside) {
  TestDoc doc, other;
  KelObj source = doc.dict(true), referred = doc.dict(true);
  KelDictPutKeyString(source, "Ref", referred);
  KelDictPutKeyString(source, "List", doc.integers({1, 2}));
  // With false, the copy in doc still refers to the same object, while the one in other loses the
  // entry, since its object does not come along. The list is direct and is copied.
  KelObj here = KelObjCopy(source, doc, false), there = KelObjCopy(source, other, false);
  EXPECT_FALSE(KelObjEqual(here, source));
  EXPECT_TRUE(KelObjEqual(KelDictGetKeyString(here, "Ref"), referred));
  EXPECT_EQ(contentsOf(KelDictGetKeyString(here, "List")), "1 2");
  EXPECT_EQ(keysOf(there), "List ");
  EXPECT_EQ(KelObjGetDoc(there), other.doc);
  EXPECT_TRUE(KelObjEqual(KelObjCopy(doc.integer(3), other, true), doc.integer(3)));
  const KelObj rareName = KelNewNameFromString(doc, false, "NoAtomAtStartUp");
  EXPECT_RAISE(err::badParameter, KelObjCopy(rareName, nullptr, true));
}

TEST(Copy, FollowsCirclesOnce) {
  TestDoc doc, other;
  KelObj one = doc.dict(true), two = doc.dict(true);
  KelDictPutKeyString(one, "Other", two);
  KelDictPutKeyString(one, "Self", one);
  KelDictPutKeyString(two, "Other", one);
  KelDictPutKeyString(two, "Text", doc.string("text"));
  KelDictPutKeyString(two, "Rare", doc.name("NotAnAtomYet"));
  int32_t before = KelDocGetNumObjects(other);
  KelObj copy = KelObjCopy(one, other, true);
  // Two objects refer to each other and one also to itself, and exactly two arrive. The copier has
  // to remember what it has copied, or Self and Other would lead to further copies without end.
  EXPECT_EQ(KelDocGetNumObjects(other), before + 2);
  EXPECT_TRUE(KelObjEqual(KelDictGetKeyString(copy, "Self"), copy));
  KelObj second = KelDictGetKeyString(copy, "Other");
  EXPECT_TRUE(KelObjEqual(KelDictGetKeyString(second, "Other"), copy));
  EXPECT_EQ(KelStringValueAsView(KelDictGetKeyString(second, "Text")), "text");
  EXPECT_EQ(KelNameGetString(KelDictGetKeyString(second, "Rare")), "NotAnAtomYet");
}

TEST(Copy, OutlivesTheStreamThatItsSourceReads) {
  TestDoc other;
  KelObj copy;
  std::string text = "a client's own memory";
  {
    TestDoc doc;
    BXStm source = BXMemStmRdOpen(text.data(), text.size());
    copy = KelObjCopy(KelNewStream64(doc, true, source, 0, false, kelNullObj, kelNullObj, -1, true), other,
                      true);
    BXStmClose(source);
  }
  // doc is gone and the source closed by now. Overwriting the client's buffer at the same length
  // means that a copy still reading from it would give dashes.
  text.assign(text.size(), '-');
  BXStm data = KelStreamOpenStm(copy, KelStmModeDecoded);
  char read[99];
  const int32_t count = BXStmRead(read, 1, sizeof read, data);
  EXPECT_EQ(std::string_view(read, static_cast<size_t>(count)), "a client's own memory");
  BXStmClose(data);
}

/* A chain of references as long as a file likes costs no stack. */
TEST(Copy, LongChains) {
  TestDoc doc, other;
  KelObj first = doc.dict(true), last = first;
  // Makes 200001 objects in a row. A copier that called itself for each reference would go that
  // many calls deep.
  for (int number = 0; number < 200000; ++number) {
    KelObj next = doc.dict(true);
    KelDictPut(last, atoms::Next, next);
    last = next;
  }
  KelObjCopy(first, other, true);
  EXPECT_GT(KelDocGetNumObjects(other), 200000);
}

/* Answers by the integer that each reference leads to, and notes what it is told. */
struct Decisions {
  KelObj replacement;
  std::string log;
};

// The number behind the reference is the answer, and the replacement is handed over whatever the
// answer is. In the test below, 0 gives null, 1 copies the object, 2 puts the replacement and
// calls remembered, and 3 puts it without that call.
int32_t decide(void* data, KelObj child, KelObj, KelObj, int32_t, KelDoc, KelObj* replacement) {
  *replacement = static_cast<Decisions*>(data)->replacement;
  return KelIntegerValue(child);
}

// Logs key, index and the type of the copied container. Index 2 of the array gives 2/7, and the
// entry Key of the dictionary gives Key0/6. An array element comes with a null key, which has no
// text to read.
void remembered(void* data, KelObj copy, KelObj, KelObj key, int32_t index) {
  std::string place = KelObjIsNull(key) ? "" : std::string(KelNameGetString(key));
  static_cast<Decisions*>(data)->log +=
      place + std::to_string(index) + "/" + std::to_string(KelObjGetType(copy)) + " ";
}

TEST(Copy, AsksWhatBecomesOfReferences) {
  TestDoc doc, other;
  Decisions decisions = {other.integer(9), ""};
  KelObj source = doc.array();
  for (int answer : {0, 1, 2, 3}) KelArrayPut(source, answer, doc.integer(answer, true));
  KelObj inner = doc.dict();
  KelDictPutKeyString(inner, "Key", doc.integer(2, true));
  KelArrayPut(source, 4, inner);
  KelCopyOptions options = {decide, nullptr, remembered};
  KelObj copy = KelObjCopyToDoc(source, other, &options, &decisions);
  EXPECT_EQ(contentsOf(copy), "type0 1 9 9 type6");
  EXPECT_EQ(decisions.log, "2/7 Key0/6 ");
  EXPECT_EQ(contentsOf(KelObjCopyToDocSimple(source, other)), "type0 type0 type0 type0 type6");
}

/* A number that was used again: the old reference is null, whichever is met first. */
TEST(Copy, TellsGenerationsApart) {
  TestDoc doc, other;
  KelObj live = doc.integer(5, true), stale = live;
  // Same number, another generation, so it leads to no object. As stale goes in first, a copier
  // that remembered objects by number alone would give null for live as well.
  ++stale.generation;
  KelObj source = doc.array();
  for (KelObj element : {stale, live}) KelArrayPut(source, KelArrayLength(source), element);
  EXPECT_EQ(contentsOf(KelObjCopy(source, other, true)), "type0 5");
}

/* ---- Collections ---- */

BXBool appendNumber(KelObj obj, KelObj, void* data) {
  *static_cast<std::string*>(data) += std::to_string(KelObjGetID(obj)) + " ";
  // Takes the object out while the collection is being walked, and the walk still has to reach the
  // rest.
  KelObjRemoveFromCollection(obj);
  return true;
}

TEST(Collections, TakeWhatCanBeCompressed) {
  TestDoc doc, other;
  KelObjCollection collection = KelNewObjCollection(doc), second = KelNewObjCollection(doc);
  KelObj one = doc.dict(true), two = doc.dict(true), stubborn = doc.dict(true);
  KelObjSetCompressibility(stubborn, false);
  EXPECT_FALSE(KelObjAddToCollection(collection, doc.dict()));
  EXPECT_FALSE(KelObjAddToCollection(collection, stubborn));
  BXStm data = BXMemStmRdOpen("", 0);
  KelObj stream = KelNewStream(doc, true, data, 0, false, KelNewNull(), KelNewNull(), 0);
  BXStmClose(data);
  KelObjSetCompressibility(stream, true);
  EXPECT_FALSE(KelObjGetCompressibility(stream));
  EXPECT_FALSE(KelObjAddToCollection(collection, stream));
  EXPECT_TRUE(KelObjAddToCollection(collection, two));
  EXPECT_TRUE(KelObjAddToCollection(collection, one));
  // Adding a member again succeeds without counting it twice, so the size stays 2.
  EXPECT_TRUE(KelObjAddToCollection(collection, one));
  EXPECT_FALSE(KelObjAddToCollection(second, one));
  EXPECT_EQ(KelObjCollectionSize(collection), 2);
  EXPECT_TRUE(KelObjCollectionEqual(KelObjGetCollection(one), collection));
  EXPECT_RAISE(err::objectRefuses2, KelObjAddToCollection(KelNewObjCollection(other), one));
  EXPECT_RAISE(err::expectedCompressed, KelObjGetCollection(stubborn));

  std::string numbers;
  EXPECT_TRUE(KelObjCollectionEnum(collection, appendNumber, &numbers));
  EXPECT_EQ(numbers, std::to_string(KelObjGetID(one)) + " " + std::to_string(KelObjGetID(two)) + " ");
  EXPECT_EQ(KelObjCollectionSize(collection), 0);
  EXPECT_RAISE(err::expectedProcedure, KelObjCollectionEnum(collection, nullptr, nullptr));

  KelObjAddToCollection(collection, one);
  KelObjAddToCollection(collection, two);
  // Losing compressibility and being destroyed both take an object out of its collection, without
  // a call to KelObjRemoveFromCollection.
  KelObjSetCompressibility(one, false);
  KelObjDestroy(two);
  EXPECT_EQ(KelObjCollectionSize(collection), 0);
  EXPECT_TRUE(KelObjCollectionIsNull(KelNewObjCollection(nullptr)));
  EXPECT_EQ(KelObjCollectionSize(KelObjCollection{}), 0);
}

/* ---- Accessors ---- */

TEST(Accessors, TellMissingFromPresent) {
  TestDoc doc;
  KelObj dict = doc.dict(), gone = doc.integer(1, true);
  // The entry stays but refers to an object that is destroyed next, which counts as missing. found
  // starts as true to show that the call writes false.
  KelDictPut(dict, atoms::Length, gone);
  KelObjDestroy(gone);
  bool found = true;
  EXPECT_EQ(KelDictGetInt(dict, atoms::Length, &found), 0);
  EXPECT_FALSE(found);
  EXPECT_EQ(KelDictGetName(dict, atoms::Type, &found), BXAtomNull);
  EXPECT_EQ(KelDictGetFloatOrDefault(KelNewNull(), atoms::Type, 2.5f, &found), 2.5f);
  KelDictPutFloat(doc, dict, atoms::Length, 100000.5f);
  EXPECT_EQ(KelDictGetFloat(dict, atoms::Length, &found), 100000.5f);
  EXPECT_TRUE(found);
  KelDictPut(dict, atoms::Type, doc.array());
  EXPECT_RAISE(err::expectedNumber, KelDictGetInt(dict, atoms::Type));
}

TEST(Accessors, ListsFillWhatThereIs) {
  TestDoc doc;
  KelObj array = doc.integers({1, 2, 3, 4, 5}), dict = doc.dict();
  int32_t values[8] = {};
  EXPECT_EQ(KelArrayGetInts(array, values, 3), 3);
  EXPECT_EQ(KelArrayGetInts(array, values, 8), 5);
  // Without room to write, the limit of 3 does not count and the answer is the full length, 5.
  // Null in place of an array gives -1.
  EXPECT_EQ(KelArrayGetInts(array, nullptr, 3), 5);
  EXPECT_EQ(KelArrayGetInts(KelNewNull(), values, 3), -1);
  const float defaults[] = {1, 2, 3, 4};
  float floats[4] = {};
  EXPECT_EQ(KelDictGetFloatArray(dict, atoms::Rect, floats, 4, defaults), 4);
  EXPECT_EQ(floats[3], 4);
  KelDictPut(dict, atoms::Rect, doc.integers({7}));
  EXPECT_EQ(KelDictGetFloatArray(dict, atoms::Rect, floats, 4, defaults), 1);
  EXPECT_EQ(floats[0], 7);
  EXPECT_RAISE(err::arrayBounds2, KelArrayGetFloatsExact(4, floats, array));
}

TEST(Accessors, Rectangles) {
  TestDoc doc;
  KelObj dict = doc.dict();
  BXFixedRect rect = {0, 792 << 16, 612 << 16, 0}, read;
  KelDictPutRect(doc, dict, atoms::Rect, &rect);
  KelObj array = KelDictGet(dict, atoms::Rect);
  // The array holds left, bottom, right and top in this order, so the 792 of the top comes last.
  EXPECT_EQ(KelFloatValue(KelArrayGet(array, 3)), 792);
  EXPECT_TRUE(KelDictGetRect(dict, atoms::Rect, &read));
  EXPECT_EQ(read.top, rect.top);
  // The sides of a rectangle have 16 bits after the point: 40000 * 65536 is 2621440000, more than
  // INT32_MAX at 2147483647, so the value stops at the limit instead of wrapping round.
  KelArrayPut(array, 2, doc.integer(40000));
  KelArrayPut(array, 0, KelNewFloat(doc, false, -40000.5f));
  EXPECT_TRUE(KelDictGetRect(dict, atoms::Rect, &read));
  EXPECT_EQ(read.right, INT32_MAX);
  EXPECT_EQ(read.left, INT32_MIN);
  KelArrayRemoveNth(array, 0);
  EXPECT_RAISE(err::objectRefuses, KelDictGetRect(dict, atoms::Rect, &read));
  EXPECT_FALSE(KelDictGetRect(dict, atoms::Type, &read));
}

}  // namespace
