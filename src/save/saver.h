/* Writes the objects of a document into a file: a full save, or an incremental update.
 *
 * A saver records in a table of its own where everything went, and leaves the document as it is. Only when
 * the file is complete and in its place does the document take the table over (adopt.cpp).
 *
 * body.cpp writes objects and object streams, xref_output.cpp the cross-reference data; full_saver.cpp and
 * incremental_saver.cpp decide what is written, and save.cpp runs the whole. */
#pragma once

#include <functional>
#include <span>

#include "objects/syntax/writer.h"
#include "save/progress_monitor.h"

namespace tovk {

struct LinOrdering;

/* The first file offset that does not fit the ten digits of a cross-reference table. */
inline constexpr uint64_t xrefTableLimit = 10'000'000'000;

/* Objects that a save stores in object streams together. `members` holds their object numbers in the
 * document. */
struct KelSaveGroup {
  Vector<uint32_t> members;
  uint32_t collection = 0; /* index + 1 of the members' collection in the document; 0 for none */
};

/* What was found by following references from the document's catalog. */
struct KelFollowed {
  enum : uint8_t { notFound, inFull, inPart };
  Vector<uint8_t> marks;  /* by object number: how far the object was followed */
  Vector<KelObj> parents; /* references that were not followed */
};

struct KelSaveRequest {
  uint32_t flags = 0;           /* a combination of KelSaveFlag bits */
  KelVersion version;           /* the version in a full save's header; 0.0 keeps the document's */
  const char* header = nullptr; /* if not null, replaces "%PDF-" and the version */

  /* The encryption of a full save; an update is always encrypted like its file. */
  KelObj encrypt = {};
  KelDocCryptKey key;
  /* Sets `key`. A key that is too long is truncated if `cryptVersion` is 0 or 1, and raises otherwise. */
  void setKey(KelDoc doc, uint32_t cryptVersion, std::span<const uint8_t> bytes);

  /* The grouping into object streams for a full save; null: keep the document's. */
  const Vector<KelSaveGroup>* groups = nullptr;
  /* If not empty, spares a full save a part of its search for unused objects. */
  KelFollowed followed;
  uint32_t revisions = 0;                /* how many of the file's last revisions this update replaces */
  BXProgressMonitorC* monitor = nullptr; /* must not be null */
  KelSaveWriteNotifier notifier;
  LinOrdering* linearization = nullptr; /* the layout of a linearized file; else null */
  /* Called when everything is written, before the document adopts the file: moves the file into place. */
  std::function<void()> finish;
};

struct KelSavedPlace {
  enum Kind : uint8_t {
    free,
    atOffset,
    inObjStm,
    ownStream /* an object stream or cross-reference stream that the saver made */
  };

  uint64_t where = 0; /* by `kind`: the next free number, the file offset, or the object stream's number */
  uint32_t index = 0; /* index in the object stream, for inObjStm */
  uint16_t generation = 0;
  Kind kind = free;
  bool loaded = false; /* the object was in memory before the save */
};

class KelSaver : NotCopied {
 public:
  /* `start` is the position of the PDF header in `output`; all file offsets count from there. */
  KelSaver(KelDoc doc, IOStm output, uint64_t start, const KelSaveRequest& request);
  virtual ~KelSaver() = default;

  /* Work before the writing, reported to the progress monitor as an operation of its own. */
  virtual void prepare() {}
  virtual void Save() = 0;
  const KelSaveRequest& request() const { return request_; }

  Vector<KelSavedPlace> places; /* by object number in the new file */
  Vector<KelSaveGroup> groups;  /* what was written into object streams */
  uint64_t xrefOffset = 0;      /* file offset of the newest cross-reference section; 0: none was written */
  KelVersion version;

 protected:
  /* ---- body.cpp ---- */

  void KelWriteHeader();
  /* Writes an object unless this save did so already. */
  void KelSaverWriteObject(KelIndirectEntry* entry);
  /* Writes a group into as many object streams as it needs. `base` is the number of an existing object
   * stream for their Extends entries, or 0. */
  void KelSaveWriteCompressedObjects(const KelSaveGroup& group, uint32_t base = 0);
  /* The numbers of the object streams written so far, and of their members. */
  Vector<uint32_t> CompressedNumbers() const;
  /* Writes these objects and returns the numbers that the cross-reference section must list
   * (incremental_saver.cpp). */
  Vector<uint32_t> KelSaveWriteChangedObjects(const Vector<KelIndirectEntry*>& entries);
  /* Writes one object stream with the object number `stream`. `base` is the object number for its Extends
   * entry, or 0 for none. */
  void KelWriteObjectStream(uint32_t stream, std::span<const uint32_t> members, uint32_t base);
  uint32_t NewStreamNumber();
  /* Writes a stream that the saver makes itself. `entries` is the text of its dictionary, without Length. */
  void WriteOwnStream(uint32_t number, std::string_view entries, IOStm data);
  /* Encrypts the data of a stream that the saver makes itself. */
  IOStm Encrypt(uint32_t number, IOStm data);

