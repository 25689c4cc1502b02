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
#include "objects/names.h"
#include "objects/streams/crypt_filters.h"
#include "objects/streams/filters.h"
#include "objects/streams/object_stream.h"
#include "objects/xref/file_scan.h"
#include "objects/xref/object_table.h"
#include "objects/xref/xref_section.h"
#include "support/files/file_classes.h"
#include "support/memory.h"
#include "support/streams/stream.h"
#include "support/thread_block.h"

namespace tovk {

struct KelVersion {
  uint16_t major = 0;
  uint16_t minor = 0;
  auto operator<=>(const KelVersion&) const = default;
};

/* Whose strings and streams are being read or written, and whether they are as they stand: see KelCryptScope.
 */
struct KelCryptContext {
  KelIndirectEntry* entry = nullptr;
  bool plain = true;
};

struct KelDocument {
  KelDocument(uint32_t slot, bool smallBlocks);

  uint32_t slot;
  uint32_t serial = 0;
  void* pdDoc = nullptr; /* the PDDoc that owns this one */

  KelVersion version = {1, 6};
  KelVersion fileVersion; /* 0.0 when it was not read from a file */
  KelObj root = {};
  KelObj info = {};
  KelObj encrypt = {};
  String changingID;
  String permanentID;

  bool changed = false;
  uint64_t changeCount = 0; /* grows with every change, so that caches can tell */
  uint32_t changeStamp = 1; /* what is changed now gets this stamp: see KelDocTouch */

  /* ---- The file ---- */
  BXFile file = nullptr;
  File ownedFile;            /* closed with the document */
  uint64_t headerOffset = 0; /* every offset of the document counts from here */
  IOStm input;
  uint32_t blockSize; /* how much is read at a time: less over files that ask for small reads */

  /* ---- Where its objects are ---- */
  Map<uint64_t, std::unique_ptr<KelXRefSection>> sections; /* by the position of the first token */
  Map<uint64_t, std::unique_ptr<KelEOFRecord>> eofRecords; /* by the position of startxref */
  KelXRefSection* newestSection = nullptr;
  KelXRefSection* firstPageSection = nullptr; /* of a linearized file */
  uint64_t newestPosition = 0;
  uint32_t trailerSize = 0;
  bool repaired = false;
  bool fullCompression = false;                      /* the newest section is a stream */
  bool partialCompression = false;                   /* a table names a stream beside it */
  bool mayRepair = false;                            /* the client takes what a repair makes of the file */
  uint64_t noEndstreamFrom = UINT64_MAX;             /* no stream that begins from here on has an end */
  std::optional<HashMap<uint32_t, KelLabel>> labels; /* see KelDocFindLabel */
  uint64_t readInVain = 0;                           /* bytes: see KelTryToRead */

  /* The section whose records are read one by one, and the part of it that is in memory. */
  struct Lazy {
    KelXRefSection* section = nullptr;
    uint32_t count = 0;
    uint64_t start = 0, end = 0;
    Vector<uint8_t> window;
  } lazy;

  /* ---- Its objects ---- */
  KelObjTable<KelIndirectEntry> indirect;
  KelObjTable<KelObjEntry> direct;
  /* Objects from this number on were made after the file was read or saved. A reference in the file to such
   * a number is to a missing object, not to the new one. */
  uint32_t firstNewNumber = UINT32_MAX;
  /* The loaded objects that have such references: by their number, the lowest number that is missing. */
  HashMap<uint32_t, uint32_t> missingReferences;
  uint32_t freeDirect = 0; /* the place that was given up last; the next one stands in its entry */
  KelNames names;
  ObjectStreamCache objectStreams;
  Vector<std::unique_ptr<KelObjCollectionRec>> collections;
  HashMap<uint32_t, uint32_t> acquired;     /* by id word */
  Map<uint32_t, Set<KelKey>> weakKeys;      /* by the dictionary's id word */
  Map<uint32_t, Set<uint32_t>> weakIndices; /* by the array's */

