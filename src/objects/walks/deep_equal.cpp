/*
 * Compares two object graphs with a stack of pairs instead of recursion. compare() settles what a
 * pair shows by itself and pushes the contents of containers, and the first difference ends the
 * run. Stream data waits in `streams_` until all dictionaries and arrays have proved equal, so
 * cheap differences are found before any data is read. A pair in `seen_` counts as equal when it
 * is met again, because a difference inside it would end the run anyway.
 */
#include "objects/walks/deep_equal.h"

#include <algorithm>
#include <cstring>

#include "objects/dictionary.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

bool sameData(KelObj a, KelObj b, uint32_t mode) {
  const IOStm first = KelStreamGetDataStm(a, mode);
  const IOStm second = KelStreamGetDataStm(b, mode);
  uint8_t firstBlock[1024], secondBlock[sizeof firstBlock];
  // A short read is taken as the end. Data of 2500 bytes is compared in blocks of 1024, 1024 and
  // 452; with 2048 bytes a third read returns 0 and ends the loop.
  for (size_t count = sizeof firstBlock; count == sizeof firstBlock;) {
    count = first->Read(firstBlock, sizeof firstBlock);
    if (second->Read(secondBlock, sizeof secondBlock) != count) return false;
    if (memcmp(firstBlock, secondBlock, count) != 0) return false;
  }
  // Matching bytes are not enough when reading broke off with an error.
  return !first->broken && !second->broken;
}

bool sameLength(KelObj a, KelObj b) {
  return asInteger(entryOf(a, atoms::Length)) == asInteger(entryOf(b, atoms::Length));
}

class Comparison {
 public:
  bool run(KelObj a, KelObj b) {
    pending_.push_back({a, b});
    while (!pending_.empty()) {
      // The pair is copied and popped first, since compare() may push to `pending_` and so move
      // its storage.
      const Pair pair = pending_.back();
      pending_.pop_back();
      if (!compare(pair.first, pair.second)) return false;
    }
    /* The streams' filters are known to be equal here. Decoding is expensive, so the encoded data is
     * compared first, and data of different lengths is not decoded. */
    return std::ranges::all_of(streams_, [](const Pair& pair) {
      return sameEncodedData(pair.first, pair.second) ||
             (sameLength(pair.first, pair.second) &&
              sameData(pair.first, pair.second, KelStmModeDecodedOwnData));
    });
  }

 private:
  using Pair = std::pair<KelObj, KelObj>;

  /* Compares two objects without their contents, which are queued for later comparison. */
  bool compare(KelObj a, KelObj b) {
    if (sameBits(a, b)) return true;
    const KelType type = KelObjGetType(a);
    if (type != KelObjGetType(b)) return false;
    // Only containers are recorded; comparing a scalar again costs little and can't loop.
    if (type >= KelTypeDict && !isNew(a, b)) return true;
    switch (type) {
      case KelTypeNull: return true;
      case KelTypeInteger: return KelInteger64Value(a) == KelInteger64Value(b);
      case KelTypeReal: return KelFloatValue(a) == KelFloatValue(b);
      case KelTypeBoolean: return KelBooleanValue(a) == KelBooleanValue(b);
      case KelTypeName: return KelNameGetString(a) == KelNameGetString(b);
      case KelTypeString: return stringBytes(a) == stringBytes(b);
      case KelTypeArray: return queueElements(a, b);
      case KelTypeDict: return queueEntries(a, b);
      case KelTypeStream: streams_.push_back({a, b}); return queueEntries(a, b);
    }
    return false;
  }

  // Two direct containers are always new, as a loop has to pass through an indirect object. A pair
  // with one identity is the same object on both sides, so its contents need no comparison.
  bool isNew(KelObj a, KelObj b) {
    if (!a.indirect && !b.indirect) return true;
    if (KelObjIdentity(a) == KelObjIdentity(b)) return false;
    return seen_.emplace(KelObjIdentity(a), KelObjIdentity(b)).second;
  }

  bool queueElements(KelObj a, KelObj b) {
    const int32_t length = KelArrayLength(a);
    // The lengths have to agree before the loop, which uses one index for both arrays.
    if (length != KelArrayLength(b)) return false;
    for (int32_t i = 0; i < length; ++i) pending_.push_back({KelArrayGet(a, i), KelArrayGet(b, i)});
    return true;
  }

  bool queueEntries(KelObj a, KelObj b) {
    if (KelDictGetCount(a) != KelDictGetCount(b)) return false;
    for (const KelDictItem& item : KelDictItems(a)) {
      /* The Length of a stream includes what encryption adds to its data. */
      if (item.key == atoms::Length && isStream(a)) continue;
      // Keys are tied to a document, so the key of `a` is turned into a name before it is looked
      // up in `b`.
      pending_.push_back({item.value, KelDictGetKey(b, KelNameFromKey(KelObjGetDoc(a), item.key))});
    }
    return true;
  }

  Vector<Pair> pending_;
  Vector<Pair> streams_;
  Set<std::pair<uint64_t, uint64_t>> seen_;
};

}  // namespace

bool sameEncodedData(KelObj a, KelObj b) { return sameData(a, b, KelStmModeDecryptedOwnData); }

// Each call has its own Comparison, so pairs assumed equal in one run don't influence another.
bool PDEKelDeepEqual(KelObj a, KelObj b) { return Comparison().run(a, b); }

}  // namespace tovk
