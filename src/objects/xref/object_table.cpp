/*
 * Finds, creates and frees the entries behind object numbers and object values. A look-up picks
 * the block by the number's high bits and fills it on first use; an indirect entry then stays
 * kelNotRead until its cross-reference record is fetched through a small window over the file, or
 * its label is searched for when the record is unusable. A value only matches an entry of the same
 * generation, which is how stale references are told apart. Freed entries are chained through
 * nextFree, direct ones from the document and indirect ones from entry 0. A table must be grown
 * before a new number is looked up.
 */
#include "objects/xref/object_table.h"

#include "objects/document.h"
#include "objects/syntax/peek.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Gives a block its entries. Object 0 is always free, and heads the list of free numbers. */
template <class Entry>
void materialise(KelDoc doc, KelObjTable<Entry>& table, uint32_t index) {
  // With 32 entries to a block, block 2 begins at number 64.
  uint32_t number = index * table.perBlock();
  /* Beyond the highest number, an entry's number would not fit into its ID word. */
  Vector<Entry> entries(std::min(table.perBlock(), limits::objectNumber + 1 - number));
  for (Entry& entry : entries) {
    entry.id = KelMakeIDWord(doc->slot, number, table.isIndirect);
    if constexpr (KelObjTable<Entry>::isIndirect) {
      entry.flags = kelEntryIndirect;
      // KelDocLoadEntry fetches the record under saveNumber, so it has to start as the entry's own
      // number.
      entry.saveNumber = number;
    }
    ++number;
  }
  if (index == 0) {
    entries[0].state = kelFree;
    entries[0].generation = kelLastGeneration;
    if constexpr (KelObjTable<Entry>::isIndirect) entries[0].saveGeneration = kelLastGeneration;
  }
  table.blocks[index].entries = std::move(entries);
}

template <class Entry>
Entry* KelDocLookupEntry(KelDoc doc, KelObjTable<Entry>& table, uint32_t number) {
  // The size decides, not the block. With size 40 and blocks of 32, block 1 has entries for 32 to
  // 63, but 40 raises until the table grows.
  require(number < table.size, err::badMasterIndex);
  KelObjBlock<Entry>& block = table.blocks[table.blockOf(number)];
  KelNoteUse(block);
  if (block.entries.empty()) materialise(doc, table, table.blockOf(number));
  return &block.entries[table.indexInBlock(number)];
}

/* Returns the entry with this number if it is in use and was filled in already; else null. */
template <class Entry>
KelObjEntry* KelDocGetEntryIfPresent(KelObjTable<Entry>& table, uint32_t number) {
  // Unlike KelDocLookupEntry, this neither raises, nor fills a block, nor notes its use.
  if (number >= table.size) return nullptr;
  Vector<Entry>& entries = table.blocks[table.blockOf(number)].entries;
  if (entries.empty()) return nullptr;
  KelObjEntry& entry = entries[table.indexInBlock(number)];
  return entry.state == kelNotRead || entry.state == kelFree ? nullptr : &entry;
}

template <class Entry>
void grow(KelObjTable<Entry>& table, uint32_t size) {
  require(size <= limits::objectNumber + 1, err::badMasterIndex);
  if (size <= table.size) return;
  // Size 65 with blocks of 32 has 64 as its highest number, in block 2, so 3 blocks are needed.
  size_t needed = table.blockOf(size - 1) + 1;
  if (needed > table.blocks.size()) {
    // Growing by half keeps it cheap to add objects one at a time: 100 full blocks that need one
    // more reserve 150. Moving a block moves only its vector, so pointers to entries stay valid.
    if (needed > table.blocks.capacity()) table.blocks.reserve(std::max(needed, table.blocks.size() * 3 / 2));
    table.blocks.resize(needed);
  }
  table.size = size;
}

KelObjEntry* newDirectEntry(KelDoc doc) {
  // 0 can stand for an empty free list because entry 0 is reserved and never gets onto it.
  if (!doc->freeDirect) {
    grow(doc->direct, doc->direct.size + 1);
    return KelDocLookupDirect(doc, doc->direct.size - 1);
  }
  KelObjEntry* entry = KelDocLookupDirect(doc, doc->freeDirect);
  // The entry leaves the list before it is reset. Its generation is kept as it is.
  doc->freeDirect = entry->nextFree;
  entry->record = nullptr;
  entry->state = kelNotRead;
  return entry;
}

/* Returns the offset of the first record in the data of the cross-reference section that is read on demand.
 * Reads that section first if it was installed unread. */
