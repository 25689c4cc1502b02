/* The fields that inserted pages bring: their widgets, and the fields above those. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* The widgets of `count` pages from `first` on. Direct ones are made indirect. */
Vector<KelObj> widgetsOnPages(PDDoc doc, int32_t first, int32_t count);

/* Makes trees of the widgets and their ancestors, whatever the file says: Parent is cut where it loops, and
 * Kids lists exactly what has the field as its Parent. Returns the top-level fields. */
Vector<KelObj> makeFieldTrees(const Vector<KelObj>& widgets);

}  // namespace tovk
