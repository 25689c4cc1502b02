/* In old files, Type 3 glyphs and annotation appearances without Resources use those of the page, and viewers
 * look there too for a name that a form's own Resources lack. Writing a page renames its resources, so these
 * borrowers must first get Resources of their own. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* Returns a new dictionary of `target` with the entries of `pageResources` that the glyph procedures use. */
KelObj resourcesOfGlyphs(KelObj charProcs, KelObj pageResources, KelDoc target);

/* For a stream that has Resources: adds the entries of `others` that they lack, and that the stream or a form
 * inside it names. */
void addMissingResources(KelObj stream, KelObj others);

/* Gives the page's present resources to each appearance stream of its annotations that has no
 * Resources and uses a name from them. An appearance with Resources gets the entries that it, and the forms
 * inside it, take from the page. `page` is a page dictionary. */
void giveResourcesToAppearances(KelObj page);

}  // namespace tovk
