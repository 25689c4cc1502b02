/* Resources for a Type 3 font that has none, and whose glyphs use those of the page. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* A new dictionary of `target` with all that the glyph procedures name of `pageResources`. */
KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target);

}  // namespace tovk
