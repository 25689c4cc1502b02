/* The readers that ColorSpaceResCreate calls in other files. Each takes the color space's array. */
#pragma once

#include "graphics/color/color_space.h"

namespace tovk {

/* Defined in cie_spaces.cpp. */
Resource<ColorSpace> readCalGray(KelObj array);
Resource<ColorSpace> readCalRGB(KelObj array);
Resource<ColorSpace> readLab(KelObj array);
Resource<ColorSpace> readICCBased(KelObj arrayOrStream);

/* Defined in ink_spaces.cpp. */
Resource<ColorSpace> readSeparation(KelObj array);
Resource<ColorSpace> readDeviceN(KelObj array);
/* Whether a DeviceN space has a colorant other than None. */
bool DeviceNHasRealColorant(const ColorSpace& deviceN);

}  // namespace tovk
