/*
 * Checks when objects may be destroyed and what is left of them. Acquiring counts, and a counted
 * object refuses to go. The number of an indirect object is not given out again, while the place
 * of a direct one is, so an old value must read as null and not as the newcomer. Destroying a
 * container can spare its contents, take the direct ones, or take indirect ones too.
 */
#include "objects/lifetime.h"

#include "test_doc.h"

using namespace tovk;

namespace {

TEST(Lifetime, AnAcquiredObjectCannotBeDestroyed) {
  TestDoc doc;
  KelObj obj = doc.dict(true);
  KelObjAcquire(obj);
  KelObjAcquire(obj);
  EXPECT_RAISE(err::objectRefuses, KelObjDestroy(obj));
  KelObjRelease(obj);
  KelObjRelease(obj);
  // Two calls acquired the object and two released it, so a third has nothing left to give back.
  EXPECT_RAISE(err::alreadyReleased, KelObjRelease(obj));
  {
    KelObjHolder holder(obj);
    // Assigning a holder to itself must keep the object acquired, as the refusal below shows.
    holder = holder;
    EXPECT_RAISE(err::objectRefuses, KelObjDestroy(obj));
  }
  KelObjDestroy(obj);
  EXPECT_EQ(KelObjGetType(obj), KelTypeNull);
  KelObjAcquire(doc.integer(1));
  // The dictionary above raised an error when released too often. This integer is a new value that
  // was never acquired, and releasing it raises nothing.
  KelObjRelease(doc.integer(1));
}

TEST(Lifetime, NumbersAreNotUsedAgainAndGenerationsRise) {
  TestDoc doc;
  KelObj obj = doc.integer(1, true);
  KelObjDestroy(obj);
  // Looks the entry up by number, since the destroyed object itself no longer leads to a value.
  KelIndirectEntry* entry = KelDocLookupIndirect(doc, static_cast<uint32_t>(KelObjGetID(obj)));
  EXPECT_EQ(entry->state, kelFree);
  EXPECT_EQ(entry->generation, 1);
  EXPECT_GT(KelObjGetID(doc.integer(2, true)), KelObjGetID(obj));
}

/* Direct objects do use places again: what still names the old one must not touch the new one. */
TEST(Lifetime, AStaleValueIsNull) {
  TestDoc doc;
  KelObj old = doc.dict();
  KelObjDestroy(old);
  KelObj fresh = doc.array();
  // If the place were not used again, the checks below would prove nothing.
  ASSERT_EQ(fresh.value, old.value);
  EXPECT_EQ(KelObjGetType(old), KelTypeNull);
  KelObjDestroy(old);
  EXPECT_EQ(KelObjGetType(fresh), KelTypeArray);
}

TEST(Lifetime, DestroyingDeepTakesWhatIsInside) {
  TestDoc doc;
  KelObj root = doc.dict(), list = doc.array(), inner = doc.dict(), number = doc.integer(1, true),
         kept = doc.dict(true);
  KelDictPut(root, atoms::Type, list);
  KelArrayPut(list, 0, inner);
  KelArrayPut(list, 1, number);
  KelDictPut(inner, atoms::Type, kept);
  // Takes the direct list and what is direct inside it, but spares the indirect number. The deep
  // variant below takes the number as well.
  KelObjDestroyUnacquired(root, false);
  EXPECT_EQ(KelObjGetType(list), KelTypeNull);
  EXPECT_EQ(KelObjGetType(number), KelTypeInteger);

  KelObj other = doc.dict();
  KelDictPut(other, atoms::Type, number);
  KelObjDestroyDeep(other);
  EXPECT_EQ(KelObjGetType(number), KelTypeNull);
  EXPECT_EQ(KelObjGetType(other), KelTypeNull);
  EXPECT_EQ(KelObjGetType(kept), KelTypeDict);
}

TEST(Lifetime, DestroyingAContainerSetsItsContentsFree) {
  TestDoc doc;
  KelObj dict = doc.dict(), list = doc.array();
  KelDictPut(dict, atoms::Type, list);
  KelObjDestroy(dict);
  EXPECT_EQ(KelObjGetType(list), KelTypeArray);
  // The put raises nothing, so the list no longer counts as stored in the destroyed dictionary.
  KelDictPut(doc.dict(), atoms::Type, list);
}

}  // namespace
