/*
 * Locates tagged content on a page and answers which structure element lies nearest to a position.
 * A walk over the page's content pairs the center of each owned run or graphic with its owner.
 * Those pairs become a point set that is cached per page and shared by the position query and the
 * annotation matching. The matching proposes a parent for annotations that the structure does not
 * reference yet, and climbs past Annot elements before it hands the proposal to the callback.
 */
#include "text/structure/element_points.h"

#include <numeric>
#include <optional>

#include "content/element_walk.h"
#include "content/elements/text/text.h"
#include "content/held_page_content.h"
#include "document/structure/parent_tree.h"
#include "interactive/annotations/annotation.h"
#include "interactive/annotations/appearance.h"
#include "text/structure/containers.h"
#include "text/structure/page_lookups.h"
#include "tovk/pds/role_maps.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

constexpr size_t cachedPages = 16;

/* The centers of a page's tagged text runs and graphics; nullopt for a page without tagged content. */
using PagePoints = std::optional<CPointDataSet>;

// std::midpoint cannot overflow, whereas adding two large fixed-point edges before halving them
// could.
BXFixedPoint FixedRectCenter(const BXFixedRect& box) {
  return {std::midpoint(box.left, box.right), std::midpoint(box.bottom, box.top)};
}

/* Returns the center of each run of a text element, or the one center of any other element. The points are
 * in the user space of the page or form that contains `element`. */
Vector<BXFixedPoint> centersOf(PDEElement element) {
  Vector<BXFixedPoint> centers;
  switch (element->type) {
    case kPDEText:
      for (int32_t run = 0; run < PDETextGetNumRuns(static_cast<PDEText>(element)); ++run) {
        BXFixedQuad quad;
        PDETextGetQuad(static_cast<PDEText>(element), kPDETextRun | kPDETextGetBounds, run, &quad);
        BXFixedQuadCenter(&quad, &centers.emplace_back());
      }
      break;
    case kPDEPath:
    case kPDEImage:
    case kPDEPS:
    case kPDEXObject:
    case kPDEShading:
      if (const BXFixedRect box = element->bbox(); !isInsideOut(box)) centers.push_back(FixedRectCenter(box));
      break;
    // Containers end up here and yield no point of their own. Their contents still count, because
    // the walk enters them and visits each element separately.
    default: break;
  }
  return centers;
}

std::shared_ptr<const PagePoints> pointsOf(PDPage page) {
  return PageLookups<PagePoints, cachedPages>::of(page, [](PDPage missing) {
    PointList points;
    PDPageCollectElementPoints(missing, points);
    PagePoints set;
    // BuildTree raises on an empty list, so a page without points keeps nullopt. That result is
    // cached too, which spares such a page a second walk.
    if (!points.empty()) set.emplace().BuildTree(std::move(points));
    return set;
  });
}

// The cast holds because these sets are filled only by PDPageCollectElementPoints, which adds
// nothing but CPDSElementPoint.
KelObj nearestElement(const PagePoints& points, BXFixedPoint to) {
  return points ? static_cast<const CPDSElementPoint&>(points->FindNearest(to.h, to.v)).element : kelNullObj;
}

}  // namespace

void PDPageCollectElementPoints(PDPage page, PointList& points) {
  const HeldPageContent content(page, HeldPageContent::nullIfDamaged);
  OwnerArrays arrays;
  Vector<KelObj> owners{kelNullObj}; /* for each nesting depth of the content, the owning structure element */
  auto collect = [&](const ElementPlace& place) {
    // Cuts the stack back to the element's own depth, so that its last entry is the owner of the
    // enclosing container. After a container at depth 0 owned by A the stack is {null, A}; a child
    // at depth 1 keeps both and inherits A, while the next element at depth 0 cuts it to {null}.
    owners.resize(place.depth + 1);
    KelObj owner = owners.back();
    if (place.element->type == kPDEContainer) {
      // MCIDs are looked up in the form's own array only if the form has StructParents; otherwise
      // they count as the page's.
      const KelObj tagged = isNull(entryOf(place.form, atoms::StructParents)) ? page->page : place.form;
      const KelObj own = arrays.ownerOf(tagged, PDSContainerGetMCID(place.element));
      // A container without an owner of its own passes on the one it inherited.
      if (isDict(own)) owner = own;
    }
    owners.push_back(owner);
    // Unowned elements are entered as well, since a container deeper inside may have an owner.
    if (!isDict(owner)) return ElementStep::enter;
    for (BXFixedPoint center : centersOf(place.element)) {
      const PDEDoublePoint onPage =
          place.toPage.map(PDEDoublePoint{BXFixedToDouble(center.h), BXFixedToDouble(center.v)});
      points.push_back(std::make_unique<CPDSElementPoint>(PDEPointToFixed(onPage), owner));
    }
    return ElementStep::enter;
  };
  walkElements(content, collect, {.skipDamagedForms = true});
}

// There is no distance limit: if the page has tagged points, even a far-off position gets an
// element.
KelObj PDPageFindElementAtPoint(PDPage page, BXFixed x, BXFixed y) {
  return nearestElement(*pointsOf(page), {x, y});
}

KelObj PDSElementSkipAnnotAncestors(KelObj roleMap, KelObj element) {
  return findUpward(element, [&](KelObj node) {
    const BXAtom type = nameOf(node, atoms::S);
    if (type == atoms::Annot) return false;
    // A type that the role map leads to Annot is skipped like Annot itself. An element without a
    // type is accepted, and so is one of another type when there is no role map.
    return type == BXAtomNull || !isDict(roleMap) || !PDSRoleMapDoesMap(roleMap, type, atoms::Annot);
  });
}

void PDPageMatchAnnotsToStructure(PDPage page, PDAnnotMatchProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    PDSTreeRoot root;
    if (!PDDocGetStructTreeRoot(checked(page).doc, &root)) return;
    // Subtracts in 64 bits, as the difference of two fixed-point edges may not fit in 32, then
    // drops the fraction: a width of 612.5 becomes 612.
    const auto width =
        static_cast<uint32_t>((int64_t{page->mediaBox.right} - page->mediaBox.left) / fixedOne);
    const auto height =
        static_cast<uint32_t>((int64_t{page->mediaBox.top} - page->mediaBox.bottom) / fixedOne);
    /* Our own reference to the page's points, since a callback that edits the document clears their cache. */
    std::shared_ptr<const PagePoints> points;
    PageAnnotSet annots(page);
    for (int32_t i = 0; i < PDPageGetNumAnnots(page); ++i) {
      const PDAnnot annot = KelArrayGet(entryOf(page->page, atoms::Annots), i);
      if (!isDict(annot) || nameOf(annot, atoms::Subtype) == atoms::Popup) continue;
      // Either lookup finding a dictionary means that the annotation already has a place in the
      // structure.
      if (isDict(PDAnnotInfoLookup(annots, annot)) || isDict(findInParentTree(annot, atoms::StructParent)))
        continue;
      BXFixedRect rect;
      PDAnnotGetRectEx(annot, &rect, width, height);
      // Fetched only for the first annotation that needs it, so a page whose annotations are all
      // skipped is not walked for points.
      if (!points) points = pointsOf(page);
      const KelObj nearest = nearestElement(*points, FixedRectCenter(rect));
      if (!procedure(annot, PDSElementSkipAnnotAncestors(entryOf(root, atoms::RoleMap), nearest), -1,
                     clientData))
        return;
    }
  });
}

}  // namespace tovk
