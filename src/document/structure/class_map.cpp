/* The class map: for each class name, one attribute object or an array of them. */
#include "document/structure/checks.h"
#include "document/structure/values.h"
#include "tovk/pds/attributes.h"

namespace tovk {
namespace {

// Accepts a missing entry, an array, a dictionary or a stream, and raises badStructure for
// anything else. The items of an array are not checked.
void requireWellFormedClass(PDSClassMap map, BXAtom name) {
  const KelObj entry = KelDictGet(map, name);
  require(isNull(entry) || isArray(entry) || isDictOrStream(entry), err::badStructure);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

int32_t PDSClassMapGetNumAttrObjs(PDSClassMap map, BXAtom name) {
  return edge([&] {
    PDSCheckDict(map);
    return PDSDictCountValues(map, name);
  });
}

void PDSClassMapGetAttrObj(PDSClassMap map, BXAtom name, int32_t index, PDSAttrObj* attributes) {
  edge([&] {
    PDSCheckDict(map);
    // The index counts only for an array. A class that holds a single object returns that object
    // for whatever index is passed, 3 as well as 0.
    if (attributes) *attributes = PDSDictGetNthValue(map, name, isArray(KelDictGet(map, name)) ? index : 0);
  });
}

void PDSClassMapAddAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes) {
  edge([&] {
    PDSCheckDict(map);
    PDSCheckDictOrStream(attributes);
    requireWellFormedClass(map, name);
    // An object that the class already lists is not added again, so repeated calls leave one
    // entry.
    if (PDSDictFindValue(map, name, attributes) < 0) PDSDictInsertValue(map, name, attributes, kPDSAfterLast);
  });
}

void PDSClassMapRemoveClass(PDSClassMap map, BXAtom name) {
  edge([&] {
    PDSCheckDict(map);
    KelDictRemove(map, name);
  });
}

void PDSClassMapRemoveAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes) {
  edge([&] {
    PDSCheckDict(map);
    PDSCheckDictOrStream(attributes);
    // BXAtomNull stands for every class in the map. The keys are collected first, so the removals
    // below do not disturb the iteration.
    const Vector<BXAtom> names = name == BXAtomNull ? keysOf(map) : Vector<BXAtom>{name};
    // All classes are checked before the first removal, so a malformed one raises while the map is
    // still unchanged.
    for (BXAtom each : names) requireWellFormedClass(map, each);
    for (BXAtom each : names) {
      const int32_t index = PDSDictFindValue(map, each, attributes);
      if (index >= 0) PDSDictRemoveNthValue(map, each, index);
    }
  });
}
