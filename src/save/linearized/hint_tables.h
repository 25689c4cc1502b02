/* Makes the data of the hint stream, which hints.h reads. */
#pragma once

#include "save/linearized/ordering.h"

namespace tovk {

/* The file offset and the length in bytes of each object, by its number in the new file. Offsets are
 * counted as if there were no hint stream. */
struct LinPositions {
  Vector<uint32_t> offsets;
  Vector<uint32_t> lengths;
};

struct LinHintData {
  Vector<uint8_t> bytes;
  String keys; /* entries for the hint stream's dictionary: the offset of each table in `bytes` */
};

LinHintData KelLinBuildHintStream(const LinOrdering& ordering, const LinPositions& positions);

}  // namespace tovk
