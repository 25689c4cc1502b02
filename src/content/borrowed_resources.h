/* In old files, Type 3 glyphs and annotation appearances without Resources use those of the page. Writing a
 * page renames its resources, so these borrowers must first get Resources of their own. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* Returns a new dictionary of `target` with the entries of `pageResources` that the glyph procedures use. */
KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target);

/* Gives the page's present resources to each appearance stream of its annotations that has no
 * Resources and uses a name from them. An appearance with Resources gets the entries that the forms without
 * Resources inside it take from the page. `page` is a page dictionary. */
void giveResourcesToAppearances(KelObj page);

}  // namespace tovk
