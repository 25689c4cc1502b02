/* The Differences array of an encoding dictionary. */
#pragma once

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

struct EncodingDifference {
  uint8_t code;
  BXAtom name;
};

/* Returns the entries in array order. Names of codes outside 0 to 255 are skipped, as are elements that are
 * neither numbers nor names. A leading name gets code 1. Empty if `differences` is not an array. A valid
 * array needs at most 512 elements; those beyond limits::encodingDifferences are ignored. */
Vector<EncodingDifference> readDifferences(KelObj differences);

}  // namespace tovk
