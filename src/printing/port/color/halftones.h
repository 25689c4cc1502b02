/* Halftones as PostScript. */
#pragma once

#include "platform/graphics/halftone.h"

namespace tovk {

class PDPSPrintPortImpl;

/* At the start of a page's marks: the screens of the job's plates or inks, if it has a plate list. */
void WritePlateHalftones(PDPSPrintPortImpl& port);

/* Leaves its dictionary on the operand stack, or the device's for one that the LanguageLevel does not have.
 */
void WriteHalftoneInline(PDPSPrintPortImpl& port, const graphics::HalftoneRef& halftone);
/* Whether the dictionary can be set more than once. Thresholds that are read from a file can be read only
 * once. */
bool isReusable(const graphics::Halftone& halftone);

}  // namespace tovk
