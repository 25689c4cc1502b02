/* The default CMYK profile. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

/* Computed from a model of offset printing on coated paper. For Use::sourceOnly, most of the table
 * from colors to inks is left blank, which saves most of the time. */
ProfileRef makePressProfile(Profile::Use use);

}  // namespace tovk::color
