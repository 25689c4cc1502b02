/* A full save: the objects that are reachable from the document's roots, in the order of their numbers.
 *
 * Object streams come first. The cross-reference data is a stream, or, in a hybrid file, a table for older
 * readers with an XRefStm. */
#include <algorithm>

#include "save/saver.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

constexpr size_t longGap = 100; /* this many free numbers in a row are not listed */

}  // namespace

void KelFullSaver::Save() {
  const Vector<KelSaveGroup> own = request_.groups ? Vector<KelSaveGroup>() : documentGroups();
  const Vector<KelSaveGroup>& all = request_.groups ? *request_.groups : own;
  KelWriteHeader();
  for (KelSaveGroup group : all) {
    auto isUnused = [&](uint32_t number) { return !reachable_.empty() && !reachable_[number]; };
    group.members.erase(std::remove_if(group.members.begin(), group.members.end(), isUnused),
                        group.members.end());
    KelSaveWriteCompressedObjects(group);
  }
  bool hybrid = request_.flags & KelSaveFlagHybrid && !groups.empty();
  uint64_t stream = Here();
  if (hybrid) KelWriteXRefStream(CompressedNumbers(), 0);
  writeRest();

  if (hybrid) return KelSaveFinishHybrid(listedNumbers(), stream, 0);
  /* Only a cross-reference stream can locate the members of object streams, so KelSaveFlagNoXref is ignored
   * when there are any. */
  if (!groups.empty() || Here() >= xrefTableLimit) return KelSaveFinishWithXRefStream(listedNumbers(), 0);
  WriteXrefTable();
}

/* Ends a file without object streams. With KelSaveFlagNoXref, only the trailer is written. */
void KelFullSaver::WriteXrefTable() {
  if (!(request_.flags & KelSaveFlagNoXref)) return KelSaveFinishClassic(listedNumbers(), 0);
  KelWriteTrailer(output_, doc_, 0, kelNoPrevious, 0);
  StmWriteLine(*output_, "%%EOF");
}

/* The numbers that the cross-reference data lists: all, unless most are free, as where few pages of a large
 * document are left. Then long gaps are left out: a new file needs no generations of freed numbers, since
 * nothing in it refers to them. Otherwise a list without gaps is better, since readers need not load all of
 * it to open the file. The last number is always listed: readers expect it to be one less than Size. */
Vector<uint32_t> KelFullSaver::listedNumbers() const {
  const auto isFree = [](const KelSavedPlace& place) { return place.kind == KelSavedPlace::free; };
  const size_t size = places.size(), free = static_cast<size_t>(std::ranges::count_if(places, isFree));
  const size_t longest = free > size / 2 ? longGap : size;
  Vector<uint32_t> numbers = {0};
  for (auto next = places.begin() + 1; next != places.end();) {
    const auto used = std::find_if_not(next, places.end(), isFree);
    if (static_cast<size_t>(used - next) >= longest) next = used == places.end() ? used - 1 : used;
    const auto end = std::find_if(used, places.end(), isFree);
    for (; next != end; ++next) numbers.push_back(static_cast<uint32_t>(next - places.begin()));
  }
  return numbers;
}

/* Notes which objects are loaded already, and which are unreachable. */
void KelFullSaver::prepare() {
  Vector<uint32_t> oldStreams;
  KelDocForEachIndirect(doc_, 1, [&](KelIndirectEntry* entry) {
    KelSavedPlace& place = places[entry->saveNumber];
    place.generation = entry->saveGeneration;
    place.loaded = entry->wasLoaded();
    if (entry->objStmNumber) oldStreams.push_back(entry->objStmNumber);
    return true;
  });
  for (const auto& item : doc_->sections) {
    uint32_t number = item.second->IsStream() ? item.second->trailer.number : 0;
    if (number && number < doc_->indirect.size) oldStreams.push_back(KelDocTranslateObjNum(doc_, number));
  }
  if (request_.flags & KelSaveFlagCollectGarbage) MarkReachable(std::move(oldStreams));
}

Vector<KelObj> KelFullSaver::CollectRoots() const {
  Vector<KelObj> roots = acquiredObjects(doc_);
  roots.insert(roots.end(), {doc_->root, doc_->info, doc_->save->newEncrypt});
  return roots;
}

/* `oldStreams` has the object numbers of the old file's object streams and cross-reference streams. */
void KelFullSaver::MarkReachable(Vector<uint32_t> oldStreams) {
  reachable_ = KelDocFindReachable(doc_, CollectRoots(), request_.followed, *request_.monitor);
  /* New object streams reuse the numbers of the old ones, so that a document does not grow with every
   * save. */
  std::sort(oldStreams.rbegin(), oldStreams.rend());
  oldStreams.erase(std::unique(oldStreams.begin(), oldStreams.end()), oldStreams.end());
  for (uint32_t number : oldStreams) {
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, number);
    if (!reachable_[number] && !entry->saveGeneration && entry->state != kelFree)
      spareNumbers_.push_back(entry->saveNumber);
  }
  /* Unreachable objects are written as free, with the next generation. */
  KelDocForEachIndirect(doc_, 1, [&](KelIndirectEntry* entry) {
    if (!reachable_[entry->number()] && entry->state != kelFree && entry->saveGeneration < kelLastGeneration)
      ++places[entry->saveNumber].generation;
    return true;
  });
}

/* Groups the objects for object streams as the document has them: one group for each collection, including
 * its members that are not loaded yet, and one for each object stream that is in no collection. */
Vector<KelSaveGroup> KelFullSaver::documentGroups() const {
  HashMap<uint32_t, uint32_t> collectionOfStream;
  for (uint32_t index = 0; index < doc_->collections.size(); ++index) {
    for (KelObj stream : doc_->collections[index]->streams) collectionOfStream[numberOf(stream)] = index + 1;
  }
  Map<uint64_t, KelSaveGroup> groups;
  KelDocForEachIndirect(doc_, 1, [&](KelIndirectEntry* entry) {
    const bool inFile = entry->state == kelInObjStm;
    if (!entry->collection && !inFile) return true;
    if (!reachable_.empty() && !reachable_[entry->number()]) return true;
    const uint32_t collection = inFile ? collectionOfStream[entry->objStmNumber] : entry->collection;
    KelSaveGroup& group = groups[collection ? collection : uint64_t{entry->objStmNumber} << 32];
    group.collection = collection;
    group.members.push_back(entry->number());
    return true;
  });
  Vector<KelSaveGroup> list;
  for (auto& item : groups) list.push_back(std::move(item.second));
  return list;
}

/* Writes the objects that are not in object streams. */
void KelFullSaver::writeRest() {
  for (uint32_t number = 1, end = doc_->indirect.size; number < end; ++number) {
    if (doc_->fromFileNumber.empty()) number = KelDocSkipUnused(doc_, number);
    if (number >= end) return;
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, number));
    if (entry->state != kelFree && (reachable_.empty() || reachable_[entry->number()])) {
      KelSaverWriteObject(entry);
    } else {
      request_.monitor->IncrementValue();
    }
  }
}

}  // namespace tovk
