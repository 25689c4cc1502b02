#include "document/structure/attributes.h"

#include "document/document.h"
#include "document/structure/checks.h"
#include "document/structure/values.h"
#include "objects/entries.h"
#include "tovk/pds/attributes.h"
#include "tovk/pds/elements.h"

namespace tovk {
namespace {

int32_t countValues(PDSElement element, BXAtom key) {
  PDSElementCheck(element);
  return static_cast<int32_t>(revisedValuesOf(element, key).size());
}

/* Appends `value` to the entry `key` (A or C) unless it is there, followed by the element's revision number
 * if that is above 0. */
void addWithRevision(PDSElement element, BXAtom key, KelObj value) {
  const int32_t revision = PDSElementGetRevision(element);
  for (const RevisedValue& listed : revisedValuesOf(element, key)) {
    if (KelObjEqual(listed.value, value)) return;
  }
  PDSDictInsertValue(element, key, value, kPDSAfterLast);
  if (revision > 0)
    PDSDictInsertValue(element, key, KelNewInteger(KelObjGetDoc(element), false, revision), kPDSAfterLast);
}

/* Removes `value` and its revision number. An array stays an array, however few values are left. */
void PDSElementRemoveValueWithRevision(PDSElement element, BXAtom key, KelObj value) {
  const KelObj entry = KelDictGet(element, key);
  if (KelObjEqual(entry, value)) return KelDictRemove(element, key);
  for (int32_t i = lengthOf(entry) - 1; i >= 0; --i) {
    if (!KelObjEqual(KelArrayGet(entry, i), value)) continue;
    if (isInteger(KelArrayGet(entry, i + 1))) KelArrayRemoveNth(entry, i + 1);
    KelArrayRemoveNth(entry, i);
  }
}

KelObj className(PDSElement element, BXAtom name) {
  PDSElementCheck(element);
  return KelNewName(KelObjGetDoc(element), false, name);
}

void removeEntry(PDSElement element, BXAtom key) {
  PDSElementCheck(element);
  KelDictRemove(element, key);
}

}  // namespace

Vector<RevisedValue> revisedValuesOf(KelObj element, BXAtom key) {
  const KelObj entry = entryOf(element, key);
  if (isNull(entry)) return {};
  if (!isArray(entry)) return {{entry, 0}};
  Vector<RevisedValue> values;
  for (int32_t i = 0; i < KelArrayLength(entry); ++i) {
    const KelObj value = KelArrayGet(entry, i);
    if (key == atoms::C ? isName(value) : isDictOrStream(value))
      values.push_back({value, asInteger(KelArrayGet(entry, i + 1)).value_or(0)});
  }
  return values;
}

}  // namespace tovk

using namespace tovk;

void PDSAttrObjCreate(PDDoc doc, BXAtom owner, BXBool indirect, PDSAttrObj* attributes) {
  edge([&] {
    if (!attributes) return;
    *attributes = KelNewDict(checked(doc).kel, indirect, 0);
    putName(*attributes, atoms::O, owner);
  });
}

void PDSAttrObjCreateFromStream(BXAtom owner, KelObj stream, PDSAttrObj* attributes) {
  edge([&] {
    requireArgument(isStream(stream));
    putName(stream, atoms::O, owner);
    if (attributes) *attributes = stream;
  });
}

BXAtom PDSAttrObjGetOwner(PDSAttrObj attributes) {
  return edge([&] {
    PDSCheckDictOrStream(attributes);
    require(KelDictKnown(attributes, atoms::O), err::badStructure);
    return KelNameValue(KelDictGet(attributes, atoms::O));
  });
}

KelObj PDSAttrObjGetKelObj(PDSAttrObj attributes) { return attributes; }

int32_t PDSElementGetNumAttrObjs(PDSElement element) {
  return edge([&] { return countValues(element, atoms::A); });
}

int32_t PDSElementGetAttrObj(PDSElement element, int32_t index, PDSAttrObj* attributes) {
  return edge([&] {
    PDSElementCheck(element);
    if (!attributes || !KelDictKnown(element, atoms::A)) return -1;
    const Vector<RevisedValue> values = revisedValuesOf(element, atoms::A);
    require(index >= 0 && index < std::ssize(values), err::missingField);
    *attributes = values[index].value;
    return values[index].revision;
  });
}

void PDSElementAddAttrObj(PDSElement element, PDSAttrObj attributes) {
  edge([&] {
    PDSCheckDictOrStream(attributes);
    addWithRevision(element, atoms::A, attributes);
  });
}

void PDSElementRemoveAttrObj(PDSElement element, PDSAttrObj attributes) {
  edge([&] {
    PDSElementCheck(element);
    PDSCheckDictOrStream(attributes);
    PDSElementRemoveValueWithRevision(element, atoms::A, attributes);
  });
}

void PDSElementRemoveAllAttrObjs(PDSElement element) {
  edge([&] { removeEntry(element, atoms::A); });
}

int32_t PDSElementGetNumClasses(PDSElement element) {
  return edge([&] { return countValues(element, atoms::C); });
}

int32_t PDSElementGetClass(PDSElement element, int32_t index, BXAtom* name) {
  return edge([&] {
    PDSElementCheck(element);
    if (!name) return -1;
    require(KelDictKnown(element, atoms::C), err::missingField);
    const Vector<RevisedValue> values = revisedValuesOf(element, atoms::C);
    if (index < 0 || index >= std::ssize(values)) return -1;
    *name = KelNameValue(values[index].value);
    return values[index].revision;
  });
}

void PDSElementAddClass(PDSElement element, BXAtom name) {
  edge([&] { addWithRevision(element, atoms::C, className(element, name)); });
}

void PDSElementRemoveClass(PDSElement element, BXAtom name) {
  edge([&] { PDSElementRemoveValueWithRevision(element, atoms::C, className(element, name)); });
}

void PDSElementRemoveAllClasses(PDSElement element) {
  edge([&] { removeEntry(element, atoms::C); });
}
