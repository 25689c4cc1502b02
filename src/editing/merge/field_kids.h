/* A copied widget brings the fields above it, but not their other kids: those may hold the values of pages
 * that stay behind. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Whether the field is a check box or a set of radio buttons whose Opt has an export value for each kid. */
bool hasExportValuesByKid(KelObj field);

/* Takes the kids that were not copied out of the Kids of copied fields, with their export values. Call it
 * after the references are resolved. */
void dropMissingKids(const PDMergeCtx& context);

}  // namespace tovk
