/* Where the sheet of paper lies on a page, for watermarks that have a fixed place on the sheet. */
#pragma once

#include "platform/graphics/geometry.h"
#include "tovk/pd/print_params.h"

namespace tovk {

struct PlacementRequest {
  graphics::Point available; /* the size that a page is fitted into */
  graphics::Point paper;
  graphics::Rect page;
  bool shrink = false, expand = false, autoRotate = false, center = false;
  int rotation = 0;  /* of the page: 0, 90, 180 or 270 */
  double factor = 1; /* units of the page to one of the paper; 0 counts as 1 */
};

struct Sheet {
  graphics::Matrix toPage;
  uint32_t width = 0, height = 0; /* in whole points, along the axes of the page */
};

Sheet ComputePagePlacement(const PlacementRequest& request);
/* On the device's medium, or without one on the page's media box. */
Sheet ComputePrintPageMatrix(PDPage page, const PrintParamsRec& params);

}  // namespace tovk
