/*
 * Checks how dictionaries and arrays store, order, find and refuse values, and which values may
 * sit in several places. The tests build their objects in a TestDoc, change them through the
 * library's calls and compare what can be read back. Keys come back as text from keysOf and array
 * elements as text from contentsOf, where a null shows as type0. Refused calls are expected to
 * raise an error, and some tests then look at the same objects again to see that nothing was half
 * done.
 */
#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "test_doc.h"

using namespace tovk;

namespace {

/* ---- Dictionaries ---- */

TEST(Dictionary, KeysComeAsAtomsNamesOrTexts) {
  TestDoc doc;
  KelObj dict = doc.dict();
  KelDictPutKeyString(dict, "F1", doc.integer(1));
  EXPECT_EQ(KelIntegerValue(KelDictGet(dict, BXAtomFromString("F1"))), 1);
  EXPECT_EQ(KelIntegerValue(KelDictGetKey(dict, doc.name("F1"))), 1);
  KelDictPut(dict, BXAtomFromString("F1"), doc.integer(2));
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(dict, "F1")), 2);
  EXPECT_FALSE(KelDictKnownKeyString(dict, "F2"));
  KelDictPut(dict, BXAtomFromString("F1"), KelNewNull());
  EXPECT_FALSE(KelDictKnownKey(dict, doc.name("F1")));
}

TEST(Dictionary, IsWalkedInOneOrderWhateverItsHistory) {
  TestDoc doc;
  KelObj one = doc.dict(), two = doc.dict();
  KelDictPutKeyString(one, "Type", doc.integer(1));
  KelDictPutKeyString(one, "Pages", doc.integer(1));
  KelDictPutKeyString(two, "Pages", doc.integer(1));
  KelDictPutKeyString(two, "Type", doc.integer(1));
  // The two dictionaries got the same keys in opposite orders and still read the same, so between
  // buckets the order comes from the keys themselves.
  EXPECT_EQ(keysOf(one), "Pages Type ");
  EXPECT_EQ(keysOf(two), "Pages Type ");

  /* Keys that differ only before their last seven letters share a bucket. */
  KelObj shared = doc.dict();
  for (const char* key : {"a1234567", "b1234567", "c1234567"})
    KelDictPutKeyString(shared, key, doc.integer(1));
  // Inside a bucket the newest key comes first: a, b, c go in and c, b, a come out.
  EXPECT_EQ(keysOf(shared), "c1234567 b1234567 a1234567 ");
  KelDictRemoveKeyString(shared, "b1234567");
  EXPECT_EQ(keysOf(shared), "c1234567 a1234567 ");
}

TEST(Dictionary, GrowingTurnsTheOrderInsideABucket) {
  TestDoc doc;
  KelObj dict = doc.dict();
  KelDictPutKeyString(dict, "a1234567", doc.integer(1));
  KelDictPutKeyString(dict, "b1234567", doc.integer(1));
  // With the two keys above this makes 193, which fit without growing, so b, the newer one, is
  // read before a. The 194th key, OneMore, makes the dictionary grow, and a then comes before b.
  // One number more or less here would put the growth on the wrong side of a check.
  for (int number = 0; number < 191; ++number)
    KelDictPutKeyString(dict, ("K" + std::to_string(number)).c_str(), doc.integer(number));
  std::string keys = keysOf(dict);
  EXPECT_LT(keys.find("b1234567"), keys.find("a1234567"));
  KelDictPutKeyString(dict, "OneMore", doc.integer(1));
  keys = keysOf(dict);
  EXPECT_GT(keys.find("b1234567"), keys.find("a1234567"));
  EXPECT_EQ(KelDictGetCount(dict), 194);
  for (int number = 0; number < 191; ++number)
    EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(dict, ("K" + std::to_string(number)).c_str())), number);
}

/* Keys whose order hash is the same for all must not make a dictionary slow. */
TEST(Dictionary, ManyKeysThatHashAlike) {
  TestDoc doc;
  KelObj dict = doc.dict();
  // Searching a plain list at each put would take about 100000 * 100000 / 2, or 5 billion, steps.
  // No time is measured, so a slow lookup shows as a test that hardly ends.
  for (int number = 0; number < 100000; ++number)
    KelDictPutKeyString(dict, (std::to_string(number) + "/1234567").c_str(), doc.integer(number));
  for (int number = 0; number < 100000; number += 2)
    KelDictRemoveKeyString(dict, (std::to_string(number) + "/1234567").c_str());
  EXPECT_EQ(KelDictGetCount(dict), 50000);
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(dict, "99999/1234567")), 99999);
}

