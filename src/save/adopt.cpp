/* Adoption: after a save, the document switches to the file that was written.
 *
 * This takes two steps. Before the file is moved into place, everything that the document needs from it is
 * read back; if that fails, the save fails and the document is unchanged. The second step only installs
 * those results; it reads nothing and so cannot fail.
 *
 * Loaded objects stay in memory. The others are read from the new file on their next use. */
#include "save/adopt.h"

#include "objects/collection.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_crypt.h"
#include "objects/syntax/parser.h"
#include "objects/weak_references.h"
#include "objects/xref/open.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr uint32_t filterFlags =
    KelSaveFlagDecodeASCII85 | KelSaveFlagCompressStreams | KelSaveFlagReencodeLZW;

/* Makes the next reader of the document's file see what a save has changed in it. */
void dropBuffered(KelDoc doc) { doc->input->SeekTo(INT64_MAX); }

void putAtPlace(KelIndirectEntry* entry, const KelSavedPlace& place) {
  bool compressed = place.kind == KelSavedPlace::inObjStm;
  entry->objStmNumber =
      compressed ? KelDocTranslateObjNum(entry->doc(), static_cast<uint32_t>(place.where)) : 0;
  entry->objStmIndex = compressed ? place.index : 0;
  if (entry->wasLoaded()) return;
  entry->state = compressed ? kelInObjStm : kelAtOffset;
  entry->place = compressed ? 0 : place.where;
  entry->type = kelAny;
  entry->integer64 = 0;
}

/* Frees an unreachable object, which is not in the new file. */
void dropUnreachable(KelIndirectEntry* entry) {
  if (entry->wasLoaded() && entry->type == kelNull) return;
  entry->doc()->acquired.erase(entry->id);
  BXErrorCode code = attempt([&] {
    KelObjEntryForget(entry, kelNotRead, 0); /* destroys its direct contents */
    KelObjEntryDestroy(entry);
  });
  if (code) KelDocFreeEntry(entry->doc(), entry, true);
}

/* Points an entry at the object's place in the new file. */
void moveEntry(KelIndirectEntry* entry, const KelSavedPlace& place) {
  if (place.kind == KelSavedPlace::free) return dropUnreachable(entry);
  /* In the new file, this number belongs to an object stream or cross-reference stream that the save made.
   * The old object is dropped. */
  if (place.kind == KelSavedPlace::ownStream) {
    entry->doc()->acquired.erase(entry->id);
    KelObjEntryForget(entry, kelNotRead, 0);
    entry->generation = entry->saveGeneration = 0;
  }
  putAtPlace(entry, place);
}

/* Marks every object as unchanged. */
void KelDocClearSaveMarks(KelDoc doc) {
  forEachKnownEntry(
      doc, [](KelIndirectEntry* entry) { entry->flags &= ~(kelEntryModified | kelEntryInUpdateFile); });
  KelDocLookupIndirect(doc, 0)->flags &= ~kelEntryModified;
  KelDocForEachDirect(doc, [](KelObjEntry* entry) {
    entry->flags &= ~kelEntryModified;
    return true;
  });
}

}  // namespace

KelAdoption::KelAdoption(KelDoc doc, KelSaver& saver, BXFile file, bool full)
    : doc_(doc),
      saver_(saver),
      full_(full),
      size_(doc->indirect.size),
      fileState_(doc->slot, doc->smallBlocks) {
  BXErrorCode code = attempt([&] {
    if (full) announceDrops();
    const bool isUpdated = !full && file == doc->file && doc->newestSection && !doc->firstPageSection;
    isUpdated ? readUpdate() : readSections(file);
    readStreams();
    makeRoom();
  });
  if (!code) return;
  forgetUpdate();
  doc->indirect.size = size_;
  BXRaise(code);
}

const KelSavedPlace& KelAdoption::placeOf(uint32_t fileNumber) const {
  static constexpr KelSavedPlace nowhere;
  return fileNumber < saver_.places.size() ? saver_.places[fileNumber] : nowhere;
}

/* Lets the higher layers rescue what they still need of the objects that are not in the new file. This comes
 * before readStreams, since it may load streams. */
