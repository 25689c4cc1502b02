/* The annotations of deleted pages. Fields of the form and notes of other pages may refer to them, and would keep
 * their texts in the saved file. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Destroys the annotations, apart from links and from what a remaining page lists too, and takes their fields out
 * of the form. `annots` were those of pages that are already deleted. */
void destroyDeletedAnnots(PDDoc doc, Vector<KelObj> annots);

/* Whether the field is a check box or a set of radio buttons whose Opt has an export value for each kid. */
bool hasExportValuesByKid(KelObj field);

}  // namespace tovk
