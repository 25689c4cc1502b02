/* The parent tree, which maps content to the structure element that owns it (ISO 32000-1, 14.7.4.4).
 *
 * A page or form has a key, StructParents, under which the ParentTree holds an array of owners indexed by
 * MCID. An annotation or XObject that is itself a kid has a key, StructParent, for its single owner. Pages
 * keep their keys when the tree root is removed, so the functions that write treat a key that is not in
 * the tree as absent. */
#pragma once

#include "document/structure/checks.h"
#include "support/memory.h"

namespace tovk {

/* Returns the catalog's StructTreeRoot, or the null object. Raises badStructure for a value that is no
 * dictionary. */
KelObj PDSKelDocGetStructTreeRoot(KelDoc doc);

/* ---- Reading ---- */

/* Returns the ParentTree entry for the object's StructParents or StructParent (`keyName`); the null object
 * if the key, the tree or the entry is missing. Flat trees are searched linearly, so avoid repeated calls. */
KelObj findInParentTree(KelObj object, BXAtom keyName);
/* Like findInParentTree, but raises badStructure if the object has a key that is not in the tree. */
KelObj PDSParentTreeLookup(KelObj object, BXAtom keyName);
/* Returns the array of owners of a page or stream; raises badStructure if it has none. */
KelObj PDSGetStructParentsArray(KelObj pageOrStream);
/* Returns the element at index `mcid` of a StructParents array, or the null object. Invalid arguments are
 * safe. */
KelObj ownerInSlot(KelObj owners, int32_t mcid);

/* A short-lived cache, so that the array of owners of each page or form is looked up only once. */
class OwnerArrays {
 public:
  /* Returns the element that owns the MCID, or the null object. */
  KelObj ownerOf(KelObj pageOrStream, int32_t mcid);

 private:
  HashMap<uint64_t, KelObj> arrays_;
};

/* ---- Writing ---- */

/* Stores the value under a new key in the ParentTree of the object's document, and returns the key.
 * Creates the ParentTree if needed; raises badStructure without a StructTreeRoot. Sends the
 * NumTreeNumAdded notification. */
int32_t PDSParentTreeAdd(KelObj object, KelObj value);
/* Returns the array of owners of a page or stream, first giving it a key and an empty array if needed. */
KelObj PDSGetOrCreateStructParentsArray(KelObj pageOrStream);
/* Removes StructParents from the page or stream, and its array from the ParentTree. */
void PDSRemoveStructParents(KelObj pageOrStream);

/* Makes `element` the owner of the MCID. Raises badStructure for a negative or huge MCID, and
 * duplicateEntry when another element owns it. */
void PDSRegisterMCParent(KelObj pageOrStream, int32_t mcid, KelObj element);
/* Makes `element` the owner of the next unused MCID of the page or stream, and returns that MCID. */
int32_t PDSAllocMCID(KelObj pageOrStream, KelObj element);
/* Clears the owner of the MCID, if that is `element`. */
void PDSUnregisterMC(KelObj pageOrStream, int32_t mcid, KelObj element);
/* Calls PDSRemoveStructParents if no MCID of the page or stream has an owner any more. */
void removeStructParentsIfUnused(KelObj pageOrStream);

/* Makes `element` the owner of an annotation or XObject. Raises duplicateEntry when that has an owner. */
void PDSRegisterOBJParent(KelObj object, KelObj element);
/* Undoes PDSRegisterOBJParent. Does nothing when another element owns the object. */
void PDSUnregisterOBJParent(KelObj object, KelObj element);

}  // namespace tovk
