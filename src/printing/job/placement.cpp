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

/* The operands of the procset's page placement procedure `ASR`. */
struct Placement {
  Rect device; /* the area to place the page in; all 0 means the printer's clipping path */
  Rect page;
  Fit fit = keepSize;
  int angle = 0;
  bool autoRotate = false, center = false, mirrorH = false, mirrorV = false;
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

/* Returns the target area for `ASR`, in user space after the job's `scale` is applied. */
Rect deviceArea(PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  constexpr double inset = 0.25;
  const PrintParamsRec& params = *client.params;
  const double factor = 100 / params.scale;
  const DeviceMediaRec* media = params.deviceMedia;
  if (sheet) return scaled(*sheet, factor);
  if (params.emitDSC && !params.epsMode)
    return scaled(uprightSheet(PSPageMediaBox(page, client), page), factor);
  if (params.setPageSize || !media || !media->mediaWidth || !media->mediaHeight) return {};
  if (!params.shrinkToFit) return {0, 0, media->mediaWidth * factor, media->mediaHeight * factor};
  const Rect area = scaled(fittingArea(params), factor);
  return {area.x0 + inset, area.y0 + inset, area.x1 - inset, area.y1 - inset};
}

void write(PSOutput& out, const Placement& p) {
  out.printText("%F %F %F %F %F %F %F %F %d %d %s %s %s %s PDF begin PDFVars begin ASR end end\n",
                p.device.x0, p.device.y0, p.device.x1, p.device.y1, p.page.x0, p.page.y0, p.page.x1,
                p.page.y1, static_cast<int>(p.fit), p.angle, PSBoolean(p.autoRotate), PSBoolean(p.center),
                PSBoolean(p.mirrorH), PSBoolean(p.mirrorV));
}

void PSEmitASR(PSOutput& out, PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  const PrintParamsRec& params = *client.params;
  BXFixedRect cropBox;
  PDPageGetCropBox(page, &cropBox);
  Placement placement;
  placement.page = params.pageArea ? toRect(*params.pageArea) : inPoints(cropBox, page);
  if (placement.page.width() < 0 || placement.page.height() < 0) return;
  placement.device = deviceArea(page, client, sheet);
  if (params.shrinkToFit) placement.fit = params.expandToFit ? shrinkOrExpand : shrinkOnly;
  placement.angle = (360 - pageRotation(page)) % 360;
  placement.autoRotate = params.rotateAndCenter || params.autoRotate;
  placement.center = params.rotateAndCenter || params.center || params.pageArea || params.shrinkToFit;
  placement.mirrorH = params.mirrorMode == kPDMirrorHorizontal || params.mirrorMode == kPDMirrorBoth;
  placement.mirrorV = params.mirrorMode == kPDMirrorVertical || params.mirrorMode == kPDMirrorBoth;
  if (params.setPageSize && !placement.autoRotate && !placement.center)
    placement.page = PSPageMediaBox(page, client);
  if (params.scale != 100) out.printText("%F %F scale\n", params.scale / 100, params.scale / 100);
  write(out, placement);
}

/* Writes the placement of one tile of a page. Tiles are never scaled. */
void PSEmitTilePlacement(PSOutput& out, PDPage page, const PrintParamsRec& params) {
  const DeviceMediaRec& media = *params.deviceMedia;
  const int angle = (360 - media.tileRotation % 360) % 360;
  write(out, {.device = {0, 0, static_cast<double>(media.mediaWidth), static_cast<double>(media.mediaHeight)},
              .page = params.pageArea ? toRect(*params.pageArea) : pageClipBox(page),
              .angle = angle});

  const Rect area = imageableArea(media);
  const double x = area.x0 + tileOffsetOf(media).x;
  const double y = area.y1 - media.mediaHeight - tileOffsetOf(media).y;
  const Point turned[] = {{x, y}, {y, -x}, {-x, -y}, {-y, x}};
  const Point offset = turned[angle % 90 == 0 ? angle / 90 : 0];
  out.printText("%F %F translate\n", offset.x, offset.y);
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

Rect pageBoundingBox(const PrintParamsRec& params, PDPage page) {
  if (PrintParamsHasBoundingBox(params)) return toRect(params.boundingBox);
  if (params.tileMode) return imageableArea(*params.deviceMedia);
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
    sheet = params.tileMode
                ? uprightSheet(params.deviceMedia->mediaWidth, params.deviceMedia->mediaHeight, page)
                : uprightSheet(PSPageMediaBox(page, client), page);
  } else {
    if (params.tileMode) return;
    sheet = uprightSheet(ownMediaBox(page), page);
    params.mediaWidth = graphics::pixelBelow(sheet.width());
    params.mediaHeight = graphics::pixelBelow(sheet.height());
    out.print("mark {<</DeferredMediaSelection false >> setpagedevice }stopped cleartomark\n");
  }
  /* `cleartomark` removes the dictionary that a failed `setpagedevice` leaves on the stack. */
  out.printText("mark {<</PageSize [%F %F] /Policies <</PageSize 1>> >> setpagedevice }stopped cleartomark\n",
                sheet.width(), sheet.height());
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
  const Rect box = hasBox ? inPoints(params.boundingBox, page) : pageClipBox(page);
  auto fits = [&](double width, double height) {
    return std::floor(width) <= params.deviceMedia->mediaWidth &&
           std::floor(height) <= params.deviceMedia->mediaHeight;
  };
  return !fits(box.width(), box.height()) && !(params.rotateAndCenter && fits(box.height(), box.width()));
}

void placeOnMedium(PSOutput& out, PDPage page, PrintClientRec& client, const std::optional<Rect>& sheet) {
  if (PSPageNeedsTiling(*client.params, page))
    PSEmitTilePlacement(out, page, *client.params);
  else
    PSEmitASR(out, page, client, sheet);
}

}  // namespace tovk
