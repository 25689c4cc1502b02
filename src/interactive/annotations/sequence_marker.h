/* The small box with an annotation's sequence number, which drawing and printing add at its upper-left corner
 * while PDPrefGetAnnotSequenceNumbers is on. Its form is made in the annotation's document, once for each
 * number, and so marks the document as modified. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

/* The form, or the null object when the annotation has no sequence number. The upper-left corner of `anchor`
 * is the point that the marker hangs on; `box` is its place on a page that is not rotated. */
KelObj PDAnnotGetSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* anchor, BXFixedRect* box);
/* The same form, with its place on the page as it is rotated and the matrix that draws it there upright. */
KelObj PDAnnotGetPlacedSequenceMarker(PDPage page, PDAnnot annot, BXFixedRect* box, BXFixedMatrix* matrix);

/* Turns `rect` about its upper-left corner, and sets `matrix` to draw the form, turned alike, onto it. On
 * entry `matrix` stands for the Matrix of a form that has none. */
void PDAnnotFitFormToRectFixed(KelObj form, const BXFixedMatrix& rotation, BXFixedRect* rect,
                               BXFixedMatrix* matrix);

/* Forgets the document's forms, which a save may have collected or renumbered. */
void PDAnnotMarkerCacheFlush(PDDoc doc);

}  // namespace tovk
