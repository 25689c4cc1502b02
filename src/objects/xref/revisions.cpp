#include "objects/xref/revisions.h"

#include <cstring>

#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* ---- The ends of revisions ---- */

/* Calls procedure(end offset) for each revision, newest first, until the procedure returns false. */
template <class F>
bool forEachRevision(KelDoc doc, F&& procedure) {
  KelXRefSection* newest = doc->newestSection;
  if (newest && !newest->eof)
    require(KelDocFindLastXrefSection(doc) == newest && newest->eof, err::noStartxref);
  for (KelXRefSection* section = newest; section; section = section->previous) {
    bool closes = section->eof && section->eof->position >= section->firstToken;
    if (closes && !procedure(section->eof->end)) return false;
  }
  return true;
}

/* ---- Changes ---- */

/* Receives cross-reference entries, newest first, to find what changed since one revision. Entries before
 * beginRevision() are from later revisions; those after it describe the compared revision. */
class KelRevisionSink final : public KelXRefSink {
 public:
  explicit KelRevisionSink(KelDoc doc) : doc_(doc), seen_(doc->indirect.size), later_(doc->indirect.size) {}

  void beginRevision() {
    std::fill(seen_.begin(), seen_.end(), uint8_t{0});
    inRevision_ = true;
  }

  bool InUse(uint32_t number, uint64_t, uint16_t generation) override {
    note(number, generation);
    return true;
  }
  bool Compressed(uint32_t number, uint32_t, uint32_t) override {
    note(number, 0);
    return true;
  }
  bool Free(uint32_t number, uint32_t, uint16_t) override {
    isFirst(number);
    return true;
  }
  bool OtherType(uint32_t number, const KelXRefEntry&) override {
    isFirst(number);
    return true;
  }

  /* Appends to `added` the objects that later revisions list and the compared revision does not have. */
  void addNew(Vector<KelObjIDItem>& added) const {
    for (uint32_t number = 0; number < later_.size(); ++number)
      if (later_[number])
        added.push_back(
            {number, KelDocLookupIndirect(doc_, KelDocTranslateObjNum(doc_, number))->saveGeneration});
  }

  Vector<KelObjIDItem> changed;
  Vector<KelObjIDItem> removed;

 private:
  bool isFirst(uint32_t number) { return number < seen_.size() && !std::exchange(seen_[number], uint8_t{1}); }

  void note(uint32_t number, uint16_t generation) {
    if (!isFirst(number)) return;
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, number));
    bool isThere = entry->state != kelFree;
    if (!inRevision_) {
      later_[number] = isThere;
    } else if (!isThere || entry->saveGeneration != generation) {
      removed.push_back({number, generation});
    } else if (std::exchange(later_[number], uint8_t{0}) || entry->isModified()) {
      changed.push_back({number, generation});
    }
  }

  KelDoc doc_;
  Vector<uint8_t> seen_;
  Vector<uint8_t> later_;
  bool inRevision_ = false;
};

/* Copies a list into a new array, which the caller frees with BXfree; an empty list gives null. */
void handOver(const Vector<KelObjIDItem>& items, KelObjIDItem** array, uint32_t* count) {
  *count = static_cast<uint32_t>(items.size());
  *array = nullptr;
  if (items.empty()) return;
  *array = static_cast<KelObjIDItem*>(BXmallocOrRaise(items.size() * sizeof(KelObjIDItem)));
  std::memcpy(*array, items.data(), items.size() * sizeof(KelObjIDItem));
}

/* ---- Cutting ---- */

/* Brings the objects of a section into memory, and marks them to be written again. */
class KeepSink final : public KelXRefSink {
 public:
  explicit KeepSink(KelDoc doc) : doc_(doc) {}

  bool InUse(uint32_t number, uint64_t, uint16_t generation) override {
    keep(number, generation);
    return true;
  }
  bool Compressed(uint32_t number, uint32_t, uint32_t) override {
    keep(number, 0);
    return true;
  }
  bool Free(uint32_t number, uint32_t, uint16_t) override {
    KelIndirectEntry* entry = entryOf(number);
    if (entry && entry->state == kelFree) entry->flags |= kelEntryModified;
    return true;
  }
  bool OtherType(uint32_t, const KelXRefEntry&) override { return true; }

  /* Object streams and cross-reference streams of the cut revisions, which are destroyed afterwards. */
  Vector<KelObj> spent;

 private:
  KelIndirectEntry* entryOf(uint32_t number) {
    if (number >= doc_->indirect.size) return nullptr;
    return KelDocGetLoadedEntry(doc_, KelDocTranslateObjNum(doc_, number));
  }

  void keep(uint32_t number, uint16_t generation) {
    KelIndirectEntry* entry = entryOf(number);
    if (!entry || entry->state == kelFree || entry->saveGeneration != generation) return;
    KelObjEntryLoad(entry);
    KelObj obj = KelObjFromEntry(entry);
    if (isFileStructure(obj)) {
      spent.push_back(obj);
      return;
    }
    /* Even if only its dictionary changed, a stream's data may be in the file; copy it out. */
    if (entry->type == kelStream && static_cast<KelStreamRec*>(entry->record)->source.file == doc_->file) {
      IOStm data = KelStreamGetDataStm(obj, KelStmModeDecryptedOwnData);
      KelStreamSetDataInternal(obj, data, -1, false, KelStreamDict(obj), kelNullObj, -1, false);
    }
    entry->flags |= kelEntryModified;
  }

