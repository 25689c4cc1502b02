/* The Differences array of an encoding dictionary. */
#pragma once

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

struct EncodingDifference {
  uint8_t code;
  BXAtom name;
};

/* The entries in the order of the array, up to the first that makes no sense: a code outside 0 to 255, or
 * something that is no name. An array that starts with a name gives it code 1. Empty for any other object. */
Vector<EncodingDifference> readDifferences(KelObj differences);

}  // namespace tovk
