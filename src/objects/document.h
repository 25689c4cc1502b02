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
#include "objects/crypt_filters.h"
#include "objects/names.h"
#include "objects/object_table.h"
#include "objects/xref_section.h"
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
  KelObjEntry* entry = nullptr;
  bool plain = true;
};

struct KelDocument {
  explicit KelDocument(uint32_t slot, bool smallBlocks);
  ~KelDocument();
  KelDocument(KelDocument&&) = default;
  KelDocument& operator=(KelDocument&&) = default;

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
  uint32_t changedAt = 0; /* the tick when it was last changed; 0 when it is not */

  /* ---- The file ---- */
  BXFile file = nullptr;
  std::shared_ptr<BXFileRec> ownedFile; /* closed with the document */
  uint64_t headerOffset = 0;            /* every offset of the document counts from here */
  IOStm input;
  uint32_t blockSize; /* 4,096, or 1,024 over files that ask for small reads */

  /* ---- Where its objects are ---- */
  Map<uint64_t, std::unique_ptr<KelXRefSection>> sections; /* by the position of the first token */
  Map<uint64_t, std::unique_ptr<KelEOFRecord>> eofRecords; /* by the position of startxref */
  KelXRefSection* newestSection = nullptr;
  KelXRefSection* firstPageSection = nullptr; /* of a linearized file */
  uint64_t newestPosition = 0;
  uint32_t trailerSize = 0;
  bool repaired = false;
  bool fullCompression = false;    /* the newest section is a stream */
  bool partialCompression = false; /* a table names a stream beside it */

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
  KelNames names;
  Vector<std::unique_ptr<KelObjCollectionRec>> collections;
  HashMap<uint32_t, uint32_t> acquired;     /* by id word */
  Map<uint32_t, Set<KelKey>> weakKeys;      /* by the dictionary's id word */
  Map<uint32_t, Set<uint32_t>> weakIndices; /* by the array's */

  /* ---- What is in memory, and the temporary storage ---- */
  int64_t storage = 0;
  int64_t purgeFailedAt = -1; /* -1: no purge was in vain */
  uint32_t lastUse = 0;
  bool savingValue = false; /* a value is on its way to the temporary storage */
  std::shared_ptr<BXFileRec> tempFile;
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
  uint32_t savedAt = 0;                                  /* the use stamp of the last save */
};

}  // namespace tovk

struct KelDocRec final : tovk::KelDocument {
  using KelDocument::KelDocument;
};

namespace tovk {

/* ---- The thread's documents ---- */

typedef BXPathName (*KelTempFileProc)(BXFileSys* fileSys, BXPathName* path);
/* Finds the file that a file specification names; leaves the path null when it cannot. */
typedef void (*KelFileSpecProc)(KelObj fileSpec, BXFileSys* fileSys, BXPathName* path);

struct KelState {
  std::array<KelDoc, 256> slots = {};
  uint32_t cursor = 0;
  uint32_t openCount = 0;
  uint32_t nextSerial = 1;
  uint32_t useCounter = 0;
  int64_t storageLimit = 0;
  bool suspended = false; /* look-ups leave no trace and nothing is purged */
  BXAtom inlineNames = 0; /* atoms up to this one are names everywhere; see names.h */
  Vector<uint32_t> atomHashes;
  KelTempFileProc tempFile = nullptr;
  KelFileSpecProc fileSpec = nullptr;
  std::array<String, 8> recentStrings; /* what KelStringValue handed out stays a while */
  uint32_t recentString = 0;
};

inline KelState& kelState() { return *block().kel; }

void KelInit(KelTempFileProc tempFile, KelFileSpecProc fileSpec, int32_t maxStorage);
void KelTerm();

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
KelObj KelDocGetEncryptDict(KelDoc doc);
void KelDocSetEncryptDict(KelDoc doc, KelObj encrypt);
void* KelDocGetPDDoc(KelDoc doc);
void KelDocSetPDDoc(KelDoc doc, void* pdDoc);
uint32_t KelDocGetSerial(KelDoc doc);
BXBool KelDocWasRepaired(KelDoc doc);
BXBool KelDocIsDirty(KelDoc doc);
void KelDocSetDirtyFlag(KelDoc doc, bool dirty);

void KelDocGetVersion(KelDoc doc, uint16_t* major, uint16_t* minor);
int16_t KelDocGetMinorVersion(KelDoc doc);
void KelDocSetVersion(KelDoc doc, int16_t major, int16_t minor);
void KelDocSetMinorVersionAtLeast(KelDoc doc, int16_t minor);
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
  KelCryptScope(KelDoc doc, KelObjEntry* entry, bool plain);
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

/* ---- Temporary storage: a file without a name, made when it is first needed ---- */

IOStm KelDocGetTempReadStm(KelDoc doc);
IOStm KelDocGetTempWriteStm(KelDoc doc);
BXFile KelDocGetTempFile(KelDoc doc);
KelWrittenKind KelDocClassifyStm(KelDoc doc, BXStmRec* stream);

}  // namespace tovk
