/* Memberships: how a piece of content depends on groups. See tovk/pdoc/types.h for the common rules. */
#ifndef TOVK_PDOC_MEMBERSHIPS_H
#define TOVK_PDOC_MEMBERSHIPS_H

#include "tovk/pdoc/types.h"

/* Which states of its groups make a membership visible. */
typedef uint8_t PDOCMDVisPolicy;
enum { kPDOCAllOn, kPDOCAnyOn, kPDOCAnyOff, kPDOCAllOff };

/* Makes a new membership dictionary, without notifications; NULL for a NULL or empty list. A full save drops
 * a membership that nothing uses. Raises kBXErrBadLayerValue for an unknown policy. */
TOVK_API PDOCMD PDOCMDCreate(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy);
/* The membership of a dictionary of type OCMD or OCG; NULL for any other object. */
TOVK_API PDOCMD PDOCMDGetFromKelObj(KelObj dict);
/* The membership's dictionary; the null object when it is gone. */
TOVK_API KelObj PDOCMDGetKelObj(PDOCMD membership);
/* The membership's document; NULL when its dictionary is gone. */
TOVK_API PDDoc PDOCMDGetPDDoc(PDOCMD membership);
/* A new list of the groups in OCGs and in the visibility expression, each once, in the document's order; NULL
 * when there are none. */
TOVK_API PDOCG* PDOCMDGetOCGs(PDOCMD membership);
/* The policy; kPDOCAnyOn by default. A visibility expression takes precedence over it. */
TOVK_API PDOCMDVisPolicy PDOCMDGetVisPolicy(PDOCMD membership);
/* Whether there is a visibility expression (VE). If so it is stored in `expression`, which may be NULL. */
TOVK_API BXBool PDOCMDGetVisibilityExpression(PDOCMD membership, KelObj* expression);

/* Whether the context's group states make the membership visible. True for a NULL membership. */
TOVK_API BXBool PDOCMDIsCurrentlyVisible(PDOCMD membership, PDOCContext context);
/* Whether all of them are visible. True for a NULL or empty list. */
TOVK_API BXBool PDOCMDsAreCurrentlyVisible(const PDOCMD* memberships, PDOCContext context);
/* Switches groups of the context so that all memberships are visible, and resets its draw type and non-OC
 * drawing to their defaults. Returns 0, with no group changed, when it finds no such states. */
TOVK_API BXBool PDOCMDsMakeContentVisible(const PDOCMD* memberships, PDOCContext context);

/* The annotation's membership; NULL when there is none, and when `annot` is not a valid annotation. */
TOVK_API PDOCMD PDAnnotGetOCMD(PDAnnot annot);
/* Whether the context draws the annotation, by its membership and the draw type; its flags play no part. True
 * for an annotation without a membership. */
TOVK_API BXBool PDAnnotIsCurrentlyVisible(PDAnnot annot, PDOCContext context);

#endif
