/* Flattening: turning optional content into ordinary content.
 *
 * What the context draws stays and loses its membership; what it hides is deleted. Annotations follow the
 * group states alone. All three return whether any content or annotation changed.
 *
 * First call PDOCContextApplyAutoStateChanges with the event View (or Print), or a layer that is meant for
 * print only may become visible for good. */
#ifndef TOVK_PDOC_FLATTENING_H
#define TOVK_PDOC_FLATTENING_H

#include "tovk/pde/objects.h"
#include "tovk/pdoc/types.h"

/* Flattens the elements in memory; the page changes when the client writes the content back. Forms and images
 * with layers paint flattened copies of their streams from then on, so that other pages keep theirs. Patterns
 * and fonts of the content's own elements are left as they are. */
TOVK_API BXBool PDEContentFlattenOC(PDEContent content, PDOCContext context);
/* Flattens all that the page shows, and writes it back; other pages keep their layers. Raises
 * kBXErrNotPermitted unless the document may be modified, and the parser's error for content with layers that
 * cannot be read. */
TOVK_API BXBool PDPageFlattenOC(PDPage page, PDOCContext context);
/* Flattens all pages, then removes all groups and configurations. A NULL context stands for the document's
 * own. Returns 0, and does nothing, for a NULL document and without the permission to modify it. When it
 * raises, the groups stay and the document is flattened in part. Hidden content leaves the file with the next
 * full save; its Alt and ActualText in the structure tree stay. A form field goes with its last widget. */
TOVK_API BXBool PDDocFlattenOC(PDDoc doc, PDOCContext context);

#endif
