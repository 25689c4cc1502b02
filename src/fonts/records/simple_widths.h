/* The widths of a font with one-byte codes. */
#pragma once

#include "fonts/records/widths.h"

namespace tovk {

/* Returns the widths from the Widths array, or from the metrics of a standard font. If there is neither,
 * or the array is unusable, adds an error to the document's error list and returns the widths of
 * Helvetica. */
PDFontSimpleWidths PDFontReadSimpleWidths(PDFont font);

}  // namespace tovk
