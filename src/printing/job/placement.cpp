#include "printing/job/placement.h"

#include "document/pages/page.h"
#include "graphics/interpreter/bounds.h"
#include "printing/job/params.h"
#include "support/geometry/fixed.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Point;
using graphics::Rect;

enum Fit { keepSize = 0, shrinkOrExpand = 1, shrinkOnly = 2 };

/* The operands of the procset's page placement procedure `ASR`, and what is written around it. */
struct Placement {
  double scale = 100; /* percent; `device` is in units of this scale */
  Rect device;        /* the area to place the page in; all 0 means the printer's clipping path */
  Rect page;
  Fit fit = keepSize;
  int angle = 0;
  bool autoRotate = false, center = false, mirrorH = false, mirrorV = false;
  Point shift; /* moves the page after it is placed, in the page's own directions */
};

Rect scaled(const Rect& box, double factor) {
  return {box.x0 * factor, box.y0 * factor, box.x1 * factor, box.y1 * factor};
}

Rect inPoints(const BXFixedRect& box, PDPage page) {
  return scaled(toRect(box), PDPageGetUserUnitSize(page));
}

/* Returns a rectangle at the origin with the given size. Width and height are swapped if the page is
 * rotated by 90 or 270 degrees. */
Rect uprightSheet(double width, double height, PDPage page) {
  return pageRotation(page) % 180 == 0 ? Rect{0, 0, width, height} : Rect{0, 0, height, width};
}

Rect uprightSheet(const Rect& box, PDPage page) { return uprightSheet(box.width(), box.height(), page); }

Rect ownMediaBox(PDPage page) {
  BXFixedRect box;
  PDPageGetMediaBox(page, &box);
  return inPoints(box, page);
}

Rect imageableArea(const DeviceMediaRec& media) {
  const double left = media.imageableLeft, bottom = media.imageableTop;
  return {left, bottom, left + media.imageableWidth, bottom + media.imageableHeight};
}

/* Returns the area of the medium, in points, that a page is fitted into. With `fitToImageable` this is the
 * imageable area. Otherwise the area is centered on the medium: of two opposite margins, the smaller is
 * used on both sides. */
Rect fittingArea(const PrintParamsRec& params) {
  const DeviceMediaRec& media = *params.deviceMedia;
  const Rect area = imageableArea(media);
  if (params.fitToImageable) return area;
  const double x = std::min(area.x0, media.mediaWidth - area.x1);
  const double y = std::min(area.y0, media.mediaHeight - area.y1);
  return {x, y, media.mediaWidth - x, media.mediaHeight - y};
}

Rect wholeMedium(const DeviceMediaRec& media) {
  return {0, 0, static_cast<double>(media.mediaWidth), static_cast<double>(media.mediaHeight)};
}

bool hasMedium(const PrintParamsRec& params) {
  return params.deviceMedia && params.deviceMedia->mediaWidth && params.deviceMedia->mediaHeight;
}

/* Whether the job's comments or its request for a medium give each page a sheet of the page's own size. */
bool hasOwnSheet(const PrintParamsRec& params) {
  return !params.tileMode && (params.setPageSize || (params.emitDSC && !params.epsMode));
}

/* Returns the sheet that a page is printed on, with its lower left corner at the origin. `given` is the
 * sheet, if the caller knows it. */
Rect sheetArea(PDPage page, PrintClientRec& client, const std::optional<Rect>& given) {
  const PrintParamsRec& params = *client.params;
  if (given && !params.tileMode) return *given;
  if (hasMedium(params) && !hasOwnSheet(params)) return wholeMedium(*params.deviceMedia);
  return uprightSheet(PSPageMediaBox(page, client), page);
}

/* Returns the target area for `ASR`, in points. */
Rect deviceArea(PDPage page, PrintClientRec& client, const std::optional<Rect>& given) {
  constexpr double inset = 0.25;
  const PrintParamsRec& params = *client.params;
  const bool knowsSheet = (given && !params.tileMode) || (params.emitDSC && !params.epsMode);
  if (!knowsSheet && (hasOwnSheet(params) || !hasMedium(params))) return {};
  if (knowsSheet || !params.shrinkToFit) return sheetArea(page, client, given);
  const Rect area = fittingArea(params);
  const double edge = inset * params.scale / 100;
  return {area.x0 + edge, area.y0 + edge, area.x1 - edge, area.y1 - edge};
}