  /* ---- What is in memory, and the temporary storage ---- */
  int64_t storage = 0;
  int64_t purgeFailedAt = 0;  /* the storage at which a purge was in vain; 0 for none */
  bool tempFailed = false;    /* a write to the temporary storage failed */
  bool copyingToTemp = false; /* the data of a stream is on its way there */
  uint32_t loading = 0;       /* objects being loaded, each for the sake of the one before */
  File tempFile;
  IOStm tempRead;
  IOStm tempWrite;

  /* ---- Encryption ---- */
  KelCrypt crypt;
  KelCryptContext cryptContext;

  /* ---- A save in progress, and what it leaves behind ---- */
  IOStm output;
  uint32_t saveFlags = 0;
  bool inObjStm = false;           /* objects are being written into an object stream */
  bool cryptChanged = false;       /* the save encrypts otherwise than the file */
  Vector<uint32_t> fromFileNumber; /* of a renumbered document: the table's number for each in the file */
  std::optional<HashMap<uint32_t, uint32_t>> newNumbers; /* while a save renumbers */
  uint32_t savedAt = 0;                                  /* the change stamp of the last update file */
  uint64_t newestUpdate = 0; /* where the newest section of its update file stands */
  KelObj newEncrypt = {};    /* the encryption dictionary of the file that the save writes */

  uint64_t xrefRecords = 0; /* bytes read of cross-reference streams: see limits::xrefRecords */
};

}  // namespace tovk

struct KelDocRec final : tovk::KelDocument, tovk::BXAlloc {
  using KelDocument::KelDocument;
};

namespace tovk {

/* ---- The thread's documents ---- */

/* Finds the file that a file specification names; leaves the path null when it cannot. */
typedef void (*KelFileSpecProc)(KelObj fileSpec, BXFileSys* fileSys, BXPathName* path);

struct KelState : BXAlloc {
  std::array<KelDoc, 256> slots = {};
  uint32_t cursor = 0;
  uint32_t openCount = 0;
  uint32_t nextSerial = 1;
  uint64_t useCounter = 0;        /* stamps the blocks of the object tables */
  int64_t storageLimit = 8 << 20; /* bytes of loaded values per document, roughly */
  bool suspended = false;         /* look-ups leave no trace and nothing is purged */
  BXAtom inlineNames = 0;         /* atoms up to this one are names everywhere; see names.h */
  Vector<uint32_t> atomHashes;
  KelFileSpecProc fileSpec = nullptr;
  void (*willClose)(KelDoc doc) = nullptr;     /* of the layer that holds objects across documents */
  Vector<KelFilterRec> filters;                /* beside the standard ones */
  std::array<uint32_t, 16> recentStrings = {}; /* the id words of those whose bytes were handed out last */
  uint32_t recentString = 0;
  std::unique_ptr<ObjTree> spareTree; /* of the object parsed last, used again for the next */
};

inline KelState& kelState() { return *block().kel; }

void KelInit();
void KelTerm();
/* What streams with their data in another file ask; the document layer brings it. */
void KelSetFileSpecProc(KelFileSpecProc procedure);

/* While it lives, the thread's documents are neither stamped nor purged. */
class KelSuspendScope {
 public:
  KelSuspendScope() : before_(kelState().suspended) { kelState().suspended = true; }
  ~KelSuspendScope() { kelState().suspended = before_; }
  KelSuspendScope(const KelSuspendScope&) = delete;
  KelSuspendScope& operator=(const KelSuspendScope&) = delete;

 private:
  bool before_;
};

/* ---- Documents ---- */

KelDoc KelDocNew(bool smallBlocks);
/* Starts again with the same file, as if nothing had been read; for repair. */
void KelDocReinit(KelDoc doc);
/* Reads the document from another file. */
void KelDocSetFile(KelDoc doc, BXFile file);
BXFile KelDocGetInputFile(KelDoc doc);

void KelDocSetRoot(KelDoc doc, KelObj root);
void KelDocSetInfoDict(KelDoc doc, KelObj info);
void KelDocSetEncryptDict(KelDoc doc, KelObj encrypt);
void* KelDocGetPDDoc(KelDoc doc);
void KelDocSetPDDoc(KelDoc doc, void* pdDoc);
uint32_t KelDocGetSerial(KelDoc doc);
BXBool KelDocWasRepaired(KelDoc doc);
BXBool KelDocIsDirty(KelDoc doc);
void KelDocSetDirtyFlag(KelDoc doc, bool dirty);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
KelObj KelDocGetEncryptDict(KelDoc doc);
void KelDocGetVersion(KelDoc doc, uint16_t* major, uint16_t* minor);
void KelDocSetVersion(KelDoc doc, int16_t major, int16_t minor);
void KelDocSetMinorVersionAtLeast(KelDoc doc, int16_t minor);
}

