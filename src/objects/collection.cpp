#include "objects/collection.h"

#include "objects/document.h"
#include "objects/streams/stream.h"

namespace tovk {

KelObjCollectionRec& KelObjCollectionGetRec(KelObjCollection collection) {
  KelDoc doc = collection.valid ? kelState().slots[collection.document] : nullptr;
  require(doc && collection.index < doc->collections.size(), err::expectedCompressed);
  return *doc->collections[collection.index];
}

namespace {

KelObjCollection handleOf(KelDoc doc, uint32_t index) {
  return {0, 1, static_cast<uint8_t>(doc->slot), index};
}

KelIndirectEntry* memberEntry(KelObj obj) {
  KelObjEntry* entry = KelObjResolve(obj, kelAny).entry;
  require(entry && KelObjEntryInCollection(entry), err::expectedCompressed);
  return asIndirect(entry);
}

/* Loads all objects of the collection's object streams: an object joins `members` only when it is loaded. */
KelObjCollectionRec& loadMembers(KelObjCollectionRec& collection) {
  const auto streams = collection.streams;
  for (KelObj stream : streams) unlessDamaged([&] { KelObjStmLoadAll(stream); });
  return collection;
}

/* Marks a collection as being enumerated while the scope lasts. */
class WalkScope {
 public:
  explicit WalkScope(KelObjCollectionRec& collection)
      : collection_(collection), before_(collection.enumerating) {
    collection.enumerating = true;
  }
  ~WalkScope() { collection_.enumerating = before_; }

 private:
  KelObjCollectionRec& collection_;
  bool before_;
};

}  // namespace

KelObjCollection KelDocAddCollection(KelDoc doc) {
  doc->collections.push_back(std::make_unique<KelObjCollectionRec>());
  return handleOf(doc, static_cast<uint32_t>(doc->collections.size() - 1));
}

void KelObjCollectionAddStream(KelObjCollectionRec& collection, KelObj stream) {
  if (!KelStreamIsObjStm(stream)) return;
  static_cast<KelStreamRec*>(KelObjGetEntry(stream.value)->record)->inCollection = true;
  collection.streams.insert(stream);
  if (KelObjIsNullValue(collection.firstStream)) collection.firstStream = stream;
}

void KelObjCollectionSetFirstStream(KelObjCollectionRec& collection, KelObj stream) {
  require(KelObjIsNullValue(collection.firstStream) && KelStreamIsObjStm(stream), err::objectRefuses);
  collection.firstStream = stream;
}

void KelObjEntryLeaveCollection(KelIndirectEntry* entry) {
  if (!entry->collection) return;
  entry->doc()->collections[entry->collection - 1]->members.erase(entry->number());
  entry->collection = 0;
}

void KelObjCollectionClear(KelDoc doc, KelObjCollectionRec& collection) {
  require(!collection.enumerating, err::objectRefuses);
  loadMembers(collection);
  WalkScope scope(collection);
  for (uint32_t number : collection.members) {
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc, number);
    entry->collection = 0;
    entry->objStmNumber = 0;
  }
  collection.members.clear();
  for (KelObj stream : std::exchange(collection.streams, {})) KelObjDestroy(stream);
  collection.firstStream = kelNullObj;
}

}  // namespace tovk

using namespace tovk;

KelObjCollection KelNewObjCollection(KelDoc doc) {
  return edge([&] {
    if (!doc) return KelObjCollection{};
    const KelObjCollection added = KelDocAddCollection(doc);
    doc->collections.back()->handedOut = true;
    return added;
  });
}

BXBool KelObjCollectionIsNull(KelObjCollection collection) { return !collection.valid; }

BXBool KelObjCollectionEqual(KelObjCollection a, KelObjCollection b) {
  return a.valid == b.valid && a.document == b.document && a.index == b.index;
}

int32_t KelObjCollectionSize(KelObjCollection collection) {
  return edge([&] {
    return collection.valid
               ? static_cast<int32_t>(loadMembers(KelObjCollectionGetRec(collection)).members.size())
               : 0;
  });
}

/* The callback may remove and add members; added ones with a higher number than the current one are
 * visited too. */
BXBool KelObjCollectionEnum(KelObjCollection collection, KelObjEnumProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(procedure, err::expectedProcedure);
    if (!collection.valid) return true;
    KelObjCollectionRec& record = loadMembers(KelObjCollectionGetRec(collection));
    KelDoc doc = kelState().slots[collection.document];
    WalkScope scope(record);
    for (auto next = record.members.begin(); next != record.members.end();) {
      uint32_t number = *next;
      if (!procedure(KelDocGetObjByID(doc, static_cast<int32_t>(number)), kelNullObj, clientData))
        return false;
      next = record.members.upper_bound(number);
    }
    return true;
  });
}

BXBool KelObjAddToCollection(KelObjCollection collection, KelObj obj) {
  return edge([&]() -> BXBool {
    if (!collection.valid || !obj.indirect) return false;
    KelObjView view = KelObjResolve(obj, kelAny);
    require(view.doc->slot == collection.document, err::objectRefuses2);
    if (!view.entry || obj.generation != 0) return false;
    KelIndirectEntry* entry = asIndirect(view.entry);
    if (entry->collection) return entry->collection == collection.index + 1;
    if (!KelObjEntryIsCompressible(entry)) return false;
    KelObjCollectionGetRec(collection).members.insert(entry->number());
    entry->collection = collection.index + 1;
    return true;
  });
}

void KelObjRemoveFromCollection(KelObj obj) {
  edge([&] { KelObjEntryLeaveCollection(memberEntry(obj)); });
}

KelObjCollection KelObjGetCollection(KelObj obj) {
  return edge([&] {
    KelIndirectEntry* entry = memberEntry(obj);
    entry->doc()->collections[entry->collection - 1]->handedOut = true;
    return handleOf(entry->doc(), entry->collection - 1);
  });
}

BXBool KelObjIsCompressed(KelObj obj) {
  return edge([&]() -> BXBool {
    KelObjEntry* entry = KelObjGetEntryAny(obj);
    /* An object that waits in an object stream joins that stream's collection as soon as it is loaded. */
    return entry && (entry->state == kelInObjStm || KelObjEntryInCollection(entry));
  });
}

BXBool KelObjGetCompressibility(KelObj obj) {
  return edge([&]() -> BXBool {
    KelObjEntry* entry = KelObjResolve(obj, kelAny).entry;
    return entry && KelObjEntryIsCompressible(entry);
  });
}

void KelObjSetCompressibility(KelObj obj, BXBool compressible) {
  edge([&] {
    KelObjView view = KelObjResolve(obj, kelAny);
    if (!obj.indirect || obj.generation || !view.entry || view.type == kelStream) return;
    if (!compressible) KelObjEntryLeaveCollection(asIndirect(view.entry));
    KelObjEntrySetCompressible(view.entry, compressible);
  });
}
