/* Positions a page on the medium. Lengths are in points, with the page's UserUnit already applied. */
#pragma once

#include <optional>

#include "printing/port/output.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* 0, 90, 180 or 270; any other Rotate counts as 0. */
int pageRotation(PDPage page);
/* Returns the page box called `name`, such as TrimBox. */
graphics::Rect boxInPoints(PDPage page, BXAtom name);
/* Returns the page box that the viewer preferences select as the clipping area. */
graphics::Rect pageClipBox(PDPage page);
/* Returns the matrix that applies the page's Rotate to its clip box, keeping the lower left corner in
 * place. Empty for an unrotated page. */
std::optional<graphics::Matrix> PSPageRotationMatrix(PDPage page);
/* Returns the box for the DSC BoundingBox comments: the sheet that the page is placed on, or the page's own
 * box in an EPS file. `sheet` is the medium, if the caller knows it. */
graphics::Rect pageBoundingBox(PDPage page, PrintClientRec& client,
                               const std::optional<graphics::Rect>& sheet = {});
/* Translates the box just enough to have no negative coordinates. */
graphics::Rect movedIntoFirstQuadrant(graphics::Rect box);

/* Returns the size from the client's `mediaSizeProc`, or else the page's media box. */
graphics::Rect PSPageMediaBox(PDPage page, PrintClientRec& client);
void PSSelectMedia(PSOutput& out, PDPage page, PrintClientRec& client);

/* Returns how far a tile's content is moved right (x) and down (y) on the medium, in points. Includes
 * `tileMargin`. */
graphics::Point tileOffsetOf(const DeviceMediaRec& media);
bool PSPageNeedsTiling(const PrintParamsRec& params, PDPage page);
/* Writes the PostScript that scales, rotates and centers the page or its tile, by calling the procset's
 * `ASR`. `sheet` is the medium, if the caller knows it. */
void placeOnMedium(PSOutput& out, PDPage page, PrintClientRec& client,
                   const std::optional<graphics::Rect>& sheet = {});

/* The paper that a page is printed on, for watermarks with a fixed position there. All lengths are in points,
 * and the origin is the lower left corner. */
struct Sheet {
  double width = 0, height = 0;
  graphics::Matrix fromPage; /* where the page lies, apart from mirroring */
};
/* Returns where `placeOnMedium` puts the page. */
Sheet ComputePrintPageMatrix(PDPage page, PrintClientRec& client,
                             const std::optional<graphics::Rect>& sheet = {});

}  // namespace tovk
