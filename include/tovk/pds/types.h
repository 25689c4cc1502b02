/* The handles of the logical structure, and the rules that all of its functions share.
 *
 * - A handle is the object itself. It is passed by value and belongs to its document.
 * - An argument of the wrong kind raises kBXErrBadStructureParameter; a malformed entry in the document
 *   raises kBXErrBadStructure. A direct object that already has a container cannot be stored a second time,
 *   nor can an object of another document: kBXErrHasContainer.
 * - A call that raises has changed nothing. */
#ifndef TOVK_PDS_TYPES_H
#define TOVK_PDS_TYPES_H

#include "tovk/pd/types.h"

typedef KelObj PDSTreeRoot;
typedef KelObj PDSElement;
typedef KelObj PDSAttrObj; /* a dictionary or a stream */
typedef KelObj PDSClassMap;
typedef KelObj PDSRoleMap;

/* Values of `insertAfter`. Any other value is the index of the kid after which the new one goes; an index
 * beyond the last kid counts as kPDSAfterLast. */
enum { kPDSBeforeFirst = -1, kPDSAfterLast = 0x7FFFFFFF };

#endif
