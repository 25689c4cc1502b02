#include "objects/xref/revisions.h"

#include <algorithm>
#include <cstring>

#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/xref/last_section.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* ---- The ends of revisions ---- */

struct Revision {
  KelXRefSection* section;
  const KelEOFRecord* end; /* null if the file has none that leads to the section */
};

/* Whether this is the empty table with which a hybrid file names its XRefStm. The table before it belongs to
 * the same revision. */
bool completesHybrid(const KelXRefSection& section) {
  const bool isEmpty = section.subsections == 0 || (section.subsections == 1 && section.firstCount == 0);
  return isEmpty && !section.IsStream() && section.trailer.value().Get("XRefStm").IsNotNull();
}

/* Lists the newest section, and the older ones that end a revision. */
Vector<Revision> listRevisions(KelDoc doc) {
  HashMap<uint64_t, const KelEOFRecord*> records; /* by the offset that they name */
  for (const auto& item : doc->eofRecords) records.emplace(item.second->startxref, item.second.get());
  Vector<Revision> revisions;
  const KelXRefSection* newer = nullptr;
  for (KelXRefSection* section = doc->newestSection; section; section = section->previous) {
    auto record = records.find(section->offset);
    if (record == records.end()) record = records.find(section->firstToken);
    const bool ends = record != records.end() && record->second->position >= section->firstToken;
    if (!newer || (ends && !completesHybrid(*newer)))
      revisions.push_back({section, ends ? record->second : nullptr});
    newer = section;
  }
  return revisions;
}

/* Calls procedure(end offset) for each revision, newest first, until the procedure returns false. */
template <class F>
bool forEachRevision(KelDoc doc, F&& procedure) {
  Vector<Revision> revisions = listRevisions(doc);
  if (!revisions.empty() && !revisions[0].end) {
    require(KelDocFindLastXrefSection(doc) == doc->newestSection, err::noStartxref);
    revisions = listRevisions(doc);
  }
  return std::ranges::all_of(revisions,
                             [&](const Revision& each) { return !each.end || procedure(each.end->end); });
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

/* Copies a list into a new array; an empty list gives null. */
Owned<KelObjIDItem> copyOf(const Vector<KelObjIDItem>& items) {
  const size_t size = items.size() * sizeof(KelObjIDItem);
  Owned<KelObjIDItem> array(size ? static_cast<KelObjIDItem*>(BXmallocOrRaise(size)) : nullptr);
  if (size) std::memcpy(array.get(), items.data(), size);
  return array;
}

void listChanges(KelDoc doc, KelRevisionChanges& changes) {
  Vector<KelObjIDItem> added;
  KelDocForEachIndirect(doc, doc->trailerSize, [&](KelIndirectEntry* entry) {
    if (entry->state != kelFree && entry->isModified())
      added.push_back({entry->saveNumber, entry->generation});
    return true;
  });
  KelRevisionSink sink(doc);
  bool inRevision = false;
  for (KelXRefSection* section = doc->newestSection; section; section = section->previous) {
    if (!inRevision && section->offset < changes.revisionEnd) {
      sink.beginRevision();
      inRevision = true;
    }
    KelXRefSectionEnumerate(*section, sink);
  }
  sink.addNew(added);
  Owned<KelObjIDItem> arrays[] = {copyOf(added), copyOf(sink.changed), copyOf(sink.removed)};
  changes.added = arrays[0].release();
  changes.addedCount = static_cast<uint32_t>(added.size());
  changes.changed = arrays[1].release();
  changes.changedCount = static_cast<uint32_t>(sink.changed.size());
  changes.removed = arrays[2].release();
  changes.removedCount = static_cast<uint32_t>(sink.removed.size());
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

/* Copies the objects of the sections that are newer than `kept` out of the file. */
void keepObjectsAfter(KelDoc doc, const KelXRefSection* kept) {
  KeepSink sink(doc);
  for (KelXRefSection* section = doc->newestSection; section != kept; section = section->previous)
    KelXRefSectionEnumerate(*section, sink);
  for (KelObj obj : sink.spent) KelObjDestroy(obj);
}

/* The offset, counted from the header, just past the line with the "%%EOF" of the record. */
uint64_t endOfLine(KelDoc doc, const KelEOFRecord& record) {
  /* The recorded end lies one byte past "%%EOF", and that byte may be the CR of a CR LF. */
  const uint64_t end = record.end;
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

std::unique_ptr<KelRevisionCut> KelDocDropRevisions(KelDoc doc, BXFile file, uint32_t count) {
  if (!count || !doc->input) return nullptr;
  const Vector<Revision> revisions = listRevisions(doc);
  if (count >= revisions.size()) return nullptr;
  const Revision& kept = revisions[count];
  keepObjectsAfter(doc, kept.section);
  auto cut = std::make_unique<KelRevisionCut>(doc, file, doc->headerOffset + endOfLine(doc, *kept.end));
  cut->cut(kept.section);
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

/* C linkage: plug-ins call it through a function table. */
extern "C" void KelDocGetRevisionChanges(KelDoc doc, KelRevisionChanges* changes) {
  edge([&] {
    require(doc && changes);
    if (doc->newestSection) listChanges(doc, *changes);
  });
}
