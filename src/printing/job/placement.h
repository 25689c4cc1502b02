/* Where a page lands on the medium. Lengths are points: a page's UserUnit is multiplied in. */
#pragma once

#include <optional>

#include "printing/port/output.h"
#include "tovk/pd/printing.h"

namespace tovk {

/* 0, 90, 180 or 270; any other Rotate counts as 0. */
int pageRotation(PDPage page);
/* The page's clipping area. */
graphics::Rect pageClipBox(PDPage page);
/* Turns that area upright, and leaves its lower left corner where it is. Empty for a page that is upright. */
std::optional<graphics::Matrix> PSPageRotationMatrix(PDPage page);
/* What the bounding box comments say of a page. */
graphics::Rect pageBoundingBox(const PrintParamsRec& params, PDPage page);
/* The same size without negative coordinates. */
graphics::Rect movedIntoFirstQuadrant(graphics::Rect box);

/* The medium as the client gives it, else the page's media box. */
graphics::Rect PSPageMediaBox(PDPage page, PrintClientRec& client);
void PSSelectMedia(PSOutput& out, PDPage page, PrintClientRec& client);

/* How far the page is moved right and down on the medium, the margin included. */
graphics::Point tileOffsetOf(const DeviceMediaRec& media);
bool PSPageNeedsTiling(const PrintParamsRec& params, PDPage page);
/* Writes the PostScript that scales, rotates and centers the page or its tile (the procedure ASR).
 * `sheet` is the medium, if the caller knows it. */
void placeOnMedium(PSOutput& out, PDPage page, PrintClientRec& client,
                   const std::optional<graphics::Rect>& sheet = {});

}  // namespace tovk
