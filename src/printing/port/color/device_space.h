/* Device color spaces for printing. */
#pragma once

#include "frame/bindings/qel.h"

namespace tovk {

/* Makes DeviceGray, DeviceRGB or DeviceCMYK. Never returns null: raises if the graphics layer fails.
 * `flags` are qel::ColorSpace::Flags. */
inline CQELColorSpace newDeviceSpace(qel::ColorSpace::Family family, uint32_t flags = 0) {
  CQELColorSpace space = QELNewBaseColorSpace(family, flags);
  require(static_cast<bool>(space), err::outOfMemory);
  return space;
}

}  // namespace tovk
