/* The color spaces of printers. */
#pragma once

#include "graphics/color/profiles.h"

namespace tovk {

/* Makes DeviceGray, DeviceRGB or DeviceCMYK. Never returns null: raises if the graphics layer fails.
 * `flags` are qel::ColorSpace::Flags. */
inline CQELColorSpace newDeviceSpace(qel::ColorSpace::Family family, uint32_t flags = 0) {
  CQELColorSpace space = QELNewBaseColorSpace(family, flags);
  require(static_cast<bool>(space), err::outOfMemory);
  return space;
}

/* Makes sRGB, or gray with the curve of sRGB. CMYK colors converted to such a space look as they would on a
 * press. The formulas that convert them to a device space make them garish. */
inline CQELColorSpace newStandardSpace(qel::ColorSpace::Family family) {
  const bool isGray = family == qel::ColorSpace::gray;
  const CQELColorSpace space =
      MakeWorkingSpaceFromUMVProfile(profileFromCode(fourCharacters(isGray ? "sGra" : "sRGB")));
  return space ? space : newDeviceSpace(family);
}

}  // namespace tovk
