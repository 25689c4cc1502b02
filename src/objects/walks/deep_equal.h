/* Equality of objects by content, whichever documents they are in. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Follows references, and compares streams by dictionary and decoded data. An integer never equals a real,
 * and data that cannot be decoded equals only the same bytes. Each pair of objects is visited once, so loops
 * end. */
bool PDEKelDeepEqual(KelObj a, KelObj b);

/* Whether two streams hold the same bytes, deciphered but not decoded. */
bool sameEncodedData(KelObj a, KelObj b);

}  // namespace tovk