uint64_t KelDocGetLazyBase(KelDoc doc) {
  KelXRefSection* section = doc->lazy.section;
  if (!section->prepared) section->InstallAsTable();
  return section->entries;
}

/* Returns the bytes of the record for object `number`, in the cross-reference section that is read on
 * demand (`doc->lazy`). */
const uint8_t* lazyRecord(KelDoc doc, uint32_t number) {
  // Comes before entryLength is read, since it may first have to install the section.
  const uint64_t base = KelDocGetLazyBase(doc);
  KelDocument::Lazy& lazy = doc->lazy;
  uint32_t length = lazy.section->entryLength;
  // A length of 0 would also be a divisor below.
  require(length > 0, err::badXrefEntry);
  uint64_t position = base + uint64_t{number} * length;
  // The window holds the bytes from start up to end, and a record must lie in it as a whole.
  if (position < lazy.start || position + length > lazy.end) {
    /* The records of a cross-reference stream are in memory already. */
    const uint32_t records = lazy.section->IsStream() ? 1 : std::max(doc->blockSize / length, 1u);
    lazy.window.resize(size_t{records} * length);
    // The window begins at a multiple of `records`, so that a walk through ascending numbers reads
    // each stretch once. With a block size of 4096 and 20 bytes a record it holds 204 records;
    // number 1000 is the 184th after 816, so the window starts 3680 bytes before it. Until the
    // read succeeds, end equals start, so that a failure leaves an empty window and not a false
    // range.
    lazy.end = lazy.start = position - uint64_t{number % records} * length;
    IOStmPositionScope scope(lazy.section->data, lazy.start);
    lazy.end += lazy.section->data->Read(lazy.window.data(), lazy.window.size());
    // A short read at the end of the file is no error as long as the wanted record is complete.
    require(position + length <= lazy.end, err::badXrefEntry);
  }
  return lazy.window.data() + (position - lazy.start);
}

}  // namespace

/* ---- Finding entries ---- */

uint32_t KelDocIndirectSize(KelDoc doc) { return doc->indirect.size; }
uint32_t KelDocDirectSize(KelDoc doc) { return doc->direct.size; }

uint32_t KelDocSkipUnused(KelDoc doc, uint32_t number) {
  const auto& table = doc->indirect;
  // Numbers below lazy.count may have a record that was not read yet, so an empty block proves
  // nothing about them.
  while (number < table.size && number >= doc->lazy.count) {
    uint32_t block = table.blockOf(number);
    if (!table.blocks[block].entries.empty()) break;
    // From 40 in an empty block of 32 this goes on at 64. The result may lie beyond the table, so
    // callers compare it with the size.
    number = (block + 1) * table.perBlock();
  }
  return number;
}

KelIndirectEntry* KelDocLookupIndirect(KelDoc doc, uint32_t number) {
  return KelDocLookupEntry(doc, doc->indirect, number);
}
KelObjEntry* KelDocLookupDirect(KelDoc doc, uint32_t index) {
  return KelDocLookupEntry(doc, doc->direct, index);
}

// An ID word carries no generation, so nothing here notices that an entry was reused.
// KelObjGetEntryAny does that check.
KelObjEntry* KelObjGetEntry(uint32_t idWord) {
  KelDoc doc = KelDocFromIndex(idWord);
  require(doc, err::objectRefuses);
  uint32_t number = idWord & kelNumberMask;
  return idWord & kelIndirectBit ? KelDocLookupIndirect(doc, number) : KelDocLookupDirect(doc, number);
}

KelIndirectEntry* KelDocGetLoadedEntry(KelDoc doc, uint32_t number) {
  KelIndirectEntry* entry = KelDocLookupIndirect(doc, number);
  if (entry->state == kelNotRead) KelDocLoadEntry(doc, entry);
  return entry;
}

KelIndirectEntry* KelDocGetEntryChecked(KelDoc doc, uint32_t number, uint16_t generation) {
  KelIndirectEntry* entry = KelDocGetLoadedEntry(doc, KelDocTranslateObjNum(doc, number));
  // A label in the file has the generation that was saved, which may differ from the one in memory
  // after a save.
  require(entry->saveGeneration == generation, err::objectRefuses);
  return entry;
}

void KelObjCheckGeneration(KelDoc doc, KelObjEntry* entry) {
  if (entry->state == kelAtOffset && doc->mayRepair) unlessDamaged([&] { KelObjEntryLoad(entry); });
}