int16_t KelDocGetMinorVersion(KelDoc doc);
bool KelDocGetCatalogVersion(KelDoc doc, KelVersion* version);
void KelDocSetCatalogVersion(KelDoc doc);

BXBool KelDocCopyIDStrings(KelDoc doc, String* changing, String* permanent);
void KelDocSetIDStrings(KelDoc doc, std::string_view changing, std::string_view permanent);
void KelDocSetIDFromObj(KelDoc doc, KelObj id);

/* ---- Encryption of what is being read or written ---- */

/* Whether data from `stream` needs no deciphering: `plain` says so, or it is of the encryption dictionary, or
 * it does not come from the document's file (but from an object stream, say, which was deciphered as a
 * whole). */
bool KelDocDataIsPlain(KelDoc doc, bool plain, uint32_t idWord, BXStmRec& stream);

/* Names the object whose strings and streams are read or written, for as long as it lives. */
class KelCryptScope {
 public:
  KelCryptScope(KelDoc doc, KelIndirectEntry* entry, bool plain);
  ~KelCryptScope();
  KelCryptScope(const KelCryptScope&) = delete;
  KelCryptScope& operator=(const KelCryptScope&) = delete;

 private:
  KelDoc doc_;
  KelCryptContext before_;
};

/* Reads with no encryption at all, for as long as it lives. */
class KelCryptSuspendGuard {
 public:
  explicit KelCryptSuspendGuard(KelDoc doc);
  ~KelCryptSuspendGuard();
  KelCryptSuspendGuard(const KelCryptSuspendGuard&) = delete;
  KelCryptSuspendGuard& operator=(const KelCryptSuspendGuard&) = delete;

 private:
  KelDoc doc_;
  KelCryptSet before_;
};

/* Around the reading of an object at a place of the input, or of an object stream. Damaged ones may be read
 * to the end before they raise; a file that makes too much of that is given up. */
class KelReadScope {
 public:
  KelReadScope(KelDoc doc, const BXStmRec& stream, uint64_t place);
  ~KelReadScope();
  KelReadScope(const KelReadScope&) = delete;
  KelReadScope& operator=(const KelReadScope&) = delete;

 private:
  KelDoc doc_;
  const BXStmRec& stream_;
  uint64_t place_;
  int exceptions_;
};

/* Reads what may be damaged and answers the error, or 0. Errors of the file itself are raised. */
template <class F>
BXErrorCode KelTryToRead(KelDoc doc, uint64_t place, F&& read) {
  BXErrorCode code = attempt([&] {
    KelReadScope scope(doc, *doc->input, place);
    read();
  });
  constexpr uint32_t files = 10; /* the system that file errors are of */
  require((code >> 16 & 0xFF) != files, code);
  return code;
}
inline constexpr uint64_t kelCountedElsewhere =
    UINT64_MAX; /* as `place`, around operations that do their own */

/* ---- Temporary storage: a file without a name, made when it is first needed ---- */

IOStm KelDocGetTempReadStm(KelDoc doc);
/* Always stands at the end: whoever writes appends, and nobody seeks. */
IOStm KelDocGetTempWriteStm(KelDoc doc);
/* Appends a value and answers where it stands. */
uint64_t KelDocWriteTemp(KelDoc doc, const KelValueRec& record);
/* Makes sure of what was written. After an error no value of the document leaves memory any more. */
void KelDocFlushTemp(KelDoc doc);
BXFile KelDocGetTempFile(KelDoc doc);
KelWrittenKind KelDocClassifyStm(KelDoc doc, const BXStmRec* stream);

}  // namespace tovk
