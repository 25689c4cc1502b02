#include "objects/entry.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/loading.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "support/limits.h"
#include "support/strings.h"

namespace tovk {
namespace {

KelValueRec* newRecord(KelDoc doc, KelInternalType type) {
  switch (type) {
    case kelString: return new KelStringRec;
    case kelDict: return new KelDictValue(doc);
    case kelArray: return new KelArrayValue;
    default: BXRaise(err::memoryManager);
  }
}

/* Counts the entry's new record as loaded. That may unload other values, but not this one. */
void KelValueRecAddStorage(KelObjEntry* entry) {
  KelObjEntryLock lock(entry);
  KelDocAddStorage(entry->doc(), entry->record->memorySize());
}

/* Reads an unloaded value back from the temporary storage. */
void restoreValue(KelObjEntry* entry) {
  KelDoc doc = entry->doc();
  std::unique_ptr<KelValueRec> record(newRecord(doc, entry->type));
  /* The document keeps this stream open, since the next value to restore often lies right after this one. */
  doc->tempRead->SeekTo(entry->place);
  record->restore(*doc->tempRead);
  entry->record = record.release();
  entry->state = kelSaved;
  KelValueRecAddStorage(entry);
}

void dropRecord(KelObjEntry* entry, KelLoadState state) {
  std::unique_ptr<KelValueRec> record(std::exchange(entry->record, nullptr));
  entry->state = state;
  KelDocAddStorage(entry->doc(), -record->memorySize());
}

}  // namespace

void KelValueRec::save(BXStmRec&) const { BXRaise(err::memoryManager); }
void KelValueRec::restore(BXStmRec&) { BXRaise(err::memoryManager); }

KelValueSizeTracker::~KelValueSizeTracker() { KelDocAddStorage(doc_, record_.memorySize() - before_); }

KelObj KelObjFromEntry(const KelObjEntry* entry) {
  return {entry->type, entry->isIndirect(), entry->generation, entry->id};
}

void KelObjEntryLoad(KelObjEntry* entry) {
  while (!entry->isLoaded()) {
    require(entry->state != kelFree, err::objectGone);
    if (entry->state == kelUnloaded) return restoreValue(entry);
    require(entry->isIndirect(), err::memoryManager);
    if (entry->state == kelNotRead)
      KelDocLoadEntry(entry->doc(), asIndirect(entry));
    else
      loadOrRepair(asIndirect(entry));
  }
}

KelValueRec* KelObjEntryGetValue(KelObjEntry* entry) {
  if (!entry->isLoaded()) KelObjEntryLoad(entry);
  return entry->record;
}

KelDictValue& KelObjEntryGetDictValue(KelObjEntry* entry) {
  if (entry->type == kelStream)
    entry = KelObjResolve(static_cast<KelStreamRec*>(KelObjEntryGetValue(entry))->dictionary, kelDict).entry;
  return *static_cast<KelDictValue*>(KelObjEntryGetValue(entry));
}

void KelObjEntryDiscardValue(KelObjEntry* entry) {
  if (!entry->hasRecord() || !entry->isLoaded()) return;
  entry->record->clear();
  dropRecord(entry, kelNotRead);
}

void KelObjEntrySetValueRec(KelObjEntry* entry, std::unique_ptr<KelValueRec> record, KelInternalType type) {
  KelObjEntryDiscardValue(entry);
  entry->record = record.release();
  entry->type = type;
  entry->state = kelLoaded;
  KelValueRecAddStorage(entry);
}

void KelObjEntryMarkModified(KelObjEntry* entry) {
  while (!entry->isIndirect()) {
    entry->flags |= kelEntryModified;
    if (!entry->container) return;
    entry = KelObjGetEntry(entry->container);
  }
  entry->flags |= kelEntryModified;
  KelDoc doc = entry->doc();
  asIndirect(entry)->modifiedStamp = doc->changeStamp;
  ++doc->changeCount;
  KelDocSetDirtyFlag(doc, true);
}

void KelObjEntryMarkChanged(KelObjEntry* entry) {
  entry->state = kelLoaded;
  KelObjEntryMarkModified(entry);
}

KelObj KelNewTableHeld(KelDoc doc, bool indirect, std::unique_ptr<KelValueRec> record, KelInternalType type) {
  require(doc);
  KelObjEntry* entry = KelDocNewEntry(doc, indirect);
  entry->flags |= kelEntryModified;
  KelObjEntrySetValueRec(entry, std::move(record), type);
  return KelObjFromEntry(entry);
}

/* ---- Temporary storage ---- */

bool KelObjEntryCanLeaveMemory(const KelObjEntry* entry) {
  if (entry->locks || !entry->isLoaded() || !entry->hasRecord() || entry->type == kelStream) return false;
  const auto& recent = kelState().recentStrings;
  return entry->type != kelString || std::find(recent.begin(), recent.end(), entry->id) == recent.end();
}

void KelObjEntrySaveToTemp(KelObjEntry* entry) {
  if (!entry->hasRecord() || entry->type == kelStream) return;
  KelObjEntryLock lock(entry);
  const KelValueRec* record = KelObjEntryGetValue(entry);
  if (entry->state == kelSaved) return;
  entry->place = KelDocWriteTemp(entry->doc(), *record);
  entry->state = kelSaved;
}

void KelObjEntryDropSaved(KelObjEntry* entry) { dropRecord(entry, kelUnloaded); }

void KelObjEntryUnload(KelObjEntry* entry) {
  if (!KelObjEntryCanLeaveMemory(entry)) return;
  KelObjEntrySaveToTemp(entry);
  KelDocFlushTemp(entry->doc());
  KelObjEntryDropSaved(entry);
}

/* ---- Accessors of flags and numbers ---- */

void KelObjEntryReset(KelObjEntry* entry) {
  KelDoc doc = entry->doc();
  doc->acquired.erase(entry->id);
  doc->weakKeys.erase(entry->id);
  doc->weakIndices.erase(entry->id);

  KelIndirectEntry fresh;
  fresh.id = entry->id;
  fresh.generation = entry->generation;
  fresh.flags = entry->flags & kelEntryIndirect;
  if (entry->isIndirect()) {
    fresh.saveNumber = entry->saveNumber;
    *asIndirect(entry) = fresh;
  } else {
    *entry = fresh;
  }
}

bool KelObjEntryInCollection(const KelObjEntry* entry) {
  return entry->isIndirect() && static_cast<const KelIndirectEntry*>(entry)->collection;
}

bool KelObjEntryIsCompressible(const KelObjEntry* entry) {
  return entry->isIndirect() && !(entry->flags & kelEntryNotCompressible);
}

void KelObjEntrySetCompressible(KelObjEntry* entry, bool compressible) {
  if (compressible && entry->type != kelStream)
    entry->flags &= ~kelEntryNotCompressible;
  else
    entry->flags |= kelEntryNotCompressible;
}

bool KelObjEntryModifiedSince(const KelIndirectEntry* entry, uint32_t stamp) {
  return entry->modifiedStamp > stamp;
}

void KelObjUnload(KelObj obj) {
  if (KelObjEntry* entry = KelObjGetEntryIfPresent(obj)) KelObjEntryUnload(entry);
}

void KelObjSaveToTemp(KelObj obj) {
  if (KelObjEntry* entry = KelObjResolve(obj, kelAny).entry) KelObjEntrySaveToTemp(entry);
}

void KelObjGetRefName(KelObj obj, char* buffer, bool slash) {
  BXsnprintf(buffer, 10, "%s%c%u", slash ? "/" : "", obj.indirect ? 'N' : 'D', obj.value & kelNumberMask);
}

static bool isRenumbered(KelObj obj) {
  KelDoc doc = KelObjGetDoc(obj);
  require(doc, err::objectRefuses);
  return !doc->fromFileNumber.empty();
}

uint32_t KelObjGetSaveNumber(KelObj obj) {
  return edge([&] {
    auto number = static_cast<uint32_t>(KelObjGetID(obj));
    return isRenumbered(obj) ? KelObjGetEntry(obj.value)->saveNumber : number;
  });
}

uint16_t KelObjGetSaveGeneration(KelObj obj) {
  return edge([&] {
    uint16_t generation = KelObjGetGeneration(obj);
    return isRenumbered(obj) ? asIndirect(KelObjGetEntry(obj.value))->saveGeneration : generation;
  });
}

KelObj KelDocGetObjBySaveNumber(KelDoc doc, uint32_t number) {
  return edge([&] {
    require(doc);
    return KelDocGetObjByID(doc, static_cast<int32_t>(KelDocTranslateObjNum(doc, number)));
  });
}

BXBool KelObjIsModified(KelObj obj) {
  return edge([&]() -> BXBool {
    KelObjEntry* entry = KelObjResolve(obj, kelAny).entry;
    return entry && entry->isModified();
  });
}

BXBool KelObjIsModifiedIndirect(KelObj obj) {
  require(obj.indirect, err::objectRefuses);
  KelObjEntry* entry = KelObjGetEntryIfPresent(obj);
  return entry && entry->type != kelAny && entry->isModified();
}

BXBool KelObjSetReportPosition(KelObj obj, BXBool on) {
  require(KelObjHasEntry(obj), err::objectRefuses);
  KelObjEntry* entry = KelObjGetEntry(obj.value);
  if (on)
    entry->flags |= kelEntryReportPosition;
  else
    entry->flags &= ~kelEntryReportPosition;
  return on;
}

BXBool KelDocGetObjCompressibility(KelDoc doc, uint32_t number) {
  KelObj obj = KelDocGetObjByID(doc, static_cast<int32_t>(number));
  return obj.indirect && KelObjEntryIsCompressible(KelObjGetEntry(obj.value));
}

}  // namespace tovk
