#include "content/elements/shading.h"

using namespace tovk;

namespace {

enum ShadingType { functionBased = 1, axial, radial, firstMesh, lastMesh = 7 };

/* A coordinate large enough to saturate a 16.16 number under any matrix that a page can use. */
constexpr double endless = 1e18;
constexpr PDEDoubleRect everywhere = {-endless, -endless, endless, endless};

double numberAt(KelObj array, int32_t index) { return asNumber(KelArrayGet(array, index)).value_or(0); }

/* Returns the rectangle [xmin xmax ymin ymax] with which a Domain or Decode array begins. */
PDEDoubleRect rangesOf(KelObj array) {
  if (!isArray(array)) return unitSquare;
  return PDEDoubleRect{numberAt(array, 0), numberAt(array, 2), numberAt(array, 1), numberAt(array, 3)}
      .normalized();
}

bool isExtended(KelObj shading) {
  for (KelObj end : elementsOf(entryOf(shading, atoms::Extend)))
    if (asBoolean(end).value_or(false)) return true;
  return false;
}

/* Returns the bounds, in shading space, of the band that an axial shading paints perpendicular to its
 * axis. Only a horizontal or vertical axis limits the bounds, and only along that axis. */
PDEDoubleRect axialExtent(KelObj coords) {
  const PDEDoubleRect axis =
      PDEDoubleRect{numberAt(coords, 0), numberAt(coords, 1), numberAt(coords, 2), numberAt(coords, 3)}
          .normalized();
  if (axis.height() == 0) return {axis.x0, -endless, axis.x1, endless};
  if (axis.width() == 0) return {-endless, axis.y0, endless, axis.y1};
  return everywhere;
}

PDEDoubleRect radialExtent(KelObj coords) {
  const auto circle = [&](int32_t first) {
    const double x = numberAt(coords, first), y = numberAt(coords, first + 1);
    return outset({x, y, x, y}, numberAt(coords, first + 2));
  };
  const PDEDoubleRect a = circle(0), b = circle(3);
  return {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
}

PDEDoubleRect extentOf(KelObj shading) {
  if (const auto box = PDEKelArrayToRect(entryOf(shading, atoms::BBox))) return *box;
  const int32_t type = asInteger(entryOf(shading, atoms::ShadingType)).value_or(0);
  if (type == functionBased) {
    const auto matrix = PDEKelArrayToMatrix(entryOf(shading, atoms::Matrix));
    return matrix.value_or(identityMatrix).map(rangesOf(entryOf(shading, atoms::Domain)));
  }
  if (type >= firstMesh && type <= lastMesh) return rangesOf(entryOf(shading, atoms::Decode));
  const KelObj coords = entryOf(shading, atoms::Coords);
  if ((type != axial && type != radial) || !isArray(coords)) return unitSquare;
  if (isExtended(shading)) return everywhere;
  return type == axial ? axialExtent(coords) : radialExtent(coords);
}

}  // namespace

BXFixedRect PDEShadingRec::bbox() {
  BXFixedRect box = toFixedRect(matrix.map(extentOf(kelObj())));
  if (!clip) return box;
  /* Only the innermost clips are read: a file may have thousands of them, and as many shadings. Leaving out
   * the others can only make the box larger. */
  constexpr size_t mostClips = 256;
  const size_t clips = clip->elements.size();
  for (const ElementRef& element : clip->elements.from(clips - std::min(clips, mostClips)))
    if (const BXFixedRect bound = element->bbox(); !isInsideOut(bound)) box = intersect(box, bound);
  return box;
}

ElementRef PDEShadingRec::copy(uint32_t flags) {
  return completeCopy(*PDEObjectCreate<PDEShadingRec>(xObject), flags);
}

void PDEShadingRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEXObjectElement::PDEElementEnumResources(visitor);
  if (!colorSpace_) colorSpace_ = colorSpaceOf(entryOf(kelObj(), atoms::ColorSpace));
  const bool isIndexed = colorSpace_->family == atoms::Indexed;
  if (!colorSpaceNamed(isIndexed ? PDEColorSpaceGetBase(colorSpace_.get()) : colorSpace_->family)->isDevice())
    visitor.visit(*colorSpace_);
}

PDEShading PDEShadingCreateFromKelObj(const KelObj* shading, const BXFixedMatrix* matrix) {
  return edge([&] {
    require(familyOf(entryOf(required(shading), atoms::ColorSpace)) != BXAtomNull);
    auto element = PDEObjectCreate<PDEShadingRec>(PDEXObjectNew(*shading));
    element->matrix = PDEMatrixFromFixed(required(matrix));
    return element.detach();
  });
}

void PDEShadingGetKelObj(PDEShading shading, KelObj* obj) {
  edge([&] { required(obj) = checked(shading).kelObj(); });
}
