/* The root of a document's structure tree: its kids, its role map and its class map. */
#include "tovk/pds/tree_root.h"
#include "objects/entries.h"

#include "document/document.h"
#include "document/structure/kid_edits.h"
#include "document/structure/parent_tree.h"

namespace tovk {
namespace {

// Creates, finds and unlinks the structure tree root in the catalog, and edits what hangs directly
// on it. The role map and class map share three helpers that differ only in the key they are
// given, while the kid functions check their arguments and pass the work to the general node
// functions. A map that is absent gives false and a null object, and the output pointer may be
// null.
bool getMap(PDSTreeRoot root, BXAtom key, KelObj* map) {
  PDSTreeRootCheck(root);
  const KelObj entry = KelDictGet(root, key);
  if (map) *map = entry;
  return !isNull(entry);
}

void createMap(PDSTreeRoot root, BXAtom key, KelObj* map) {
  PDSTreeRootCheck(root);
  // An existing map is replaced by an empty one, so its entries are lost to the root. Callers that
  // want to keep them have to ask getMap first.
  KelDictPut(root, key, KelNewDict(KelObjGetDoc(root), true, 0));
  getMap(root, key, map);
}

void removeMap(PDSTreeRoot root, BXAtom key) {
  PDSTreeRootCheck(root);
  KelDictRemove(root, key);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDDocGetStructTreeRoot(PDDoc doc, PDSTreeRoot* root) {
  return edge([&] {
    requireArgument(root);
    *root = PDSKelDocGetStructTreeRoot(checked(doc).kel);
    if (isNull(*root)) return false;
    // Reached only when there is a tree, so a document without structure starts no read-ahead.
    PDDocReadAhead(doc, kPDReadAheadStructure);
    return true;
  });
}

void PDDocCreateStructTreeRoot(PDDoc doc, PDSTreeRoot* root) {
  edge([&] {
    if (!root) return;
    *root = PDSKelDocGetStructTreeRoot(checked(doc).kel);
    // An existing root is handed back unchanged, so a second call neither replaces the tree nor
    // loses its kids.
    if (!isNull(*root)) return;
    *root = KelNewDict(doc->kel, true, 0);
    putName(*root, atoms::Type, atoms::StructTreeRoot);
    KelDictPut(doc->catalog, atoms::StructTreeRoot, *root);
  });
}

void PDDocRemoveStructTreeRoot(PDDoc doc) {
  // Only the catalog's reference goes. Pages and annotations keep their StructParents and
  // StructParent keys, which is why nextFreeKey looks for left-over keys when a later tree has no
  // ParentTree yet.
  edge([&] { KelDictRemove(checked(doc).catalog, atoms::StructTreeRoot); });
}

int32_t PDSTreeRootGetNumKids(PDSTreeRoot root) {
  return edge([&] {
    PDSTreeRootCheck(root);
    return PDSNodeGetNumKids(root);
  });
}

void PDSTreeRootGetKid(PDSTreeRoot root, int32_t index, PDSElement* kid) {
  edge([&] {
    PDSTreeRootCheck(root);
    const StructKid found = PDSElementGetKidInternal(root, index);
    // Content kids are refused here, because the caller receives the result as an element.
    require(found.kind == KidKind::element, err::badStructure);
    if (kid) *kid = found.value;
  });
}

void PDSTreeRootInsertKid(PDSTreeRoot root, PDSElement kid, int32_t insertAfter) {
  edge([&] {
    PDSTreeRootCheck(root);
    PDSElementCheck(kid);
    PDSNodeInsertKid(root, kid, insertAfter);
  });
}

void PDSTreeRootRemoveKid(PDSTreeRoot root, PDSElement kid) {
  edge([&] {
    PDSTreeRootCheck(root);
    PDSElementCheck(kid);
    PDSNodeRemoveKid(root, kid);
  });
}

void PDSTreeRootReplaceKid(PDSTreeRoot root, PDSElement oldKid, PDSElement newKid) {
  edge([&] {
    PDSTreeRootCheck(root);
    PDSElementCheck(oldKid);
    // All three objects are checked before the edit starts, so a wrong argument raises while the
    // tree is still unchanged.
    PDSElementCheck(newKid);
    PDSNodeReplaceKid(root, oldKid, newKid);
  });
}

BXBool PDSTreeRootGetRoleMap(PDSTreeRoot root, PDSRoleMap* map) {
  return edge([&] { return getMap(root, atoms::RoleMap, map); });
}

void PDSTreeRootCreateRoleMap(PDSTreeRoot root, PDSRoleMap* map) {
  edge([&] { createMap(root, atoms::RoleMap, map); });
}

void PDSTreeRootRemoveRoleMap(PDSTreeRoot root) {
  edge([&] { removeMap(root, atoms::RoleMap); });
}

BXBool PDSTreeRootGetClassMap(PDSTreeRoot root, PDSClassMap* map) {
  return edge([&] { return getMap(root, atoms::ClassMap, map); });
}

void PDSTreeRootCreateClassMap(PDSTreeRoot root, PDSClassMap* map) {
  edge([&] { createMap(root, atoms::ClassMap, map); });
}

void PDSTreeRootRemoveClassMap(PDSTreeRoot root) {
  edge([&] { removeMap(root, atoms::ClassMap); });
}

void PDSTreeRootReplaceStreamRef(PDSTreeRoot root, KelObj oldStream, KelObj newStream) {
  edge([&] {
    PDSTreeRootCheck(root);
    // Only the new stream has to be valid. An old value that is no stream matches no kid, and the
    // walk then changes nothing.
    requireArgument(isStream(newStream));
    walkKids(root, [&](const StructKid& kid, const KidPlace&) {
      // Kids without a stream of their own are passed over, even if oldStream is null too. The
      // walk goes on after a match, since many kids can refer to the same stream. Only Stm is
      // rewritten; the StructParents keys of both streams and the ParentTree stay as they are.
      if (isStream(kid.stream) && KelObjEqual(kid.stream, oldStream))
        KelDictPut(kid.value, atoms::Stm, newStream);
      return WalkStep::enter;
    });
  });
}
