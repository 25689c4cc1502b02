/* Optional content as pages and annotations use it. See tovk/pdoc/types.h for the common rules. */
#ifndef TOVK_PDOC_PAGES_H
#define TOVK_PDOC_PAGES_H

#include "tovk/pdoc/memberships.h"

/* ---- Groups and memberships, wherever pages use them ---- */

/* Calls `procedure` once for each group that the page's resources and its annotations, as shown on a screen,
 * refer to. What only soft masks refer to is left out. */
TOVK_API void PDPageEnumOCGs(PDPage page, PDOCGEnumProc procedure, void* clientData);
/* A new list of those groups, or NULL when there are none. */
TOVK_API PDOCG* PDPageGetOCGs(PDPage page);
/* Removes the group and all references to it. Content that depended on it alone is visible from then on. */
TOVK_API void PDOCGDestroy(PDOCG group);
/* Makes all content that depends on `oldGroup` depend on `newGroup`. The old group stays in the document and
 * in its configurations. */
TOVK_API void PDDocReplaceOCG(PDOCG oldGroup, PDOCG newGroup);
/* As PDOCMDCreate, but returns an equal membership if the document has one; for a single group that must be
 * ON, that may be the group itself. */
TOVK_API PDOCMD PDOCMDFindOrCreate(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy);
/* The same with a visibility expression, an array, or the null object. Only the very same array is equal. */
TOVK_API PDOCMD PDOCMDFindOrCreateEx(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy,
                                     KelObj expression);

/* ---- Annotations ----
 * Both send AnnotWillChange and AnnotDidChange, and also need the permission to modify annotations and links.
 */

/* Makes the annotation depend on the membership. */
TOVK_API void PDAnnotSetOCMD(PDAnnot annot, PDOCMD membership);
/* Makes it independent of all groups. */
TOVK_API void PDAnnotRemoveOCMD(PDAnnot annot);

#endif
