/* The Differences array of an encoding dictionary. */
#pragma once

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

struct EncodingDifference {
  uint8_t code;
  BXAtom name;
};

/* Returns the entries in array order, stopping at the first invalid one: a code outside 0 to 255, or an
 * element that is neither integer nor name. A leading name gets code 1. Empty if `differences` is not an
 * array. A valid array needs at most 512 elements; those beyond limits::encodingDifferences are ignored. */
Vector<EncodingDifference> readDifferences(KelObj differences);

}  // namespace tovk
