/* A document of objects, and the per-thread table of open documents.
 *
 * The slot of a document in the table is part of every object value that belongs to it (see value.h), so a
 * thread has at most 256 documents open. Documents, objects and everything about them belong to the thread
 * that opened them; nothing is locked. */
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "objects/collection.h"
#include "objects/file_mark.h"
#include "objects/names.h"
#include "objects/streams/crypt_filters.h"
#include "objects/streams/filters.h"
#include "objects/streams/object_stream.h"
#include "objects/syntax/endstream.h"
#include "objects/xref/file_scan.h"
#include "objects/xref/object_table.h"
#include "objects/xref/xref_section.h"
#include "support/files/file_classes.h"
#include "support/limits.h"
#include "support/memory.h"
#include "support/streams/stream.h"
#include "support/thread_block.h"

namespace tovk {

struct KelVersion {
  uint16_t major = 0;
  uint16_t minor = 0;
  auto operator<=>(const KelVersion&) const = default;
};

/* The object whose strings and streams are being read or written, and whether they are unencrypted: see
 * KelCryptScope. */
struct KelCryptContext {
  KelIndirectEntry* entry = nullptr;
  bool plain = true;
};

/* The state of a save. It belongs to the document (KelDocument::save) for as long as it exists. */
struct KelRunningSave : NotCopied {
  explicit KelRunningSave(KelDoc document);
  ~KelRunningSave();

  IOStm output;              /* receives the objects; null before the writing begins and after it ends */
  uint32_t flags = 0;        /* KelSaveFlag bits */
  bool inObjStm = false;     /* objects are being written into an object stream */
  bool cryptChanged = false; /* the save changes the encryption */
  KelObj newEncrypt = {};    /* the encryption dictionary of the file that is written */
  /* When the save renumbers the objects: index in KelDocument::indirect -> object number in the new file. */
  std::optional<HashMap<uint32_t, uint32_t>> newNumbers;

 private:
  const KelDoc document_;
  KelRunningSave* const before_;
};

struct KelDocument {
  KelDocument(uint32_t slot, bool smallBlocks);

  uint32_t slot;         /* the document's index in KelState::slots */
  bool smallBlocks;      /* read little at a time: the file is slow or arrives in pieces */
  uint32_t serial = 0;   /* unlike the slot, never given to another document of the thread */
  void* pdDoc = nullptr; /* the PDDoc that owns this document */

  KelVersion version = {1, 6};
  KelVersion fileVersion; /* 0.0 when it was not read from a file */
  KelObj root = {};
  KelObj info = {};
  KelObj encrypt = {};
  String changingID;
  /* Names the update file that was read or written last. The changing ID of the next saved file begins with
   * it, and so tells that this file has the update's changes. */
  String updateID;
  String permanentID;

  bool changed = false;     /* there are unsaved changes */
  uint64_t changeCount = 0; /* counts every change, so that caches can detect staleness */
  /* A clock whose value is stored in each object that changes; KelDocTouch advances it. */
  uint32_t changeStamp = 1;

  /* ---- The file ---- */
  BXFile file = nullptr;
  File ownedFile;            /* closed with the document */
  uint64_t headerOffset = 0; /* file offset of the PDF header; all other offsets count from there */
  IOStm input;
  uint32_t blockSize; /* bytes per read */

  /* ---- Where its objects are ---- */
  Map<uint64_t, std::unique_ptr<KelXRefSection>> sections; /* by offset of first token */
  Map<uint64_t, std::unique_ptr<KelEOFRecord>> eofRecords; /* by the offset of their "startxref" */
  KelXRefSection* newestSection = nullptr;
  KelXRefSection* firstPageSection = nullptr; /* null unless the file is read as a linearized one */
  uint64_t newestPosition = 0;                /* the file offset of `newestSection` */
  uint32_t trailerSize = 0;                   /* the Size in the newest trailer */
  bool repaired = false;                      /* the object table was rebuilt by a scan of the file */
  bool fullCompression = false;               /* the newest section is a stream */
  bool partialCompression = false;            /* hybrid file: a table has an XRefStm */
  bool mayRepair = false;                     /* the client asked for repair */
  KnownEndstreams endstreams;
  /* Object labels by number, from a scan of the file; filled by KelDocFindLabel. */
  std::optional<HashMap<uint32_t, KelLabel>> labels;
  /* What the scan for a repair found, if the repair has to wait for the key: see KelDocFinishRepair. */
  std::optional<KelFileScan> unfinishedRepair;
  uint64_t wastedBytes = 0; /* bytes spent on reading damaged objects; limited by KelReadScope */

  /* The cross-reference section whose records are read on demand, and the buffered part of it. */
  struct Lazy {
    KelXRefSection* section = nullptr;
    uint32_t count = 0;          /* the section lists the object numbers below this one */
    uint64_t start = 0, end = 0; /* the offsets, in the section's data, of the bytes in `window` */
    Vector<uint8_t> window;
  } lazy;

