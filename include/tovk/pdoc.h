/* Optional content ("layers", ISO 32000-1, 8.11): parts of a document that can be shown or hidden.
 *
 * A group (PDOCG) is a named switch. Content depends on groups through a membership (PDOCMD). A configuration
 * (PDOCConfig) stores initial states in the file; a context (PDOCContext) holds the current states in memory,
 * and is what drawing, printing and text extraction consult.
 *
 *     PDOCContext context = PDOCContextNewWithInitialState(doc);
 *     PDOCG* groups = PDDocGetOCGs(doc);
 *     if (groups[0]) PDOCGSetCurrentState(groups[0], context, 0);
 *     ... draw with the context ...
 *     BXfree(groups);
 *     PDOCContextFree(context);
 *
 * tovk/pdoc/types.h has the rules that all functions share. */
#ifndef TOVK_PDOC_H
#define TOVK_PDOC_H

#include "tovk/pdoc/configurations.h"
#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/elements.h"
#include "tovk/pdoc/flattening.h"
#include "tovk/pdoc/groups.h"
#include "tovk/pdoc/memberships.h"
#include "tovk/pdoc/pages.h"
#include "tovk/pdoc/usage.h"

#endif
