/* An entry holds one object that does not fit into a KelObj: every indirect object, and every direct
 * string, dictionary, array and 64-bit integer.
 *
 * Values are loaded on first use and may be unloaded again: the object table writes strings, dictionaries
 * and arrays to the document's temporary storage when too much is loaded, and reads them back on demand. A
 * lock keeps a value in memory while it is worked on. */
#pragma once

#include <cstdint>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

/* The value of a string, dictionary, array or stream, which its entry points to. memorySize() is the
 * estimate in bytes that counts against the document's storage limit, not the exact allocation. */
struct KelValueRec : BXAlloc {
  virtual ~KelValueRec() = default;
  virtual int64_t memorySize() const = 0;
  virtual void clear() {}                    /* detaches the direct objects that this value contains */
  virtual void save(BXStmRec& target) const; /* writes the value to the temporary storage */
  virtual void restore(BXStmRec& source);
};

enum KelLoadState : uint8_t {
  kelNotRead, /* the cross-reference data was not looked at yet */
  kelFree,
  kelAtOffset, /* in the file, at `place` */
  kelInObjStm,
  kelSaved,   /* loaded, and a copy lies in the temporary storage at `place` */
  kelLoaded,  /* loaded, without an up-to-date copy in the temporary storage */
  kelUnloaded /* only in the temporary storage, at `place` */
};

enum KelEntryFlag : uint8_t {
  kelEntryIndirect = 0x01,
  /* The object's latest saved state is in an update file, and the document's own file has an older one. */
  kelEntryInUpdateFile = 0x02,
  kelEntryReportPosition = 0x04, /* the writer reports where it wrote the object */
  kelEntryHexString = 0x08,
  kelEntryModified = 0x10,
  kelEntryNotCompressible = 0x20,
  kelEntryLoading = 0x40 /* being loaded: a second load means a cycle */
};

struct KelObjEntry {
  union {
    KelValueRec* record;
    int32_t integer;
    int64_t integer64 = 0;
    float real;
    uint32_t boolean;
    uint32_t name; /* a KelKey */
    uint32_t nextFree;
  };
  uint64_t place = 0; /* an offset in the file or in the temporary storage: see KelLoadState */
  uint32_t id = 0;    /* document slot, indirect bit and number: the "id word" of value.h */
  union {
    uint32_t container = 0; /* for a direct object: its container's `id`, or 0 */
    uint32_t saveNumber;    /* for an indirect object: its object number in the file */
  };
  uint16_t generation = 0;
  uint16_t locks = 0;            /* the number of KelObjEntryLocks on this entry */
  KelInternalType type = kelAny; /* kelAny until it is known */
  KelLoadState state = kelNotRead;
  uint8_t flags = 0;

  bool isIndirect() const { return flags & kelEntryIndirect; }
  bool isLoaded() const { return state == kelSaved || state == kelLoaded; }
  /* Also true for a value that has moved to the temporary storage since. */
  bool wasLoaded() const { return isLoaded() || state == kelUnloaded; }
  bool isModified() const { return flags & kelEntryModified; }
  /* Whether the type is string, dictionary, array or stream, whose value is `record`. */
  bool hasRecord() const { return type >= kelString && type <= kelStream; }
  uint32_t number() const { return id & kelNumberMask; }
  KelDoc doc() const { return KelDocFromIndex(id); }
};

/* Which of the document's files an object was last written to. */
enum KelWrittenKind : uint8_t { kelWrittenTemporary, kelWrittenToInput, kelNotWritten };

struct KelIndirectEntry : KelObjEntry {
  KelWrittenKind writtenKind = kelNotWritten;
  uint16_t saveGeneration = 0;
  uint64_t written = 0;      /* the offset in the output at which the object was last written */
  uint32_t collection = 0;   /* index + 1 in the document's collections, 0 for none */
  uint32_t objStmNumber = 0; /* number of the object stream that holds the object, 0 for none */
  uint32_t objStmIndex = 0;
  uint32_t modifiedStamp = 0; /* the document's `changeStamp` at the object's last change */
};

/* Entries must stay small: files have hundreds of thousands of objects. */
static_assert(sizeof(KelObjEntry) == 32 && sizeof(KelIndirectEntry) <= 64);

inline KelIndirectEntry* asIndirect(KelObjEntry* entry) { return static_cast<KelIndirectEntry*>(entry); }

