/* A document goes on with the file that a save wrote.
 *
 * Objects in memory stay there. The others are looked up in the new file when they are needed next, as after opening
 * it; so all that this has to do is to forget the old places. */
#include "objects/collection.h"
#include "objects/dictionary.h"
#include "objects/lifetime.h"
#include "objects/open.h"
#include "objects/parser.h"
#include "objects/stream.h"
#include "objects/stream_crypt.h"
#include "save/saver.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr uint32_t filterFlags = KelSaveFlagDecodeASCII85 | KelSaveFlagCompressStreams | KelSaveFlagReencodeLZW;

template <class F>
void forEachKnownEntry(KelDoc doc, F&& procedure) {
  for (auto& block : doc->indirect.blocks) {
    for (KelIndirectEntry& entry : block.entries)
      if (entry.number() && entry.number() < doc->indirect.size) procedure(&entry);
  }
}

bool isInMemory(const KelIndirectEntry* entry) { return entry->isLoaded() || entry->state == kelUnloaded; }

void lookUpAgain(KelIndirectEntry* entry) {
  KelObjEntryForget(entry, kelNotRead, 0);
  require(!isInMemory(entry), err::documentInvalid);
  entry->state = kelNotRead;
  entry->type = kelAny;
  entry->integer64 = 0;
  entry->collection = entry->objStmNumber = entry->objStmIndex = 0;
}

/* Lets an object of the old file take its place in the new one. */
void moveEntry(KelIndirectEntry* entry, const KelSavedPlace& place) {
  switch (place.kind) {
    case KelSavedPlace::free: /* left behind */
      if (isInMemory(entry) && entry->type == kelNull) return;
      entry->doc()->acquired.erase(entry->id);
      KelObjEntryForget(entry, kelNotRead, 0); /* with what lies inside */
      return KelObjEntryDestroy(entry);
    case KelSavedPlace::ownStream:
      entry->doc()->acquired.erase(entry->id);
      return lookUpAgain(entry);
    default:
      if (!isInMemory(entry)) return lookUpAgain(entry);
      bool compressed = place.kind == KelSavedPlace::inObjStm;
      entry->objStmNumber = compressed ? static_cast<uint32_t>(place.where) : 0;
      entry->objStmIndex = place.index;
  }
}

/* The data of a stream is read from the new file. The save may have changed its filters. */
void moveStream(KelIndirectEntry* entry, uint64_t offset, ObjTree& tree) {
  KelDoc doc = entry->doc();
  auto& record = *static_cast<KelStreamRec*>(entry->record);
  ObjParser parser(doc->input, offset);
  parser.ReadIndirectObject(tree);
  require(tree.value().Type() == kelStream, err::expectedStream);
  record.position = tree.dataOffset;
  record.source = {nullptr, doc->file, doc->headerOffset + tree.dataOffset, tree.value().Get("Length").AsUInt64()};
  record.encodeOnOutput = record.byReference = false;
  record.encodeParams = kelNullObj;

  KelCryptScope scope(doc, entry, false);
  auto take = [&](BXAtom key) {
    ObjValue value = tree.value().Get(atomText(key));
    if (value.IsNotNull()) {
      KelDictPut(record.dictionary, key, MakeKelObj(doc, value, *doc->input));
    } else if (KelDictKnown(record.dictionary, key)) {
      KelDictRemove(record.dictionary, key);
    }
  };
  take(atoms::Length);
  bool ownCrypt = KelStreamCryptFilterName(record.dictionary) != BXAtomNull || KelStreamIsEmbeddedFile(record.dictionary);
  if (!(doc->saveFlags & filterFlags) && !ownCrypt) return;
  take(atoms::Filter);
  take(atoms::DecodeParms);
}

void moveStreams(KelDoc doc, const Vector<KelSavedPlace>& places, BXFile oldFile) {
  ObjTree tree;
  forEachKnownEntry(doc, [&](KelIndirectEntry* entry) {
    if (!entry->isLoaded() || entry->type != kelStream) return;
    auto& record = *static_cast<KelStreamRec*>(entry->record);
    if (places[entry->saveNumber].kind == KelSavedPlace::atOffset) {
      moveStream(entry, places[entry->saveNumber].where, tree);
    } else if (record.source.file == oldFile) {
      record.source.file = doc->file;
    }
  });
}

