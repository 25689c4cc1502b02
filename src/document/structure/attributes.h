/* The A and C entries of an element: attribute objects and class names, each with a revision number. */
#pragma once

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

struct RevisedValue {
  KelObj value;
  int32_t revision;
};

/* Returns the values of A (dictionaries and streams) or of C (names). An entry that is not an array is
 * returned as the only value, whatever its type. */
Vector<RevisedValue> revisedValuesOf(KelObj element, BXAtom key);

}  // namespace tovk
