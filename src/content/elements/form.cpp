/*
 * Creates, copies and clones form elements, and reads or replaces the content in their streams.
 * Elements that paint the same form share one XObject, while each element caches its own parsed
 * content. Replacing the content writes to the shared stream and raises the XObject's edit count;
 * an element whose recorded count differs parses the stream again on the next request. A copy goes
 * on sharing the XObject, whereas a clone gets a new one with its own stream.
 */
#include "content/elements/form.h"

#include "content/elements/form_box.h"
#include "content/parser/parse.h"
#include "content/state.h"
#include "content/writer/write.h"

using namespace tovk;

namespace {

// Fails if the BBox is missing or malformed. Callers that can do without one catch the error with
// unlessDamaged.
PDEDoubleRect boxOf(KelObj stream) {
  const auto box = PDEKelArrayToRect(entryOf(stream, atoms::BBox));
  require(box.has_value());
  return *box;
}

PDEDoubleMatrix matrixOf(KelObj stream) {
  const KelObj array = entryOf(stream, atoms::Matrix);
  const auto matrix = PDEKelArrayToMatrix(array);
  // A missing Matrix means identity, but one that is present and malformed is an error.
  require(matrix || isNull(array));
  return matrix.value_or(identityMatrix);
}

ContentRef parseForm(const PDEFormRec& form) {
  const KelObj stream = form.kelObj();
  ContentRef content = parseInheriting(stream, form.xObject->resources(), form.inherited);
  PDEContentAttrs attrs = content->attrs;
  attrs.flags |= kPDEFormMatrix;
  // These defaults stay in force where the entries below cannot be read. Since the matrix is
  // stored before the BBox is read, a bad BBox does not lose a good matrix; a bad Matrix leaves
  // both defaults.
  attrs.matrix = fixedIdentity;
  attrs.bbox = boundlessBox;
  const BXErrorCode damage = unlessDamaged([&] {
    attrs.matrix = PDEMatrixToFixed(matrixOf(stream));
    attrs.bbox = toFixedRect(boxOf(stream));
  });
  // Damage is tolerated only in repair mode. Otherwise the error that was caught is raised again
  // with its own code.
  require(damage == 0 || contentState().repairContent, damage);
  attrs.XUID = entryOf(stream, atoms::XUID);
  PDEContentSetAttrsRaw(*content, attrs);
  return content;
}

KelObj rectToArray(KelDoc doc, const PDEDoubleRect& rect) {
  const KelObj array = KelNewArray(doc, false, 4);
  for (double side : {rect.x0, rect.y0, rect.x1, rect.y1})
    append(array, KelNewFloat(doc, false, static_cast<float>(side)));
  return array;
}

/* Returns a copy of the form's stream. Its group dictionary is copied too, because the setters of a PDEXGroup
 * change that dictionary in place. */
KelObj copyFormStream(KelObj stream) {
  const KelDoc doc = KelObjGetDoc(stream);
  const KelObj copy = KelObjCopy(stream, doc, false);
  // Only an indirect group needs this step, since the copied stream would still refer to the
  // original's group object.
  if (const KelObj group = entryOf(copy, atoms::Group); isDict(group) && group.indirect)
    KelDictPut(copy, atoms::Group, KelObjCopy(group, doc, false));
  return copy;
}

}  // namespace

/* A form with a malformed BBox or Matrix gets an unbounded box, because viewers let it paint anywhere. */
BXFixedRect PDEFormRec::bbox() {
  BXFixedRect box = boundlessBox;
  // The form's Matrix applies first, then the element's. A BBox of 0 0 10 10 with a Matrix that
  // doubles and an element matrix that moves by 5 both ways gives 5 5 25 25.
  unlessDamaged([&] { box = toFixedRect((matrixOf(kelObj()) * matrix).map(boxOf(kelObj()))); });
  return box;
}

