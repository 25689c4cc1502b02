/*
 * Gives clients the properties that all elements share, such as box, matrix, graphics state and
 * clip, and answers hit tests. Handles pass through PDECheckElement(), and through the stricter
 * PDECheckGStateElement() where a graphics state must exist or is being set. Hit tests reject by
 * bounding box first and look at the geometry of a path only after that.
 */
#include "content/elements/element.h"

#include "content/elements/hit_test.h"

using namespace tovk;

// Kinds that do not override this cannot be copied.
ElementRef PDEElementRec::copy(uint32_t) { BXRaise(err::badParameter); }

void PDEElementRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEGStateEnumResources(gstate, visitor);
  if (clip) PDEClipEnumResources(*clip, visitor);
}

ElementRef PDEElementRec::completeCopy(PDEElementRec& copy, uint32_t flags) const {
  copy.matrix = matrix;
  copy.gstate = gstate;
  // Without the flag the copy has no clip, even if the original has one.
  if (flags & kPDECopyClipping) copy.clip = clip;
  return ElementRef(&copy);
}

namespace tovk {

bool PDEObjectIsElement(const PDEObjectRec& object) {
  // Depends on the order of the PDEType values: a type added inside one of these ranges counts as
  // an element.
  const PDEType type = object.type;
  return (type >= kPDEText && type <= kPDEPS) || type == kPDEPlace || type == kPDEContainer ||
         (type >= kPDEShading && type <= kPDEEndGroup);
}

PDEElementRec& PDECheckElement(const void* handle) {
  PDEObjectRec& object = PDECheckObject(handle);
  require(PDEObjectIsElement(object), err::wrongPDEObjectType);
  // The cast is valid only because the type has just been tested.
  return static_cast<PDEElementRec&>(object);
}

size_t positionAfter(int32_t index, size_t count) {
  require(index >= kPDEBeforeFirst);
  // With a count of 3, index 0 gives 1, and both 2 and 7 give 3, which appends. Widening before
  // the addition keeps the largest index from overflowing.
  return index < 0 ? 0 : std::min(static_cast<size_t>(index) + 1, count);
}

}  // namespace tovk

namespace {

PDEElementRec& PDECheckGStateElement(PDEElement element) {
  // Text is refused, because its graphics states belong to its runs.
  require(PDECheckElement(element).isGraphic(), err::wrongPDEObjectType);
  return *element;
}

}  // namespace

void PDEElementGetBBox(PDEElement element, BXFixedRect* box) {
  edge([&] { required(box) = PDECheckElement(element).bbox(); });
}

BXBool PDEElementHasGState(PDEElement element, PDEGraphicState* state, uint32_t size) {
  return edge([&] {
    const GStateRef& own = PDECheckElement(element).gstate;
    // A null record is refused even when there is no state to give. Without a state the record is
    // left untouched and the result is false.
    require(state);
    if (own) giveRecord<PDEGraphicState>(*own, state, size);
    return static_cast<bool>(own);
  });
}

void PDEElementGetGState(PDEElement element, PDEGraphicState* state, uint32_t size) {
  // Unlike PDEElementHasGState(), this raises when a graphic element has no state.
  edge([&] { require(PDEElementHasGState(&PDECheckGStateElement(element), state, size)); });
}

void PDEElementSetGState(PDEElement element, const PDEGraphicState* state, uint32_t size) {
  edge([&] {
    PDECheckGStateElement(element);
    element->gstate = graphicStateFromClient(state, size);
  });
}

void PDEElementGetMatrix(PDEElement element, BXFixedMatrix* matrix) {
  edge([&] { required(matrix) = PDEMatrixToFixed(PDECheckElement(element).matrix); });
}

void PDEElementSetMatrix(PDEElement element, const BXFixedMatrix* matrix) {
  edge([&] {
    // Tested apart from the other kinds so that text gets its own error.
    require(PDECheckElement(element).type != kPDEText, err::wrongPDEObjectType);
    require(element->isGraphic());
    element->matrix = PDEMatrixFromFixed(required(matrix), element->matrix);
  });
}

PDEClip PDEElementGetClip(PDEElement element) {
  return edge([&] { return PDECheckElement(element).clip.get(); });
}

void PDEElementSetClip(PDEElement element, PDEClip clip) {
  // Null removes the clip. Elements of every kind are accepted, not only graphic ones.
  edge([&] { PDECheckElement(element).clip = checkedOrNull(clip); });
}

PDEElement PDEElementCopy(PDEElement element, uint32_t flags) {
  return edge([&] { return PDECheckElement(element).copy(flags).detach(); });
}

BXBool PDEElementIsAtPoint(PDEElement element, BXFixed x, BXFixed y) {
  return edge([&] {
    const BXFixedRect box = PDECheckElement(element).bbox();
    // Comes before the test of the type, so a point outside the box gives false for any element;
    // an unsupported kind raises only for points inside.
    if (isInsideOut(box) || !BXFixedPointInRect(x, y, &box)) return false;
    if (const PDEPath path = PDEObjectAs<PDEPathRec>(element)) return PDEPathHitTestPoint(*path, x, y);
    require(element->type == kPDEText || element->type == kPDEImage, err::wrongPDEObjectType);
    return true;
  });
}

BXBool PDEElementIsAtRect(PDEElement element, BXFixedRect rect) {
  return edge([&] {
    PDECheckElement(element);
    // A rectangle without width or height hits nothing. Only equality matters, so this works
    // before the edges are put in order.
    if (rect.left == rect.right || rect.top == rect.bottom) return false;
    BXFixedRectNormalize(&rect);
    const BXFixedRect box = element->bbox();
    if (isInsideOut(box) || !BXFixedRectOverlap(&rect, &box)) return false;
    // The path itself is examined only if the containment test has not already settled the answer.
    if (const PDEPath path = PDEObjectAs<PDEPathRec>(element))
      return BXFixedRectContainsStrictly(&box, &rect) || PDEPathHitTestRect(*path, rect);
    // Shadings are accepted here, though not by PDEElementIsAtPoint(). For these kinds the box
    // alone decides.
    require(element->type == kPDEText || element->type == kPDEImage || element->type == kPDEShading,
            err::wrongPDEObjectType);
    return true;
  });
}

BXAtom PDEUnknownGetOpName(PDEUnknown element) {
  return edge([&] { return checked(element).name; });
}
