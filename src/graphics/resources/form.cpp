#include "graphics/resources/form.h"

#include "objects/accessors.h"
#include "objects/type_tests.h"

namespace tovk {

graphics::Matrix matrixEntry(KelObj dict, BXAtom key) {
  const KelObj array = entryOf(dict, key);
  if (isNull(array)) return {};
  float m[6];
  KelArrayGetFloatsExact(6, m, array);
  return {m[0], m[1], m[2], m[3], m[4], m[5]};
}

graphics::Rect rectEntry(KelObj dict, BXAtom key) {
  float r[4];
  KelArrayGetFloatsExact(4, r, entryOf(dict, key));
  return graphics::Rect{r[0], r[1], r[2], r[3]}.normalised();
}

}  // namespace tovk
