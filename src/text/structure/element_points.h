/* Which structure element owns the content nearest to a point of a page. */
#pragma once

#include "text/structure/point_set.h"
#include "tovk/pd/types.h"

namespace tovk {

struct CPDSElementPoint final : CPointData {
  CPDSElementPoint(BXFixedPoint where, KelObj owner) : CPointData(where), element(owner) {}
  const KelObj element;
};

/* Appends a CPDSElementPoint in page space for the center of each text run and graphic that has an owner. */
void PDPageCollectElementPoints(PDPage page, PointList& points);

/* Returns the structure element nearest to the point, or the null object when the page has no tagged
 * content. Nothing in the library calls it. */
KelObj PDPageFindElementAtPoint(PDPage page, BXFixed x, BXFixed y);

/* Returns `element` or its nearest ancestor, whichever is the first whose type is not Annot; the null
 * object if there is none. `roleMap` may be null. */
KelObj PDSElementSkipAnnotAncestors(KelObj roleMap, KelObj element);

/* Receives an annotation and the nearest structure element, or the null object when none is near. `index`
 * is always -1. Returns 0 to stop the enumeration. */
using PDAnnotMatchProc = BXBool (*)(PDAnnot annot, KelObj element, int32_t index, void* clientData);

/* For each annotation that is not in the structure tree, calls `procedure` with the nearest structure
 * element as a proposed parent. Pop-ups and replies are left out. Plug-ins call this through an HFT, so it
 * has C linkage. */
extern "C" void PDPageMatchAnnotsToStructure(PDPage page, PDAnnotMatchProc procedure, void* clientData);

}  // namespace tovk