void KelAdoption::announceDrops() {
  if (!kelState().willDrop) return;
  Vector<uint8_t> dropped(size_);
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    const KelSavedPlace::Kind kind = placeOf(KelObjGetSaveID(entry).number).kind;
    dropped[entry->number()] = kind == KelSavedPlace::free || kind == KelSavedPlace::ownStream;
  });
  kelState().willDrop(doc_, dropped);
}

/* Reads the new file's cross-reference sections into fileState_. The reading functions work on the
 * document, so the two are swapped during the read. The object table that the read fills is not used: the
 * saver knows where the objects are. */
void KelAdoption::readSections(BXFile file) {
  fileState_.file = file; /* so that KelDocSetFile does not reset headerOffset */
  fileState_.headerOffset = full_ ? 0 : doc_->headerOffset;
  /* Must not raise, or the document would be left with parts of both states. So there is no std::swap, which
   * makes a new state. */
  KelDocument spare(doc_->slot, doc_->smallBlocks);
  const auto swapState = [&] {
    KelDocument& state = *doc_;
    spare = std::move(state);
    state = std::move(fileState_);
    fileState_ = std::move(spare);
  };
  KelSuspendScope suspend;
  swapState();
  BXErrorCode code = attempt([&] {
    KelDocSetFile(doc_, file);
    KelDocLoadXrefSectionAt(doc_, saver_.xrefOffset);
  });
  swapState();
  raiseIf(code);
  /* The oldest cross-reference section (`lazy`) is read on demand. If the new file's covers fewer objects
   * than the old file's, read all entries from the old file now. */
  if (!full_ && fileState_.lazy.count < doc_->lazy.count)
    KelDocForEachIndirect(doc_, 1, [](auto*) { return true; });
}

/* Reads the sections that an update added to the document's own file. The document knows the others: reading
 * all of them again would make many updates in a row quadratic. */
void KelAdoption::readUpdate() {
  KelSuspendScope suspend;
  dropBuffered(doc_);
  fileState_.fileMark = FileMark(doc_->file);
  KelXRefSection* section = KelDocGetXrefSection(doc_, saver_.xrefOffset);
  for (update_ = section; section != doc_->newestSection; section = section->previous) {
    updateStart_ = section->firstToken;
    section->previous = KelDocGetXrefSection(doc_, section->trailer.value().Get("Prev").AsUInt64());
  }
}

/* Undoes readUpdate, since the update is going to be cut off. */
void KelAdoption::forgetUpdate() {
  if (!std::exchange(update_, nullptr)) return;
  doc_->sections.erase(doc_->sections.lower_bound(updateStart_), doc_->sections.end());
  doc_->eofRecords.erase(doc_->eofRecords.lower_bound(updateStart_), doc_->eofRecords.end());
  ignoreErrors([&] { dropBuffered(doc_); });
}

/* Whether the save may have changed the filters of the stream with the dictionary `dict`. */
bool KelAdoption::mayHaveNewFilters(KelObj dict) const {
  return saver_.request().flags & filterFlags || KelStreamCryptFilterName(dict) != BXAtomNull ||
         KelStreamIsEmbeddedFile(dict);
}

void KelAdoption::readStreams() {
  ObjTree tree;
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    if (!entry->isLoaded() || entry->type != kelStream) return;
    const KelSavedPlace& place = placeOf(KelObjGetSaveID(entry).number);
    /* A locked entry cannot be replaced. */
    require(place.kind != KelSavedPlace::ownStream || !entry->locks, err::objectRefuses);
    if (place.kind != KelSavedPlace::atOffset) return;
    ObjParser parser(update_ ? doc_->input : fileState_.input, place.where);
    ObjParserReadIndirectObject(parser, tree);
    require(tree.value().Type() == kelStream, err::expectedStream);
    streams_.push_back({entry, tree.dataOffset, tree.value().Get("Length").AsUInt64(), nullptr});
    if (mayHaveNewFilters(static_cast<KelStreamRec*>(entry->record)->dictionary))
      streams_.back().dictionary = std::make_unique<ObjTree>(tree);
  });
}