/* What was saved together changes together: its members in memory are a collection again. */
void restoreCollections(KelDoc doc, const KelSaver& saver) {
  for (const KelSaveGroup& group : saver.groups) {
    uint32_t collection = group.collection;
    uint64_t base = saver.places[KelDocLookupIndirect(doc, group.members[0])->saveNumber].where;
    for (uint32_t number : group.members) {
      KelIndirectEntry* entry = KelDocLookupIndirect(doc, number);
      if (!isInMemory(entry) || !entry->objStmNumber) continue;
      if (!collection) collection = KelNewObjCollection(doc).index + 1;
      KelObjCollectionRec& record = *doc->collections[collection - 1];
      for (uint64_t stream : {base, uint64_t{entry->objStmNumber}}) {
        KelObj obj = KelDocGetObjBySaveNumber(doc, static_cast<uint32_t>(stream));
        if (!record.streams.count(obj)) KelObjCollectionAddStream(record, obj);
      }
      record.members.insert(number);
      entry->collection = collection;
    }
  }
}

/* From now on the numbers in the file are those that the save gave out. The document's own stay as they are. What the
 * file has beside its objects gets new places at the end, and what is left behind gets numbers that no file has. */
void takeNewNumbers(KelDoc doc, Vector<KelSavedPlace>& places) {
  const auto numbers = *std::exchange(doc->newNumbers, std::nullopt);
  const uint32_t before = doc->indirect.size;
  const uint32_t inFile = static_cast<uint32_t>(places.size());
  const uint32_t beside = inFile - 1 - static_cast<uint32_t>(numbers.size());
  doc->fromFileNumber.clear();
  KelDocEnsureIndirectBlocks(doc, before + beside);
  Vector<uint32_t> table(doc->indirect.size);
  for (const auto& [number, fileNumber] : numbers) table[fileNumber] = number;
  uint32_t next = before;
  for (uint32_t fileNumber = 1; fileNumber < inFile; ++fileNumber)
    if (!table[fileNumber]) table[fileNumber] = next++;
  uint32_t spare = inFile;
  for (uint32_t number = 1; number < before; ++number)
    if (!numbers.count(number)) table[spare++] = number;
  places.resize(table.size());
  for (uint32_t fileNumber = 0; fileNumber < table.size(); ++fileNumber) {
    KelIndirectEntry* entry = KelDocLookupIndirect(doc, table[fileNumber]);
    entry->saveNumber = fileNumber;
    if (fileNumber) entry->saveGeneration = 0;
  }
  doc->fromFileNumber = std::move(table);
}

void leaveOldFile(KelDoc doc, KelSaver& saver) {
  if (doc->newNumbers) takeNewNumbers(doc, saver.places);
  forEachKnownEntry(doc, [&](KelIndirectEntry* entry) {
    if (entry->state == kelFree || entry->state == kelNotRead) return;
    entry->collection = 0;
    moveEntry(entry, saver.places[entry->saveNumber]);
  });
  if (saver.request().groups) doc->collections.clear();
  for (auto& collection : doc->collections) *collection = {};
  doc->headerOffset = 0;
  doc->partialCompression = doc->repaired = false;
  doc->noEndstreamFrom = UINT64_MAX;
  doc->readInVain = 0;
}

}  // namespace

void KelDocAdoptSave(KelDoc doc, KelSaver& saver, BXFile file, bool full) {
  BXFile oldFile = doc->file;
  if (full) {
    leaveOldFile(doc, saver);
  } else {
    forEachKnownEntry(doc, [&](KelIndirectEntry* entry) {
      const KelSavedPlace& place = saver.places[entry->saveNumber];
      if (place.kind != KelSavedPlace::free) moveEntry(entry, place);
    });
  }
  doc->file = file; /* an update keeps the offset of the header */
  KelDocSetFile(doc, file);
  KelDocEnsureIndirectBlocks(doc, static_cast<uint32_t>(saver.places.size()));
  KelDocLoadXrefSectionAt(doc, saver.xrefOffset);
  moveStreams(doc, saver.places, oldFile);
  restoreCollections(doc, saver);

  forEachKnownEntry(doc, [](KelIndirectEntry* entry) { entry->flags &= ~kelEntryModified; });
  KelDocLookupIndirect(doc, 0)->flags &= ~kelEntryModified;
  KelDocForEachDirect(doc, [](KelObjEntry* entry) {
    entry->flags &= ~kelEntryModified;
    return true;
  });
  doc->version = doc->fileVersion = saver.version;
  doc->changed = false;
}

}  // namespace tovk
