/* Entries that hold one value or an array of values: K, A and C, and each class of a class map. */
#pragma once

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

/* Raises the error that storing `value` in `holder` would raise, without changing anything. */
void requireStorable(KelObj holder, KelObj value);

/* Returns a copy of the keys, so that the dictionary may change during iteration. */
Vector<BXAtom> keysOf(KelObj dict);

/* Returns an array's length, 1 for any other value, and 0 for a missing entry. */
int32_t PDSDictCountValues(KelObj dict, BXAtom key);
KelObj PDSDictGetNthValue(KelObj dict, BXAtom key, int32_t index); /* the null object out of range */
int32_t PDSDictFindValue(KelObj dict, BXAtom key, KelObj value);   /* -1 when it is not there */

/* Wraps the entry's value in an array, unless it is an array already, and returns the array. */
KelObj PDSDictMakeArray(KelObj dict, BXAtom key);
/* Removes an empty array, and replaces an array of one by its element. */
void PDSDictCollapseArray(KelObj dict, BXAtom key);

/* Inserts after index `insertAfter`; an index past the end appends. A first value is stored without an
 * array. */
void PDSDictInsertValue(KelObj dict, BXAtom key, KelObj value, int32_t insertAfter);
/* These two replace and remove the value at `index`, which must be in range. */
void PDSDictPutNthValue(KelObj dict, BXAtom key, int32_t index, KelObj value);
void PDSDictRemoveNthValue(KelObj dict, BXAtom key, int32_t index); /* also collapses the array */

}  // namespace tovk
