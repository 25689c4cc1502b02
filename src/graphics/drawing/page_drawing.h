/* Draws a page on a port. For raster ports this also handles the page background, the page's transparency
 * group, and the simulation of overprint and spot colors. */
#pragma once

#include "graphics/drawing/content.h"

namespace tovk {

/* Draws nothing if options.port is empty. */
void PDPageDrawContentsCore(PDPage page, RunOptions options);

}  // namespace tovk