  /* ---- Its objects ---- */
  KelObjTable<KelIndirectEntry> indirect;
  KelObjTable<KelObjEntry> direct;
  /* Objects from this number on were made after the file was read or saved. If the file has a reference to
   * such a number, that reference is dangling and must not lead to the new object. */
  uint32_t firstNewNumber = UINT32_MAX;
  /* For each loaded object with dangling references (see `firstNewNumber`): its number -> the lowest
   * object number among those references. */
  HashMap<uint32_t, uint32_t> missingReferences;
  bool knowsAllMissing = false; /* `missingReferences` covers the objects that are not loaded, too */
  uint32_t freeDirect = 0;      /* head of the free list of direct entries */
  KelNames names;
  ObjectStreamCache objectStreams;
  Vector<std::unique_ptr<KelObjCollectionRec>> collections;
  HashMap<uint32_t, uint32_t> acquired;     /* id word (see value.h) -> times acquired */
  Map<uint32_t, Set<KelKey>> weakKeys;      /* a dictionary's id word -> the keys of its weak references */
  Map<uint32_t, Set<uint32_t>> weakIndices; /* an array's id word -> the indices of its weak references */

  /* ---- What is in memory, and the temporary storage ---- */
  int64_t storage = 0; /* estimated bytes of the loaded values */
  /* After an attempt to unload values freed nothing: the next attempt waits until `storage` exceeds this
   * number of bytes. Otherwise 0. */
  int64_t purgeFailedAt = 0;
  bool copyingToTemp = false; /* stream data is being copied to the temporary storage */
  uint32_t loading = 0;       /* depth of nested object loads */
  File tempFile;
  IOStm tempRead;
  IOStm tempWrite;

  /* ---- Encryption ---- */
  KelCryptFilters crypt;
  KelCryptContext cryptContext;

  /* ---- A save in progress, and what it leaves behind ---- */
  KelRunningSave* save = nullptr;
  /* Object number in the file -> index in `indirect`; empty unless a save renumbered the objects. */
  Vector<uint32_t> fromFileNumber;
  /* The change stamp at the last save to an update file (a separate file with only the changes). */
  uint32_t savedAt = 0;
  /* Offset of the newest cross-reference section in that update file. */
  uint64_t newestUpdate = 0;

  uint64_t xrefRecords = 0;  /* bytes read from cross-reference streams, up to limits::xrefRecords */
  uint64_t trailerBytes = 0; /* bytes read of trailers, up to limits::trailerBytes */

  /* Bytes of stream data that clients gave the document, beside what its file holds. */
  uint64_t addedBytes = 0;

  FileMark fileMark;            /* `file` as it was when it was opened or saved */
  bool readsOtherFiles = false; /* the client allowed streams to have their data in other files */
};

}  // namespace tovk

struct KelDocRec final : tovk::KelDocument, tovk::BXAlloc {
  using KelDocument::KelDocument;
};

namespace tovk {

/* ---- The thread's documents ---- */

/* Resolves a file specification to a path; leaves the path null when it cannot. */
typedef void (*KelFileSpecProc)(KelObj fileSpec, BXFileSys* fileSys, BXPathName* path);

struct KelState : BXAlloc {
  std::array<KelDoc, 256> slots = {};
  uint32_t cursor = 0; /* the slot where the search for a free one begins */
  uint32_t openCount = 0;
  uint32_t nextSerial = 1;
  /* A clock that dates the last use of each block of entries in the object tables. */
  uint64_t useCounter = 0;
  int64_t storageLimit = 8 << 20; /* bytes of loaded values per document, roughly */
  bool suspended = false;         /* see KelSuspendScope */
  /* Atoms up to this one existed at start-up, and serve as names in every document; see names.h. */
  BXAtom inlineNames = 0;
  Vector<uint32_t> atomHashes; /* KelNames::hash of each of those atoms */
  KelFileSpecProc fileSpec = nullptr;
  void (*willClose)(KelDoc doc) = nullptr; /* called before any document closes; may be null */
  /* Called before a full save drops the objects that the document no longer uses. `dropped` has a flag for
   * each object number. May be null. */
  void (*willDrop)(KelDoc doc, const Vector<uint8_t>& dropped) = nullptr;
  Vector<KelFilterRec> filters; /* registered in addition to the standard ones */
  /* Id words (see value.h) of the strings whose bytes were most recently returned to a caller. These
   * strings stay in memory. */
  std::array<uint32_t, 16> recentStrings = {};
  uint32_t recentString = 0; /* counts the strings put into `recentStrings`, which is used as a ring */
  std::unique_ptr<ObjTree> spareTree; /* reused by the next parse */
};

inline KelState& kelState() { return *block().kel; }

/* Dates the last use of a block of an object table. */
template <class Entry>
void KelNoteUse(KelObjBlock<Entry>& block) {
  KelState& state = kelState();
  if (!state.suspended) block.stamp = ++state.useCounter;
}

void KelInit();
void KelTerm();
/* Sets the resolver for streams with external data. The document layer calls it. */
void KelSetFileSpecProc(KelFileSpecProc procedure);

/* While the scope lasts, no document of the thread moves values to its temporary storage, and look-ups do
 * not count as uses of a block of the object tables. */
class KelSuspendScope : NotCopied {
 public:
  KelSuspendScope() : before_(kelState().suspended) { kelState().suspended = true; }
  ~KelSuspendScope() { kelState().suspended = before_; }

