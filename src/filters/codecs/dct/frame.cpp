#include "filters/codecs/dct/frame.h"

#include <algorithm>

namespace tovk {

void DCTFrame::layOut() {
  require(!components.empty() && components.size() <= 4, DCTError::badSegment);
  require(width > 0 && height > 0, DCTError::badSegment);
  /* An image with a single component has no subsampling, whatever its sampling factors say. */
  if (components.size() == 1) components[0].h = components[0].v = 1;
  for (const DCTComponent& component : components) {
    require(component.h >= 1 && component.h <= 4 && component.v >= 1 && component.v <= 4,
            DCTError::badSegment);
    hMost = std::max(hMost, component.h);
    vMost = std::max(vMost, component.v);
  }
  auto divide = [](uint32_t a, uint32_t b) { return (a + b - 1) / b; };
  unitsWide = divide(width, 8u * hMost);
  unitsHigh = divide(height, 8u * vMost);
  for (DCTComponent& component : components) {
    component.width = divide(width * component.h, hMost);
    component.height = divide(height * component.v, vMost);
    component.blocksWide = unitsWide * component.h;
    component.blocksHigh = unitsHigh * component.v;
  }
}

}  // namespace tovk
