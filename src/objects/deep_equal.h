/* Equality of objects by what they hold, whichever documents they are in. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* Follows references, and compares streams by dictionary and decoded data. An integer never equals a real,
 * and a stream whose data is damaged equals only itself. Each pair of objects is visited once, so loops end.
 */
bool KelObjDeepEqual(KelObj a, KelObj b);

}  // namespace tovk
