/* Drawing a page on a port. On pixels this is where the page as a whole is dealt with: its background, its
 * transparency group, and the simulation of overprint and spot inks. */
#pragma once

#include "graphics/drawing/content.h"

namespace tovk {

/* An empty port draws nothing. */
void PDPageDrawContentsCore(PDPage page, RunOptions options);

}  // namespace tovk
