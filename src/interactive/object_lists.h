/* The arrays in which pages list their annotations, and the catalog its threads. */
#pragma once

#include "interactive/entries.h"

namespace tovk {

/* Inserts `value` into the array under `key`: after the index `addAfter`, or at kPDBeforeFirst or
 * kPDAfterLast. A missing array is made, but not if `value` is refused. */
void insertIntoArray(KelObj dict, BXAtom key, int32_t addAfter, KelObj value);

/* Whether `obj` is a page, a page tree node or the catalog. A damaged file may list one in place of an
 * annotation, a bookmark, a thread or a layer; it must not be destroyed like those. */
bool isPageOrCatalog(KelObj obj);

}  // namespace tovk
