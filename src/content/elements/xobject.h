/* Elements that paint an XObject or a shading from a resource dictionary. A PDEXObject wraps that
 * resource, and is shared by all elements that paint it. */
#pragma once

#include "content/elements/element.h"
#include "tovk/pde/forms.h"

struct PDEXObjectRec final : tovk::PDEResource {
  static constexpr PDEType kind = kPDEXObject;
  explicit PDEXObjectRec(KelObj stream) : PDEResource(kind, stream) {}
  void noteCopy(KelObj source, KelObj copy) override;

  /* How often an element has changed the form or image. Tells the other elements that paint it to read it
   * again. */
  uint32_t contentEdits = 0;
  /* The boxes (left, top, right, bottom) of the elements that PDEFormSetContent has written although the
   * form's BBox crops them. */
  tovk::Set<std::array<BXFixed, 4>> croppedBoxes;
};

namespace tovk {

using XObjectRef = PDERef<PDEXObjectRec>;

/* Returns the shared wrapper of `stream`. Raises badParameter if `stream` belongs to no document. */
XObjectRef PDEXObjectNew(KelObj stream);

struct PDEXObjectElement : PDEElementRec {
  PDEXObjectElement(PDEType type, XObjectRef xObject) : PDEElementRec(type), xObject(std::move(xObject)) {}

  KelObj kelObj() const override { return xObject ? xObject->kelObj() : kelNullObj; }
  KelObj PDEObjectCopyKelObjToDoc(KelDoc target) override {
    return xObject->PDEObjectCopyKelObjToDoc(target);
  }
  void PDEElementEnumResources(PDEResourceVisitor& visitor) override;

  XObjectRef xObject; /* null for an inline image */
};

}  // namespace tovk

struct PDEPSRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEPS;
  explicit PDEPSRec(tovk::XObjectRef xObject) : PDEXObjectElement(kind, std::move(xObject)) {}
};
