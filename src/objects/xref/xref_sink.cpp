#include "objects/document.h"

namespace tovk {

/* ---- The default sink: ignores entries and continues; an unknown type raises ---- */

bool KelXRefSink::InUse(uint32_t, uint64_t, uint16_t) { return true; }
bool KelXRefSink::Free(uint32_t, uint32_t, uint16_t) { return true; }
bool KelXRefSink::Compressed(uint32_t, uint32_t, uint32_t) { return true; }
bool KelXRefSink::OtherType(uint32_t, const KelXRefEntry&) { BXRaise(err::noXref); }
bool KelXRefSink::Subsection(uint32_t, uint32_t) { return true; }
bool KelXRefSink::BeginSection(uint64_t) { return true; }
bool KelXRefSink::Trailer(const ObjTree&) { return true; }
bool KelXRefSink::FirstEntryAt(uint64_t) { return true; }

bool KelXRefSink::deliver(uint32_t number, const KelXRefEntry& entry) {
  auto second = static_cast<uint32_t>(entry.second);
  switch (entry.type) {
    case 0: return Free(number, second, static_cast<uint16_t>(entry.third));
    case 1: return InUse(number, entry.second, static_cast<uint16_t>(entry.third));
    case 2: return Compressed(number, second, static_cast<uint32_t>(entry.third));
    default: return OtherType(number, entry);
  }
}

/* ---- The document's table ---- */

namespace {

/* Returns the table entry for an object number in the file; null if a newer section has filled that entry
 * already. */
KelIndirectEntry* unsetEntry(KelDoc doc, uint32_t number) {
  KelIndirectEntry* entry = KelDocLookupIndirect(doc, KelDocTranslateObjNum(doc, number));
  return entry->state == kelNotRead ? entry : nullptr;
}

}  // namespace

bool KelDocTableSink::InUse(uint32_t number, uint64_t offset, uint16_t generation) {
  require(number != 0, err::badXrefEntry);
  if (offset == 0) return Free(number, 0, kelLastGeneration);
  if (KelIndirectEntry* entry = unsetEntry(doc_, number)) {
    entry->generation = entry->saveGeneration = generation;
    entry->place = offset;
    entry->state = kelAtOffset;
  }
  return true;
}

bool KelDocTableSink::Free(uint32_t number, uint32_t, uint16_t generation) {
  if (KelIndirectEntry* entry = unsetEntry(doc_, number)) {
    entry->generation = entry->saveGeneration = generation;
    KelDocFreeEntry(doc_, entry, true);
  }
  return true;
}

bool KelDocTableSink::Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) {
  if (KelIndirectEntry* entry = unsetEntry(doc_, number)) {
    require(objStmNumber != 0, err::badXrefStream);
    entry->generation = entry->saveGeneration = 0;
    entry->objStmNumber = KelDocTranslateObjNum(doc_, objStmNumber);
    entry->objStmIndex = index;
    entry->state = kelInObjStm;
  }
  return true;
}

bool KelDocTableSink::OtherType(uint32_t number, const KelXRefEntry&) {
  return Free(number, 0, kelLastGeneration);
}

}  // namespace tovk