  /* ---- xref_output.cpp: `numbers` are object numbers in the new file, in ascending order ---- */

  void KelWriteXrefTable(const Vector<uint32_t>& numbers);
  void KelWriteXRefStream(Vector<uint32_t> numbers, uint64_t previous);
  /* Writes a cross-reference stream that lists `numbers`. The stream's object number is `own`, which must
   * be in `numbers`. `size` is one more than the highest object number in the file so far. `leastWidth` is
   * the least width in bytes of the second and third field. */
  void WriteXrefStreamAs(uint32_t own, const Vector<uint32_t>& numbers, size_t size, uint64_t previous,
                         uint32_t leastWidth);
  /* Each of these three ends a file with its cross-reference data, trailer and "startxref". `previous` is
   * the file offset for Prev, or 0 for none. */
  void KelSaveFinishClassic(const Vector<uint32_t>& numbers, uint64_t previous);
  void KelSaveFinishWithXRefStream(const Vector<uint32_t>& numbers, uint64_t previous);
  /* A hybrid file gets a table for older readers, then an empty table whose trailer has XRefStm. `stream` is
   * the file offset for XRefStm. */
  void KelSaveFinishHybrid(const Vector<uint32_t>& numbers, uint64_t stream, uint64_t previous);
  /* Writes a trailer. `previous` and `stream` are the file offsets for Prev and XRefStm; 0 omits the key. */
  void WriteHybridTrailer(uint64_t previous, uint64_t stream, bool infoAndID);

  uint64_t Here() const { return output_->Tell() - notifier_.start; }

  KelDoc doc_;
  IOStm output_;
  KelSaveWriteNotifier notifier_;
  const KelSaveRequest& request_;
  KelObjWriter writer_;
  Vector<uint32_t> spareNumbers_; /* free object numbers, which new streams take before `places` grows */

 private:
  bool loadAndWrite(KelIndirectEntry* entry);
  void forgetUnlessLoaded(KelIndirectEntry* entry, KelLoadState before, uint64_t place);
  void countFileData(const KelObjView& view);
  void linkFree(const Vector<uint32_t>& numbers);

  ObjTree parsed_;            /* reused for each object that is written without loading it */
  uint64_t fileData_ = 0;     /* bytes of stream data taken from the document's file so far */
  uint64_t mostFileData_ = 0; /* the limit of fileData_, when it is known */
};

/* A full save. */
class KelFullSaver final : public KelSaver {
 public:
  using KelSaver::KelSaver;
  void prepare() override;
  void Save() override;

 private:
  Vector<KelObj> CollectRoots() const;
  void MarkReachable(Vector<uint32_t> oldStreams);
  Vector<KelSaveGroup> documentGroups() const;
  void writeRest();
  void WriteXrefTable();
  Vector<uint32_t> listedNumbers() const;

  Vector<uint8_t> reachable_; /* a flag by object number in the document; empty: every object is kept */
};

/* An incremental update of the document's own file. */
class KelIncrementalSaver final : public KelSaver {
 public:
  using KelSaver::KelSaver;
  void Save() override;
};

/* Saves the changes into an update file: a separate file that is read in addition to the document's. */
class KelIncrementalSaverEx final : public KelSaver {
 public:
  using KelSaver::KelSaver;
  void Save() override;
};

/* Returns a flag for each object number: whether the object is reachable from one of `roots`. `followed` was
 * reached already. */
Vector<uint8_t> KelDocFindReachable(KelDoc doc, const Vector<KelObj>& roots, const KelFollowed& followed,
                                    BXProgressMonitorC& monitor);

/* The objects that somebody holds with KelObjAcquire. A save keeps them even if nothing refers to them. */
Vector<KelObj> acquiredObjects(KelDoc doc);

/* Calls procedure(entry) for every indirect object in the blocks of the object table that are in memory. The
 * objects of the other blocks were never looked up, so they are neither loaded nor changed. */
template <class F>
void forEachKnownEntry(KelDoc doc, F&& procedure) {
  for (auto& block : doc->indirect.blocks) {
    for (KelIndirectEntry& entry : block.entries)
      if (entry.number() && entry.number() < doc->indirect.size) procedure(&entry);
  }
}

}  // namespace tovk
