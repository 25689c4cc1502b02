/* The way back from content to the element that owns it (ISO 32000-1, 14.7.4.4).
 *
 * A page or form has a key, StructParents, under which the root's ParentTree holds an array of owners indexed
 * by MCID. An annotation or XObject that is a kid as a whole has a key, StructParent, for its one owner.
 * Pages keep their keys when the tree root is removed; so for writers a key that the tree lacks counts as
 * absent. */
#pragma once

#include "document/structure/checks.h"
#include "support/memory.h"

namespace tovk {

/* The null object when there is none; raises badStructure for a value that is no dictionary. */
KelObj PDSKelDocGetStructTreeRoot(KelDoc doc);

/* ---- Reading ---- */

/* What the ParentTree holds for the object's StructParents or StructParent (`keyName`). The null object when
 * the key, the tree or the entry is missing. Flat trees are searched linearly: keep the result for a while.
 */
KelObj findInParentTree(KelObj object, BXAtom keyName);
/* The same, but raises badStructure when the object has a key that leads nowhere. */
KelObj PDSParentTreeLookup(KelObj object, BXAtom keyName);
/* Raises badStructure unless there is an array. */
KelObj PDSGetStructParentsArray(KelObj pageOrStream);
/* The element in a slot of such an array, or the null object, whatever `owners` and `mcid` are. */
KelObj ownerInSlot(KelObj owners, int32_t mcid);

/* Finds owners for one operation, and looks the array of each page or form up only once. */
class OwnerArrays {
 public:
  /* The null object when there is none. */
  KelObj ownerOf(KelObj pageOrStream, int32_t mcid);

 private:
  HashMap<uint64_t, KelObj> arrays_;
};

/* ---- Writing ---- */

/* Stores the value under a new key in the ParentTree of the object's document, and returns the key. Makes the
 * tree if needed; raises badStructure without a tree root. Listeners of number trees are told. */
int32_t PDSParentTreeAdd(KelObj object, KelObj value);
KelObj PDSGetOrCreateStructParentsArray(KelObj pageOrStream);
/* Takes the key off the page or stream, and its array out of the tree. */
void PDSRemoveStructParents(KelObj pageOrStream);

/* Raises badStructure for an MCID that cannot be an index, duplicateEntry when another element owns it. */
void PDSRegisterMCParent(KelObj pageOrStream, int32_t mcid, KelObj element);
/* Empties the slot if the element owns it. */
void PDSUnregisterMC(KelObj pageOrStream, int32_t mcid, KelObj element);
/* PDSRemoveStructParents, once no slot has an owner. */
void removeStructParentsIfUnused(KelObj pageOrStream);

/* Raises duplicateEntry when the object has an owner. */
void PDSRegisterOBJParent(KelObj object, KelObj element);
/* Does nothing when another element owns the object. */
void PDSUnregisterOBJParent(KelObj object, KelObj element);

}  // namespace tovk
