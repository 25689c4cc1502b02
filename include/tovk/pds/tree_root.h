/* The root of the structure tree. See tovk/pds/types.h for the common rules. */
#ifndef TOVK_PDS_TREE_ROOT_H
#define TOVK_PDS_TREE_ROOT_H

#include "tovk/pds/types.h"

/* Stores the root, or stores the null object and returns 0 when the document has none. */
TOVK_API BXBool PDDocGetStructTreeRoot(PDDoc doc, PDSTreeRoot* root);
/* Stores the root, after making it if needed. Does nothing when `root` is NULL. */
TOVK_API void PDDocCreateStructTreeRoot(PDDoc doc, PDSTreeRoot* root);
/* Takes the tree out of the catalog. Pages keep their StructParents, and marked content its MCIDs. */
TOVK_API void PDDocRemoveStructTreeRoot(PDDoc doc);

/* Returns the number of top-level elements. */
TOVK_API int32_t PDSTreeRootGetNumKids(PDSTreeRoot root);
/* Stores the top-level element at `index`, unless `kid` is NULL. Raises kBXErrBadStructure when there is no
 * element at that index. */
TOVK_API void PDSTreeRootGetKid(PDSTreeRoot root, int32_t index, PDSElement* kid);
/* Inserts a top-level element, which must have no parent yet. */
TOVK_API void PDSTreeRootInsertKid(PDSTreeRoot root, PDSElement kid, int32_t insertAfter);
/* Removes a top-level element, which keeps its own kids. Does nothing for a root without kids. Otherwise
 * raises kBXErrMissingField when `kid` is not one of them. */
TOVK_API void PDSTreeRootRemoveKid(PDSTreeRoot root, PDSElement kid);
/* Puts `newKid`, which must have no parent yet, in the place of `oldKid`. Raises kBXErrMissingField when
 * `oldKid` is not a kid of the root. */
TOVK_API void PDSTreeRootReplaceKid(PDSTreeRoot root, PDSElement oldKid, PDSElement newKid);

/* Returns whether there is a role map; stores it, or the null object, unless `map` is NULL. */
TOVK_API BXBool PDSTreeRootGetRoleMap(PDSTreeRoot root, PDSRoleMap* map);
/* Makes an empty role map in place of any earlier one. `map` may be NULL. */
TOVK_API void PDSTreeRootCreateRoleMap(PDSTreeRoot root, PDSRoleMap* map);
/* Removes the role map, if there is one. */
TOVK_API void PDSTreeRootRemoveRoleMap(PDSTreeRoot root);
/* Returns whether there is a class map; stores it, or the null object, unless `map` is NULL. */
TOVK_API BXBool PDSTreeRootGetClassMap(PDSTreeRoot root, PDSClassMap* map);
/* Makes an empty class map in place of any earlier one. `map` may be NULL. */
TOVK_API void PDSTreeRootCreateClassMap(PDSTreeRoot root, PDSClassMap* map);
/* Removes the class map, if there is one. */
TOVK_API void PDSTreeRootRemoveClassMap(PDSTreeRoot root);

/* Returns whether an element has this ID, of at least one byte, and stores it unless `element` is NULL.
 * Raises kBXErrWrongKelType when the IDTree is no dictionary. */
TOVK_API BXBool PDSTreeRootGetElementFromID(PDSTreeRoot root, const char* id, int32_t length,
                                            PDSElement* element);

/* Makes all marked-content references into `oldStream` refer to `newStream`. Neither stream changes: the
 * caller moves the StructParents entry, through which PDSMCIDGetParent finds the owners. */
TOVK_API void PDSTreeRootReplaceStreamRef(PDSTreeRoot root, KelObj oldStream, KelObj newStream);

#endif
