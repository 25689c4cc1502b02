/* What becomes of the entries of a cross-reference section: the default sink ignores them, and
 * KelDocTableSink enters them into the document's object table. */
#include <algorithm>

#include "objects/document.h"
#include "objects/syntax/parser.h"
#include "support/streams/kinds.h"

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

bool hasType(const ObjTree& tree, std::initializer_list<std::string_view> names) {
  const ObjValue type = tree.value().Get("Type");
  return type.Type() == kelName && std::ranges::find(names, type.AsName()) != names.end();
}

/* Whether a program may have deleted the object by changing nothing but the letter in its record. Others may
 * still refer to it then. Annotations and actions need no Type. */
bool isPerhapsDeleted(const ObjTree& tree) {
  if (tree.root.type != kelDict && tree.root.type != kelStream) return false;
  const ObjValue dict = tree.value();
  return hasType(tree, {"Annot", "Action", "EmbeddedFile", "Filespec", "Metadata", "Sig"}) ||
         dict.Get("Rect").IsNotNull() || (dict.Get("S").Type() == kelName && !dict.Get("P").IsNotNull());
}

/* For a record that frees object `number` and has this `generation`: returns the object's label if that
 * begins at `offset`, and the record must be wrong. `isOlder`: the record is in an update, and may well free
 * an object from before. Only the object's beginning is read: hostile records could all lead to huge ones. */
std::optional<KelLabel> findWronglyFreed(KelDoc doc, uint32_t number, uint64_t offset, uint16_t generation,
                                         bool isOlder) {
  char text[4096];
  ObjTree tree;
  const BXErrorCode damage = unlessDamaged([&] {
    const IOStmPositionScope scope(doc->input, offset);
    ObjParser parser(BXMemReadStmNew(text, doc->input->Read(text, sizeof text)));
    parser.forgiving = true;
    const ObjLabel label = ObjParserReadLabel(parser);
    if (label.number == number) ObjParserReadLabelledObject(parser, label, tree);
  });
  if (damage || tree.number != number) return std::nullopt;
  const bool isPage = tree.root.type == kelDict && hasType(tree, {"Catalog", "Pages", "Page"});
  if (!isPage && (isOlder || tree.generation != generation || isPerhapsDeleted(tree))) return std::nullopt;
  return KelLabel{offset, tree.generation};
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

/* `next` should be another free number. Some damaged files mark objects as free that are in use, so that it
 * is the object's offset. Such a mark is ignored, except where a program may have meant it. */
bool KelDocTableSink::Free(uint32_t number, uint32_t next, uint16_t generation) {
  if (KelIndirectEntry* entry = unsetEntry(doc_, number)) {
    const bool isOffset = next >= doc_->indirect.size;
    if (const auto label =
            isOffset ? findWronglyFreed(doc_, number, next, generation, next < revision_) : std::nullopt)
      return InUse(number, label->offset, label->generation);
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
