/* Finds the form fields that come with inserted pages: the pages' widgets and their ancestor fields. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* Returns the widgets of `count` pages starting at `first`. Direct widgets are made indirect. */
Vector<KelObj> widgetsOnPages(PDDoc doc, int32_t first, int32_t count);

/* Repairs the widgets and their ancestors into proper trees: removes Parent entries that loop, and keeps
 * in each Kids array only fields with that Parent. Returns the top-level fields. */
Vector<KelObj> makeFieldTrees(const Vector<KelObj>& widgets);

}  // namespace tovk
