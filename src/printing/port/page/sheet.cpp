/*
 * Works out the matrix from paper coordinates to page coordinates, together with the paper's size.
 * ComputePrintPageMatrix turns the job's parameters, the page's boxes and the medium into a
 * PlacementRequest, and ComputePagePlacement solves that for scale, offset and quarter turn. For
 * tiled output, the tile's shift is then put in front of the matrix.
 */
#include "printing/port/page/sheet.h"

#include "graphics/interpreter/bounds.h"
#include "printing/job/placement.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Point;

Point exchanged(Point size, bool exchange) { return exchange ? Point{size.y, size.x} : size; }

Point sizeOf(int64_t width, int64_t height) {
  return {static_cast<double>(width), static_cast<double>(height)};
}

uint32_t wholePoints(double length) {
  // A negative length must become 0 before the cast, or it would wrap to a huge unsigned size.
  return static_cast<uint32_t>(std::max(graphics::pixelBelow(length), 0));
}

}  // namespace

Sheet ComputePagePlacement(const PlacementRequest& request) {
  const graphics::Rect& box = request.page;
  const bool rotated = request.rotation % 180 != 0;
  const Point page = exchanged({box.width(), box.height()}, rotated);
  const Point extent = request.shrink || request.expand ? request.available : request.paper;
  // A square counts as upright, so a square page on landscape paper is turned too.
  const bool swapped = request.autoRotate && (page.y >= page.x) != (extent.y >= extent.x);
  const Point paper = exchanged(extent, swapped);

  double factor = request.factor > 0 ? request.factor : 1;
  const double fit = std::max(page.y / paper.y, page.x / paper.x);
  // With a page of 1200 by 1600 on paper of 600 by 800, `fit` is 2, so shrinking raises a factor
  // of 1 to 2. An infinite ratio, from paper of size 0, is ignored.
  if (std::isfinite(fit) && (fit > factor ? request.shrink : request.expand)) factor = fit;

  const Point spare = page - paper * factor;
  Point offset = swapped ? Point{spare.x, 0} : Point{0, spare.y};
  if (request.center || request.shrink) offset = spare * 0.5;
  // Rotation and turn each exchange the axes, so together they cancel out. If y0 is 10 and the
  // height 100, the -10 in x leaves `turn` as y = 110, the top of the box.
  offset = exchanged(offset, rotated != swapped) + (swapped ? Point{-box.y0, box.x0} : Point{box.x0, box.y0});

  const Matrix turn = swapped ? Matrix{0, -1, 1, 0, 0, box.height()} : Matrix{};
  const Point size = exchanged(extent, rotated);
  return {Matrix{factor, 0, 0, factor, offset.x, offset.y} * turn, wholePoints(size.x), wholePoints(size.y)};
}

Sheet ComputePrintPageMatrix(PDPage page, const PrintParamsRec& params) {
  BXFixedRect mediaBox, cropBox;
  PDPageGetMediaBox(page, &mediaBox);
  PDPageGetCropBox(page, &cropBox);
  PlacementRequest request = {.page = toRect(params.pageArea ? *params.pageArea : cropBox).normalised()};
  request.shrink = params.shrinkToFit;
  request.expand = params.expandToFit;
  request.autoRotate = request.center = params.rotateAndCenter;
  request.rotation = pageRotation(page);
  request.factor = 100 / params.scale;
  request.available = request.paper =
      sizeOf(wholePoints(toRect(mediaBox).width()), wholePoints(toRect(mediaBox).height()));

  Point shift;
  if (const DeviceMediaRec* media = params.deviceMedia;
      media && media->imageableWidth && media->imageableHeight) {
    request.available = sizeOf(media->imageableWidth, media->imageableHeight);
    request.paper = sizeOf(media->mediaWidth, media->mediaHeight);
    if (int64_t{media->tileColumns} * media->tileRows > 1) {
      request.center = false;
      request.autoRotate = true;
      request.paper = request.available;
      const Point offset = tileOffsetOf(*media);
      shift = {-offset.x, offset.y};
    }
  }
  Sheet sheet = ComputePagePlacement(request);
  // The shift acts first, so it is in paper units and gets scaled and turned with the rest.
  sheet.toPage = Matrix{1, 0, 0, 1, shift.x, shift.y} * sheet.toPage;
  return sheet;
}

}  // namespace tovk
