/* The fields that inserted pages bring. A copied widget brings its ancestors, and they all their kids. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* The widgets of `count` pages from `first` on. Direct ones are made indirect. */
Vector<KelObj> widgetsOnPages(PDDoc doc, int32_t first, int32_t count);

/* Leaves in Kids exactly what leads to these widgets, cuts loops of Parent, and returns the top-level fields.
 */
Vector<KelObj> pruneToWidgets(const Vector<KelObj>& widgets);

}  // namespace tovk
