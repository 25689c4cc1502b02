/* The family of a color space, and how many components a color has in each family. */
#pragma once

#include <cstdint>

#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {

/* Returns the name that a color space is, or that its array begins with; BXAtomNull for any other object. */
inline BXAtom colorSpaceFamily(KelObj space) {
  const KelObj name = isArray(space) ? KelArrayGet(space, 0) : space;
  return isName(name) ? KelNameValue(name) : BXAtomNull;
}

/* Returns the number of components that every color space of the family has. Returns 0 if it depends on the
 * space (ICCBased, DeviceN, Pattern), and for a name that is no family. */
constexpr int32_t componentsOfFamily(BXAtom family) {
  switch (family) {
    case atoms::DeviceGray:
    case atoms::CalGray:
    case atoms::Indexed:
    case atoms::Separation: return 1;
    case atoms::DeviceRGB:
    case atoms::CalRGB:
    case atoms::Lab: return 3;
    case atoms::DeviceCMYK: return 4;
    default: return 0;
  }
}

}  // namespace tovk
