/* An incremental save: the objects that changed, and a cross-reference section whose Prev names the
 * previous one. */
#include <algorithm>

#include "objects/collection.h"
#include "objects/error_codes.h"
#include "save/saver.h"
#include "support/atoms.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

void refuseUnlessPossible(KelDoc doc, uint32_t flags) {
  bool otherVersion = doc->version != doc->fileVersion && !(flags & KelSaveFlagForceIncremental);
  require(!doc->cryptChanged && !doc->repaired && !otherVersion, err::needsFullSave);
}

/* Calls procedure(entry) for every entry that was ever looked up: no other can have changed. */
template <class F>
void forEachKnownEntry(KelDoc doc, F&& procedure) {
  for (auto& block : doc->indirect.blocks) {
    for (KelIndirectEntry& entry : block.entries)
      if (entry.state != kelNotRead && entry.number() < doc->indirect.size) procedure(&entry);
  }
}

/* The changed objects. `single` has those to be written outside object streams; `collected` has the
 * others, by collection. */
struct Changes {
  Vector<KelIndirectEntry*> single;
  Map<uint32_t, KelSaveGroup> collected;
};

/* Whether the object is stored in one of the object streams of its own collection. */
bool isInItsCollection(const KelDocument& doc, const KelIndirectEntry* entry) {
  for (KelObj stream : doc.collections[entry->collection - 1]->streams)
    if ((stream.value & kelNumberMask) == entry->objStmNumber) return true;
  return false;
}

/* Whether an unchanged object must be rewritten because it joined, changed or left a collection. */
bool hasMoved(const KelDocument& doc, const KelIndirectEntry* entry) {
  if (!entry->isLoaded() && entry->state != kelUnloaded) return false;
  if (!entry->objStmNumber) return entry->collection != 0;
  return !entry->collection || !isInItsCollection(doc, entry);
}

/* Whether the object, as stored in the file, has a dangling reference to a number that a new object now
 * uses. */
bool refersToTakenNumber(const KelDocument& doc, const KelIndirectEntry* entry) {
  const auto missing = doc.missingReferences.find(entry->number());
  return missing != doc.missingReferences.end() && missing->second < doc.indirect.size;
}

Changes findChanges(KelDoc doc) {
  Changes changes;
  bool compresses = doc->fullCompression || doc->partialCompression;
  forEachKnownEntry(doc, [&](KelIndirectEntry* entry) {
    const bool changed = entry->isModified() || refersToTakenNumber(*doc, entry);
    if (!entry->number() || (!changed && !(compresses && hasMoved(*doc, entry)))) return;
    if (compresses && entry->collection && entry->state != kelFree) {
      KelSaveGroup& group = changes.collected[entry->collection];
      group.collection = entry->collection;
      group.members.push_back(entry->number());
    } else {
      changes.single.push_back(entry);
    }
  });
  return changes;
}

}  // namespace

/* Writes the changed objects and returns their numbers, with 0 for the head of the free list if some were
 * freed. */
Vector<uint32_t> KelSaver::WriteChanged(const Vector<KelIndirectEntry*>& entries) {
  Vector<uint32_t> numbers;
  bool anyFree = false;
  for (KelIndirectEntry* entry : entries) {
    places[entry->saveNumber].loaded = true;
    places[entry->saveNumber].generation = entry->saveGeneration;
    if (entry->state != kelFree) WriteObject(entry);
    anyFree |= places[entry->saveNumber].kind == KelSavedPlace::free;
    numbers.push_back(entry->saveNumber);
  }
  if (anyFree) numbers.push_back(0);
  std::sort(numbers.begin(), numbers.end());
  return numbers;
}

void KelIncrementalSaver::Save() {
  refuseUnlessPossible(doc_, request_.flags);
  uint64_t previous = doc_->newestPosition;
  Changes changes = findChanges(doc_);
  for (const auto& item : changes.collected) {
    for (uint32_t number : item.second.members)
      places[KelDocLookupIndirect(doc_, number)->saveNumber].loaded = true;
    KelObj base = doc_->collections[item.first - 1]->firstStream;
    WriteObjectStreams(item.second, KelObjIsNullValue(base) ? 0 : KelObjGetSaveNumber(base));
  }
  uint64_t stream = Here();
  bool hybrid = !doc_->fullCompression && !groups.empty();
  if (hybrid) WriteXrefStream(CompressedNumbers(), 0);

  Vector<uint32_t> numbers = WriteChanged(changes.single), compressed = CompressedNumbers();
  numbers.insert(numbers.end(), compressed.begin(), compressed.end());
  std::sort(numbers.begin(), numbers.end());
  if (hybrid) return WriteHybridEnd(numbers, stream, previous);
  xrefOffset = Here();
  if (doc_->fullCompression) {
    WriteXrefStream(numbers, previous);
  } else {
    WriteXrefTable(numbers);
    WriteTrailer(previous);
  }
  KelWriteStartXref(*output_, xrefOffset);
}

/* Writes an update file: a separate file of changes, which is read in addition to the document's own.
 * Normally all changes are written. With `chain`, only the changes since the last such save are, and Prev
 * points to the section of that save. */
void KelIncrementalSaverEx::Save() {
  refuseUnlessPossible(doc_, request_.flags);
  const bool chain =
      request_.flags & KelSaveFlagChainUpdates && doc_->newestUpdate && Here() > doc_->newestUpdate;
  Vector<KelIndirectEntry*> changed;
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    if (entry->number() && entry->isModified() && (!chain || KelObjEntryModifiedSince(entry, doc_->savedAt)))
      changed.push_back(entry);
  });
  if (changed.empty()) return;
  WriteHeader();
  Vector<uint32_t> numbers = WriteChanged(changed);
  xrefOffset = Here();
  WriteXrefTable(numbers);
  WriteTrailer(chain ? doc_->newestUpdate : 0);
  KelWriteStartXref(*output_, xrefOffset);
}

}  // namespace tovk
