/* Changing which elements and objects an element holds. The links back (P, StructParent, the ParentTree) are
 * kept in step, for which the document must have a tree root. See tovk/pds/types.h for the common rules, and
 * tovk/pds/marked_content.h for reading kids and for tagging page content. */
#ifndef TOVK_PDS_KIDS_H
#define TOVK_PDS_KIDS_H

#include "tovk/pds/types.h"

/* Returns the number of kids. Elements, marked content and objects all count. */
TOVK_API int32_t PDSElementGetNumKids(PDSElement element);

/* Inserts a kid: an element that has no parent and is no ancestor of `element`, or a dictionary of type MCR
 * or OBJR. Raises kBXErrDuplicateEntry when the marked content or object that such a dictionary refers to has
 * an owner already. */
TOVK_API void PDSElementInsertKid(PDSElement element, KelObj kid, int32_t insertAfter);
/* Removes `kid`, a value of the element's K entry; marked content keeps its MCID. Does nothing for an element
 * without kids. Otherwise raises kBXErrMissingField when `kid` is not one of them. */
TOVK_API void PDSElementRemoveKid(PDSElement element, KelObj kid);

/* Inserts `object`, an annotation or XObject, as a kid. `page` is the dictionary of the page that shows it.
 * Raises kBXErrDuplicateEntry when the object has an owner already. */
TOVK_API void PDSElementInsertOBJAsKid(PDSElement element, KelObj page, KelObj object, int32_t insertAfter);
/* Removes the kid that refers to `object`, if the element has one. */
TOVK_API void PDSElementRemoveKidOBJ(PDSElement element, KelObj object);
/* Makes the kid that refers to `oldObject`, if there is one, refer to `newObject` on `newPage`. If `newPage`
 * is the null object, the element's page applies. */
TOVK_API void PDSElementReplaceKidOBJ(PDSElement element, KelObj oldObject, KelObj newObject, KelObj newPage);

/* Stores the element that owns an object, unless `parent` is NULL. Raises kBXErrBadStructure when none does.
 */
TOVK_API void PDSOBJGetParent(KelObj object, PDSElement* parent);
/* Finds the element that owns an MCID of a page or form. Returns false when the MCID is out of range.
 * Otherwise stores the owner, which may be the null object, unless `parent` is NULL. Raises
 * kBXErrBadStructure when the page or form is not tagged. */
TOVK_API BXBool PDSMCIDGetParent(int32_t mcid, KelObj pageOrStream, PDSElement* parent);

#endif
