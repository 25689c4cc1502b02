/* The internal functions of TOVKPrintDoc. */
#pragma once

#include "tovk/pd/printing.h"

namespace tovk {

/* Writes the job to `print.outStream` and flushes it. Raises on any error, except that of a page that was
 * drawn only in part: that one is returned, since the job is complete. */
[[nodiscard]] BXErrorCode WinPrintFile(PDDoc doc, const TOVKPrintParamsRec& print);

/* Maps a `quality` of 1 to 5 to the flattener's raster/vector balance (1 to 100). Returns `otherwise` for
 * any other value. */
uint32_t flattenerLevelOf(int32_t quality, uint32_t otherwise);

}  // namespace tovk
