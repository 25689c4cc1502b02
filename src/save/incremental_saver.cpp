/* An incremental save: the objects that changed, and a cross-reference section whose Prev names the
 * previous one. */
#include <algorithm>

#include "objects/collection.h"
#include "objects/error_codes.h"
#include "objects/streams/stream.h"
#include "objects/syntax/peek.h"
#include "save/saver.h"
#include "support/atoms.h"
#include "support/files/file.h"
#include "support/limits.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

void refuseUnlessPossible(KelDoc doc, uint32_t flags) {
  bool otherVersion = doc->version != doc->fileVersion && !(flags & KelSaveFlagForceIncremental);
  require(!doc->save->cryptChanged && !doc->repaired && !otherVersion, err::needsFullSave);
}

/* Parses objects without loading them, and counts the bytes that this reads and decodes. In a hostile file
 * that can be far more than the file's length, since objects may overlap or be compressed. */
class MeteredPeek {
 public:
  explicit MeteredPeek(KelDoc doc) : doc_(doc), wastedBefore_(doc->wastedBytes) {}
  /* Damage that only this search met must not use up the document's budget for loading objects. */
  ~MeteredPeek() { doc_->wastedBytes = wastedBefore_; }

  /* As KelObjEntryPeek. */
  bool parse(KelIndirectEntry* entry, ObjTree& tree) {
    if (entry->state == kelInObjStm) countObjectStream(entry->objStmNumber);
    if (!KelObjEntryPeek(entry, tree)) return false;
    if (entry->state == kelAtOffset) bytes_ += std::max(doc_->input->Tell(), entry->place) - entry->place;
    return true;
  }

  bool isExhausted() const { return bytes_ + (doc_->wastedBytes - wastedBefore_) > mostBytes; }

 private:
  static constexpr uint64_t mostBytes = 64 << 20;

  void countObjectStream(uint32_t number) {
    constexpr uint64_t uncachedBytes = 1 << 20; /* the cache decodes this much before it refuses a stream */
    if (!countedStreams_.insert(number).second) return;
    const auto stream = doc_->objectStreams.find(doc_, number);
    bytes_ += stream ? stream->data->Length() : uncachedBytes;
  }

  KelDoc doc_;
  const uint64_t wastedBefore_;
  uint64_t bytes_ = 0;
  HashSet<uint32_t> countedStreams_;
};

/* A reference to an object number that the file does not have reads as null. If a new object gets that
 * number, the update must rewrite the referring object, or the reference would come alive. Loading an object
 * records such references in `missingReferences`; this adds those of the objects that are not loaded.
 *
 * Nothing in a file tells which numbers it refers to, so all its objects must be parsed. That is done once
 * per document. It is skipped for very large files and for files that arrive slowly, and it ends early when
 * it gets too costly. */
void findMissingReferences(KelDoc doc) {
  const uint32_t firstNew = doc->firstNewNumber;
  if (doc->knowsAllMissing || firstNew >= doc->indirect.size || firstNew > limits::danglingSearch) return;
  if (!doc->file || BXFileGetFlags(doc->file) & (kBXFileSlow | kBXFileServedInPieces)) return;
  MeteredPeek peek(doc);
  ObjTree tree;
  KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
    if (peek.isExhausted()) return false;
    if (!peek.parse(entry, tree)) return true;
    uint32_t lowest = UINT32_MAX;
    for (const ObjNode& node : tree.nodes)
      if (node.type == kelReference && node.count >= firstNew) lowest = std::min(lowest, node.count);
    if (lowest != UINT32_MAX) doc->missingReferences[entry->number()] = lowest;
    return true;
  });
  doc->knowsAllMissing = true;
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
    if (numberOf(stream) == entry->objStmNumber) return true;
  return false;
}

/* Whether an unchanged object must be rewritten because it joined, changed or left a collection. */
bool hasMoved(const KelDocument& doc, const KelIndirectEntry* entry) {
  if (!entry->wasLoaded()) return false;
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
    if (entry->state == kelNotRead) return;
    const bool changed = entry->isModified() || refersToTakenNumber(*doc, entry);
    if (!changed && !(compresses && hasMoved(*doc, entry))) return;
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
Vector<uint32_t> KelSaver::KelSaveWriteChangedObjects(const Vector<KelIndirectEntry*>& entries) {
  Vector<uint32_t> numbers;
  bool anyFree = false;
  for (KelIndirectEntry* entry : entries) {
    /* An object stream of the file is never rewritten. It must not be listed as free either, since unchanged
     * objects are still stored in it. */
    if (entry->state != kelFree && isFileStructure(KelObjFromEntry(entry))) continue;
    places[entry->saveNumber].loaded = true;
    places[entry->saveNumber].generation = entry->saveGeneration;
    if (entry->state != kelFree) KelSaverWriteObject(entry);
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
  unlessDamaged([&] { findMissingReferences(doc_); });
  Changes changes = findChanges(doc_);
  for (const auto& item : changes.collected) {
    for (uint32_t number : item.second.members)
      places[KelDocLookupIndirect(doc_, number)->saveNumber].loaded = true;
    KelObj base = doc_->collections[item.first - 1]->firstStream;
    KelSaveWriteCompressedObjects(item.second, KelObjIsNullValue(base) ? 0 : KelObjGetSaveNumber(base));
  }
  uint64_t stream = Here();
  bool hybrid = !doc_->fullCompression && !groups.empty();
  if (hybrid) KelWriteXRefStream(CompressedNumbers(), 0);

  Vector<uint32_t> numbers = KelSaveWriteChangedObjects(changes.single), compressed = CompressedNumbers();
  numbers.insert(numbers.end(), compressed.begin(), compressed.end());
  std::sort(numbers.begin(), numbers.end());
  if (hybrid) return KelSaveFinishHybrid(numbers, stream, previous);
  if (doc_->fullCompression) return KelSaveFinishWithXRefStream(numbers, previous);
  KelSaveFinishClassic(numbers, previous);
}

/* Writes an update file: a separate file of changes, which is read in addition to the document's own.
 * Normally all changes are written. With KelSaveFlagChainUpdates, only the changes since the last such save
 * are, and Prev points to the section of that save. */
void KelIncrementalSaverEx::Save() {
  refuseUnlessPossible(doc_, request_.flags);
  const bool chain =
      request_.flags & KelSaveFlagChainUpdates && doc_->newestUpdate && Here() > doc_->newestUpdate;
  Vector<KelIndirectEntry*> changed;
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    if (entry->state != kelNotRead && entry->isModified() &&
        (!chain || KelObjEntryModifiedSince(entry, doc_->savedAt)))
      changed.push_back(entry);
  });
  if (changed.empty()) return;
  KelWriteHeader();
  KelSaveFinishClassic(KelSaveWriteChangedObjects(changed), chain ? doc_->newestUpdate : 0);
}

}  // namespace tovk