/* For a reference whose generation differs from the entry's. If the object's label has the generation of the
 * reference, the table is wrong. */
static void checkReference(KelDoc doc, KelObjEntry* entry, uint16_t generation) {
  if (entry->state != kelAtOffset || !doc->mayRepair) return;
  KelIndirectEntry* object = asIndirect(entry);
  if (object->generation != object->saveGeneration) return; /* a save has renumbered the objects */
  ObjTree tree;
  // If the table says generation 0, but the reference and the label "7 1 obj" both say 1, the
  // entry takes 1 and the reference resolves.
  if (KelObjEntryPeek(object, tree) && tree.generation == generation)
    object->generation = object->saveGeneration = generation;
  KelObjCheckGeneration(doc, object); /* loads it, so that the label is read only once */
}

KelObjEntry* KelObjGetEntryAny(KelObj obj) {
  if (!KelObjHasEntry(obj)) return nullptr;
  KelDoc doc = KelDocFromIndex(obj.value);
  require(doc, err::objectRefuses);
  return KelDocFindEntry(doc, obj);
}

KelObjEntry* KelDocFindEntry(KelDoc doc, KelObj obj) {
  uint32_t number = numberOf(obj);
  KelObjEntry* entry;
  if (obj.indirect) {
    // A reference to a number beyond the table is a reference to nothing, so it gives null where
    // the look-up would raise.
    if (number >= doc->indirect.size) return nullptr;
    entry = KelDocLookupEntry(doc, doc->indirect, number);
    // The generation comes from the record, so this must precede the comparison.
    if (entry->state == kelNotRead) KelDocLoadEntry(doc, asIndirect(entry));
  } else {
    entry = KelDocLookupEntry(doc, doc->direct, number);
  }
  if (entry->generation != obj.generation) checkReference(doc, entry, obj.generation);
  // Compared again, since checkReference may have corrected the entry.
  return entry->state == kelFree || entry->generation != obj.generation ? nullptr : entry;
}

bool isKnownToBeNull(KelObj obj) {
  if (!KelObjHasEntry(obj)) return KelObjIsNullValue(obj);
  const KelObjEntry* entry = KelObjGetEntryAny(obj);
  // KelDocLoadEntry marks a number that no section lists as loaded and null, so that case is
  // recognised here too.
  return !entry || (entry->isLoaded() && entry->type == kelNull);
}

KelObjEntry* KelObjGetEntryIfPresent(KelObj obj) {
  if (!KelObjHasEntry(obj)) return nullptr;
  KelDoc doc = KelDocFromIndex(obj.value);
  // A document that no longer exists gives null here, whereas KelObjGetEntryAny raises.
  if (!doc) return nullptr;
  uint32_t number = numberOf(obj);
  KelObjEntry* entry = obj.indirect ? KelDocGetEntryIfPresent(doc->indirect, number)
                                    : KelDocGetEntryIfPresent(doc->direct, number);
  return entry && entry->generation == obj.generation ? entry : nullptr;
}

/* ---- Making them ---- */

KelIndirectEntry* KelDocGetOrAddEntry(KelDoc doc, uint32_t number) {
  // Checked before 1 is added, since the highest 32-bit number would wrap to a size of 0.
  require(number <= limits::objectNumber, err::badMasterIndex);
  KelDocEnsureIndirectBlocks(doc, number + 1);
  return KelDocLookupIndirect(doc, number);
}

void KelDocEnsureIndirectBlocks(KelDoc doc, uint32_t size) {
  grow(doc->indirect, size);
  // An empty map means that numbers in the file and in the table agree. Once it is filled, it must
  // cover the whole table, so added numbers map to themselves: growing from 10 to 12 appends 10
  // and 11.
  if (doc->fromFileNumber.empty()) return;
  while (doc->fromFileNumber.size() < doc->indirect.size)
    doc->fromFileNumber.push_back(static_cast<uint32_t>(doc->fromFileNumber.size()));
}

KelIndirectEntry* KelDocTakeUnusedEntry(KelDoc doc) {
  auto& table = doc->indirect;
  // The section read on demand may list the numbers below lazy.count, and 0 is reserved.
  uint32_t number = std::max(doc->lazy.count, 1u);
  auto isUsed = [&] {
    const auto& entries = table.blocks[table.blockOf(number)].entries;
    // An entry that was looked up but never filled still counts as unused.
    return !entries.empty() && entries[table.indexInBlock(number)].state != kelNotRead;
  };
  while (number < table.size && isUsed()) ++number;
  require(doc->fromFileNumber.empty() && number < table.size, err::badMasterIndex);
  return KelDocLookupIndirect(doc, number);
}

