/* The sequence marker: a small box that shows an annotation's sequence number. Drawing and printing add it
 * at the annotation's upper-left corner while PDPrefGetAnnotSequenceNumbers is on. The marker is a form
 * XObject, created in the annotation's document once for each number; creating one marks the document as
 * modified. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* Returns the marker's form, or the null object when the annotation has no sequence number. The marker is
 * placed relative to the upper-left corner of `anchor`; `box` gets the marker's rectangle on an unrotated
 * page. */
KelObj PDAnnotGetSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* anchor, BXFixedRect* box);
/* Returns the marker's form, like PDAnnotGetSequenceMarker. `box` gets the marker's rectangle in default
 * user space, allowing for the page's rotation. `matrix` gets the transformation that draws the form
 * upright in `box`. */
KelObj PDAnnotGetPlacedSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* box, BXFixedMatrix* matrix);

/* Rotates `rect` about its upper-left corner, and sets `matrix` so that the form is drawn into the rotated
 * rectangle, with the same rotation. The value of `matrix` on entry is used if the form has no Matrix
 * entry. */
void PDAnnotFitFormToRectFixed(KelObj form, const BXFixedMatrix& rotation, BXFixedRect* rect,
                               BXFixedMatrix* matrix);

/* Forgets the document's marker forms, which a save may have garbage-collected or renumbered. */
void PDAnnotMarkerCacheFlush(PDDoc doc);

}  // namespace tovk
