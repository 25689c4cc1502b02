/* The two tables of a document: the indirect objects by number, and the direct objects that need an entry.
 *
 * Entries come in blocks that are filled when one of their numbers is first looked up, and never move. The
 * entries of a file's oldest cross-reference section are read one by one when they are needed. So opening
 * a file costs no more than a list of empty blocks.
 *
 * The document counts the size of what is loaded. When it grows too large, the values of the least
 * recently used blocks move to the temporary storage. */
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "objects/entry.h"
#include "support/memory.h"

namespace tovk {

template <class Entry>
struct KelObjBlock {
  KelObjBlock() = default;
  KelObjBlock(KelObjBlock&&) = default;
  KelObjBlock& operator=(KelObjBlock&&) = default;
  ~KelObjBlock() {
    for (Entry& entry : entries)
      if (entry.hasRecord() && entry.isLoaded()) delete entry.record;
  }

  /* KelState::useCounter at the last look-up; 0 when nothing in the block can be unloaded. */
  uint64_t stamp = 0;
  Vector<Entry> entries;
};

template <class Entry>
struct KelObjTable {
  static constexpr bool isIndirect = std::is_same_v<Entry, KelIndirectEntry>;

  /* `smallBlocks` is for a file that is slow or arrives in pieces. */
  explicit KelObjTable(bool smallBlocks) : shift(smallBlocks ? 3 : isIndirect ? 5 : 6), blocks(1) {}

  uint32_t perBlock() const { return 1U << shift; }
  uint32_t blockOf(uint32_t number) const { return number >> shift; }
  uint32_t indexInBlock(uint32_t number) const { return number & (perBlock() - 1); }

  /* A block has 2 to this power entries, since every access to an object finds its entry here. */
  uint32_t shift;
  uint32_t size = 1; /* one more than the highest number; entry 0 is reserved */
  Vector<KelObjBlock<Entry>> blocks;
};

/* ---- Finding entries ---- */

/* The sizes of the two tables: one more than the highest number in each. */
uint32_t KelDocIndirectSize(KelDoc doc);
uint32_t KelDocDirectSize(KelDoc doc);
/* These return an entry as it is, reading nothing. They raise for a number beyond the table. `idWord` is
 * explained in value.h. */
KelIndirectEntry* KelDocLookupIndirect(KelDoc doc, uint32_t number);
KelObjEntry* KelDocLookupDirect(KelDoc doc, uint32_t index);
KelObjEntry* KelObjGetEntry(uint32_t idWord);
/* Returns the entry for an object number, after reading its cross-reference record if necessary. Does not
 * load the value. */
KelIndirectEntry* KelDocGetLoadedEntry(KelDoc doc, uint32_t number);
/* The entry that an object label names; raises when the generation differs. */
KelIndirectEntry* KelDocGetEntryChecked(KelDoc doc, uint32_t number, uint16_t generation);
/* For an entry whose generation is in doubt, with repair allowed: loads the object, which corrects what a
 * damaged table says. */
void KelObjCheckGeneration(KelDoc doc, KelObjEntry* entry);
/* Returns the entry of an object, without loading the value. Null if the object needs no entry, does not
 * exist, or was destroyed. */
KelObjEntry* KelObjGetEntryAny(KelObj obj);
/* The same for an object that has an entry in `doc`. */
KelObjEntry* KelDocFindEntry(KelDoc doc, KelObj obj);
/* Whether `obj` is the null object, or refers to an object that is null or does not exist. It loads nothing,
 * so a null object that was never loaded gives false. */
bool isKnownToBeNull(KelObj obj);
/* Like KelObjGetEntryAny, but reads and creates nothing: also null when the entry has not been filled in
 * yet. */
KelObjEntry* KelObjGetEntryIfPresent(KelObj obj);

/* ---- Making them ---- */

KelIndirectEntry* KelDocGetOrAddEntry(KelDoc doc, uint32_t number); /* the table grows to hold the number */
/* Returns an empty entry for a new object. An indirect one gets a number that was never used. Raises
 * objectRefuses for an indirect one while the document is being written. */
KelObjEntry* KelDocNewEntry(KelDoc doc, bool indirect);
/* Returns the entry of a number that no cross-reference section lists and no object has. For a file that uses
 * the highest number of all, so that its table cannot grow. Raises badMasterIndex when there is none. */
KelIndirectEntry* KelDocTakeUnusedEntry(KelDoc doc);
/* Puts an entry on the free list. With `quiet`, the document is not marked as changed. */
void KelDocFreeEntry(KelDoc doc, KelObjEntry* entry, bool quiet);
/* Grows the table of indirect objects to `size` object numbers. The entries are created when they are
 * looked up. */
void KelDocEnsureIndirectBlocks(KelDoc doc, uint32_t size);

/* ---- Numbers in the file ---- */

/* Maps an object number read from the file to its index in the table. The two differ after a save has
 * renumbered the objects. */
uint32_t KelDocTranslateObjNum(KelDoc doc, uint32_t number);

struct KelSaveID {
  uint32_t number;
  uint16_t generation;
};
/* The number and generation under which a save writes the object. */
KelSaveID KelObjGetSaveID(const KelIndirectEntry* entry);

/* ---- Cross-reference data on demand ---- */

/* Fills an entry in the state kelNotRead from the cross-reference section that is read on demand. */
void KelDocLoadEntry(KelDoc doc, KelIndirectEntry* entry);
/* Reads the record for `number`, an object number in the file, from the cross-reference section that is
 * read on demand. That section must list the number. */
struct KelXRefEntry KelDocReadLazyEntry(KelDoc doc, uint32_t number);

/* ---- Storage ---- */

/* Adds `delta` bytes to the document's count of loaded values, and moves values to the temporary storage
 * when the count exceeds the limit. */
void KelDocAddStorage(KelDoc doc, int64_t delta);

/* Advances the counter with which the document stamps changed objects, and returns its old value. With
 * that value, KelObjEntryModifiedSince tells whether an object changed after this call. */
uint32_t KelDocTouch(KelDoc doc);

/* ---- Walks ----
 * A walk covers the entries that exist when it begins. The callback gets an entry and returns false to
 * stop. */

/* Returns the first object number from `number` on that may be in use. It skips blocks that no
 * cross-reference section has filled, such as the millions below a single very high number. */
uint32_t KelDocSkipUnused(KelDoc doc, uint32_t number);

/* Visits the indirect entries from number `first` on, also free ones, after reading their cross-reference
 * records. */
template <class F>
bool KelDocForEachIndirect(KelDoc doc, uint32_t first, F&& procedure) {
  uint32_t end = KelDocIndirectSize(doc);
  for (uint32_t number = KelDocSkipUnused(doc, first); number < end;
       number = KelDocSkipUnused(doc, number + 1))
    if (!procedure(KelDocGetLoadedEntry(doc, number))) return false;
  return true;
}

/* Visits the direct entries that are in use. */
template <class F>
bool KelDocForEachDirect(KelDoc doc, F&& procedure) {
  for (uint32_t index = 1, end = KelDocDirectSize(doc); index < end; ++index) {
    KelObjEntry* entry = KelDocLookupDirect(doc, index);
    if (entry->state != kelFree && entry->state != kelNotRead && !procedure(entry)) return false;
  }
  return true;
}

}  // namespace tovk
