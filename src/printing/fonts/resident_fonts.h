/* Fonts that the printer has, or got from the client: the job only gives them the document's encoding, under
 * the name of their object. */
#pragma once

#include "printing/job/controller.h"

namespace tovk {

/* By which the printer is asked for it. */
std::string_view PSFontPostScriptName(PDFont font);

/* False for a Type 0 font with a CMap of its own, which no printer knows. */
bool canBeResident(PDFont font);
void PSEmitFontEncoding(PrintJob& job, PDFont font);

}  // namespace tovk
