/*
 * Combines placed forms by way of page content: each form becomes an element of a temporary PDE
 * content, which is then written out as a single form stream. Holders give the references back,
 * and one copy map spans the whole loop. Damage in any form gives up the entire result, so the
 * caller gets the null object and not a partial combination.
 */
#include "editing/form_xobjects.h"

#include "content/copied_layers.h"
#include "content/geometry.h"
#include "content/writer/page_placement.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/errors.h"
#include "support/geometry/fixed_geometry.h"
#include "tovk/pde/elements.h"

namespace tovk {
namespace {

void appendPlacedForm(PDEContent combined, KelDoc doc, const PDFormPlacement& placement) {
  BXFixedMatrix own = fixedIdentity;
  KelDictGetFixedMatrix(KelStreamDict(placement.form), atoms::Matrix, &own);
  // The form's own Matrix works first: if it doubles and the placement moves by 10, x = 3 goes to
  // 6 and then to 16.
  const ElementRef form = copyOfForm(doc, placement.form, entryOf(placement.form, atoms::Resources),
                                     PDEMatrixFromFixed(own) * PDEMatrixFromFixed(placement.matrix));
  if (form) PDEContentAddElem(combined, kPDEAfterLast, form.get());
}

}  // namespace

void PDEReleaser::operator()(void* object) const {
  // Holders release in their destructors, where an escaping exception would end the program.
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
  // The writer hands the resources back separately, so they are stored here unless the stream
  // already has them.
  if (!KelDictKnown(KelStreamDict(form), atoms::Resources))
    KelDictPut(KelStreamDict(form), atoms::Resources, resources);
  return form;
}

KelObj PDCombineForms(KelDoc doc, const BXFixedRect* bbox, const PDFormPlacement* first) {
  return edge([&]() -> KelObj {
    if (!first) return kelNullObj;
    const PDEHolder<PDEContent> combined(PDEContentCreate());
    const PDEWriterCopyMap copies(doc); /* lets the forms share what they have in common */
    const BXErrorCode damage = unlessDamaged([&] {
      for (const PDFormPlacement* placement = first; placement; placement = placement->next)
        if (!isNull(placement->form)) appendPlacedForm(combined.get(), doc, *placement);
    });
    if (damage) return kelNullObj;
    registerCopiedLayers(copies);
    return formFromContent(doc, combined.get(), required(bbox));
  });
}

}  // namespace tovk