TEST(Dictionary, OnlyRealChangesMarkTheDocument) {
  TestDoc doc;
  KelObj dict = doc.dict(true);
  KelDictPut(dict, atoms::Type, doc.integer(1));
  // Clears the mark, puts the value under the same key and tells whether that put set the mark
  // again. The cases build on each other: the second null finds the first one's result and counts
  // as no change.
  auto changedBy = [&](KelObj value) {
    KelDocSetDirty(doc, false);
    KelDictPut(dict, atoms::Type, value);
    return KelDocIsDirty(doc);
  };
  EXPECT_FALSE(changedBy(doc.integer(1)));
  EXPECT_TRUE(changedBy(doc.integer(2)));
  EXPECT_TRUE(changedBy(KelNewNull()));
  EXPECT_FALSE(changedBy(KelNewNull()));

  KelObj inner = doc.dict();
  KelDictPut(dict, atoms::Type, inner);
  KelDocSetDirty(doc, false);
  KelDictPut(inner, atoms::Type, doc.integer(1));
  EXPECT_TRUE(KelDocIsDirty(doc));
}

/* ---- Containers ---- */

TEST(Containers, ADirectObjectHasOne) {
  TestDoc doc, other;
  KelObj first = doc.dict(), second = doc.dict(), value = doc.array();
  KelDictPut(first, atoms::Type, value);
  EXPECT_TRUE(KelObjEqual(KelObjGetContainer(value), first));
  EXPECT_RAISE(err::hasContainer, KelDictPut(second, atoms::Type, value));
  EXPECT_RAISE(err::hasContainer, KelDictPut(other.dict(), atoms::Type, doc.dict()));
  EXPECT_RAISE(err::hasContainer, KelDictPut(other.dict(), atoms::Type, doc.dict(true)));
  KelDictRemove(first, atoms::Type);
  KelDictPut(second, atoms::Type, value);
  EXPECT_TRUE(KelObjEqual(KelObjGetContainer(value), second));
}

TEST(Containers, ARefusedValueLeavesTheOldOneInPlace) {
  TestDoc doc;
  KelObj dict = doc.dict(), old = doc.array(), taken = doc.array();
  KelDictPut(doc.dict(), atoms::Type, taken);
  KelDictPut(dict, atoms::Type, old);
  // A put that let go of the old value before it tested the new one would fail the two checks
  // below.
  EXPECT_RAISE(err::hasContainer, KelDictPut(dict, atoms::Type, taken));
  EXPECT_TRUE(KelObjEqual(KelDictGet(dict, atoms::Type), old));
  EXPECT_TRUE(KelObjEqual(KelObjGetContainer(old), dict));
}

TEST(Containers, NothingGoesIntoItself) {
  TestDoc doc;
  KelObj outer = doc.dict(), inner = doc.array();
  EXPECT_RAISE(err::hasContainer, KelDictPut(outer, atoms::Type, outer));
  KelDictPut(outer, atoms::Type, inner);
  // outer has no container of its own here, so it is the circle from outer through inner to outer
  // that is refused.
  EXPECT_RAISE(err::hasContainer, KelArrayPut(inner, 0, outer));
}

TEST(Containers, NumbersAndNamesGoWhereTheyArePut) {
  TestDoc doc, other;
  KelObj big = KelNewInteger64(doc, false, 1LL << 40), name = doc.name("FromHere");
  KelObj here = doc.dict(), there = other.dict();
  for (KelObj dict : {here, doc.dict(), there}) {
    KelDictPut(dict, atoms::Type, big);
    KelDictPut(dict, atoms::Length, name);
    EXPECT_EQ(KelInteger64Value(KelDictGet(dict, atoms::Type)), 1LL << 40);
  }
  EXPECT_EQ(KelObjGetDoc(KelDictGet(there, atoms::Length)), other.doc);
  EXPECT_TRUE(KelObjEqual(KelDictGet(there, atoms::Length), name));
}

/* ---- Arrays ---- */

/* A longer one could be saved, but not be read back. */
TEST(Array, IsNoLongerThanReadersAccept) {
  TestDoc doc;
  KelObj array = doc.array();
  constexpr int32_t most = limits::parsedValues;
  KelArrayPut(array, most - 1, doc.integer(1));
  // The first put made the array exactly as long as allowed. A put one further and an insert at
  // the front would both make it one longer, and must leave its length alone when refused.
  EXPECT_RAISE(err::arrayBounds, KelArrayPut(array, most, doc.integer(1)));
  EXPECT_RAISE(err::arrayBounds, KelArrayInsert(array, 0, doc.integer(1)));
  EXPECT_EQ(KelArrayLength(array), most);
}

TEST(Array, PutGrowsAndInsertAppends) {
  TestDoc doc;
  KelObj array = doc.array();
  KelArrayPut(array, 2, doc.integer(5));
  EXPECT_EQ(contentsOf(array), "type0 type0 5");
  KelArrayInsert(array, 9, doc.integer(6));
  KelArrayInsert(array, 0, doc.integer(4));
  EXPECT_EQ(contentsOf(array), "4 type0 type0 5 6");
  KelArrayRemove(array, doc.integer(5));
  KelArrayRemoveNth(array, 1);
  KelArrayRemoveNth(array, 7);
  EXPECT_EQ(contentsOf(array), "4 type0 6");
  EXPECT_EQ(KelArrayIndexOf(array, doc.integer(6)), 2);
  KelArraySetLength(array, 1);
  EXPECT_EQ(contentsOf(array), "4");
  EXPECT_TRUE(KelObjEqual(KelArrayGet(array, -1), KelNewNull()));
  EXPECT_RAISE(err::arrayBounds, KelArrayPut(array, -1, doc.integer(1)));
  EXPECT_RAISE(err::arrayBounds, KelArrayPut(array, 0x7FFFFFFF, doc.integer(1)));
  EXPECT_RAISE(err::arrayBounds, KelNewArray(doc, false, -1));
}

