/* The widths of a font with one-byte codes. */
#pragma once

#include "fonts/records/widths.h"

namespace tovk {

/* From the Widths array, or the metrics of a standard font. A font that has neither, or whose array is
 * unusable, is noted on the document and measured as Helvetica. */
PDFontSimpleWidths PDFontReadSimpleWidths(PDFont font);

}  // namespace tovk
