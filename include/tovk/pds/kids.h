/* Changing which elements and objects an element holds. The links back (P, StructParent, the ParentTree) are
 * kept in step, for which the document must have a tree root. See tovk/pds/types.h for the common rules, and
 * tovk/pds/marked_content.h for reading kids and for tagging page content. */
#ifndef TOVK_PDS_KIDS_H
#define TOVK_PDS_KIDS_H

#include "tovk/pds/types.h"

/* Elements, marked content and objects all count. */
TOVK_API int32_t PDSElementGetNumKids(PDSElement element);

/* Inserts an element that has no parent and is no ancestor of `element`, or a dictionary of type MCR or OBJR.
 * Raises kBXErrDuplicateEntry when what that refers to has an owner already. */
TOVK_API void PDSElementInsertKid(PDSElement element, KelObj kid, int32_t insertAfter);
/* Removes a value of K; marked content keeps its MCID. Raises kBXErrMissingField when the element has kids
 * and this is none of them. */
TOVK_API void PDSElementRemoveKid(PDSElement element, KelObj kid);

/* Makes an annotation or XObject on `page`, a page dictionary, a kid. Raises kBXErrDuplicateEntry when it has
 * an owner already. */
TOVK_API void PDSElementInsertOBJAsKid(PDSElement element, KelObj page, KelObj object, int32_t insertAfter);
/* Does nothing when the object is no kid of the element. */
TOVK_API void PDSElementRemoveKidOBJ(PDSElement element, KelObj object);
/* Does nothing when `oldObject` is no kid of the element. With a null `newPage` the element's page applies.
 */
TOVK_API void PDSElementReplaceKidOBJ(PDSElement element, KelObj oldObject, KelObj newObject, KelObj newPage);

/* Stores the element that owns an object, unless `parent` is NULL. Raises kBXErrBadStructure when none does.
 */
TOVK_API void PDSOBJGetParent(KelObj object, PDSElement* parent);
/* Looks an MCID of a page or form up. Returns 0 when it is out of range; otherwise stores the owner, which
 * may be the null object, unless `parent` is NULL. Raises kBXErrBadStructure when the content is not tagged.
 */
TOVK_API BXBool PDSMCIDGetParent(int32_t mcid, KelObj pageOrStream, PDSElement* parent);

#endif
