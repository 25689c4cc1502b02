/* Profiles given by a procedure instead of curves: it is asked for a grid of colors, and what lies between
 * them is interpolated. */
#pragma once

#include <functional>

#include "platform/color/profile.h"

namespace tovk::color {

struct Lab {
  double L, a, b;
};

/* A part of each component's range, 0 to 1, and the color that it stands for; and for output the way back.
 */
using ToLab = std::function<Lab(const double* parts)>;
using FromLab = std::function<void(const Lab& color, double* parts)>;

ProfileRef makeTableProfile(Space space, const char* description, const ToLab& toLab,
                            const FromLab& fromLab = {});

}  // namespace tovk::color
