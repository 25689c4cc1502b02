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

/* Makes a standard space (standardSpace), or a device space without a color engine. */
inline CQELColorSpace newStandardSpace(qel::ColorSpace::Family family) {
  const CQELColorSpace space = standardSpace(family);
  return space ? space : newDeviceSpace(family);
}

}  // namespace tovk
