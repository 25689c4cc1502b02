/* Dictionaries.
 *
 * Whatever walks over a dictionary - a client, the writer, a copy - meets the entries in one order: by the
 * hash of the key modulo a number of buckets, and the newest first among those that share a bucket. The
 * number of buckets is 193, and grows when there are more entries. Entries are kept as they come and sorted
 * when somebody walks; a large dictionary finds its keys through an index. */
#pragma once

#include <memory>

#include "objects/entry.h"
#include "objects/names.h"
#include "support/memory.h"

namespace tovk {

struct KelDictItem {
  KelKey key;
  uint32_t age; /* rises with every new key */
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
  /* The entries in their order. Valid until the dictionary changes. */
  const Vector<KelDictItem>& items();
  /* Fills an empty dictionary with the entries of a file, in the order in which they stand there. */
  void fill(Vector<KelDictItem> items);
  /* Turns each bucket round: entries that were put in the order of a walk then come in that order again. */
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

/* The record of a dictionary, or of a stream's dictionary. */
KelDictValue& KelObjEntryGetDictValue(KelObjEntry* entry);

/* A copy of the entries in their order, for walks during which the dictionary may change. */
Vector<KelDictItem> KelDictItems(KelObj dict);

bool KelDictGetIfNotNull(const KelObj* dict, BXAtom key, KelObj* value);
bool KelDictGetKeyStringIfNotNull(const KelObj* dict, const char* key, KelObj* value);
int32_t KelDictGetCount(KelObj dict);
bool KelDictIsWeakReferenceKey(KelObj dict, KelObj key);
/* For the walk of a save: calls procedure(value, null) for every value that is no weak reference. */
void KelDictEnum(KelObj dict, KelObjEnumProc procedure, void* clientData);
/* Destroys the direct values under these keys, with what is in them. */
void KelDictDestroyDirectKeys(KelObj dict, const Vector<KelKey>& keys);

}  // namespace tovk
