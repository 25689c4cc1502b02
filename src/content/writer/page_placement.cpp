/* Placing a page, and the appearances of its annotations, into a content as forms. */
#include "content/writer/page_placement.h"

#include "content/copied_layers.h"
#include "content/elements/form.h"
#include "content/parser/parse.h"
#include "content/writer/write.h"
#include "document/document.h"
#include "interactive/annotations/appearance.h"
#include "objects/document.h"
#include "objects/walks/guarded_walks.h"

using namespace tovk;

namespace {

/* Writes the content of `source` into a new form XObject of `doc`, and returns an element that paints it. */
ElementRef PDEContentAddKelForm(KelDoc doc, ContentSource source, const BXFixedRect& box,
                                const PDEDoubleMatrix& matrix) {
  const PDEContentAttrs attrs = {.formType = 1, .bbox = box};
  const WrittenContent written =
      writeContent(*PDEContentParse(source.contents, source.resources), kPDEContentToForm, attrs, doc, {});
  KelDictPut(written.stream, atoms::Resources, written.resources);
  const ElementRef form(new PDEFormRec(PDEXObjectNew(written.stream)));
  form->matrix = matrix;
  form->gstate = PDEAttrIntern(defaultGraphicState());
  return form;
}

bool PDEAnnotGetVisibleAppearance(PDAnnot annot, KelObj* appearance) {
  return isDict(annot) && !(PDAnnotGetFlags(annot) & kPDAnnotHidden) &&
         PDAnnotGetNormalAppearance(annot, appearance);
}

/* `list` ends with BXAtomNull. */
bool isListed(BXAtom subtype, const BXAtom* list) {
  while (*list != BXAtomNull && *list != subtype) ++list;
  return *list != BXAtomNull;
}

/* Returns the annotation's normal appearance as a form element; null if it is hidden or has none. An
 * appearance without Resources uses those of the page, as old files expect. */
ElementRef formOfAnnotation(KelDoc doc, PDAnnot annot, KelObj pageResources, int32_t pageRotation,
                            const PDEDoubleMatrix& pageMatrix) {
  KelObj appearance;
  if (!PDEAnnotGetVisibleAppearance(annot, &appearance)) return nullptr;
  if (!PDEKelArrayToRect(entryOf(appearance, atoms::BBox))) return nullptr;
  const KelObj ownResources = dictOf(appearance, atoms::Resources);
  FloatMatrix m;
  PDAnnotGetAppearanceMatrix(annot, appearance, 1, pageRotation, &m, nullptr);
  const ElementRef form = copyOfForm(doc, appearance, isNull(ownResources) ? pageResources : ownResources,
                                     PDEDoubleMatrix{m.a, m.b, m.c, m.d, m.e, m.f} * pageMatrix);
  /* As in drawing, the annotation's layer counts, and not one of the appearance itself. */
  if (form) KelDictPut(form->kelObj(), atoms::OC, PDEResourceValueForDoc(doc, entryOf(annot, atoms::OC)));
  return form;
}

}  // namespace

ElementRef tovk::copyOfForm(KelDoc doc, KelObj form, KelObj resources, const PDEDoubleMatrix& matrix) {
  const auto box = PDEKelArrayToRect(entryOf(form, atoms::BBox));
  if (!box) return nullptr;
  const ElementRef copy = PDEContentAddKelForm(doc, {form, resources}, toFixedRect(*box), matrix);
  /* The copy must blend as the form does, and be visible when the form is. */
  for (const BXAtom key : {atoms::Group, atoms::OC})
    KelDictPut(copy->kelObj(), key, PDEResourceValueForDoc(doc, entryOf(form, key)));
  return copy;
}

void PDEContentAddPage(PDEContent content, int32_t after, KelDoc doc, PDPage page,
                       const BXFixedMatrix* matrix, const BXAtom* annotTypes, uint32_t flags,
                       const BXFixedRect* box) {
  edge([&] {
    auto& elements = checked(content).elements;
    const auto position = static_cast<ptrdiff_t>(positionAfter(after, elements.size()));
    require(doc);
    const KelObj pageObj = checked(page).page;
    BXFixedMatrix upright;
    PDPageGetDefaultMatrix(page, &upright);
    const PDEDoubleMatrix pageMatrix =
        PDEMatrixFromFixed(upright) * PDEMatrixFromFixed(matrix ? *matrix : fixedIdentity);

    const KelObj pageResources = KelDictGetInherited(pageObj, atoms::Resources);
    const PDEWriterCopyMap copyMap(doc);
    Vector<ElementRef> forms = {
        PDEContentAddKelForm(doc, {pageObj, kelNullObj}, box ? *box : page->mediaBox, pageMatrix)};
    for (KelObj annot : elementsOf(entryOf(pageObj, atoms::Annots))) {
      if (annotTypes && !(flags & kPDEAllAnnots) && !isListed(nameOf(annot, atoms::Subtype), annotTypes))
        continue;
      if (const ElementRef form = formOfAnnotation(doc, annot, pageResources, page->rotation, pageMatrix))
        forms.push_back(form);
    }
    registerLayers(page->doc, copyMap);
    elements.insert(elements.begin() + position, forms.begin(), forms.end());
  });
}