KelObjEntry* KelDocNewEntry(KelDoc doc, bool indirect) {
  if (!indirect) return newDirectEntry(doc);
  require(!outputOf(doc), err::objectRefuses); /* the file that is being written would not have the object */
  KelIndirectEntry* entry;
  // The size is also the next free number, so a new object goes at the end until the highest
  // number is taken.
  if (doc->indirect.size <= limits::objectNumber) {
    doc->firstNewNumber = std::min(doc->firstNewNumber, doc->indirect.size);
    entry = KelDocGetOrAddEntry(doc, doc->indirect.size);
  } else {
    entry = KelDocTakeUnusedEntry(doc);
    entry->generation = entry->saveGeneration = 1; /* so that dangling references do not lead to it */
  }
  entry->modifiedStamp = doc->changeStamp;
  KelDocSetDirtyFlag(doc, true);
  return entry;
}

void KelDocFreeEntry(KelDoc doc, KelObjEntry* entry, bool quiet) {
  // Freeing an entry twice would link it to itself and make the free list circular.
  if (entry->state == kelFree) return;
  KelObjEntryDiscardValue(entry);
  entry->integer64 = 0;
  entry->state = kelFree;
  if (!entry->isIndirect()) {
    entry->container = 0;
    /* An entry at the highest generation is never reused: a stale KelObj could then match a new object. */
    if (entry->generation < kelLastGeneration)
      entry->nextFree = std::exchange(doc->freeDirect, entry->number());
    return;
  }
  // Indirect numbers are chained from entry 0, but KelDocNewEntry does not take numbers from this
  // list.
  KelObjEntry* head = KelDocLookupIndirect(doc, 0);
  entry->nextFree = std::exchange(head->nextFree, entry->number());
  // The head of the list has changed, so it is object 0 that is marked here.
  if (!quiet) KelObjEntryMarkModified(head);
}

/* ---- Numbers in the file ---- */

uint32_t KelDocTranslateObjNum(KelDoc doc, uint32_t number) {
  require(number < doc->indirect.size, err::objectRefuses);
  return doc->fromFileNumber.empty() ? number : doc->fromFileNumber[number];
}

KelSaveID KelObjGetSaveID(const KelIndirectEntry* entry) {
  const KelRunningSave* save = entry->doc()->save;
  // Only a save that renumbers has a map. An object that is not in it gets number 0, and the
  // generation is 0 for all of them.
  if (!save || !save->newNumbers) return {entry->saveNumber, entry->saveGeneration};
  auto found = save->newNumbers->find(entry->number());
  return {found == save->newNumbers->end() ? 0 : found->second, 0};
}

/* ---- Cross-reference data on demand ---- */

KelXRefEntry KelDocReadLazyEntry(KelDoc doc, uint32_t number) {
  return doc->lazy.section->DecodeEntry(lazyRecord(doc, number));
}

void KelDocLoadEntry(KelDoc doc, KelIndirectEntry* entry) {
  uint32_t number = entry->saveNumber;
  // Recording the null as loaded keeps later look-ups from coming back here.
  if (number >= doc->lazy.count) {
    entry->type = kelNull;
    entry->integer64 = 0;
    entry->state = kelLoaded;
    return;
  }
  KelDocTableSink table(doc);
  BXErrorCode code = attempt([&] { table.deliver(number, KelDocReadLazyEntry(doc, number)); });
  // The state decides, not the error code: the sink may have filled the entry, or left it alone
  // without raising.
  if (entry->state != kelNotRead) return;
  /* The record is unusable, but a scan may find the object's label. */
  if (!code) code = err::badXrefEntry;
  // Only damaged cross-reference data leads on to the search for a label, and only if repair is
  // allowed. Other errors are raised with their own code, and the entry stays kelNotRead.
  require(doc->mayRepair && (code == err::badXrefEntry || code == err::badXrefStream), code);
  const KelLabel* label = KelDocFindLabel(doc, number);
  if (label) {
    table.InUse(number, label->offset, label->generation);
  } else {
    // Without a label the object does not exist. The last generation keeps ordinary references
    // from matching.
    table.Free(number, 0, kelLastGeneration);
  }
}

// If the counter is 7, this returns 7 and leaves 8, and an entry made afterwards is stamped 8.
uint32_t KelDocTouch(KelDoc doc) { return doc->changeStamp++; }

}  // namespace tovk