Placement pagePlacement(PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  const PrintParamsRec& params = *client.params;
  BXFixedRect cropBox;
  PDPageGetCropBox(page, &cropBox);
  Placement placement = {.scale = params.scale};
  placement.page = params.pageArea ? toRect(*params.pageArea) : inPoints(cropBox, page);
  placement.device = scaled(deviceArea(page, client, sheet), 100 / params.scale);
  if (params.shrinkToFit) placement.fit = params.expandToFit ? shrinkOrExpand : shrinkOnly;
  placement.angle = (360 - pageRotation(page)) % 360;
  placement.autoRotate = params.rotateAndCenter || params.autoRotate;
  placement.center = params.rotateAndCenter || params.center || params.pageArea || params.shrinkToFit;
  placement.mirrorH = params.mirrorMode == kPDMirrorHorizontal || params.mirrorMode == kPDMirrorBoth;
  placement.mirrorV = params.mirrorMode == kPDMirrorVertical || params.mirrorMode == kPDMirrorBoth;
  if (params.setPageSize && !params.tileMode && !placement.autoRotate && !placement.center)
    placement.page = PSPageMediaBox(page, client);
  return placement;
}

/* Returns the placement of one tile of a page. Tiles are never scaled. */
Placement tilePlacement(PDPage page, const PrintParamsRec& params) {
  const DeviceMediaRec& media = *params.deviceMedia;
  const int angle = ((360 - media.tileRotation) % 360 + 360) % 360;
  const Rect area = imageableArea(media);
  const double x = area.x0 + tileOffsetOf(media).x;
  const double y = area.y1 - media.mediaHeight - tileOffsetOf(media).y;
  const Point turned[] = {{x, y}, {y, -x}, {-x, -y}, {-y, x}};
  return {.device = wholeMedium(media),
          .page = params.pageArea ? toRect(*params.pageArea) : pageClipBox(page),
          .angle = angle,
          .shift = turned[angle % 90 == 0 ? angle / 90 : 0]};
}

Placement placementOf(PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  return PSPageNeedsTiling(*client.params, page) ? tilePlacement(page, *client.params)
                                                 : pagePlacement(page, client, sheet);
}

void PSEmitASR(PSOutput& out, const Placement& p) {
  if (p.scale != 100) out.printText("%F %F scale\n", p.scale / 100, p.scale / 100);
  out.printText("%F %F %F %F %F %F %F %F %d %d %s %s %s %s PDF begin PDFVars begin ASR end end\n",
                p.device.x0, p.device.y0, p.device.x1, p.device.y1, p.page.x0, p.page.y0, p.page.x1,
                p.page.y1, static_cast<int>(p.fit), p.angle, PSBoolean(p.autoRotate), PSBoolean(p.center),
                PSBoolean(p.mirrorH), PSBoolean(p.mirrorV));
  if (!(p.shift == Point{})) out.printText("%F %F translate\n", p.shift.x, p.shift.y);
}

/* Returns the matrix from the page to the medium that `PSEmitASR` makes the printer use, but without the
 * mirroring. `device` must not be empty. */
Matrix ComputePagePlacement(const Placement& p) {
  const auto turned = [](Point size) { return Point{size.y, size.x}; };
  const Point device = {p.device.width(), p.device.height()};
  Point page = {p.page.width(), p.page.height()};
  if (p.angle % 180 != 0) page = turned(page);
  if (!(device.x > 0 && device.y > 0 && page.x > 0 && page.y > 0)) return {};
  int angle = p.angle;
  if (p.autoRotate && (device.x - device.y) * (page.x - page.y) < 0) {
    angle += 90;
    page = turned(page);
  }
  double factor = p.fit == keepSize ? 1 : std::min(device.x / page.x, device.y / page.y);
  if (p.fit == shrinkOnly) factor = std::min(factor, 1.0);

  const Point spare = device - page * factor;
  const Point middle = {(p.device.x0 + p.device.x1) / 2, (p.device.y0 + p.device.y1) / 2};
  const Point target = p.center ? middle : middle + Point{-spare.x / 2, spare.y / 2};
  constexpr Matrix turns[] = {{1, 0, 0, 1}, {0, 1, -1, 0}, {-1, 0, 0, -1}, {0, -1, 1, 0}};
  const double scale = p.scale / 100;
  return Matrix{
             1, 0, 0, 1, p.shift.x - (p.page.x0 + p.page.x1) / 2, p.shift.y - (p.page.y0 + p.page.y1) / 2} *
         turns[angle / 90 % 4] * Matrix{factor, 0, 0, factor, target.x, target.y} *
         Matrix{scale, 0, 0, scale, 0, 0};
}

}  // namespace

int pageRotation(PDPage page) {
  const int degrees = (PDPageGetRotate(page) % 360 + 360) % 360;
  return degrees % 90 == 0 ? degrees : 0;
}

Rect boxInPoints(PDPage page, BXAtom name) {
  BXFixedRect box;
  PDPageGetBox(page, name, &box);
  return inPoints(box, page);
}

Rect pageClipBox(PDPage page) {
  constexpr int32_t clippingArea = 1;
  BXFixedRect box;
  PDPageGetViewBox(page, clippingArea, &box);
  return inPoints(box, page);
}

std::optional<Matrix> PSPageRotationMatrix(PDPage page) {
  const Rect box = pageClipBox(page);
  switch (pageRotation(page)) {
    case 90: return Matrix{0, -1, 1, 0, box.x0 - box.y0, box.x1 + box.y0};
    case 180: return Matrix{-1, 0, 0, -1, box.x0 + box.x1, box.y1 + box.y0};
    case 270: return Matrix{0, 1, -1, 0, box.x0 + box.y1, box.y0 - box.x0};
    default: return std::nullopt;
  }
}

