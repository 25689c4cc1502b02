/* Role maps, which map a document's own structure types to the standard ones. */
#include "document/structure/checks.h"
#include "document/structure/values.h"
#include "objects/dictionary.h"
#include "objects/entries.h"
#include "tovk/pds/role_maps.h"

using namespace tovk;

// Works on a role map as a dictionary whose keys are source types and whose values are the names
// they map to. The direct lookup is the base of the others: following a chain repeats it, and
// adding or removing a mapping asks it what is already there. It tells a missing entry, reported
// as BXAtomNull, from a value that is no name, which raises badStructure.
BXAtom PDSRoleMapGetDirectMap(PDSRoleMap map, BXAtom type) {
  return edge([&] {
    PDSCheckDict(map);
    const KelObj destination = KelDictGet(map, type);
    if (isNull(destination)) return BXAtomNull;
    require(isName(destination), err::badStructure);
    return KelNameValue(destination);
  });
}

BXBool PDSRoleMapDoesMap(PDSRoleMap map, BXAtom source, BXAtom destination) {
  return edge([&] {
    PDSCheckDict(map);
    BXAtom type = source;
    /* A chain with more steps than the map has entries is a cycle. */
    for (int32_t steps = KelDictGetCount(map); steps > 0; --steps) {
      // Each step replaces the type before it is compared, so a type does not map to itself unless
      // a cycle leads back to it. With A to B and B to C, the count of 2 is just enough for A to
      // reach C.
      type = PDSRoleMapGetDirectMap(map, type);
      if (type == BXAtomNull) return false;
      if (type == destination) return true;
    }
    return false;
  });
}

void PDSRoleMapMap(PDSRoleMap map, BXAtom source, BXAtom destination) {
  edge([&] {
    const BXAtom present = PDSRoleMapGetDirectMap(map, source);
    // Adding the same mapping again changes nothing; a different destination for a mapped source
    // is refused, not overwritten.
    if (present != BXAtomNull) return require(present == destination, err::duplicateEntry);
    putName(map, source, destination);
  });
}

void PDSRoleMapUnMapSrc(PDSRoleMap map, BXAtom source, BXBool redirect) {
  edge([&] {
    PDSCheckDict(map);
    if (redirect && PDSRoleMapGetDirectMap(map, source) != BXAtomNull) {
      // This has to run while the source still has its entry. With X to A and A to P, removing A
      // gives X to P; without redirect, X keeps pointing to A.
      for (BXAtom type : keysOf(map)) {
        if (nameOf(map, type) == source) KelDictPut(map, type, KelDictGet(map, source));
      }
    }
    KelDictRemove(map, source);
  });
}

void PDSRoleMapUnMapDst(PDSRoleMap map, BXAtom destination) {
  edge([&] {
    PDSCheckDict(map);
    Vector<BXAtom> sources = keysOf(map);
    std::erase_if(sources, [&](BXAtom type) {
      return !KelDictKnown(map, type) || KelNameValue(KelDictGet(map, type)) != destination;
    });
    // Only direct mappings go: with A to B and B to C, removing destination C deletes B's entry
    // and leaves A to B.
    for (BXAtom type : sources) KelDictRemove(map, type);
  });
}

void PDSRoleMapCopy(PDSRoleMap map, PDSTreeRoot root, PDSRoleMap* copy) {
  edge([&] {
    PDSCheckDict(map);
    PDSTreeRootCheck(root);
    // The copy is made in the document of the root, so the map may come from another document. It
    // replaces the role map that the root had.
    KelDictPut(root, atoms::RoleMap, KelObjCopy(map, KelObjGetDoc(root), true));
    if (copy) *copy = KelDictGet(root, atoms::RoleMap);
  });
}
