/* Flattens the optional content of a PDEContent, a page or a document.
 *
 * Pages may share streams. Flattening a document therefore handles each page's own content first, then
 * changes every other stream once, in place. Flattening a page or a PDEContent works on copies of the
 * streams. The functions that serve both cases take a pointer `copies`; if it is null, they leave the streams
 * alone. */
#include "content/elements/form.h"
#include "content/held_page_content.h"
#include "document/pages/deleted_annots.h"
#include "document/structure/kids.h"
#include "editing/layers/flatten_content.h"
#include "editing/layers/flatten_streams.h"
#include "editing/layers/layer_graph.h"
#include "editing/layers/references.h"
#include "interactive/annotations/annotation.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "optional_content/contexts/context.h"
#include "optional_content/edits.h"
#include "tovk/pd/annotations.h"
#include "tovk/pdoc/flattening.h"
#include "tovk/pdoc/pages.h"

namespace tovk {
namespace {

/* Points form and image elements that contain layers at flattened copies of their streams. Returns whether
 * there were any. */
bool flattenXObjectCopies(Vector<PDEXObjectElement*> elements, PDOCContext context, TaggedCopies& copies) {
  const KelDoc doc = PDOCContextGetPDDoc(context)->kel;
  std::erase_if(elements, [&](const PDEXObjectElement* element) { return element->xObject->doc() != doc; });
  const KelObj root = KelNewDict(doc, false, 1);
  for (PDEXObjectElement* element : elements)
    append(ensureArray(root, atoms::XObject), element->PDEObjectCopyKelObjToDoc(doc));
  if (!flattenStreamCopies(root, context, copies)) return false;
  int32_t index = 0;
  for (PDEXObjectElement* element : elements) {
    const KelObj stream = KelArrayGet(entryOf(root, atoms::XObject), index++);
    if (sameObject(stream, element->kelObj())) continue;
    element->xObject = PDEXObjectNew(stream);
    if (const PDEForm form = PDEObjectAs<PDEFormRec>(element)) form->content = nullptr;
  }
  return true;
}

bool PDEContentFlattenOCLevel(PDEContent content, PDOCContext context, TaggedCopies* copies) {
  ContentFlattening flattening(content, context, false);
  const bool replaced = copies && flattenXObjectCopies(flattening.xObjects(), context, *copies);
  return flattening.apply() || replaced;
}

KelObj resourcesOf(PDPage page) { return PDPageGetInheritedAttr(page->page, atoms::Resources); }

/* A quick test that avoids parsing a page without layers; damage in such a page therefore raises no error.
 * Returns true for a page whose parsed content is cached, since a client may have added layers to that
 * content. */
bool mayHaveLayers(PDPage page, PDOCContext context, TaggedCopies* copies) {
  const KelObj resources = resourcesOf(page);
  uint32_t flags;
  if (!PDOCContextGetNonOCDrawing(context) || resourcesNameMembership(resources)) return true;
  if (PDPageGetPDEContentFlags(page, &flags)) return true;
  return copies && LayerGraph({&resources, 1}).leadsToLayers(entryOf(resources, atoms::XObject));
}

bool flattenPageContent(PDPage page, PDOCContext context, TaggedCopies* copies) {
  if (!mayHaveLayers(page, context, copies)) return false;
  const HeldPageContent content(page);
  const auto undo = onFailure([&] { content.discard(); });
  if (!PDEContentFlattenOCLevel(content, context, copies)) return false;
  content.writeBack();
  return true;
}

/* Replaces patterns, fonts and soft masks that contain layers by flattened copies. XObjects are skipped:
 * flattening the content has replaced those in use. */
bool flattenResourceCopies(PDPage page, PDOCContext context, TaggedCopies& copies) {
  if (!isDict(resourcesOf(page))) return false;
  const KelObj resources = directCopyOf(resourcesOf(page));
  const KelObj xObjects = entryOf(resources, atoms::XObject);
  KelDictRemove(resources, atoms::XObject);
  if (!flattenStreamCopies(resources, context, copies)) return false;
  KelDictPut(resources, atoms::XObject, xObjects);
  KelDictPut(page->page, atoms::Resources, resources);
  PDPageNotifyContentsDidChange(page);
  return true;
}

/* A pop-up is hidden with the annotation that it belongs to. */
bool isHidden(PDAnnot annot, PDOCContext context) {
  if (!PDOCMDIsCurrentlyVisible(PDAnnotGetOCMD(annot), context)) return true;
  return isDict(annot) && PDAnnotIsPopupWithParent(annot) &&
         !PDOCMDIsCurrentlyVisible(PDAnnotGetOCMD(KelDictGet(annot, atoms::Parent)), context);
}

/* Appends the annotations that it takes off the page to `removed`. */
bool flattenAnnots(PDPage page, PDOCContext context, Vector<PDAnnot>& removed) {
  bool changed = false;
  for (int32_t i = PDPageGetNumAnnots(page) - 1; i >= 0; --i) {
    const PDAnnot annot = KelArrayGet(entryOf(page->page, atoms::Annots), i);
    if (isHidden(annot, context)) {
      removed.push_back(annot);
      PDPageRemoveAnnot(page, i);
    } else if (PDAnnotGetOCMD(annot)) {
      PDAnnotRemoveOCMD(annot);
    } else {
      continue;
    }
    changed = true;
  }
  return changed;
}

/* Flattens the page's own content and its annotations. The annotations are flattened even when the content
 * raises. */
bool flattenPage(PDPage page, PDOCContext context, TaggedCopies* copies, Vector<PDAnnot>& removed) {
  bool changed = false;
  const BXErrorCode error = attempt([&] { changed = flattenPageContent(page, context, copies); });
  changed |= flattenAnnots(page, context, removed);
  raiseIf(error);
  return changed;
}

/* Makes the structure tree refer to the copies that the page now paints. References from other pages keep
 * the originals. */
void pointStructureAtCopies(PDPage page, const TaggedCopies& copies) {
  const KelObj root = dictOf(page->doc->catalog, atoms::StructTreeRoot);
  if (copies.empty() || isNull(root)) return;
  walkKids(root, [&](const StructKid& kid, const KidPlace&) {
    const bool isObject = kid.kind == KidKind::object;
    const KelObj original = isObject ? kid.object : kid.stream;
    if (isStream(original) && sameObject(kid.page, page->page)) {
      if (const auto copy = copies.find(KelObjIdentity(original)); copy != copies.end())
        KelDictPut(kid.value, isObject ? atoms::Obj : atoms::Stm, copy->second);
    }
    return WalkStep::enter;
  });
}

bool flattenDocument(PDDoc doc, PDOCContext context) {
  bool changed = false;
  Vector<PDAnnot> removed;
  Vector<KelObj> roots{entryOf(entryOf(doc->catalog, atoms::AcroForm), atoms::DR)};
  for (int32_t i = 0; i < PDDocGetNumPages(doc); ++i) {
    const AcquiredPDPage acquired(doc, i);
    const PDPage page = acquired;
    roots.push_back(resourcesOf(page)); /* inherited ones stay in the file when the page gets its own */
    changed |= flattenPage(page, context, nullptr, removed);
    roots.push_back(resourcesOf(page));
    for (KelObj annot : elementsOf(entryOf(page->page, atoms::Annots))) roots.push_back(annot);
  }
  /* References from the structure tree and from the form would keep them in the file. */
  DeletedAnnots widgets(doc);
  for (PDAnnot annot : removed) {
    if (PDAnnotIsWidget(annot))
      widgets.addAnnot(annot);
    else
      KelObjDestroyUnacquired(annot, true);
  }
  widgets.destroy();
  if (!flattenStreamsInPlace(roots, context)) return changed;
  notifyAllPagesChanged(doc);
  return true;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDEContentFlattenOC(PDEContent content, PDOCContext context) {
  return edge([&] {
    TaggedCopies copies;
    return PDEContentFlattenOCLevel(&checked(content), context, &copies);
  });
}

BXBool PDPageFlattenOC(PDPage page, PDOCContext context) {
  return edge([&] {
    synced(context, checked(page).doc);
    requireEditPermission(page->doc);
    TaggedCopies copies;
    Vector<PDAnnot> removed;
    bool changed = flattenPage(page, context, &copies, removed);
    changed |= flattenResourceCopies(page, context, copies);
    for (KelObj annot : elementsOf(entryOf(page->page, atoms::Annots)))
      changed |= flattenStreamCopies(annot, context, copies);
    unlessDamaged([&] { pointStructureAtCopies(page, copies); });
    return changed;
  });
}

BXBool PDDocFlattenOC(PDDoc doc, PDOCContext context) {
  return edge([&] {
    if (!doc || PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprModify, nullptr) != kPDPermGranted)
      return false;
    OCProperties& registry = OCProperties::Get(doc);
    if (!context) context = registry.GetDocContext();
    synced(context, doc);
    bool changed = false;
    editDocument(registry, kPDOCFlattened, nullptr, nullptr, [&] {
      if (registry.groupCount() > 0) changed = flattenDocument(doc, context);
      registry.RemoveOptionalContent();
      return nullptr;
    });
    return changed;
  });
}
