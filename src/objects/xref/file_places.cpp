#include "objects/xref/file_places.h"

#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/xref/open.h"

namespace tovk {
namespace {

/* Looks for one object, and stops the enumeration when it is found. */
class FindSink final : public KelXRefSink {
 public:
  explicit FindSink(const KelIndirectEntry* entry) : entry_(entry), doc_(entry->doc()) {}

  bool InUse(uint32_t number, uint64_t offset, uint16_t generation) override {
    if (generation != entry_->saveGeneration || !isWanted(number) || !offset) return true;
    found = {offset};
    return false;
  }
  bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override {
    if (entry_->saveGeneration != 0 || !isWanted(number)) return true;
    found = {0, KelDocTranslateObjNum(doc_, objStmNumber), index};
    return false;
  }
  bool OtherType(uint32_t, const KelXRefEntry&) override { return true; }

  std::optional<KelFilePlace> found;

 private:
  bool isWanted(uint32_t number) {
    return number < doc_->indirect.size && KelDocTranslateObjNum(doc_, number) == entry_->number();
  }

  const KelIndirectEntry* entry_;
  KelDoc doc_;
};

/* Unloads every stream object and points its entry at the file offset that the newest cross-reference
 * section gives for it. */
class RebindSink final : public KelXRefSink {
 public:
  explicit RebindSink(KelDoc doc) : doc_(doc), seen_(doc->indirect.size) {}

  bool InUse(uint32_t number, uint64_t offset, uint16_t) override {
    if (!isFirst(number)) return true;
    KelIndirectEntry* entry = KelDocLookupIndirect(doc_, KelDocTranslateObjNum(doc_, number));
    if (entry->type != kelStream) return true;
    KelObjEntryDiscardValue(entry);
    entry->place = offset;
    entry->state = kelAtOffset;
    return true;
  }
  bool Free(uint32_t number, uint32_t, uint16_t) override {
    isFirst(number);
    return true;
  }
  bool Compressed(uint32_t number, uint32_t, uint32_t) override {
    isFirst(number);
    return true;
  }
  bool OtherType(uint32_t number, const KelXRefEntry&) override {
    isFirst(number);
    return true;
  }

 private:
  /* True the first time that a number is seen. False also for a number beyond the table, which old
   * sections may list. */
  bool isFirst(uint32_t number) {
    if (number >= seen_.size()) return false;
    uint32_t place = KelDocTranslateObjNum(doc_, number);
    return place < seen_.size() && !std::exchange(seen_[place], uint8_t{1});
  }

  KelDoc doc_;
  Vector<uint8_t> seen_;
};

template <class T>
bool isWithin(KelObj obj, const T* ranges, int32_t count) {
  require(ranges && count >= 0 && count % 2 == 0);
  KelObjView view = KelObjResolve(obj, kelAny, false);
  require(obj.indirect);
  /* A modified object has no up-to-date bytes in the file. */
  if (!view.entry || view.entry->isModified()) return false;
  std::optional<KelFilePlace> place = KelDocFindInFile(view.doc, asIndirect(view.entry));
  if (place && place->objStmNumber) {
    KelIndirectEntry* holder = KelDocGetLoadedEntry(view.doc, place->objStmNumber);
    place = KelDocFindInFile(view.doc, holder);
    if (place && place->objStmNumber) return false;
  }
  if (!place) return false;
  for (int32_t range = 0; range < count; range += 2)
    if (static_cast<uint64_t>(ranges[range]) < place->offset &&
        place->offset < static_cast<uint64_t>(ranges[range + 1]))
      return true;
  return false;
}

}  // namespace

std::optional<KelFilePlace> KelDocFindInFile(KelDoc doc, const KelIndirectEntry* entry) {
  if (entry->state == kelAtOffset) return KelFilePlace{entry->place};
  if (doc->repaired) { /* the cross-reference sections cannot be trusted */
    if (entry->objStmNumber) return KelFilePlace{0, entry->objStmNumber, entry->objStmIndex};
    const KelLabel* label = KelDocFindLabel(doc, entry->saveNumber);
    return label ? std::optional(KelFilePlace{label->offset}) : std::nullopt;
  }
  FindSink sink(entry);
  ignoreErrors([&] {
    for (KelXRefSection* section = doc->newestSection; section && !sink.found; section = section->previous) {
      const bool isLazy = section == doc->lazy.section;
      if (KelXRefSection* beside = isLazy ? KelXRefSectionBeside(*section) : nullptr) beside->Enumerate(sink);
      if (!isLazy)
        KelXRefSectionEnumerate(*section, sink);
      else if (!sink.found && entry->saveNumber < doc->lazy.count)
        sink.deliver(entry->saveNumber, KelDocReadLazyEntry(doc, entry->saveNumber));
    }
  });
  return sink.found;
}

BXBool KelObjRevert(KelObj* obj) {
  return edge([&]() -> BXBool {
    require(obj->indirect, err::expectedIndirect);
    KelObjView view = KelObjResolve(*obj, kelAny);
    if (!view.entry) return false;
    KelIndirectEntry* entry = asIndirect(view.entry);
    require(!entry->locks, err::objectRefuses);
    std::optional<KelFilePlace> place = KelDocFindInFile(view.doc, entry);
    if (!place) return false;
    KelObjDestroyUnacquired(*obj, false);
    KelObjEntryDiscardValue(entry);
    entry->type = kelAny;
    entry->flags &= ~kelEntryModified;
    entry->place = place->offset;
    entry->objStmNumber = place->objStmNumber;
    entry->objStmIndex = place->objStmIndex;
    entry->state = place->objStmNumber ? kelInObjStm : kelAtOffset;
    *obj = KelDocGetObjByID(view.doc, KelObjGetID(*obj));
    return true;
  });
}

void KelDocRebindStreams(KelDoc doc) {
  RebindSink sink(doc);
  for (KelXRefSection* section = doc->newestSection; section; section = section->previous)
    KelXRefSectionEnumerate(*section, sink);
}

void KelDocLoadCompressedAndClearCollections(KelDoc doc) {
  if (!doc->fullCompression && !doc->partialCompression && doc->collections.empty()) return;
  KelDocForEachIndirect(doc, 1, [](KelIndirectEntry* entry) {
    if (entry->objStmNumber) KelObjIsNull(KelObjFromEntry(entry)); /* called only to load the object */
    return true;
  });
  for (auto& collection : doc->collections) KelObjCollectionClear(doc, *collection);
}

}  // namespace tovk

using namespace tovk;

BXBool KelDocObjIsWithinRange(KelObj obj, const int32_t* ranges, int32_t count) {
  return edge([&]() -> BXBool { return isWithin(obj, ranges, count); });
}

BXBool KelDocObjIsWithinRange64(KelObj obj, const int64_t* ranges, int32_t count) {
  return edge([&]() -> BXBool { return isWithin(obj, ranges, count); });
}
