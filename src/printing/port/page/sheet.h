/* Computes the position of the paper relative to a page, for watermarks with a fixed position on the
 * paper. */
#pragma once

#include "platform/graphics/geometry.h"
#include "tovk/pd/print_params.h"

namespace tovk {

struct PlacementRequest {
  graphics::Point available; /* width and height of the area that the page is fitted into */
  graphics::Point paper;
  graphics::Rect page;
  bool shrink = false, expand = false, autoRotate = false, center = false;
  int rotation = 0;  /* the page's rotation in degrees: 0, 90, 180 or 270 */
  double factor = 1; /* page units per paper unit; 0 counts as 1 */
};

struct Sheet {
  graphics::Matrix toPage;
  uint32_t width = 0, height = 0; /* the paper's size in whole points, along the page's x and y axes */
};

Sheet ComputePagePlacement(const PlacementRequest& request);
/* Places the page on the device's medium, or on its own media box if the job has no medium. */
Sheet ComputePrintPageMatrix(PDPage page, const PrintParamsRec& params);

}  // namespace tovk
