#include "editing/form_xobjects.h"

#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/geometry/fixed_geometry.h"
#include "tovk/pde/elements.h"
#include "tovk/pde/marked_content.h"
#include "tovk/pde/paths.h"
#include "tovk/pde/text.h"

namespace tovk {
namespace {

/* Returns the text, path, image, form and shading elements, including those nested in containers and
 * groups. */
Vector<PDEElement> paintingElements(PDEContent content) {
  Vector<PDEElement> elements;
  for (Vector<PDEContent> pending{content}; !pending.empty();) {
    const PDEContent next = pending.back();
    pending.pop_back();
    for (int32_t i = 0; next && i < PDEContentGetNumElems(next); ++i) {
      const PDEElement element = PDEContentGetElem(next, i);
      switch (PDEObjectGetType(PDEObject(element))) {
        case kPDEContainer: pending.push_back(PDEContainerGetContent(PDEContainer(element))); break;
        case kPDEGroup: pending.push_back(PDEGroupGetContent(PDEGroup(element))); break;
        case kPDEText:
        case kPDEPath:
        case kPDEImage:
        case kPDEForm:
        case kPDEShading: elements.push_back(element); break;
        default: break;
      }
    }
  }
  return elements;
}

void transform(PDEElement element, const BXFixedMatrix& by) {
  BXFixedMatrix before;
  BXFixedMatrix after;
  if (PDEObjectGetType(PDEObject(element)) != kPDEText) {
    PDEElementGetMatrix(element, &before);
    BXFixedMatrixConcat(&after, &by, &before);
    return PDEElementSetMatrix(element, &after);
  }
  const auto text = PDEText(element);
  for (int32_t run = 0; run < PDETextGetNumRuns(text); ++run) {
    PDETextGetMatrix(text, kPDETextRun, run, &before);
    BXFixedMatrixConcat(&after, &by, &before);
    PDETextRunSetMatrix(text, run, &after);
  }
}

PDEHolder<PDEPath> clipPathOf(KelObj form, const BXFixedMatrix& matrix) {
  BXFixedRect own = {};
  KelDictGetRect(KelStreamDict(form), atoms::BBox, &own);
  BXFixedRect box;
  BXFixedMatrixTransformRect(&box, &matrix, &own);
  PDEHolder<PDEPath> path(PDEPathCreate());
  const int32_t data[] = {kPDERect, box.left, box.bottom, saturate<BXFixed>(double(box.right) - box.left),
                          saturate<BXFixed>(double(box.top) - box.bottom)};
  PDEPathSetData(path.get(), data, sizeof data);
  return path;
}

void appendPlacedForm(PDEContent combined, const PDFormPlacement& placement) {
  const KelObj resources = entryOf(placement.form, atoms::Resources);
  const PDEHolder<PDEContent> content(PDEContentCreateFromKelObj(&placement.form, &resources));
  BXFixedMatrix own = fixedIdentity;
  KelDictGetFixedMatrix(KelStreamDict(placement.form), atoms::Matrix, &own);
  BXFixedMatrix matrix;
  BXFixedMatrixConcat(&matrix, &placement.matrix, &own);
  const PDEHolder<PDEPath> path = clipPathOf(placement.form, matrix);
  for (PDEElement element : paintingElements(content.get())) {
    transform(element, matrix);
    const PDEClip shared = PDEElementGetClip(element);
    const PDEHolder<PDEClip> clip(shared ? PDEClipCopy(shared) : PDEClipCreate());
    for (int32_t i = 0; i < PDEClipGetNumElems(clip.get()); ++i)
      transform(PDEClipGetElem(clip.get(), i), matrix);
    PDEClipAddElem(clip.get(), kPDEAfterLast, PDEElement(path.get()));
    PDEElementSetClip(element, clip.get());
  }
  for (int32_t i = 0; i < PDEContentGetNumElems(content.get()); ++i)
    PDEContentAddElem(combined, kPDEAfterLast, PDEContentGetElem(content.get(), i));
}

}  // namespace

void PDEReleaser::operator()(void* object) const {
  ignoreErrors([&] { PDERelease(static_cast<PDEObject>(object)); });
}

KelObj formFromContent(KelDoc doc, PDEContent content, const BXFixedRect& bbox) {
  PDEContentAttrs attrs = {};
  attrs.bbox = bbox;
  attrs.matrix = fixedIdentity;
  const PDEFilterArray filters = {1, {{kelNullObj, kelNullObj, atoms::FlateDecode, 0}}};
  KelObj form = kelNullObj;
  KelObj resources = kelNullObj;
  PDEContentToKelObj(content, kPDEContentToForm, &attrs, sizeof attrs, doc, &filters, &form, &resources);
  if (!KelDictKnown(KelStreamDict(form), atoms::Resources))
    KelDictPut(KelStreamDict(form), atoms::Resources, resources);
  return form;
}

KelObj PDCombineForms(KelDoc doc, const BXFixedRect* bbox, const PDFormPlacement* first) {
  return edge([&]() -> KelObj {
    if (!first) return kelNullObj;
    const PDEHolder<PDEContent> combined(PDEContentCreate());
    const BXErrorCode damage = unlessDamaged([&] {
      for (const PDFormPlacement* placement = first; placement; placement = placement->next)
        if (!isNull(placement->form)) appendPlacedForm(combined.get(), *placement);
    });
    return damage ? kelNullObj : formFromContent(doc, combined.get(), required(bbox));
  });
}

}  // namespace tovk
