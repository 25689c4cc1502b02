#include "document/structure/parent_tree.h"

#include <algorithm>

#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/limits.h"
#include "tovk/pd/trees.h"
#include "tovk/pds/kids.h"

namespace tovk {
namespace {

KelObj catalogOf(KelObj object) { return KelDocGetRoot(KelObjGetDoc(object)); }

/* Returns the ParentTree of the object's document, or the null object. */
KelObj PDSGetParentTree(KelObj object) {
  return dictOf(dictOf(catalogOf(object), atoms::StructTreeRoot), atoms::ParentTree);
}

/* Returns the element that the ParentTree has under the object's StructParent key, or the null object. Some
 * programs enter the reference to the object (OBJR) there, which is not owned by any element. */
KelObj PDSGetStructParentElement(KelObj object) {
  const KelObj owner = findInParentTree(object, atoms::StructParent);
  return isDict(owner) && KelDictKnown(owner, atoms::S) ? owner : kelNullObj;
}

int64_t keyOrNone(KelObj key) { return asInteger(key).value_or(-1); }

/* Returns the highest key of a number tree, or -1 if the tree is empty. Descends only into the last kid of
 * each node, so that a large tree is not loaded whole. */
int64_t highestKey(KelObj tree) {
  int64_t highest = -1;
  walkTree(tree, [&](KelObj node, Vector<KelObj>& next) {
    const KelObj pairs = entryOf(node, atoms::Nums);
    for (int32_t i = 0; i < lengthOf(pairs); i += 2)
      highest = std::max(highest, keyOrNone(KelArrayGet(pairs, i)));
    const KelObj kids = entryOf(node, atoms::Kids);
    if (lengthOf(kids) > 0 && KelArrayGet(kids, lengthOf(kids) - 1).indirect)
      next.push_back(KelArrayGet(kids, lengthOf(kids) - 1));
    return true;
  });
  return highest;
}

/* Returns the highest StructParents or StructParent value that pages and annotations still have from a
 * removed ParentTree; -1 if there is none. */
int64_t highestLeftOverKey(KelObj catalog) {
  int64_t highest = -1;
  walkTree(entryOf(catalog, atoms::Pages), [&](KelObj node, Vector<KelObj>& next) {
    unlessDamaged([&] {
      for (KelObj kid : elementsOf(entryOf(node, atoms::Kids))) {
        if (kid.indirect) next.push_back(kid);
      }
      highest = std::max(highest, keyOrNone(entryOf(node, atoms::StructParents)));
      for (KelObj annot : elementsOf(entryOf(node, atoms::Annots)))
        highest = std::max(highest, keyOrNone(entryOf(annot, atoms::StructParent)));
    });
    return true;
  });
  return highest;
}

/* Returns an unused ParentTree key. ParentTreeNextKey alone is not trusted: it is optional, and too low in
 * some files. */
int32_t nextFreeKey(KelObj root) {
  const KelObj tree = entryOf(root, atoms::ParentTree);
  const int64_t highest = isDict(tree) ? highestKey(tree) : highestLeftOverKey(catalogOf(root));
  int64_t key = std::max(keyOrNone(entryOf(root, atoms::ParentTreeNextKey)), highest + 1);
  while (key < INT32_MAX && PDNumTreeGet(tree, static_cast<int32_t>(key), nullptr)) ++key;
  require(key < INT32_MAX, err::badStructure);
  return static_cast<int32_t>(key);
}

/* Gives the tree root an empty ParentTree if it has none. Raises badStructure if the entry is not a
 * dictionary. */
void PDSEnsureParentTree(KelObj root) {
  const KelObj tree = entryOf(root, atoms::ParentTree);
  require(isNull(tree) || isDict(tree), err::badStructure);
  if (isNull(tree)) KelDictPut(root, atoms::ParentTree, KelNewDict(KelObjGetDoc(root), true, 0));
}

/* Returns a new ParentTree key, creating the tree if needed. ParentTreeNextKey is advanced before the
 * caller uses the key, because a notification callback may ask for another key meanwhile. */
int32_t reserveKey(KelDoc doc) {
  const KelObj root = PDSKelDocGetStructTreeRoot(doc);
  require(isDict(root), err::badStructure);
  const int32_t key = nextFreeKey(root);
  PDSEnsureParentTree(root);
  putInteger(root, atoms::ParentTreeNextKey, key + 1);
  return key;
}

/* Adds `value` to the ParentTree under a new key. The key is stored in `object` first, so that listeners
 * notified of the new entry find it there. */
void addWithKey(KelObj object, BXAtom keyName, KelObj value) {
  const KelDoc doc = KelObjGetDoc(object);
  const int32_t key = reserveKey(doc);
  const KelObj oldKey = KelDictGet(object, keyName);
  putInteger(object, keyName, key);
  auto undo = onFailure([&] { KelDictPut(object, keyName, oldKey); });
  PDNumTreePut(PDSGetParentTree(object), key, value);
}

/* Removes the entry `keyName` (StructParent or StructParents) from `object`. The ParentTree value under
 * that key is removed too if the value has `type`; a value of another type belongs to another object. */
void removeWithKey(KelObj object, BXAtom keyName, KelType type) {
  const bool ownsEntry = KelObjGetType(findInParentTree(object, keyName)) == type;
  const KelObj key = entryOf(object, keyName);
  KelDictRemove(object, keyName);
  if (ownsEntry) PDNumTreeRemove(PDSGetParentTree(object), KelIntegerValue(key));
}

}  // namespace

KelObj PDSKelDocGetStructTreeRoot(KelDoc doc) {
  const KelObj root = entryOf(KelDocGetRoot(doc), atoms::StructTreeRoot);
  require(isNull(root) || isDict(root), err::badStructure);
  return isDict(root) ? root : kelNullObj;
}

KelObj findInParentTree(KelObj object, BXAtom keyName) {
  KelObj value = kelNullObj;
  if (const auto key = asInteger(entryOf(object, keyName)))
    PDNumTreeGet(PDSGetParentTree(object), *key, &value);
  return value;
}

KelObj PDSParentTreeLookup(KelObj object, BXAtom keyName) {
  const KelObj value = findInParentTree(object, keyName);
  require(!isNull(value) || isNull(entryOf(object, keyName)), err::badStructure);
  return value;
}

KelObj PDSGetStructParentsArray(KelObj pageOrStream) {
  const KelObj owners = findInParentTree(pageOrStream, atoms::StructParents);
  require(isArray(owners), err::badStructure);
  return owners;
}

KelObj ownerInSlot(KelObj owners, int32_t mcid) {
  const KelObj owner = mcid >= 0 && mcid < lengthOf(owners) ? KelArrayGet(owners, mcid) : kelNullObj;
  return isDict(owner) ? owner : kelNullObj;
}

KelObj OwnerArrays::ownerOf(KelObj pageOrStream, int32_t mcid) {
  const auto [known, isNew] = arrays_.try_emplace(KelObjIdentity(pageOrStream));
  if (isNew) known->second = findInParentTree(pageOrStream, atoms::StructParents);
  return ownerInSlot(known->second, mcid);
}

int32_t PDSParentTreeAdd(KelObj object, KelObj value) {
  const int32_t key = reserveKey(KelObjGetDoc(object));
  PDNumTreePut(PDSGetParentTree(object), key, value);
  return key;
}

int32_t PDSAllocMCID(KelObj pageOrStream, KelObj element) {
  const int32_t mcid = KelArrayLength(PDSGetOrCreateStructParentsArray(pageOrStream));
  PDSRegisterMCParent(pageOrStream, mcid, element);
  return mcid;
}

KelObj PDSGetOrCreateStructParentsArray(KelObj pageOrStream) {
  PDSCheckDictOrStream(pageOrStream);
  if (isNull(findInParentTree(pageOrStream, atoms::StructParents)))
    addWithKey(pageOrStream, atoms::StructParents, KelNewArray(KelObjGetDoc(pageOrStream), true, 0));
  return PDSGetStructParentsArray(pageOrStream);
}

void PDSRemoveStructParents(KelObj pageOrStream) {
  removeWithKey(pageOrStream, atoms::StructParents, KelTypeArray);
}

void PDSRegisterMCParent(KelObj pageOrStream, int32_t mcid, KelObj element) {
  require(mcid >= 0 && mcid <= limits::markedContentID, err::badStructure);
  const KelObj owners = PDSGetOrCreateStructParentsArray(pageOrStream);
  const KelObj owner = ownerInSlot(owners, mcid);
  require(isNull(owner) || KelObjEqual(owner, element), err::duplicateEntry);
  KelArrayPut(owners, mcid, element);
}

void PDSUnregisterMC(KelObj pageOrStream, int32_t mcid, KelObj element) {
  const KelObj owners = findInParentTree(pageOrStream, atoms::StructParents);
  if (KelObjEqual(ownerInSlot(owners, mcid), element)) KelArrayPut(owners, mcid, kelNullObj);
}

void removeStructParentsIfUnused(KelObj pageOrStream) {
  const KelObj owners = findInParentTree(pageOrStream, atoms::StructParents);
  if (!isArray(owners)) return;
  for (KelObj owner : elementsOf(owners)) {
    if (!isNull(owner)) return;
  }
  PDSRemoveStructParents(pageOrStream);
}

void PDSRegisterOBJParent(KelObj object, KelObj element) {
  PDSCheckDictOrStream(object);
  require(!isDict(PDSGetStructParentElement(object)), err::duplicateEntry);
  addWithKey(object, atoms::StructParent, element);
}

void PDSUnregisterOBJParent(KelObj object, KelObj element) {
  if (!isDictOrStream(object)) return;
  const KelObj owner = PDSGetStructParentElement(object);
  if (!isDict(owner) || KelObjEqual(owner, element)) removeWithKey(object, atoms::StructParent, KelTypeDict);
}

}  // namespace tovk

using namespace tovk;

BXBool PDSMCIDGetParent(int32_t mcid, KelObj pageOrStream, PDSElement* parent) {
  return edge([&] {
    PDSCheckDictOrStream(pageOrStream);
    const KelObj owners = PDSGetStructParentsArray(pageOrStream);
    if (mcid < 0 || mcid >= KelArrayLength(owners)) return false;
    if (parent) *parent = KelArrayGet(owners, mcid);
    return true;
  });
}

void PDSOBJGetParent(KelObj object, PDSElement* parent) {
  edge([&] {
    PDSCheckDictOrStream(object);
    const KelObj owner = PDSGetStructParentElement(object);
    require(isDict(owner), err::badStructure);
    if (parent) *parent = owner;
  });
}
