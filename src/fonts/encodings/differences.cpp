/*
 * Reads a Differences array, in which a number sets the code for the next name and each further
 * name takes the code after it: 65 /A /B gives A at 65 and B at 66.
 */
#include "fonts/encodings/differences.h"

#include <algorithm>

#include "objects/type_tests.h"
#include "support/checked.h"
#include "support/limits.h"

namespace tovk {

Vector<EncodingDifference> readDifferences(KelObj differences) {
  Vector<EncodingDifference> entries;
  int64_t code = 1;
  const int32_t length = std::min(lengthOf(differences), limits::encodingDifferences);
  for (int32_t i = 0; i < length; ++i) {
    const KelObj element = KelArrayGet(differences, i);
    // Saturation keeps a huge number out of range.
    if (const std::optional<double> number = asNumber(element)) code = saturate<int32_t>(*number);
    if (!isName(element)) continue;
    if (code >= 0 && code <= UINT8_MAX)
      entries.push_back({static_cast<uint8_t>(code), KelNameValue(element)});
    ++code;
  }
  return entries;
}

}  // namespace tovk
