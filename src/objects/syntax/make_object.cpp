/* Parsed values become objects of a document. */
#include <algorithm>

#include "objects/document.h"
#include "objects/names.h"
#include "objects/syntax/parser.h"
#include "objects/xref/open.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Records that the object being loaded refers to `number`, which the file does not have. */
void noteMissingReference(KelDoc doc, uint32_t number) {
  const KelIndirectEntry* owner = doc->cryptContext.entry;
  if (!owner) return;
  uint32_t& lowest = doc->missingReferences.emplace(owner->number(), number).first->second;
  lowest = std::min(lowest, number);
}

/* Makes the object for a reference such as "5 0 R", without loading the referenced object. */
KelObj referenceFromParsed(KelDoc doc, ObjValue value) {
  uint32_t number = value.ObjectNumber();
  if (number == 0) return kelNullObj;
  if (number >= std::min(doc->indirect.size, doc->firstNewNumber)) {
    noteMissingReference(doc, number);
    return kelNullObj;
  }
  if (!doc->fromFileNumber.empty()) {
    KelIndirectEntry* entry = KelDocGetLoadedEntry(doc, KelDocTranslateObjNum(doc, number));
    return entry->saveGeneration == value.Generation() ? KelObjFromEntry(entry) : kelNullObj;
  }
  return {kelAny, true, value.Generation(), KelMakeIDWord(doc->slot, number, true)};
}

/* Makes a direct null, number, boolean or name. Such a value fits into the KelObj and needs no table
 * entry. */
KelObj scalarFromParsed(KelDoc doc, ObjValue value) {
  switch (value.Type()) {
    case kelInteger:
    case kelBoolean: return {value.Type(), 0, 0, static_cast<uint32_t>(value.node().integer)};
    case kelReal: return {kelReal, 0, 0, std::bit_cast<uint32_t>(value.node().real)};
    case kelName: return KelNameFromKey(doc, doc->names.add(value.text()));
    default: return kelNullObj;
  }
}

/* Stores a null, number, boolean or name in an entry. */
KelObj setScalar(KelObjEntry* entry, KelDoc doc, ObjValue value) {
  KelObj scalar = scalarFromParsed(doc, value);
  entry->integer64 = 0;
  entry->type = static_cast<KelInternalType>(scalar.type);
  if (value.Type() == kelInteger64) {
    entry->type = kelInteger64;
    entry->integer64 = value.node().integer;
  } else if (value.Type() == kelName) {
    entry->name = doc->names.add(value.text());
  } else {
    entry->integer = static_cast<int32_t>(scalar.value);
  }
  return KelObjFromEntry(entry);
}

}  // namespace

KelObjEntry* KelObjEntryForParsedValue(KelDoc doc, KelObjEntry* target) {
  return target ? target : KelDocNewEntry(doc, false);
}

KelObj MakeKelObj(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target) {
  switch (value.Type()) {
    case kelString: return KelStringFromParsed(doc, value, target);
    case kelDict: return KelDictFromParsed(doc, value, source, target);
    case kelArray: return KelArrayFromParsed(doc, value, source, target);
    case kelStream: return KelStreamFromParsed(doc, value, source, target);
    case kelReference: require(!target, err::illegalReference); return referenceFromParsed(doc, value);
    case kelInteger64:
      if (!target) return KelNewInteger64(doc, false, value.node().integer);
      return setScalar(target, doc, value);
    default: return target ? setScalar(target, doc, value) : scalarFromParsed(doc, value);
  }
}

}  // namespace tovk
