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

  uint64_t stamp = 0; /* time of the last look-up; 0 when nothing in the block can leave memory */
  Vector<Entry> entries;
};

template <class Entry>
struct KelObjTable {
  static constexpr bool isIndirect = std::is_same_v<Entry, KelIndirectEntry>;
  static constexpr uint32_t usualCount = isIndirect ? 34 : 42, smallCount = isIndirect ? 8 : 10;

  uint32_t perBlock() const { return small ? smallCount : usualCount; }
  uint32_t blockOf(uint32_t number) const { return small ? number / smallCount : number / usualCount; }

  bool small = false; /* use small blocks: the file is slow or arrives in pieces */
  uint32_t size = 0;  /* one more than the highest number */
  Vector<KelObjBlock<Entry>> blocks;
};

/* ---- Finding entries ---- */

uint32_t KelDocIndirectSize(KelDoc doc);
uint32_t KelDocDirectSize(KelDoc doc);
/* Raises for a number beyond the table. */
KelIndirectEntry* KelDocLookupIndirect(KelDoc doc, uint32_t number);
KelObjEntry* KelDocLookupDirect(KelDoc doc, uint32_t index);
KelObjEntry* KelObjGetEntry(uint32_t idWord);
/* The entry of a number, with its cross-reference data read. */
KelIndirectEntry* KelDocGetLoadedEntry(KelDoc doc, uint32_t number);
/* The entry that an object label names; raises when the generation differs. */
KelIndirectEntry* KelDocGetEntryChecked(KelDoc doc, uint32_t number, uint16_t generation);
/* The entry of an object, without loading it. Null for a reference to nothing, and for a stale value whose
 * entry was reused. */
KelObjEntry* KelObjFindEntry(KelObj obj);
/* Null for what was never looked up, is free, or is of another generation; changes nothing. */
KelObjEntry* KelObjGetEntryIfPresent(KelObj obj);

/* ---- Making them ---- */

KelIndirectEntry* KelDocGetOrAddEntry(KelDoc doc, uint32_t number); /* the table grows to hold the number */
KelObjEntry* KelDocNewEntry(KelDoc doc, bool indirect);
/* Puts an entry on the free list. With `quiet` that does not count as a change of the document. */
void KelDocFreeEntry(KelDoc doc, KelObjEntry* entry, bool quiet);
/* Makes room for `size` numbers, without any entries yet. */
void KelDocEnsureIndirectBlocks(KelDoc doc, uint32_t size);

/* ---- Numbers in the file ---- */

/* The table index for an object number read from the file. Every parsed number goes through this. */
uint32_t KelDocTranslateObjNum(KelDoc doc, uint32_t number);

struct KelSaveID {
  uint32_t number;
  uint16_t generation;
};
/* The number and generation under which a save writes the object. */
KelSaveID KelObjGetSaveID(const KelIndirectEntry* entry);

/* ---- Cross-reference data on demand ---- */

/* Reads the record of an entry that no newer section has set. */
void KelDocLoadEntry(KelDoc doc, KelIndirectEntry* entry);
/* The record of a file's object number in the section that is read on demand, which must list it. */
struct KelXRefEntry KelDocReadLazyEntry(KelDoc doc, uint32_t number);

/* ---- Storage ---- */

/* Counts bytes of loaded values, and moves values out of memory when there are too many. */
void KelDocAddStorage(KelDoc doc, int64_t delta);

/* Begins a new change stamp: earlier changes have at most the stamp that this returns, later ones a higher
 * one (KelObjEntryModifiedSince). */
uint32_t KelDocTouch(KelDoc doc);

/* ---- Walks ----
 * They cover the entries that exist when they begin. The callback gets an entry and returns false to stop. */

/* The first number from `number` on that may be in use. Skips the gap in a file that has one very high
 * number. */
uint32_t KelDocSkipUnused(KelDoc doc, uint32_t number);

/* The indirect objects from `first` on, free ones too, with their cross-reference data read. */
template <class F>
bool KelDocForEachIndirect(KelDoc doc, uint32_t first, F&& procedure) {
  uint32_t end = KelDocIndirectSize(doc);
  for (uint32_t number = KelDocSkipUnused(doc, first); number < end;
       number = KelDocSkipUnused(doc, number + 1))
    if (!procedure(KelDocGetLoadedEntry(doc, number))) return false;
  return true;
}

/* The direct objects that are in use. */
template <class F>
bool KelDocForEachDirect(KelDoc doc, F&& procedure) {
  for (uint32_t index = 1, end = KelDocDirectSize(doc); index < end; ++index) {
    KelObjEntry* entry = KelDocLookupDirect(doc, index);
    if (entry->state != kelFree && entry->state != kelNotRead && !procedure(entry)) return false;
  }
  return true;
}

}  // namespace tovk
