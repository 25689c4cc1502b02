/* Makes the data of the hint stream, which hints.h reads. */
#pragma once

#include "save/linearized/ordering.h"

namespace tovk {

/* Object offsets by number in the file, counted as if there were no hint stream. */
struct LinPositions {
  Vector<uint32_t> offsets;
  Vector<uint32_t> lengths;
};

struct LinHintData {
  Vector<uint8_t> bytes;
  String keys; /* entries for the stream's dictionary: the offset of each table */
};

LinHintData LinHintTables(const LinOrdering& ordering, const LinPositions& positions);

}  // namespace tovk
