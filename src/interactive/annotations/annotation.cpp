/*
 * Checks and classifies annotation objects, finds the annotation that a reply belongs to, and
 * sends change notifications. Two levels of checking run through it: checkedAnnot asks for a
 * dictionary and raises, while PDAnnotIsValid also asks for a Rect entry and answers false. The
 * subtype tests for widgets, screens and print marks build on the second, so they can be asked
 * about any object. Reply lookup relies on a page set that is read once and then reused.
 */
#include "interactive/annotations/annotation.h"

#include "document/globals.h"
#include "interactive/state.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

BXAtom subtypeIfValid(PDAnnot annot) {
  return PDAnnotIsValid(annot) ? nameOf(annot, atoms::Subtype) : BXAtomNull;
}

}  // namespace

PDAnnot checkedAnnot(PDAnnot annot) {
  // An object that cannot be read counts as no dictionary, so the caller gets badAnnotation rather
  // than the reading error.
  require(readOr(false, [&] { return isDict(annot); }), err::badAnnotation);
  return annot;
}

bool PDAnnotIsPopupWithParent(PDAnnot annot) {
  return nameOf(annot, atoms::Subtype) == atoms::Popup && isDict(KelDictGet(annot, atoms::Parent));
}

PDAnnot PDAnnotPopupOwner(PDAnnot annot) {
  return edge([&] {
    return PDAnnotIsPopupWithParent(checkedAnnot(annot)) ? KelDictGet(annot, atoms::Parent) : annot;
  });
}

bool PDAnnotIsWidget(PDAnnot annot) { return subtypeIfValid(annot) == atoms::Widget; }

bool PDAnnotIsScreen(PDAnnot annot) { return subtypeIfValid(annot) == atoms::Screen; }

bool PDAnnotIsTrapNetOrPrinterMark(PDAnnot annot) {
  const BXAtom subtype = subtypeIfValid(annot);
  return subtype == atoms::TrapNet || subtype == atoms::PrinterMark;
}

bool PDAnnotIsTypewriter(PDAnnot annot) {
  return PDAnnotGetSubtype(annot) == atoms::FreeText && nameOf(annot, atoms::IT) == atoms::FreeTextTypewriter;
}

bool PageAnnotSet::contains(PDAnnot annot) {
  if (!read_) {
    for (KelObj element : elementsOf(entryOf(PDPageGetKelObj(page_), atoms::Annots))) {
      // Membership is decided by object identity, which direct dictionaries lack. They are left
      // out here and are not found below.
      if (element.indirect) identities_.insert(KelObjIdentity(element));
    }
    // Set after the loop, so a read that raises is repeated at the next call. Identities that were
    // already inserted do no harm in a set.
    read_ = true;
  }
  return annot.indirect && identities_.contains(KelObjIdentity(annot));
}

PDAnnot PDAnnotInfoLookup(PageAnnotSet& page, PDAnnot annot) {
  const PDAnnot parent = dictOf(annot, atoms::IRT);
  // An annotation that names itself as its parent is no reply.
  if (isNull(parent) || KelObjEqual(parent, annot) || nameOf(annot, atoms::RT) == atoms::Group)
    return kelNullObj;
  return page.contains(parent) ? parent : kelNullObj;
}

}  // namespace tovk

using namespace tovk;

BXBool PDAnnotIsValid(PDAnnot annot) {
  return edge([&] {
    // The type is tested first, as the key lookup needs a dictionary. The presence of Rect is
    // enough; its value is not examined.
    return BXBool{readOr(false, [&] { return isDict(annot) && KelDictKnown(annot, atoms::Rect); })};
  });
}

KelObj PDAnnotGetKelObj(PDAnnot annot) { return PDAnnotIsValid(annot) ? annot : kelNullObj; }

PDAnnot PDAnnotFromKelObj(KelObj obj) {
  edge([&] { require(PDAnnotIsValid(obj), err::badAnnotation); });
  return obj;
}

BXBool PDAnnotEqual(PDAnnot annot, PDAnnot other) {
  return edge([&] { return KelObjEqual(checkedAnnot(annot), other); });
}

BXAtom PDAnnotGetSubtype(PDAnnot annot) {
  return edge([&] { return nameOf(checkedAnnot(annot), atoms::Subtype); });
}

void PDAnnotNotifyWillChange(PDAnnot annot, BXAtom key) {
  // Unlike changeAnnot, which raises, this drops any error, so the caller's change goes ahead.
  ignoreErrors([&] { BXNotifyAnnotWillChange(annot, key); });
}

void PDAnnotNotifyDidChange(PDAnnot annot, BXAtom key, BXErrorCode error) {
  ignoreErrors([&] {
    requireStarted();
    BXNotifyAnnotDidChange(annot, key, error);
    const auto flush = globals().purgeResources;
    // A changed appearance may leave cached resources out of date, so the document's are purged if
    // a hook is set. Validity is tested first because the document is taken from the annotation.
    if (key == atoms::AP && flush && PDAnnotIsValid(annot)) flush(KelObjGetDoc(annot));
  });
}
