/*
 * Checks the helpers that fetch a container from a dictionary entry, and put a new one there when
 * the entry holds something else, and the helper that makes a value fit for a second container.
 */
#include "objects/entries.h"

#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "test_doc.h"

using namespace tovk;

namespace {

TEST(Entries, AContainerReplacesWhateverElseIsStored) {
  TestDoc doc;
  const BXAtom key = atoms::Kids;
  BXStm data = BXMemStmRdOpen("", 0);
  const KelObj stream = KelNewStream(doc, true, data, 0, false, KelNewNull(), KelNewNull(), 0);
  BXStmClose(data);
  // Every round gets a dictionary of its own, so that no case finds the container made for the one
  // before.
  for (KelObj damaged : {KelNewNull(), doc.integer(1), stream}) {
    const KelObj dict = doc.dict();
    KelDictPut(dict, key, damaged);
    const KelObj made = ensureDict(dict, key);
    EXPECT_TRUE(isDict(made));
    putInteger(made, key, 5);
    // The second call must return the stored dictionary, since a new one would lack the 5.
    EXPECT_EQ(asInteger(entryOf(ensureDict(dict, key), key)), 5) << "the stored one is kept";
    // The entry holds a dictionary now, which the array replaces; the next call must find that
    // array, or the 6 would be lost.
    append(ensureArray(dict, key), doc.integer(6));
    append(ensureArray(dict, key), doc.integer(7));
    EXPECT_EQ(contentsOf(KelDictGet(dict, key)), "6 7");
  }
}

TEST(Entries, OnlyStoredDirectObjectsAreCopiedForASecondContainer) {
  TestDoc doc;
  const KelObj first = doc.array(), second = doc.array();
  const KelObj direct = doc.integers({1, 2}), indirect = doc.array(true);
  EXPECT_TRUE(sameObject(storable(direct), direct)) << "not stored yet";
  for (KelObj value : {direct, indirect}) append(first, value);
  for (KelObj value : {direct, indirect}) append(second, storable(value));
  EXPECT_FALSE(sameObject(KelArrayGet(second, 0), direct));
  EXPECT_EQ(contentsOf(KelArrayGet(second, 0)), "1 2");
  EXPECT_TRUE(sameObject(KelArrayGet(second, 1), indirect));
}

}  // namespace