Rect pageBoundingBox(PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  const PrintParamsRec& params = *client.params;
  if (PrintParamsHasBoundingBox(params)) return toRect(params.boundingBox);
  if (params.tileMode) return imageableArea(*params.deviceMedia);
  if (!params.epsMode && !params.usePageMatrix) return sheetArea(page, client, sheet);
  return PSPageRotationMatrix(page).value_or(Matrix{}).map(pageClipBox(page));
}

Rect movedIntoFirstQuadrant(Rect box) {
  return Matrix{1, 0, 0, 1, std::max(-box.x0, 0.0), std::max(-box.y0, 0.0)}.map(box);
}

Rect PSPageMediaBox(PDPage page, PrintClientRec& client) {
  if (!client.mediaSizeProc) return ownMediaBox(page);
  BXFixed width = 0, height = 0;
  client.mediaSizeProc(&client, &height, &width);
  return {0, 0, BXFixedToDouble(width), BXFixedToDouble(height)};
}

void PSSelectMedia(PSOutput& out, PDPage page, PrintClientRec& client) {
  PrintParamsRec& params = *client.params;
  if (params.epsMode || !params.setPageSize || params.psLevel < 2) return;
  Rect sheet;
  if (params.emitDSC && !client.pageSetupProc) {
    sheet =
        params.tileMode ? wholeMedium(*params.deviceMedia) : uprightSheet(PSPageMediaBox(page, client), page);
  } else {
    if (params.tileMode) return;
    sheet = uprightSheet(ownMediaBox(page), page);
    params.mediaWidth = graphics::pixelBelow(sheet.width());
    params.mediaHeight = graphics::pixelBelow(sheet.height());
    out.print(
        "mark {currentpagedevice /DeferredMediaSelection get\n"
        "{<</DeferredMediaSelection false >> setpagedevice } if }stopped cleartomark\n");
  }
  /* Requests the size only if the printer has another one, or if a print queue has scaled the page to paper
   * of its own choice: setpagedevice starts a new sheet, and so would leave all back sides empty.
   * `cleartomark` removes the dictionary if it is not used, or if the request fails. */
  out.printText("mark {<</PageSize [%F %F] /Policies <</PageSize 1>> >>\n", sheet.width(), sheet.height());
  out.print(
      "dup /PageSize get aload pop currentpagedevice /PageSize get aload pop\n"
      "3 -1 roll sub abs 3 1 roll sub abs add 1 gt\n"
      "9 9 transform 9 9 matrix defaultmatrix transform 3 -1 roll ne 3 1 roll ne or or\n"
      "{setpagedevice } if }stopped cleartomark\n");
}

Point tileOffsetOf(const DeviceMediaRec& media) {
  auto offset = [&](uint32_t ignored, int32_t length) {
    return static_cast<double>(media.tileMargin) + (ignored ? 0 : length);
  };
  return {offset(media.tileNoOffsetX, media.tileOffsetX), offset(media.tileNoOffsetY, media.tileOffsetY)};
}

bool PSPageNeedsTiling(const PrintParamsRec& params, PDPage page) {
  if (params.tileMode != kPDTileLargePages) return params.tileMode == kPDTileAlways;
  const bool hasBox = params.boundingBox.top != params.boundingBox.bottom;
  const Rect box = hasBox            ? inPoints(params.boundingBox, page)
                   : params.pageArea ? uprightSheet(toRect(*params.pageArea), page)
                                     : uprightSheet(pageClipBox(page), page);
  auto fits = [&](double width, double height) {
    return std::floor(width) <= params.deviceMedia->mediaWidth &&
           std::floor(height) <= params.deviceMedia->mediaHeight;
  };
  return !fits(box.width(), box.height()) && !(params.rotateAndCenter && fits(box.height(), box.width()));
}

void placeOnMedium(PSOutput& out, PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  const Placement placement = placementOf(page, client, sheet);
  if (placement.page.width() >= 0 && placement.page.height() >= 0) PSEmitASR(out, placement);
}

Sheet ComputePrintPageMatrix(PDPage page, PrintClientRec& client, const std::optional<Rect>& given) {
  if (client.params->usePageMatrix) {
    const Matrix upright = PSPageRotationMatrix(page).value_or(Matrix{});
    const Rect box = upright.map(pageClipBox(page));
    return {box.width(), box.height(), upright * Matrix{1, 0, 0, 1, -box.x0, -box.y0}};
  }
  const Rect sheet = sheetArea(page, client, given);
  Placement placement = placementOf(page, client, given);
  if (placement.device == Rect{}) placement.device = scaled(sheet, 100 / placement.scale);
  return {sheet.width(), sheet.height(), ComputePagePlacement(placement)};
}

}  // namespace tovk
