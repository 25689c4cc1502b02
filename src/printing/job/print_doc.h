/* The internal functions of TOVKPrintDoc. */
#pragma once

#include "tovk/pd/printing.h"

namespace tovk {

/* Writes the job to `print.outStream`, and flushes that. Raises. */
void WinPrintFile(PDDoc doc, const TOVKPrintParamsRec& print);

/* The level of the flattener that a `quality` of 1 to 5 stands for; `otherwise` for any other. */
uint32_t flattenerLevelOf(int32_t quality, uint32_t otherwise);

}  // namespace tovk