TEST(Array, FindsNumbersByValueAndDictionariesByIdentity) {
  TestDoc doc;
  const KelObj dict = KelNewDict(doc, true, 0), equal = KelNewDict(doc, true, 0), array = doc.array();
  // An integer with the same bits as the dictionary's value: a search that compared values without
  // types would report 0 and 5 for dict as well.
  const KelObj sameBits = doc.integer(static_cast<int32_t>(dict.value)), null = KelNewNull();
  int32_t length = 0;
  for (KelObj element : {sameBits, dict, equal, null, dict, sameBits}) KelArrayPut(array, length++, element);
  EXPECT_EQ(KelArrayIndicesOf(array, dict), (Vector<int32_t>{1, 4}));
  EXPECT_EQ(KelArrayIndicesOf(array, sameBits), (Vector<int32_t>{0, 5}));
  EXPECT_EQ(KelArrayIndexOf(array, null), 3);
  // The array keeps its reference at index 2, which reads as null once its object is gone.
  KelObjDestroy(equal);
  EXPECT_EQ(KelArrayIndicesOf(array, null), (Vector<int32_t>{2, 3}));
}

TEST(Array, WeakMarksFollowTheirElements) {
  TestDoc doc;
  KelObj array = doc.integers({0, 1, 2, 3, 4});
  auto marks = [&] {
    std::string text;
    for (int32_t index = 0; index < KelArrayLength(array); ++index)
      text += KelArrayIsWeakReference(array, index) ? 'x' : '.';
    return text;
  };
  KelArraySetWeakReference(array, 2, true);
  KelArraySetWeakReference(array, 4, true);
  // Index 5 is past the five elements. No mark comes of it, not even when the array later grows to
  // six.
  KelArraySetWeakReference(array, 5, true);
  KelArrayRemoveNth(array, 2);
  EXPECT_EQ(marks(), "...x");
  KelArrayInsert(array, 0, doc.integer(9));
  EXPECT_EQ(marks(), "....x");
  KelArraySetLength(array, 2);
  KelArraySetLength(array, 6);
  EXPECT_EQ(marks(), "......");
}

/* What an enumeration hands over while its procedure changes the array. */
struct Enumeration {
  KelObj array;
  void (*change)(KelObj array);
  std::string seen;
  int nested = 0;
};

// Notes the element and, the first time, runs the change. An empty seen is what tells the first
// call, so a record must start with an empty text. Returning true lets the enumeration go on.
BXBool changeAtFirst(KelObj element, KelObj, void* data) {
  auto* enumeration = static_cast<Enumeration*>(data);
  bool first = enumeration->seen.empty();
  enumeration->seen += std::to_string(KelIntegerValue(element)) + ' ';
  if (first) enumeration->change(enumeration->array);
  return true;
}

TEST(Array, AnEnumerationSeesWhatWasThere) {
  // A put that keeps the length is seen when the enumeration gets there, so the 3 shows as 9. Once
  // the length changes, the enumeration goes on with the elements it had: cutting the array to
  // nothing still gives 1 2 3.
  struct {
    void (*change)(KelObj array);
    const char* seen;
  } const cases[] = {
      {[](KelObj a) { KelArraySetLength(a, 0); }, "1 2 3 "},
      {[](KelObj a) { KelArrayPut(a, 2, KelNewInteger(nullptr, false, 9)); }, "1 2 9 "},
      {[](KelObj a) {
         // The array becomes 0 1 2 3, and the put then turns the 2 into 9. Neither shows, since
         // the insert came first.
         KelArrayInsert(a, 0, KelNewInteger(nullptr, false, 0));
         KelArrayPut(a, 2, KelNewInteger(nullptr, false, 9));
       },
       "1 2 3 "},
      {[](KelObj a) { /* the same for an enumeration inside the enumeration */
                      // The inner run has its own record and so its own first element, at which it
                      // takes the 1 away. The outer change then takes the 2, and both runs still
                      // see 1 2 3.
                      Enumeration inner = {a, [](KelObj b) { KelArrayRemoveNth(b, 0); }, ""};
                      KelObjEnum(a, changeAtFirst, &inner);
                      EXPECT_EQ(inner.seen, "1 2 3 ");
                      KelArrayRemoveNth(a, 0);
       },
       "1 2 3 "},
  };
  TestDoc doc;
  for (const auto& each : cases) {
    Enumeration enumeration = {doc.integers({1, 2, 3}), each.change, ""};
    EXPECT_TRUE(KelObjEnum(enumeration.array, changeAtFirst, &enumeration));
    EXPECT_EQ(enumeration.seen, each.seen);
  }
  EXPECT_RAISE(err::expectedProcedure, KelObjEnum(doc.array(), nullptr, nullptr));
}

}  // namespace
