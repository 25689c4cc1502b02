/* Optional content groups: the switches of a document. See tovk/pdoc/types.h for the common rules. */
#ifndef TOVK_PDOC_GROUPS_H
#define TOVK_PDOC_GROUPS_H

#include "tovk/pdoc/types.h"

/* ---- The groups of a document ---- */

/* Whether the catalog lists at least one group. */
TOVK_API BXBool PDDocHasOC(PDDoc doc);
/* The number of groups. */
TOVK_API int32_t PDDocGetNumOCGs(PDDoc doc);
/* A new list of all groups, in the order of the file; never NULL. */
TOVK_API PDOCG* PDDocGetOCGs(PDDoc doc);
/* Calls `procedure` for each group that exists when the call begins. */
TOVK_API void PDDocEnumOCGs(PDDoc doc, PDOCGEnumProc procedure, void* clientData);

/* Adds a new group to the document. It is ON in every context. No configuration lists it, so the base state
 * decides how it starts when the document is opened. Viewers list it among the layers only when it is in the
 * order (PDOCConfigSetOCGOrder). DocDidChangeOC is not sent when this function fails. */
TOVK_API PDOCG PDOCGCreate(PDDoc doc, BXText name);
/* Returns the group of a dictionary, adding it to its document's groups if needed; NULL for an object that is
 * no dictionary. The Type is not checked: never pass a membership (OCMD). */
TOVK_API PDOCG PDOCGCreateFromKelObj(KelObj dict);
/* Returns the group of a dictionary, or NULL when its document does not list it. */
TOVK_API PDOCG PDOCGGetFromKelObj(KelObj dict);

/* ---- The entries of a group ---- */

/* The group's dictionary; the null object after the group was destroyed. */
TOVK_API KelObj PDOCGGetKelObj(PDOCG group);
/* The group's document; NULL after the group was destroyed. */
TOVK_API PDDoc PDOCGGetPDDoc(PDOCG group);
/* A new text, empty for a group without a name. Free it with BXTextDestroy. */
TOVK_API BXText PDOCGGetName(PDOCG group);
/* Stores a copy of `name`. */
TOVK_API void PDOCGSetName(PDOCG group, BXText name);
/* A new list of the group's intents; View by default. Raises kBXErrBadLayerValue for the single name All. */
TOVK_API BXAtom* PDOCGGetIntent(PDOCG group);
/* Sets the intents. NULL or an empty list restores the default. Raises kBXErrBadLayerValue when the list has
 * All. */
TOVK_API void PDOCGSetIntent(PDOCG group, const BXAtom* intent);
/* Whether the group has a Usage entry. */
TOVK_API BXBool PDOCGHasUsageInfo(PDOCG group);
/* The dictionary of one usage category (Print, Zoom ...), or the null object. */
TOVK_API KelObj PDOCGGetUsageEntry(PDOCG group, BXAtom category);
/* Stores the dictionary of a usage category; the null object removes it. Other groups that share the Usage
 * dictionary are not affected. */
TOVK_API void PDOCGSetUsageDictEntry(PDOCG group, BXAtom category, KelObj value);

/* ---- A group in a configuration ---- */

/* Stores in `state` whether the group starts ON. Returns 0 when the configuration leaves the group unchanged;
 * `state` is then its state in the document's own context. */
TOVK_API BXBool PDOCGGetInitialState(PDOCG group, PDOCConfig config, BXBool* state);
/* Lists the group in the configuration's ON or OFF array. No context changes. */
TOVK_API void PDOCGSetInitialState(PDOCG group, PDOCConfig config, BXBool state);
/* Takes the group out of both arrays, so that the configuration's base state applies. */
TOVK_API void PDOCGRemoveInitialState(PDOCG group, PDOCConfig config);
/* Whether a viewer should keep the user from switching the group. */
TOVK_API BXBool PDOCGGetLocked(PDOCG group, PDOCConfig config);
/* Adds the group to the configuration's Locked array, or removes it. */
TOVK_API void PDOCGSetLocked(PDOCG group, PDOCConfig config, BXBool locked);
/* Whether the group and the configuration share an intent. */
TOVK_API BXBool PDOCGUsedInOCConfig(PDOCG group, PDOCConfig config);

/* ---- A group in a context ---- */

/* Whether the group is ON. */
TOVK_API BXBool PDOCGGetCurrentState(PDOCG group, PDOCContext context);
/* Switches this group alone: locks and radio-button groups are for the caller to honor. */
TOVK_API void PDOCGSetCurrentState(PDOCG group, PDOCContext context, BXBool state);
/* Whether the group and the context share an intent; if not, its state is ignored. True for a NULL context.
 */
TOVK_API BXBool PDOCGUsedInOCContext(PDOCG group, PDOCContext context);
/* Whether the group is marked as switched by the user. */
TOVK_API BXBool PDOCGGetUserOverride(PDOCG group, PDOCContext context);
/* Sets or clears that mark. Automatic state changes of the event View leave a marked group alone. */
TOVK_API void PDOCGSetUserOverride(PDOCG group, PDOCContext context, BXBool overridden);

#endif
