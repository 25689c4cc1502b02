/* The metrics of a whole font, from its font descriptor or from the standard fonts, with unusable values
 * repaired. */
#pragma once

#include "fonts/records/font.h"

namespace tovk {

struct PDFontDescInfo : BXAlloc {
  PDFontMetrics metrics = {};
  /* The metrics of each glyph class in the FD entry of a CIDFont's descriptor. */
  Map<BXAtom, PDFontMetrics> fdMetrics;
};

/* Returns the font's metrics, read on first use. A damaged descriptor gives the metrics of Helvetica.
 * Raises badFont for a font that has no descriptor and is not a standard font. */
const PDFontDescInfo& PDFontAcquireDescInfo(PDFont font);

/* Returns the font's metrics (for a Type 0 font, its CIDFont's), or those of a glyph class if `key` names
 * one in the FD dictionary. */
PDFontMetrics PDFontFillMetrics(PDFont font, BXAtom key = atoms::Default);
/* Returns the flags of PDFontFillMetrics; 0 for a Type 0 font. */
uint32_t PDFontGetDescFlags(PDFont font);

enum class CJKStyleClass { serif = 0, sansSerif = 1, rounded = 2 };
CJKStyleClass PDFontGetCJKStyleClass(PDFont type0Font);

/* Returns the font's FontDescriptor dictionary, creating one if it has none. */
KelObj PDFontDescriptorEnsure(PDFont font);

}  // namespace tovk
