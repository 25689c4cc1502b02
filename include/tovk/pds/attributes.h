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
/* Returns the owner (O) of the attribute object. Raises kBXErrBadStructure when there is none. */
TOVK_API BXAtom PDSAttrObjGetOwner(PDSAttrObj attributes);
/* Returns its argument. */
TOVK_API KelObj PDSAttrObjGetKelObj(PDSAttrObj attributes);

/* ---- An element's own attribute objects ---- */

/* Returns the number of attribute objects in the element's A entry. Those of its classes are not counted. */
TOVK_API int32_t PDSElementGetNumAttrObjs(PDSElement element);
/* Stores the attribute object at `index` and returns its revision number. Returns -1 when the element has no
 * A entry or `attributes` is NULL; raises kBXErrMissingField for an index out of range. */
TOVK_API int32_t PDSElementGetAttrObj(PDSElement element, int32_t index, PDSAttrObj* attributes);
/* Appends the attribute object to the element's A entry, unless it is there already. */
TOVK_API void PDSElementAddAttrObj(PDSElement element, PDSAttrObj attributes);
/* Removes the attribute object from the element's A entry, if it is there. */
TOVK_API void PDSElementRemoveAttrObj(PDSElement element, PDSAttrObj attributes);
/* Removes the A entry. */
TOVK_API void PDSElementRemoveAllAttrObjs(PDSElement element);

/* ---- An element's classes ---- */

/* Returns the number of class names in the element's C entry. */
TOVK_API int32_t PDSElementGetNumClasses(PDSElement element);
/* Stores the class name and returns its revision number. Returns -1 for an index out of range or a NULL
 * `name`; raises kBXErrMissingField when the element has no C entry. */
TOVK_API int32_t PDSElementGetClass(PDSElement element, int32_t index, BXAtom* name);
/* Appends the class name to the element's C entry, unless it is there already. */
TOVK_API void PDSElementAddClass(PDSElement element, BXAtom name);
/* Removes the class name from the element's C entry, if it is there. */
TOVK_API void PDSElementRemoveClass(PDSElement element, BXAtom name);
/* Removes the C entry. */
TOVK_API void PDSElementRemoveAllClasses(PDSElement element);

/* ---- The class map ---- */

/* Returns the number of attribute objects of the class `name`; 0 for an unknown class. */
TOVK_API int32_t PDSClassMapGetNumAttrObjs(PDSClassMap map, BXAtom name);
/* Stores the attribute object at `index` of the class, or the null object for an unknown class or index. A
 * class with a single object gives that object for any index. */
TOVK_API void PDSClassMapGetAttrObj(PDSClassMap map, BXAtom name, int32_t index, PDSAttrObj* attributes);
/* Adds the attribute object to the class unless it is there already, creating the class if needed. */
TOVK_API void PDSClassMapAddAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes);
/* Removes the class from the map. Elements that list its name keep that name. */
TOVK_API void PDSClassMapRemoveClass(PDSClassMap map, BXAtom name);
/* Removes the attribute object from the class `name`, or from all classes if `name` is BXAtomNull. A class
 * that is left empty is removed. */
TOVK_API void PDSClassMapRemoveAttrObj(PDSClassMap map, BXAtom name, PDSAttrObj attributes);

#endif
