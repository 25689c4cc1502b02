/* Builds table-based ICC profiles by sampling a callback on a grid. */
#pragma once

#include <functional>

#include "platform/color/profile.h"

namespace tovk::color {

struct Lab {
  double L, a, b;
};

/* Callbacks between Lab and device components, which are normalized to 0..1. Only output profiles need
 * both. */
using ToLab = std::function<Lab(const double* parts)>;
using FromLab = std::function<void(const Lab& color, double* parts)>;

ProfileRef makeTableProfile(Space space, const char* description, const ToLab& toLab,
                            const FromLab& fromLab = {});

}  // namespace tovk::color
