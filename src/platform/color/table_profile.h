/* Builds table-based ICC profiles by sampling a callback on a grid. */
#pragma once

#include <functional>

#include "platform/color/profile.h"

namespace tovk::color {

struct Lab {
  double L, a, b;
};

/* Callbacks that convert device components (0 to 1) to Lab and back. FromLab is needed only for a profile
 * that is to be the destination of a transform. */
using ToLab = std::function<Lab(const double* parts)>;
using FromLab = std::function<void(const Lab& color, double* parts)>;

ProfileRef makeTableProfile(Space space, const char* description, const ToLab& toLab,
                            const FromLab& fromLab = {});

}  // namespace tovk::color
