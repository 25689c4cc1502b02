/* The role map, which maps a document's own structure types to others, and in the end to standard ones. See
 * tovk/pds/types.h for the common rules. */
#ifndef TOVK_PDS_ROLE_MAPS_H
#define TOVK_PDS_ROLE_MAPS_H

#include "tovk/pds/types.h"

/* Returns the type that `type` maps to in one step; BXAtomNull when the map has no entry for it. */
TOVK_API BXAtom PDSRoleMapGetDirectMap(PDSRoleMap map, BXAtom type);
/* Whether one or more steps lead from `source` to `destination`. */
TOVK_API BXBool PDSRoleMapDoesMap(PDSRoleMap map, BXAtom source, BXAtom destination);
/* Adds an entry. Raises kBXErrDuplicateEntry when `source` maps to another type already. */
TOVK_API void PDSRoleMapMap(PDSRoleMap map, BXAtom source, BXAtom destination);
/* Removes the entry of `source`. With `redirect`, types that mapped to `source` then map to what `source`
 * mapped to. */
TOVK_API void PDSRoleMapUnMapSrc(PDSRoleMap map, BXAtom source, BXBool redirect);
/* Removes all entries that map directly to `destination`. */
TOVK_API void PDSRoleMapUnMapDst(PDSRoleMap map, BXAtom destination);
/* Copies `map` and makes the copy the role map of `root`, which may be in another document. Stores the copy
 * unless `copy` is NULL. */
TOVK_API void PDSRoleMapCopy(PDSRoleMap map, PDSTreeRoot root, PDSRoleMap* copy);

#endif
