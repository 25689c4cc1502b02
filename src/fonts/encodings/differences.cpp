#include "fonts/encodings/differences.h"

#include "objects/type_tests.h"

namespace tovk {

Vector<EncodingDifference> readDifferences(KelObj differences) {
  Vector<EncodingDifference> entries;
  int64_t code = 1;
  for (KelObj element : elementsOf(differences)) {
    if (isInteger(element)) {
      code = KelInteger64Value(element);
      continue;
    }
    if (code < 0 || code > UINT8_MAX || !isName(element)) break;
    entries.push_back({static_cast<uint8_t>(code++), KelNameValue(element)});
  }
  return entries;
}

}  // namespace tovk
