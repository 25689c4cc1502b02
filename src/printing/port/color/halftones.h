/* Halftones as PostScript. */
#pragma once

#include "platform/graphics/halftone.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Writes the halftone screens of the job's plates, if it has a plate list. Called at the start of each
 * page's content. */
void WritePlateHalftones(PDPSPrintPortImpl& port);

/* Writes PostScript that pushes the halftone dictionary, or the device's halftone if the LanguageLevel
 * does not support this type. */
void WriteHalftoneInline(PDPSPrintPortImpl& port, const graphics::HalftoneRef& halftone);
/* Whether the halftone dictionary can be set more than once. Thresholds read from a file can be read only
 * once. */
bool isReusable(const graphics::Halftone& halftone);

}  // namespace tovk
