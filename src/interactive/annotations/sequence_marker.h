/* The small box with an annotation's sequence number, which drawing and printing add at its upper-left corner
 * while PDPrefGetAnnotSequenceNumbers is on. Its form is made in the annotation's document, once for each
 * number, and so marks the document as modified. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Returns the marker's form, or the null object when the annotation has no sequence number. The marker is
 * placed relative to the upper-left corner of `anchor`; `box` gets the marker's rectangle on an unrotated
 * page. */
KelObj PDAnnotGetSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* anchor, BXFixedRect* box);
/* Returns the same form. `box` gets its rectangle allowing for the page's rotation, and `matrix` draws it
 * there upright. */
KelObj PDAnnotGetPlacedSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* box, BXFixedMatrix* matrix);

/* Rotates `rect` about its upper-left corner, and sets `matrix` to draw the form onto it with the same
 * rotation. On entry, `matrix` is the default for a form without Matrix. */
void PDAnnotFitFormToRectFixed(KelObj form, const BXFixedMatrix& rotation, BXFixedRect* rect,
                               BXFixedMatrix* matrix);

/* Forgets the document's marker forms, which a save may have garbage-collected or renumbered. */
void PDAnnotMarkerCacheFlush(PDDoc doc);

}  // namespace tovk
