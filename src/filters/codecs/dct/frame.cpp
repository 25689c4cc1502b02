#include "filters/codecs/dct/frame.h"

#include <algorithm>

namespace tovk {

/* Counts the MCUs of the frame, and the samples and blocks of each component. */
static void DCTComputeMcuGeometry(DCTFrame& frame) {
  auto divideUp = [](uint32_t a, uint32_t b) { return (a + b - 1) / b; };
  frame.unitsWide = divideUp(frame.width, 8u * frame.hMax);
  frame.unitsHigh = divideUp(frame.height, 8u * frame.vMax);
  for (DCTComponent& component : frame.components) {
    component.width = divideUp(frame.width * component.h, frame.hMax);
    component.height = divideUp(frame.height * component.v, frame.vMax);
    component.blocksWide = frame.unitsWide * component.h;
    component.blocksHigh = frame.unitsHigh * component.v;
  }
}

void DCTSetupFrameGeometry(DCTFrame& frame) {
  Vector<DCTComponent>& components = frame.components;
  require(!components.empty() && components.size() <= 4, DCTError::badSegment);
  require(frame.width > 0 && frame.height > 0, DCTError::badSegment);
  /* An image with a single component has no subsampling, whatever its sampling factors say. */
  if (components.size() == 1) components[0].h = components[0].v = 1;
  for (const DCTComponent& component : components) {
    require(component.h >= 1 && component.h <= 4 && component.v >= 1 && component.v <= 4,
            DCTError::badSegment);
    frame.hMax = std::max(frame.hMax, component.h);
    frame.vMax = std::max(frame.vMax, component.v);
  }
  DCTComputeMcuGeometry(frame);
}

}  // namespace tovk
