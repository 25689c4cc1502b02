/* Configurations: the initial states of groups, and how a viewer presents them. Changing one changes no
 * context; see PDOCContextInit. tovk/pdoc/types.h has the common rules. */
#ifndef TOVK_PDOC_CONFIGURATIONS_H
#define TOVK_PDOC_CONFIGURATIONS_H

#include "tovk/pdoc/types.h"

/* The initial state of groups that a configuration lists neither as ON nor as OFF. */
typedef uint8_t PDOCConfigBaseState;
enum { kPDOCBaseStateOff, kPDOCBaseStateOn, kPDOCBaseStateUnchanged };

/* The default configuration. Every document has one; its dictionary is made by the first change. */
TOVK_API PDOCConfig PDDocGetOCConfig(PDDoc doc);
/* Calls `procedure` for the default configuration, then for each element of Configs. It gets NULL for an
 * element that is not a known configuration. */
TOVK_API void PDDocEnumOCConfigs(PDDoc doc, PDOCConfigEnumProc procedure, void* clientData);
/* Adds an empty alternate configuration to the document. */
TOVK_API PDOCConfig PDOCConfigCreate(PDDoc doc);
/* Removes an alternate configuration. Does nothing for the default one. */
TOVK_API void PDOCConfigDestroy(PDOCConfig config);

/* The configuration's document. */
TOVK_API PDDoc PDOCConfigGetPDDoc(PDOCConfig config);
/* The configuration's dictionary, or the null object when it has none. */
TOVK_API KelObj PDOCConfigGetKelObj(PDOCConfig config);

/* A new text (free it with BXTextDestroy), or NULL when the configuration has no name. */
TOVK_API BXText PDOCConfigGetName(PDOCConfig config);
/* Stores a copy of `name`. */
TOVK_API void PDOCConfigSetName(PDOCConfig config, BXText name);
/* A new text that names the creating application (free it with BXTextDestroy), or NULL. */
TOVK_API BXText PDOCConfigGetCreator(PDOCConfig config);
/* Stores a copy of `creator`. */
TOVK_API void PDOCConfigSetCreator(PDOCConfig config, BXText creator);
/* A new list of the configuration's intents; View by default. */
TOVK_API BXAtom* PDOCConfigGetIntent(PDOCConfig config);
/* Sets the intents. NULL or an empty list restores the default. Raises kBXErrBadLayerValue for a list that
 * has All among other names. */
TOVK_API void PDOCConfigSetIntent(PDOCConfig config, const BXAtom* intent);

/* The base state, and new lists (NULL when empty) of the groups that start ON and OFF. Each output may be
 * NULL. */
TOVK_API void PDOCConfigGetInitState(PDOCConfig config, PDOCConfigBaseState* base, PDOCG** on, PDOCG** off);
/* Replaces the base state and both lists. A NULL list removes its array. */
TOVK_API void PDOCConfigSetInitState(PDOCConfig config, PDOCConfigBaseState base, const PDOCG* on,
                                     const PDOCG* off);
/* A new list of the locked groups, or NULL when there are none. */
TOVK_API PDOCG* PDOCConfigGetLockedArray(PDOCConfig config);
/* Replaces the locked groups; NULL removes the array. */
TOVK_API void PDOCConfigSetLockedArray(PDOCConfig config, const PDOCG* groups);

/* Stores the nested Order array (or the null object) in `order`. Returns 0 when the configuration has none of
 * its own, and the default configuration's was stored. */
TOVK_API BXBool PDOCConfigGetOCGOrder(PDOCConfig config, KelObj* order);
/* Sets the Order array; the null object removes it. Any other object raises kBXErrBadLayerValue. */
TOVK_API void PDOCConfigSetOCGOrder(PDOCConfig config, KelObj order);

/* Makes the groups one radio-button group, of which a viewer keeps at most one ON, and takes them out of any
 * other. Does nothing for a NULL or empty list. A configuration without radio-button groups of its own
 * inherits those of the default configuration. */
TOVK_API void PDOCConfigMakeRadioButtonGroup(PDOCConfig config, const PDOCG* groups);
/* A new list of the first radio-button group that has `group`, or NULL. */
TOVK_API PDOCG* PDOCConfigGetRadioButtonGroupForOCG(PDOCConfig config, PDOCG group);
/* A new list of new lists, one for each radio-button group; never NULL. Free each list, then the outer one.
 */
TOVK_API PDOCG** PDOCConfigGetAllRadioButtonGroups(PDOCConfig config);

#endif