/* Grows the table for the numbers that the save gave out. */
void KelAdoption::makeRoom() {
  if (doc_->save->newNumbers) renumber();
  KelDocEnsureIndirectBlocks(doc_, static_cast<uint32_t>(saver_.places.size()));
  for (uint32_t number = size_; number < doc_->indirect.size; ++number) KelDocLookupIndirect(doc_, number);
}

/* After a save that renumbers: fills numbers_, which maps object numbers in the new file to table indices.
 * Objects keep their table indices. The file's object streams and cross-reference streams get new entries
 * at the end of the table. Objects that were not written get numbers beyond those in the file. */
void KelAdoption::renumber() {
  const auto& numbers = *doc_->save->newNumbers;
  const uint32_t inFile = static_cast<uint32_t>(saver_.places.size());
  const uint32_t ownStreams = inFile - 1 - static_cast<uint32_t>(numbers.size());
  KelDocEnsureIndirectBlocks(doc_, size_ + ownStreams);
  numbers_.resize(doc_->indirect.size);
  for (const auto& [number, fileNumber] : numbers) numbers_[fileNumber] = number;
  uint32_t next = size_;
  for (uint32_t fileNumber = 1; fileNumber < inFile; ++fileNumber)
    if (!numbers_[fileNumber]) numbers_[fileNumber] = next++;
  uint32_t spare = inFile;
  for (uint32_t number = 1; number < size_; ++number)
    if (!numbers.count(number)) numbers_[spare++] = number;
  saver_.places.resize(numbers_.size());
  for (uint32_t number : numbers_) KelDocLookupIndirect(doc_, number);
}

void KelAdoption::Commit() {
  /* The save left out the direct values under weak keys, so the document drops them too. */
  if (full_ && saver_.request().flags & KelSaveFlagCollectGarbage)
    ignoreErrors([&] { KelDocDropStaleWeakReferences(doc_); });
  BXFile oldFile = doc_->file;
  takeFile();
  KelDocAdoptRenumbering();
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    const KelSavedPlace& place = placeOf(entry->saveNumber);
    bool isNew = entry->number() >= size_;
    if (!full_ && place.kind == KelSavedPlace::free) return;
    if (!isNew && (entry->state == kelFree || entry->state == kelNotRead)) return;
    if (isNew && place.kind == KelSavedPlace::free) return;
    if (full_) entry->collection = 0;
    moveEntry(entry, place);
  });
  KelDocRebindStreams(oldFile);
  if (full_) emptyCollections();
  /* A failure only means that later saves write the members uncompressed. */
  for (const KelSaveGroup& group : saver_.groups) ignoreErrors([&] { restoreCollection(group); });

  KelDocClearSaveMarks(doc_);
  doc_->version = doc_->fileVersion = saver_.version;
  doc_->changed = false;
}

/* Empties all collections, since the objects are in new object streams now. If the save formed its own
 * groups, it also removes the collections behind the last one that a client knows; otherwise every save would
 * add some.
 */
void KelAdoption::emptyCollections() {
  auto& collections = doc_->collections;
  for (auto& collection : collections) {
    const bool handedOut = collection->handedOut;
    *collection = {};
    collection->handedOut = handedOut;
  }
  if (!saver_.request().groups) return;
  while (!collections.empty() && !collections.back()->handedOut) collections.pop_back();
}

void KelAdoption::takeSections() {
  KelDocument& from = fileState_;
  doc_->file = from.file;
  doc_->headerOffset = from.headerOffset;
  std::swap(doc_->input, from.input);
  std::swap(doc_->sections, from.sections);
  std::swap(doc_->eofRecords, from.eofRecords);
  std::swap(doc_->lazy, from.lazy);
  doc_->newestSection = from.newestSection;
  doc_->firstPageSection = nullptr;
  doc_->newestPosition = from.newestPosition;
  doc_->trailerSize = from.trailerSize;
  doc_->fullCompression = from.fullCompression;
  doc_->partialCompression = from.partialCompression;
}