 private:
  bool before_;
};

/* ---- Documents ---- */

/* Makes a document without any object. `smallBlocks` is for a file that is slow to read. */
KelDoc KelDocNew(bool smallBlocks);
/* Resets the document to its state before anything was read, keeping its file; for repair. */
void KelDocReinit(KelDoc doc);
/* Makes the document read from `file`, and drops all that it knew about the layout of its previous file. */
void KelDocSetFile(KelDoc doc, BXFile file);
/* Returns the limit for a document that holds so many bytes: its file, and the streams added since. For null,
 * that is the highest. */
uint64_t KelDocLimit(KelDoc doc, const limits::Growing& limit);

void KelDocSetRoot(KelDoc doc, KelObj root);
void KelDocSetInfoDict(KelDoc doc, KelObj info);
/* Returns null for null, which is the document of an object whose document was closed. */
void* KelDocGetPDDoc(KelDoc doc);
void KelDocSetPDDoc(KelDoc doc, void* pdDoc);
uint32_t KelDocGetSerial(KelDoc doc);
BXBool KelDocIsDirty(KelDoc doc);
void KelDocSetDirtyFlag(KelDoc doc, bool dirty);

/* C linkage: plug-ins call these through an HFT. */
extern "C" {
KelObj KelDocGetEncryptDict(KelDoc doc);
void KelDocGetVersion(KelDoc doc, uint16_t* major, uint16_t* minor);
void KelDocSetVersion(KelDoc doc, int16_t major, int16_t minor);
void KelDocSetMinorVersionAtLeast(KelDoc doc, int16_t minor);
}

/* Parses the Version entry of the catalog; false when it is absent or malformed. */
bool KelDocGetCatalogVersion(KelDoc doc, KelVersion* version);
/* Stores the document's version as the Version entry of the catalog. */
void KelDocSetCatalogVersion(KelDoc doc);

/* The two strings of the trailer's ID. */
void KelDocSetIDStrings(KelDoc doc, std::string_view changing, std::string_view permanent);
void KelDocSetIDFromObj(KelDoc doc, KelObj id);

/* For tests, which look at a document from outside. The library reads the fields. */
BXFile KelDocGetInputFile(KelDoc doc);
void KelDocSetEncryptDict(KelDoc doc, KelObj encrypt);
BXBool KelDocWasRepaired(KelDoc doc);
int16_t KelDocGetMinorVersion(KelDoc doc);
/* Returns false unless the document has both strings of the ID. */
BXBool KelDocCopyIDStrings(KelDoc doc, String* changing, String* permanent);

/* The stream that a running save writes objects to, else null. */
inline BXStmRec* outputOf(KelDoc doc) { return doc->save ? doc->save->output.get() : nullptr; }
/* The encryption dictionary of the file that is being written; of the document's own file when none is. */
inline KelObj encryptOfOutput(KelDoc doc) { return outputOf(doc) ? doc->save->newEncrypt : doc->encrypt; }

/* Whether a full save is running that leaves out unreachable objects. */
inline bool KelDocSaveCollectsGarbage(KelDoc doc) {
  return doc->save && doc->save->flags & KelSaveFlagFull && doc->save->flags & KelSaveFlagCollectGarbage;
}

/* ---- Encryption of what is being read or written ---- */

/* Whether data of the object `idWord` (see value.h), read from or written to `stream`, is unencrypted. It
 * is if `plain` is set, if there is no encryption, or if the object is the encryption dictionary. So is
 * data that does not come straight from the document's file: an object stream, for example, is decrypted
 * as a whole. */
bool KelDocDataIsPlain(KelDoc doc, bool plain, uint32_t idWord, BXStmRec& stream);

/* Names the object whose strings and streams are read or written while the scope lasts. */
class KelCryptScope : NotCopied {
 public:
  KelCryptScope(KelDoc doc, KelIndirectEntry* entry, bool plain);
  ~KelCryptScope();

 private:
  KelDoc doc_;
  KelCryptContext before_;
};

/* Turns decryption off while the scope lasts. */
class KelCryptSuspendGuard : NotCopied {
 public:
  explicit KelCryptSuspendGuard(KelDoc doc);
  ~KelCryptSuspendGuard();

 private:
  KelDoc doc_;
  KelCryptSet before_;
};

/* ---- Temporary storage: a file without a name, made when it is first needed ---- */

/* Returns the stream that writes the temporary storage. It is always at the end: writers append and never
 * seek. */
IOStm KelDocGetTempWriteStm(KelDoc doc);
/* Appends a value to the temporary storage and returns the offset of the value there. */
uint64_t KelDocWriteTemp(KelDoc doc, const KelValueRec& record);
/* Flushes the temporary storage: what was written can then be read back. */
void KelDocFlushTemp(KelDoc doc);
BXFile KelDocGetTempFile(KelDoc doc);
/* Whether `stream` is the document's input, one of the streams of its temporary storage, or neither. */
KelWrittenKind KelDocClassifyStm(KelDoc doc, const BXStmRec* stream);

}  // namespace tovk
