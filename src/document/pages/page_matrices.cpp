/*
 * Computes the matrices that take a page's user space to its displayed form, and finds the page
 * that belongs to a dictionary. A box and the page's rotation go into defaultMatrix, and
 * flippedMatrix builds on its result to make y run downwards. The public functions differ only in
 * the box they pass, which is the crop box or a view box.
 */
#include "document/pages/page_matrices.h"

#include "document/document.h"
#include "support/geometry/fixed_geometry.h"

namespace tovk {
namespace {

constexpr BXFixed one = fixedOne;

BXFixedMatrix defaultMatrix(const BXFixedRect& box, int32_t rotation) {
  const BXFixed width = fixedSub(box.right, box.left);
  const BXFixed height = fixedSub(box.top, box.bottom);
  const BXFixedMatrix toCorner = {one, 0, 0, one, fixedSub(0, box.left), fixedSub(0, box.bottom)};
  BXFixedMatrix matrix;
  switch (rotation) {
    // The displayed page is turned clockwise, and the translation brings it back to the origin.
    // With a box 612 wide and 792 high, the lower right corner (612, 0) goes to (0, 0) and the
    // upper left (0, 792) to (792, 612).
    case 90: matrix = {0, -one, one, 0, 0, width}; break;
    case 180: matrix = {-one, 0, 0, -one, width, height}; break;
    case 270: matrix = {0, one, -one, 0, height, 0}; break;
    default: return toCorner;
  }
  // The shift to the corner applies first, since the translations above assume a box that begins
  // at the origin.
  BXFixedMatrixConcat(&matrix, &matrix, &toCorner);
  return matrix;
}

BXFixedMatrix flippedMatrix(const BXFixedRect& box, int32_t rotation) {
  BXFixedMatrix matrix = defaultMatrix(box, rotation);
  BXFixedRect displayed;
  BXFixedMatrixTransformRect(&displayed, &matrix, &box);
  // The displayed box has its bottom at 0, so its top is its height, and y becomes height - y.
  const BXFixedMatrix flip = {one, 0, 0, -one, 0, displayed.top};
  BXFixedMatrixConcat(&matrix, &flip, &matrix);
  return matrix;
}

BXFixedRect cropBox(PDPage page) {
  BXFixedRect box;
  PDPageGetCropBox(page, &box);
  return box;
}

BXFixedRect viewBox(PDPage page, int32_t area) {
  BXFixedRect box;
  PDPageGetViewBox(page, area, &box);
  return box;
}

}  // namespace

void PDPageGetViewDefaultMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix) {
  *matrix = defaultMatrix(viewBox(page, area), PDPageGetRotate(page));
}

void PDPageGetViewFlippedMatrix(PDPage page, int32_t area, BXFixedMatrix* matrix) {
  edge([&] {
    require(matrix);
    *matrix = flippedMatrix(viewBox(page, area), PDPageGetRotate(page));
  });
}

int32_t PDPageGetRotationMatrix(PDPage page, BXFixedMatrix* matrix) {
  switch (PDPageGetRotate(page)) {
    case 0: *matrix = fixedIdentity; return 0;
    // Text running along (1, 0) is turned to (0, 1), which the clockwise display of the page turns
    // back to (1, 0).
    case 90: *matrix = {0, one, -one, 0, 0, 0}; return 0;
    case 180: *matrix = {-one, 0, 0, -one, 0, 0}; return 0;
    case 270: *matrix = {0, -one, one, 0, 0, 0}; return 0;
    default: *matrix = fixedIdentity; return -1;
  }
}

PDPage acquirePageOf(KelObj dict) {
  PDPage acquired = nullptr;
  // Only damage is absorbed here; other errors pass on to the caller.
  unlessDamaged([&] {
    const int32_t index = PDPageNumFromKelObj(dict);
    if (index >= 0) acquired = PDDocAcquirePage(PDDocFromKelDoc(KelObjGetDoc(dict)), index);
  });
  return acquired;
}

PDPage PDPageAcquireFromKelObj(KelObj page) noexcept {
  PDPage acquired = nullptr;
  // An exception that left a noexcept function would end the program.
  ignoreErrors([&] { acquired = acquirePageOf(page); });
  return acquired;
}

}  // namespace tovk

using namespace tovk;

void PDPageGetDefaultMatrix(PDPage page, BXFixedMatrix* matrix) {
  edge([&] {
    require(matrix);
    *matrix = defaultMatrix(cropBox(page), PDPageGetRotate(page));
  });
}

void PDPageGetFlippedMatrix(PDPage page, BXFixedMatrix* matrix) {
  edge([&] {
    require(matrix);
    *matrix = flippedMatrix(cropBox(page), PDPageGetRotate(page));
  });
}
