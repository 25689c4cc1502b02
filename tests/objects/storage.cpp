/*
 * Checks that objects moved out of memory into the document's storage come back unchanged, by
 * force with KelObjUnload or because there is too much data. The state of an object's entry shows
 * where its value is: kelUnloaded when it is out, kelSaved when it was read back and the stored
 * copy still holds, kelLoaded when a change has made that copy stale. The tests cover locks, a
 * disk that takes nothing, and pointers already handed out.
 */
#include <sys/resource.h>

#include <csignal>

#include "objects/dictionary.h"
#include "objects/strings.h"
#include "test_doc.h"

using namespace tovk;

namespace {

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
  // The stored copy is out of date by now, so this must write the dictionary again, or "More"
  // would be lost.
  KelObjUnload(dict);
  EXPECT_TRUE(KelDictKnownKeyString(dict, "More"));
}

TEST(Storage, MuchDataLeavesMemoryAndNothingIsLost) {
  TestDoc doc;
  KelObj all = doc.array(true), locked = doc.string("locked", true);
  // Holds the entry in memory for the rest of the test, however much is moved out around it.
  KelObjEntryLock lock(KelObjGetEntry(locked.value));
  constexpr int count = 120000;
  for (int number = 0; number < count; ++number) {
    // Odd numbers give indirect dictionaries and even ones direct, which live inside the array.
    KelObj dict = doc.dict(number % 2);
    KelDictPut(dict, atoms::Length, doc.integer(number));
    KelDictPut(dict, atoms::Type, doc.string("number " + std::to_string(number)));
    KelArrayPut(all, number, dict);
  }
  EXPECT_LT(doc.doc->storage, 9 << 20);
  EXPECT_EQ(KelObjGetEntry(locked.value)->state, kelLoaded);
  // The odd step visits both kinds of dictionary in turn.
  for (int number = 0; number < count; number += 7) {
    KelObj dict = KelArrayGet(all, number);
    ASSERT_EQ(KelIntegerValue(KelDictGet(dict, atoms::Length)), number);
    ASSERT_EQ(KelStringValueAsView(KelDictGet(dict, atoms::Type)), "number " + std::to_string(number));
  }
}

TEST(Storage, AFullDiskIsNoLastingFailure) {
  TestDoc doc;
  // One string of 100,000 bytes and one of nine, so that a large write and a small one both fail.
  const KelObj kept = doc.string(std::string(100'000, 'k'), true), string = doc.string("some text", true);
  rlimit before = {};
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit becomes 0. The hard one stays, or the old limit could not be set again.
  const rlimit none = {0, before.rlim_max};
  // By default this signal ends the process; ignored, it lets the write fail with an error.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &none);
  EXPECT_NE(attempt([&] { KelObjUnload(kept); }), 0);
  EXPECT_NE(attempt([&] { KelObjUnload(string); }), 0);
  // The limit holds for the whole process, so it is lifted before anything else is written.
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  for (KelObj obj : {kept, string}) {
    KelObjUnload(obj);
    EXPECT_EQ(KelObjGetEntry(obj.value)->state, kelUnloaded);
  }
  EXPECT_EQ(KelStringValueAsView(kept), std::string(100'000, 'k'));
  EXPECT_EQ(KelStringValueAsView(string), "some text");
}

/* Comparing two strings must not read what the second one has driven out. */
TEST(Storage, StringsHandedOutStayAWhile) {
  TestDoc doc;
  KelObj string = doc.string("first", true);
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  // Five million bytes of new strings pass through while the first one has no lock, yet its
  // pointer has to stay valid.
  for (int number = 0; number < 100; ++number) doc.string(std::string(50000, 'x'));
  EXPECT_EQ(KelObjGetEntry(string.value)->state, kelLoaded);
  EXPECT_EQ(std::string_view(bytes, 5), "first");
}

}  // namespace
