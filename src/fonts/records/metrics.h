/* The metrics of a whole font, from its font descriptor or from the standard fonts, with unusable values
 * repaired. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

struct PDFontDescInfo : BXAlloc {
  PDFontMetrics metrics = {};
  Map<BXAtom, PDFontMetrics> fdMetrics; /* of the glyph classes in the FD entry of a CIDFont's descriptor */
};

/* Read on first use. A damaged descriptor gives the metrics of Helvetica. Raises badFont for a font that has
 * no descriptor and is not a standard font. */
const PDFontDescInfo& PDFontAcquireDescInfo(PDFont font);

/* The metrics of the font, of the CIDFont for a Type 0 font; those of a glyph class when `key` names one. */
PDFontMetrics PDFontFillMetrics(PDFont font, BXAtom key = atoms::Default);
/* Their flags; 0 for a Type 0 font. */
uint32_t PDFontGetDescFlags(PDFont font);

enum class CJKStyleClass { serif = 0, sansSerif = 1, rounded = 2 };
CJKStyleClass PDFontGetCJKStyleClass(PDFont type0Font);

/* The font's own descriptor, which is made when it has none. */
KelObj PDFontDescriptorEnsure(PDFont font);

}  // namespace tovk