/* Keeps an entry's value in memory. */
class KelObjEntryLock : NotCopied {
 public:
  explicit KelObjEntryLock(KelObjEntry* entry) : entry_(entry) {
    if (entry_) ++entry_->locks;
  }
  ~KelObjEntryLock() {
    if (entry_) --entry_->locks;
  }

 private:
  KelObjEntry* entry_;
};

/* When the scope ends, adds the change in the record's memorySize() to the document's count of loaded
 * bytes. */
class KelValueSizeTracker : NotCopied {
 public:
  KelValueSizeTracker(KelDoc doc, const KelValueRec& record)
      : doc_(doc), record_(record), before_(record.memorySize()) {}
  ~KelValueSizeTracker();

 private:
  KelDoc doc_;
  const KelValueRec& record_;
  int64_t before_;
};

KelObj KelObjFromEntry(const KelObjEntry* entry);

/* Makes the value available; raises for a free entry. */
void KelObjEntryLoad(KelObjEntry* entry);
/* Returns the record of a string, dictionary, array or stream, and loads it first if necessary. */
KelValueRec* KelObjEntryGetValue(KelObjEntry* entry);

/* Gives the entry a new record, which it owns, and destroys the old one. */
void KelObjEntrySetValueRec(KelObjEntry* entry, std::unique_ptr<KelValueRec> record, KelInternalType type);
/* Drops a loaded value, which is then read again from the file. */
void KelObjEntryDiscardValue(KelObjEntry* entry);
/* Call after every change of a value: marks its copy in the temporary storage as stale, and the object as
 * modified. */
void KelObjEntryMarkChanged(KelObjEntry* entry);
/* Marks the object as modified, and also its containers up to the enclosing indirect object, which the
 * next save then writes. */
void KelObjEntryMarkModified(KelObjEntry* entry);
/* Makes a new object in `doc`. The object's entry owns `record`. */
KelObj KelNewTableHeld(KelDoc doc, bool indirect, std::unique_ptr<KelValueRec> record, KelInternalType type);

/* ---- Leaving memory ---- */

/* True for strings, dictionaries and arrays, unless they are locked or their bytes were returned to a
 * caller recently. */
bool KelObjEntryCanLeaveMemory(const KelObjEntry* entry);
/* Writes a copy of a string, dictionary or array to the temporary storage. The value stays loaded. */
void KelObjEntrySaveToTemp(KelObjEntry* entry);
/* Unloads a value in the state kelSaved. Call KelDocFlushTemp first, because the temporary storage then
 * holds the only copy. */
void KelObjEntryDropSaved(KelObjEntry* entry);
/* Saves, flushes and unloads one entry, if it can leave memory. */
void KelObjEntryUnload(KelObjEntry* entry);

/* ---- Accessors of flags and numbers ---- */

/* Resets the entry to that of a new object; its number and generation stay. */
void KelObjEntryReset(KelObjEntry* entry);

bool KelObjEntryInCollection(const KelObjEntry* entry);
bool KelObjEntryIsCompressible(const KelObjEntry* entry);
void KelObjEntrySetCompressible(KelObjEntry* entry, bool compressible);
/* Whether the object changed after the KelDocTouch call that returned `stamp`. */
bool KelObjEntryModifiedSince(const KelIndirectEntry* entry, uint32_t stamp);

/* KelObjEntryUnload and KelObjEntrySaveToTemp, given the object in place of its entry. For tests. */
void KelObjUnload(KelObj obj);
void KelObjSaveToTemp(KelObj obj);
/* Writes a name for the object in PostScript output into `buffer` (10 bytes): "N12" for indirect object
 * 12, "D3" for direct object 3. With `slash`, a slash comes first. */
void KelObjGetRefName(KelObj obj, char* buffer, bool slash);

/* C linkage: plug-ins call these through an HFT. */
extern "C" {
/* The number that an indirect object has in the file. It differs from the number in memory after a save
 * has renumbered the objects. */
uint32_t KelObjGetSaveNumber(KelObj obj);
uint16_t KelObjGetSaveGeneration(KelObj obj);
KelObj KelDocGetObjBySaveNumber(KelDoc doc, uint32_t number);
BXBool KelObjIsModified(KelObj obj); /* loads the object if necessary */
/* False for an object that was never loaded; raises for a direct object. */
BXBool KelObjIsModifiedIndirect(KelObj obj);
}

/* Sets or clears kelEntryReportPosition, and returns `on`. */
BXBool KelObjSetReportPosition(KelObj obj, BXBool on);
BXBool KelDocGetObjCompressibility(KelDoc doc, uint32_t number);

}  // namespace tovk