void KelAdoption::takeFile() {
  if (update_) {
    doc_->newestSection = std::exchange(update_, nullptr);
    doc_->newestPosition = doc_->newestSection->firstToken;
    doc_->trailerSize = static_cast<uint32_t>(saver_.places.size());
  } else {
    takeSections();
  }
  ++doc_->changeCount; /* caches may hold streams that read the old file */
  std::swap(doc_->fileMark, fileState_.fileMark);
  doc_->labels.reset();
  doc_->objectStreams = {};
  doc_->newestUpdate = 0; /* an earlier update file was relative to the old file */
  doc_->endstreams = {};
  doc_->firstNewNumber = UINT32_MAX;
  std::erase_if(doc_->missingReferences, [&](const auto& item) { return full_ || item.second < size_; });
  if (!full_) return;
  doc_->encrypt = saver_.request().encrypt;
  doc_->knowsAllMissing = true; /* a full save writes null for every dangling reference */
  doc_->repaired = false;
  doc_->wastedBytes = 0;
}

void KelAdoption::KelDocAdoptRenumbering() {
  if (numbers_.empty()) return;
  for (uint32_t fileNumber = 0; fileNumber < numbers_.size(); ++fileNumber) {
    KelIndirectEntry* entry = KelDocLookupIndirect(doc_, numbers_[fileNumber]);
    entry->saveNumber = fileNumber;
    if (fileNumber) entry->saveGeneration = 0;
  }
  doc_->save->newNumbers.reset();
  doc_->fromFileNumber = std::move(numbers_);
}

/* Makes the loaded streams read their data from the new file. */
void KelAdoption::KelDocRebindStreams(BXFile oldFile) {
  const auto readAgain = [&](KelIndirectEntry* entry) {
    KelObjEntryForget(entry, kelAtOffset, placeOf(entry->saveNumber).where);
  };
  for (const Stream& stream : streams_)
    if (attempt([&] { takeStream(stream); })) readAgain(stream.entry);
  if (oldFile == doc_->file) return;
  forEachKnownEntry(doc_, [&](KelIndirectEntry* entry) {
    if (!entry->isLoaded() || entry->type != kelStream) return;
    KelStreamSource& source = static_cast<KelStreamRec*>(entry->record)->source;
    if (source.file != oldFile) return;
    /* A client's file system may have loaded it after readStreams, by drawing the document. */
    if (full_ && placeOf(entry->saveNumber).kind == KelSavedPlace::atOffset)
      readAgain(entry);
    else
      source.file = doc_->file;
  });
}

void KelAdoption::takeStream(const Stream& stream) {
  auto& record = *static_cast<KelStreamRec*>(stream.entry->record);
  record.position = stream.data;
  record.source = {nullptr, doc_->file, doc_->headerOffset + stream.data, stream.length};
  record.encodeOnOutput = record.byReference = false;
  record.encodeParams = kelNullObj;

  KelDictPut(record.dictionary, atoms::Length,
             KelNewInteger64(doc_, false, static_cast<int64_t>(stream.length)));
  if (!stream.dictionary) return;
  KelCryptScope scope(doc_, stream.entry, false);
  for (BXAtom key : {atoms::Filter, atoms::DecodeParms})
    KelDictPut(record.dictionary, key,
               MakeKelObj(doc_, stream.dictionary->value().Get(atomText(key)), *doc_->input));
}

/* Turns the loaded members of a saved group into a collection again. */
void KelAdoption::restoreCollection(const KelSaveGroup& group) {
  uint32_t collection = group.collection;
  const uint32_t base = KelDocLookupIndirect(doc_, group.members[0])->objStmNumber;
  for (uint32_t number : group.members) {
    KelIndirectEntry* entry = KelDocLookupIndirect(doc_, number);
    if (!entry->wasLoaded() || !entry->objStmNumber) continue;
    if (!collection) collection = KelDocAddCollection(doc_).index + 1;
    KelObjCollectionRec& record = *doc_->collections[collection - 1];
    for (uint32_t number : {base, entry->objStmNumber}) {
      KelObj stream = KelDocGetObjByID(doc_, static_cast<int32_t>(number));
      if (!record.streams.count(stream)) KelObjCollectionAddStream(record, stream);
    }
    record.members.insert(number);
    entry->collection = collection;
  }
}

}  // namespace tovk
