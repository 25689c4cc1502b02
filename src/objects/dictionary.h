/* Dictionaries.
 *
 * Every enumeration - by a client, the writer or a copy - sees the entries in one order: by the hash of
 * the key modulo the number of buckets, and the newest first within a bucket. There are 193 buckets, and
 * more when the entries outgrow them. Entries are stored in insertion order and sorted on enumeration; a
 * large dictionary has an index of its keys. */
#pragma once

#include <memory>

#include "objects/entry.h"
#include "objects/names.h"
#include "objects/syntax/parsed_value.h"
#include "support/memory.h"

namespace tovk {

struct KelDictItem {
  KelKey key;
  uint32_t age; /* insertion order: a newer key has a higher value */
  KelObj value;
};

class KelDictValue final : public KelValueRec {
 public:
  explicit KelDictValue(KelDoc doc) : doc_(doc) {}

  int64_t memorySize() const override { return 32 + 8 * static_cast<int64_t>(items_.size()); }
  void clear() override;
  void save(BXStmRec& target) const override;
  void restore(BXStmRec& source) override;

  size_t size() const { return items_.size(); }
  KelObj* find(KelKey key);
  void put(KelKey key, KelObj value);
  void remove(KelKey key);
  /* The entries in enumeration order. Valid until the dictionary changes. */
  const Vector<KelDictItem>& items();
  /* Fills an empty dictionary with parsed entries, given in file order. */
  void fill(Vector<KelDictItem> items);
  /* Reverses the order within each hash bucket. A dictionary that was filled from the enumeration of another
   * then enumerates its entries in the same order as that one. */
  void reverseBuckets();

 private:
  size_t position(KelKey key) const;
  void grow();
  void makeIndex();

  KelDoc doc_;
  Vector<KelDictItem> items_;
  std::unique_ptr<HashMap<KelKey, uint32_t>> index_;
  uint32_t buckets_ = 193;
  uint32_t nextAge_ = 0;
  bool sorted_ = true;
};

/* Returns the pairs of a parsed dictionary that the loaded one would have, in its order. The value of each
 * item is the number of the pair. */
Vector<KelDictItem> KelOrderedPairs(KelDoc doc, ObjValue dict);

/* Returns the loaded contents of the dictionary, or of the dictionary of the stream, that `entry` holds. */
KelDictValue& KelObjEntryGetDictValue(KelObjEntry* entry);

/* A copy of the entries in enumeration order, for loops that may change the dictionary. */
Vector<KelDictItem> KelDictItems(KelObj dict);

struct DictEntry {
  KelObj key, value;
};
/* Returns a copy of the keys, as name objects, and the values of a dictionary or of a stream's dictionary.
 * Empty for an object of another type. References to missing objects are left out; no value is loaded. */
Vector<DictEntry> dictEntries(KelObj obj);

/* These store the value of a key in `*value`, and return whether it is not null. */
bool KelDictGetIfNotNull(const KelObj* dict, BXAtom key, KelObj* value);
bool KelDictGetKeyStringIfNotNull(const KelObj* dict, const char* key, KelObj* value);
/* The number of entries whose value is not null. */
int32_t KelDictGetCount(KelObj dict);
bool KelDictIsWeakReferenceKey(KelObj dict, KelObj key);
/* For a save's reachability pass: calls procedure(value, null) for every value that is no weak reference. */
void KelDictEnum(KelObj dict, KelObjEnumProc procedure, void* clientData);
/* Destroys the direct values under these keys, with what is in them. */
void KelDictDestroyDirectKeys(KelObj dict, const Vector<KelKey>& keys);

}  // namespace tovk
