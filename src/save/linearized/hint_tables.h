/* Makes the data of the hint stream, which hints.h reads. */
#pragma once

#include "save/linearized/ordering.h"

namespace tovk {

/* Where the objects are, by their numbers in the file, as if there were no hint stream before them. */
struct LinPositions {
  Vector<uint32_t> offsets;
  Vector<uint32_t> lengths;
};

struct LinHintData {
  Vector<uint8_t> bytes;
  String keys; /* of the stream's dictionary: where each table begins */
};

LinHintData LinHintTables(const LinOrdering& ordering, const LinPositions& positions);

}  // namespace tovk
