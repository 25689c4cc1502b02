/* Resources for a Type 3 font that has none, and whose glyphs use those of the page. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* Returns a new dictionary of `target` with the entries of `pageResources` that the glyph procedures use. */
KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target);

}  // namespace tovk
