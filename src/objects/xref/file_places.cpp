/*
 * Finds where the file stores an object, and uses that place to test byte ranges and to drop
 * changes. KelDocFindInFile is the core: it answers from the entry itself where it can, from
 * scanned labels in a repaired file, and otherwise sends the cross-reference sections, newest
 * first, through a sink that stops at the first match. isWithin compares the resulting offset with
 * the ranges, and KelObjRevert writes the place back into the entry so that the object is loaded
 * from there again.
 */
#include "objects/xref/file_places.h"

#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/xref/open.h"

namespace tovk {
namespace {

/* Looks for one object, and stops the enumeration when it is found. */
class KelXRefFindSink final : public KelXRefSink {
 public:
  explicit KelXRefFindSink(const KelIndirectEntry* entry) : entry_(entry), doc_(entry->doc()) {}

  bool InUse(uint32_t number, uint64_t offset, uint16_t generation) override {
    // True asks for the next record. An offset of 0 counts as no place, so the search goes on in
    // older sections.
    if (generation != entry_->saveGeneration || !isWanted(number) || !offset) return true;
    found = {offset};
    return false;
  }
  bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override {
    // Objects in object streams have generation 0, so an entry with another one cannot be meant.
    if (entry_->saveGeneration != 0 || !isWanted(number)) return true;
    found = {0, KelDocTranslateObjNum(doc_, objStmNumber), index};
    return false;
  }
  bool OtherType(uint32_t, const KelXRefEntry&) override { return true; }

  std::optional<KelFilePlace> found;

 private:
  bool isWanted(uint32_t number) {
    // The size check comes first, so that no number beyond the table reaches the translation.
    return number < doc_->indirect.size && KelDocTranslateObjNum(doc_, number) == entry_->number();
  }

  const KelIndirectEntry* entry_;
  KelDoc doc_;
};

template <class T>
bool isWithin(KelObj obj, const T* ranges, int32_t count) {
  require(ranges && count >= 0 && count % 2 == 0);
  KelObjView view = KelObjResolve(obj, kelAny, false);
  require(obj.indirect);
  /* A modified object has no up-to-date bytes in the file. */
  if (!view.entry || view.entry->isModified()) return false;
  std::optional<KelFilePlace> place = KelDocFindInFile(view.doc, asIndirect(view.entry));
  // A compressed object has no offset of its own, so that of its object stream stands in. If the
  // stream is itself listed as compressed, there is no offset to compare, and the answer is false.
  if (place && place->objStmNumber) {
    KelIndirectEntry* holder = KelDocGetLoadedEntry(view.doc, place->objStmNumber);
    place = KelDocFindInFile(view.doc, holder);
    if (place && place->objStmNumber) return false;
  }
  if (!place) return false;
  // Both bounds are exclusive: with 100 and 200, offsets 101 to 199 are inside, 100 and 200 are
  // not.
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
  KelXRefFindSink sink(entry);
  unlessDamaged([&] {
    for (KelXRefSection* section = doc->newestSection; section && !sink.found; section = section->previous) {
      const bool isLazy = section == doc->lazy.section;
      // The lazy section is not enumerated; the entry's one record is read by its number. A
      // section beside it is asked first, so its record wins.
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
    require(required(obj).indirect, err::expectedIndirect);
    KelObjView view = KelObjResolve(*obj, kelAny);
    if (!view.entry) return false;
    KelIndirectEntry* entry = asIndirect(view.entry);
    /* An update file is not kept open, so that its state cannot be read again. */
    if (entry->flags & kelEntryInUpdateFile) return false;
    require(!entry->locks, err::objectRefuses);
    // The place is looked up before anything is destroyed, so an object that the file lacks keeps
    // its value.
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

void KelDocLoadCompressedAndClearCollections(KelDoc doc) {
  // Without compression or collections, the early return saves loading every compressed object.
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
