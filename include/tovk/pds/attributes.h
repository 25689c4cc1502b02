/* Attribute objects, the classes that stand for them, and the class map. See tovk/pds/types.h for the common
 * rules. What is added to an element is stamped with the element's revision number at that time. */
#ifndef TOVK_PDS_ATTRIBUTES_H
#define TOVK_PDS_ATTRIBUTES_H

#include "tovk/pds/types.h"

/* Makes an attribute dictionary with this owner (Layout, Table ...). Only an indirect one can be shared. Does
 * nothing when `attributes` is NULL. */
TOVK_API void PDSAttrObjCreate(PDDoc doc, BXAtom owner, BXBool indirect, PDSAttrObj* attributes);
/* Makes a stream an attribute object by setting its owner. `attributes` may be NULL. */
TOVK_API void PDSAttrObjCreateFromStream(BXAtom owner, KelObj stream, PDSAttrObj* attributes);
/* Raises kBXErrBadStructure when there is no owner. */
TOVK_API BXAtom PDSAttrObjGetOwner(PDSAttrObj attributes);
/* Returns its argument. */
TOVK_API KelObj PDSAttrObjGetKelObj(PDSAttrObj attributes);

/* ---- An element's own attribute objects ---- */

/* Those of its classes are not counted. */
TOVK_API int32_t PDSElementGetNumAttrObjs(PDSElement element);
/* Stores the object and returns its revision number. Returns -1 when the element has no A entry or
 * `attributes` is NULL; raises kBXErrMissingField for an index out of range. */
TOVK_API int32_t PDSElementGetAttrObj(PDSElement element, int32_t index, PDSAttrObj* attributes);
/* Does nothing when the element has it already. */
TOVK_API void PDSElementAddAttrObj(PDSElement element, PDSAttrObj attributes);
/* Does nothing when the element does not have it. */
TOVK_API void PDSElementRemoveAttrObj(PDSElement element, PDSAttrObj attributes);
/* Removes the A entry. */
TOVK_API void PDSElementRemoveAllAttrObjs(PDSElement element);

/* ---- An element's classes ---- */

/* The number of class names. */
TOVK_API int32_t PDSElementGetNumClasses(PDSElement element);
/* Stores the class name and returns its revision number. Returns -1 for an index out of range or a NULL
 * `name`; raises kBXErrMissingField when the element has no C entry. */
TOVK_API int32_t PDSElementGetClass(PDSElement element, int32_t index, BXAtom* name);
/* Does nothing when the element has it already. */
TOVK_API void PDSElementAddClass(PDSElement element, BXAtom name);
/* Does nothing when the element does not have it. */
TOVK_API void PDSElementRemoveClass(PDSElement element, BXAtom name);
/* Removes the C entry. */
TOVK_API void PDSElementRemoveAllClasses(PDSElement element);

/* ---- The class map ---- */

/* 0 for an unknown class. */
TOVK_API int32_t PDSClassMapGetNumAttrObjs(PDSClassMap map, BXAtom name);
/* Stores the null object for an unknown class or index. A class with a single object gives it for any index.
 */
TOVK_API void PDSClassMapGetAttrObj(PDSClassMap map, BXAtom name, int32_t index, PDSAttrObj* attributes);
/* Adds the class if needed. Does nothing when it has the object already. */
TOVK_API void PDSClassMapAddAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes);
/* Elements keep the name. */
TOVK_API void PDSClassMapRemoveClass(PDSClassMap map, BXAtom name);
/* From one class, or from all for BXAtomNull. A class that is left empty is removed. */
TOVK_API void PDSClassMapRemoveAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes);

#endif
