/* Automatic state changes (ISO 32000-1, 8.11.4.4). A configuration's AS array says which groups follow their
 * Usage dictionaries on the events View, Print and Export. Malformed entries are skipped. */
#ifndef TOVK_PDOC_USAGE_H
#define TOVK_PDOC_USAGE_H

#include "tovk/pdoc/types.h"

/* The library asks the host for what it cannot know itself. Set each callback for the calling thread with
 * PDPrefSet, under the key named here. Without its callback a usage category changes nothing. */

/* "OCZoomProc": the current magnification; 1.0 is 100%. */
typedef float (*PDOCZoomProc)(PDDoc doc);
/* "OCLanguageProc": the user's language ("en-US") in memory from BXmalloc, which the library frees; or NULL.
 */
typedef char* (*PDOCLanguageProc)(void);
/* "OCUserProc": the user's name (Ind), title (Ttl) or organization (Org) as a new text, which the library
 * destroys; or NULL. */
typedef BXText (*PDOCUserProc)(BXAtom type);
/* "OCAutoStateProc": whether changes may be applied. Each thread starts with one that allows them; NULL
 * forbids them. */
typedef BXBool (*PDOCAutoStateProc)(void);

/* A new list of the groups whose state the event would change in the context, or NULL when there are none. */
TOVK_API PDOCG* PDOCContextFindAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event);
/* Switches those groups, if the host allows it. Returns whether any group changed. */
TOVK_API BXBool PDOCContextApplyAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event);
/* A copy of the context with the changes applied. Free it with PDOCContextFree. */
TOVK_API PDOCContext PDOCContextMakeCopyWithAutoStateChanges(PDOCContext context, PDOCConfig config,
                                                             BXAtom event);

#endif