  KelDoc doc_;
};

/* The section of the newest revision that stays when `count` revisions are removed. */
KelXRefSection* sectionBeforeCut(KelDoc doc, uint32_t count) {
  if (!count || !doc->newestSection) return nullptr;
  KelXRefSection* section = doc->newestSection->previous;
  while (section && !(section->eof && --count == 0)) section = section->previous;
  return section;
}

/* Copies the objects of the sections that are newer than `kept` out of the file. */
void keepObjectsAfter(KelDoc doc, const KelXRefSection* kept) {
  KeepSink sink(doc);
  for (KelXRefSection* section = doc->newestSection; section != kept; section = section->previous)
    KelXRefSectionEnumerate(*section, sink);
  for (KelObj obj : sink.spent) KelObjDestroy(obj);
}

/* The offset, counted from the header, just past the line with the "%%EOF" that ends the section's
 * revision. */
uint64_t endOfRevision(KelDoc doc, const KelXRefSection& section) {
  /* The recorded end lies one byte past "%%EOF", and that byte may be the CR of a CR LF. */
  const uint64_t end = section.eof->end;
  doc->input->SeekTo(end ? end - 1 : 0);
  return doc->input->GetByte() == '\r' && doc->input->GetByte() == '\n' ? end + 1 : end;
}

/* Removes and returns the entries of `map` whose key, a file offset, is `position` or higher. */
template <class T>
T takeFrom(T& map, uint64_t position) {
  T taken;
  for (auto item = map.lower_bound(position); item != map.end(); item = map.lower_bound(position))
    taken.insert(map.extract(item));
  return taken;
}

}  // namespace

void KelDocGetRevisionChanges(KelDoc doc, KelRevisionChanges* changes) {
  if (!doc->newestSection) return;
  Vector<KelObjIDItem> added;
  KelDocForEachIndirect(doc, doc->trailerSize, [&](KelIndirectEntry* entry) {
    if (entry->state != kelFree && entry->isModified())
      added.push_back({entry->saveNumber, entry->generation});
    return true;
  });
  KelRevisionSink sink(doc);
  bool inRevision = false;
  for (KelXRefSection* section = doc->newestSection; section; section = section->previous) {
    if (!inRevision && section->offset < changes->revisionEnd) {
      sink.beginRevision();
      inRevision = true;
    }
    KelXRefSectionEnumerate(*section, sink);
  }
  sink.addNew(added);
  handOver(added, &changes->added, &changes->addedCount);
  handOver(sink.changed, &changes->changed, &changes->changedCount);
  handOver(sink.removed, &changes->removed, &changes->removedCount);
}

std::unique_ptr<KelRevisionCut> KelDocDropRevisions(KelDoc doc, BXFile file, uint32_t count) {
  KelXRefSection* section = doc->input ? sectionBeforeCut(doc, count) : nullptr;
  if (!section) return nullptr;
  keepObjectsAfter(doc, section);
  auto cut = std::make_unique<KelRevisionCut>(doc, file, doc->headerOffset + endOfRevision(doc, *section));
  cut->cut(section);
  return cut;
}

KelRevisionCut::~KelRevisionCut() {
  if (tail_) ignoreErrors([&] { restore(); });
}

void KelRevisionCut::cut(KelXRefSection* kept) {
  File tail =
      File::Open(TempPathName(nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  IOStm copy = BXFileWriteStmNew(tail.Get()), source = BXFileReadStmNew(file_);
  source->SeekTo(position_);
  IOStmCopyBytes(toTheEnd, *source, copy.get());
  copy->Finish();

  tail_ = tail;
  newest_ = doc_->newestSection;
  sections_ = takeFrom(doc_->sections, position_ - doc_->headerOffset);
  eofRecords_ = takeFrom(doc_->eofRecords, position_ - doc_->headerOffset);
  doc_->newestSection = kept;
  doc_->newestPosition = kept->firstToken;
  BXFileSetEOF64(file_, static_cast<int64_t>(position_));
}

void KelRevisionCut::restore() {
  takeFrom(doc_->sections, position_ - doc_->headerOffset);
  takeFrom(doc_->eofRecords, position_ - doc_->headerOffset);
  doc_->sections.merge(sections_);
  doc_->eofRecords.merge(eofRecords_);
  doc_->newestSection = newest_;
  doc_->newestPosition = newest_->firstToken;

  BXFileSetEOF64(file_, static_cast<int64_t>(position_));
  IOStm source = BXFileReadStmNew(tail_.Get()), target = BXFileWriteStmNew(file_);
  IOStmCopyBytes(toTheEnd, *source, target.get());
  target->Finish();
}

}  // namespace tovk

using namespace tovk;

BXBool KelDocEnumEOFs(KelDoc doc, KelDocEOFProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(doc && doc->input && procedure);
    require(doc->input->Length() <= INT32_MAX, err::fileError);
    return forEachRevision(
        doc, [&](uint64_t end) { return procedure(doc, static_cast<uint32_t>(end), clientData); });
  });
}

BXBool KelDocEnumEOFs64(KelDoc doc, KelDocEOFProc64 procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(doc && doc->input && procedure);
    return forEachRevision(doc, [&](uint64_t end) { return procedure(doc, end, clientData); });
  });
}
