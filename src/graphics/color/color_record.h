/* The fill color or the stroke color of a graphics state. */
#pragma once

#include <algorithm>

#include "graphics/color/color_space.h"

namespace tovk {

class MadePattern;

struct IEColorRec {
  Resource<ColorSpace> space;
  ColorComponents components = {}; /* for a Pattern space: the components in its underlying space */
  Resource<MadePattern> pattern;   /* empty until a Pattern space has been given one */
  bool overprint = false;
  float alpha = 1;
};

/* Whether the two colors paint identically: same space, components, pattern, overprint and alpha. */
inline bool ColorsEqual(const IEColorRec& a, const IEColorRec& b) {
  if (a.space != b.space || a.pattern != b.pattern || a.overprint != b.overprint || a.alpha != b.alpha)
    return false;
  /* With a pattern, all components are compared, since an uncolored pattern takes its color from them. */
  const int count = a.pattern ? qel::mostComponents : a.space ? a.space->components() : 0;
  return std::equal(a.components.begin(), a.components.begin() + count, b.components.begin());
}

}  // namespace tovk
