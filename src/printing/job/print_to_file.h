/* The internal functions of TOVKPrintDoc. */
#pragma once

#include "tovk/pd/printing.h"

namespace tovk {

/* Writes the job to `print.outStream` and flushes it. Raises on any error. */
void WinPrintFile(PDDoc doc, const TOVKPrintParamsRec& print);

/* Maps a `quality` of 1 to 5 to the flattener's raster/vector balance (1 to 100). Returns `otherwise` for
 * any other value. */
uint32_t flattenerLevelOf(int32_t quality, uint32_t otherwise);

}  // namespace tovk
