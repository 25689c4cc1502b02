/* The handles of optional content, and the rules that all of its functions share.
 *
 * - Groups, memberships and configurations belong to their document and are never freed by the client. They
 *   are valid until the document is closed or read again (PDDocSync). One that was destroyed or flattened
 *   away can still be passed: it reads as empty, and changing or storing it raises kBXErrBadLayerValue.
 * - Handles of different documents in one call raise kBXErrDifferentDocuments. A NULL handle raises
 *   kBXErrBadParameter unless the function says what NULL means.
 * - A function that changes the document raises kBXErrNotPermitted unless the document may be modified. It
 *   sends DocWillChangeOC before and DocDidChangeOC after the change, also when the change fails.
 * - Lists of handles end with NULL, lists of intents with BXAtomNull. Free a returned list with BXfree. */
#ifndef TOVK_PDOC_TYPES_H
#define TOVK_PDOC_TYPES_H

#include "tovk/pd/types.h"

typedef struct PDOCGRec* PDOCG;           /* an optional content group */
typedef struct PDOCMDRec* PDOCMD;         /* a membership dictionary, or a group used in its place */
typedef struct PDOCConfigRec* PDOCConfig; /* a configuration */

/* Callbacks of enumerations return 0 to stop. */
typedef BXBool (*PDOCGEnumProc)(PDOCG group, void* clientData);
typedef BXBool (*PDOCConfigEnumProc)(PDOCConfig config, void* clientData);

#endif