ElementRef PDEFormRec::copy(uint32_t flags) {
  const auto form = PDEObjectCreate<PDEFormRec>(xObject);
  form->textState = textState;
  form->inherited = inherited;
  return completeCopy(*form, flags);
}

PDEForm PDEFormCreateFromKelObj(const KelObj* stream, const KelObj* resources, const BXFixedMatrix* matrix) {
  return edge([&] {
    require(isStream(required(stream)));
    const KelDoc doc = KelObjGetDoc(*stream);
    const bool hasResources = resources && !isNull(*resources);
    require(!hasResources || PDEKelObjGetDoc(*resources) == doc);
    // Called only for its check: a stream without a usable BBox is refused before anything is
    // changed.
    boxOf(*stream);
    auto form = PDEObjectCreate<PDEFormRec>(PDEXObjectNew(*stream));
    form->matrix = PDEMatrixFromFixed(required(matrix));
    form->gstate = PDEAttrIntern(defaultGraphicState());
    const PDEKelDocDirtyGuard guard(doc);
    /* An annotation shows its appearance without this entry, but a page does not paint such a form. */
    if (!KelDictKnown(*stream, atoms::Subtype)) putName(*stream, atoms::Subtype, atoms::Form);
    if (hasResources) {
      form->xObject->inheritResources({*resources});
      /* Called for its side effect: copying the form to the document it is already in stores the inherited
       * resources in the form's dictionary. */
      form->PDEObjectCopyKelObjToDoc(doc);
    }
    return form.detach();
  });
}

PDEForm PDEFormCreateClone(PDEForm form) {
  return edge([&] {
    const KelDoc doc = checked(form).xObject->doc();
    PDERef<PDEFormRec> clone;
    // `clone` is assigned last, so a failure in any step makes the function return null instead of
    // raising an error. An invalid `form` handle is still reported, as it is checked before this.
    ignoreErrors([&] {
      const auto made =
          PDEObjectCreate<PDEFormRec>(PDEXObjectNew(copyFormStream(form->PDEObjectCopyKelObjToDoc(doc))));
      made->matrix = form->matrix;
      made->gstate = PDEAttrIntern(defaultGraphicState());
      clone = made;
    });
    return clone.detach();
  });
}

void PDEFormGetKelObj(PDEForm form, KelObj* stream) {
  edge([&] { required(stream) = checked(form).kelObj(); });
}

PDEContent PDEFormGetContent(PDEForm form) {
  return edge([&] {
    const uint32_t edits = checked(form).xObject->contentEdits;
    // Parses on first use, or when the content was replaced through any element of this XObject.
    // If parsing fails, `parsedEdits` keeps its old value and the next call tries again.
    if (!form->content || form->parsedEdits != edits) form->content = parseForm(*form);
    form->parsedEdits = edits;
    return ContentRef(form->content).detach();
  });
}

void PDEFormSetContent(PDEForm form, PDEContent content) {
  edge([&] {
    PDEXObjectRec& xObject = *checked(form).xObject;
    // Keeps `content` alive to the end, as it may be the very object that `form->content` refers
    // to and that is dropped below.
    const ContentRef held(&checked(content));
    // Must come before the stream is overwritten, because boxForContent parses the present content
    // to find out which elements are new.
    const std::optional<PDEDoubleRect> box = boxForContent(*form, *content);
    writeIntoStream(*content, xObject.kelObj());
    if (box) xObject.put(atoms::BBox, rectToArray(xObject.doc(), *box));
    PDEContentSetContainingStream(content, xObject.kelObj());
    ++xObject.contentEdits;
    form->content = nullptr;
  });
}

BXBool PDEFormHasXGroup(PDEForm form) {
  return edge([&] { return !isNull(entryOf(checked(form).kelObj(), atoms::Group)); });
}

PDEXGroup PDEFormAcquireXGroup(PDEForm form) {
  return edge([&] {
    const KelObj group = entryOf(checked(form).kelObj(), atoms::Group);
    return isDict(group) ? PDEXGroupCreateFromKelObj(&group) : nullptr;
  });
}
