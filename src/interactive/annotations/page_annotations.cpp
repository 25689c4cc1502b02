/* The Annots array of a page. */
#include "document/document.h"
#include "document/preferences.h"
#include "interactive/annotations/annotation.h"
#include "interactive/handler_list.h"
#include "interactive/object_lists.h"
#include "objects/accessors.h"
#include "objects/array.h"

namespace tovk {
namespace {

KelObj annotsOf(PDPage page) { return entryOf(checked(page).page, atoms::Annots); }

bool takesSequenceNumber(KelObj element) {
  if (!isDict(element)) return false;
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(nameOf(element, atoms::Subtype));
  return TOVK_HAS_PROC(handler, GetFlags) &&
         (handler->GetFlags(handler, element) & kPDAnnotTakesSequenceNumber);
}

int32_t sequenceNumber(PDPage page, PDAnnot annot) {
  if (!takesSequenceNumber(annot)) return -1;
  int32_t count = 0;
  for (KelObj element : elementsOf(annotsOf(page))) {
    if (!takesSequenceNumber(element)) continue;
    ++count;
    if (KelObjEqual(element, annot)) return count;
  }
  return -1;
}

/* The optional entry P must not name another page, from which the annotation was moved or copied: in a copy
 * it would keep that page in the file. A pop-up is on the page of its parent. */
void correctPage(PDAnnot annot, KelObj page) {
  for (KelObj dict : {annot, dictOf(annot, atoms::Popup)}) {
    if (isDict(dict) && KelDictKnown(dict, atoms::P)) KelDictPut(dict, atoms::P, page);
  }
}

void removeElement(PDPage page, KelObj annots, int32_t index, PDAnnot annot) {
  /* Listeners of the will-remove notification may have changed the array. */
  if (!KelObjEqual(KelArrayGet(annots, index), annot)) index = KelArrayIndexOf(annots, annot);
  if (index < 0) return;
  if (isDict(annot)) KelDictRemove(annot, atoms::IRT);
  KelArrayRemoveNth(annots, index);
  if (KelArrayLength(annots) == 0) KelDictRemove(checked(page).page, atoms::Annots);
}

void notifySequenceChanged(PDPage page, int32_t first) {
  const BXAtom key = atomFromText("Sequence");
  for (int32_t index = first; index < PDPageGetNumAnnots(page); ++index) {
    const PDAnnot annot = PDPageGetAnnot(page, index);
    if (isDict(annot)) BXNotifyAnnotDidChange(annot, key, 0);
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

int32_t PDPageGetNumAnnots(PDPage page) {
  return edge([&] { return lengthOf(annotsOf(page)); });
}

PDAnnot PDPageGetAnnot(PDPage page, int32_t index) {
  return edge([&] { return KelArrayGet(annotsOf(page), index); });
}

int32_t PDPageGetAnnotIndex(PDPage page, PDAnnot annot) {
  return edge([&] {
    const KelObj annots = annotsOf(page);
    return isArray(annots) ? KelArrayIndexOf(annots, annot) : -1;
  });
}

int32_t PDPageGetAnnotSequence(PDPage page, PDAnnot annot) {
  return edge([&] {
    int32_t number = -1;
    ignoreErrors([&] { number = sequenceNumber(page, annot); });
    return number;
  });
}

PDAnnot PDPageCreateAnnot(PDPage page, BXAtom subtype, const BXFixedRect* rect) {
  return edge([&] {
    const KelDoc doc = checked(page).doc->kel;
    require(rect);
    const PDAnnot annot = KelNewDict(doc, true, 3);
    putName(annot, atoms::Type, atoms::Annot);
    putName(annot, atoms::Subtype, subtype);
    KelDictPutRect(doc, annot, atoms::Rect, rect);
    BXNotifyPageDidCreateAnnot(annot, page);
    return annot;
  });
}

void PDPageAddAnnot(PDPage page, int32_t addAfter, PDAnnot annot) {
  edge([&] {
    PDPageCheckValid(page);
    BXNotifyPageWillAddAnnot(page, addAfter, annot);
    const BXErrorCode error = attempt([&] {
      const KelObj pageDict = checked(page).page;
      insertIntoArray(pageDict, atoms::Annots, addAfter, checkedAnnot(annot));
      if (pageDict.indirect) correctPage(annot, pageDict);
    });
    BXNotifyPageDidAddAnnot(page, annot, error);
    raiseIf(error);
  });
}

PDAnnot PDPageAddNewAnnot(PDPage page, int32_t addAfter, BXAtom subtype, const BXFixedRect* rect) {
  const PDAnnot annot = PDPageCreateAnnot(page, subtype, rect);
  PDPageAddAnnot(page, addAfter, annot);
  return annot;
}

void PDPageRemoveAnnot(PDPage page, int32_t index) {
  edge([&] {
    const KelObj annots = annotsOf(page);
    require(index >= 0 && index < lengthOf(annots));
    const PDAnnot annot = KelArrayGet(annots, index);
    BXNotifyPageWillRemoveAnnot(page, index);
    const BXErrorCode error = attempt([&] { removeElement(page, annots, index, annot); });
    BXNotifyPageDidRemoveAnnot(page, index, error);
    BXNotifyPageDidRemoveAnnotEx(page, annot, error);
    raiseIf(error);
    if (PDPrefGetAnnotSequenceNumbers()) notifySequenceChanged(page, index);
  });
}
