/* The default CMYK profile. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

/* Computed from a model of offset printing on coated paper. */
ProfileRef makePressProfile();

}  // namespace tovk::color
