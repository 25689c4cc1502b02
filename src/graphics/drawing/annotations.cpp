/*
 * Decides which annotations of a page are drawn, in which order and with which appearance stream.
 * The layer order starts from the page order, drops annotations with a negative layer and sorts
 * the rest; an annotation's handler can set its layer. The appearance is chosen separately for a
 * single annotation, from its flags, the preferences and its handler.
 */
#include "graphics/drawing/annotations.h"

#include <algorithm>

#include "interactive/annotations/annotation.h"
#include "interactive/annotations/appearance.h"
#include "interactive/handler_list.h"
#include "objects/syntax/peek.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "tovk/pd/pages.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

// The layer order tests for values below 0, so a negative layer from a handler has the same
// effect.
constexpr int32_t notDrawn = -1;

BXAtom subtypeOf(PDAnnot annot) { return nameOf(annot, atoms::Subtype); }

// Starts from the default layer, which later steps may replace, the handler's answer last. When
// damage ends the steps early, the value set so far is returned.
int32_t AnnotGetDrawLayer(PDPage page, PageAnnotSet& all, PDAnnot annot) {
  int32_t layer = kPDAnnotDefaultLayer;
  unlessDamaged([&] {
    if (isDict(PDAnnotInfoLookup(all, PDAnnotPopupOwner(annot)))) layer = notDrawn;
    PDAnnotHandler* handler = PDGetAnnotHandlerByName(subtypeOf(annot));
    if (!TOVK_HAS_PROC(handler, GetInfo)) return;
    PDAnnotInfo* info = askAnnotHandler([&] { return handler->GetInfo(handler, annot, page); });
    if (!info) return;
    // The layer is copied out before the info goes back to the handler for deletion. If the
    // structure lacks the field, the earlier layer stays.
    if (TOVK_HAS_FIELD(info, layer)) layer = info->layer;
    if (TOVK_HAS_PROC(handler, DeleteInfo)) handler->DeleteInfo(handler, info);
  });
  return layer;
}

// Falls back to ordinary access when the annotation cannot be peeked. Both ways have to apply the
// same test: Subtype is Link and there is no AP. The caller supplies `scratch`, so one tree serves
// all annotations of a page.
bool isBareLink(PDAnnot annot, ObjTree& scratch) {
  if (!KelObjPeek(annot, scratch))
    return subtypeOf(annot) == atoms::Link && isNull(entryOf(annot, atoms::AP));
  const ObjValue dict = scratch.value();
  if (dict.Type() != kelDict) return false;
  const ObjValue subtype = dict.Get("Subtype");
  return subtype.Type() == kelName && subtype.AsName() == "Link" && !dict.Get("AP").IsNotNull();
}

}  // namespace

bool hasOnlyBareLinks(PDPage page) {
  ObjTree scratch;
  bool onlyLinks = true;
  const BXErrorCode fault = unlessDamaged([&] {
    for (const PDAnnot annot : elementsOf(entryOf(PDPageGetKelObj(page), atoms::Annots)))
      onlyLinks = onlyLinks && isBareLink(annot, scratch);
  });
  // A page that could not be read to the end gives false, even if the links seen so far were bare.
  return onlyLinks && !fault;
}

bool AnnotHandlerWantsDraw(PDAnnot annot) {
  if (subtypeOf(annot) == BXAtomNull) return false;
  PDAnnotHandler* handler = PDGetAnnotHandlerByName(subtypeOf(annot));
  // A handler can only decline: without a CanDraw procedure the annotation is drawn.
  return !TOVK_HAS_PROC(handler, CanDraw) ||
         askAnnotHandler([&] { return handler->CanDraw(handler, annot); });
}

KelObj AnnotGetDrawAppearance(PDAnnot annot, bool printing, AppearanceMode mode) {
  const uint32_t flags = PDAnnotGetFlags(annot);
  const BXAtom subtype = subtypeOf(annot);
  if (flags & kPDAnnotHidden) return kelNullObj;
  // NoView and the preferences count only on screen; the Print flag, from which popups are exempt,
  // and the handler's consent count only in print. An annotation with both NoView and Print set is
  // therefore printed but not shown. Sounds are also hidden by the preference for text notes.
  if (printing) {
    if (!AnnotHandlerWantsDraw(annot) || !((flags & kPDAnnotPrint) || subtype == atoms::Popup))
      return kelNullObj;
  } else if ((flags & kPDAnnotNoView) || PDPrefGetDontDrawAnnot(subtype) ||
             (subtype == atoms::Sound && PDPrefGetDontDrawAnnot(atoms::Text))) {
    return kelNullObj;
  }
  KelObj form = kelNullObj;
  // `mode` reaches the handler only in print and for 3D annotations; otherwise the normal
  // appearance is taken and `mode` has no effect.
  const bool found = printing || atomText(subtype) == "3D"
                         ? PDAnnotHandlerGetAppearance(annot, mode, nullptr, &form)
                         : PDAnnotGetNormalAppearance(annot, &form);
  return found ? form : kelNullObj;
}

bool isPartOfDocument(PDAnnot annot) {
  return PDAnnotIsWidget(annot) || PDAnnotIsScreen(annot) || PDAnnotIsTypewriter(annot);
}

int32_t PDPageCountDrawableAnnots(PDPage page, bool countAll, bool stampsToo) {
  const int32_t count = PDPageGetNumAnnots(page);
  if (countAll) return count;
  const bool any = std::ranges::any_of(PDPageGetAnnotsInPageOrder(page), [&](PDAnnot annot) {
    const BXAtom subtype = subtypeOf(annot);
    return isPartOfDocument(annot) || (stampsToo && (subtype == atoms::Stamp || subtype == atoms::Watermark));
  });
  // One match is enough for the full count: five annotations with a single form field among them
  // give 5, not 1.
  return any ? count : 0;
}

Vector<PDAnnot> PDPageGetAnnotsInPageOrder(PDPage page) {
  Vector<PDAnnot> annots;
  const int32_t count = PDPageGetNumAnnots(page);
  for (int32_t index = 0; index < count; ++index) {
    // Each annotation is read under its own guard, so a damaged one is skipped and the loop goes
    // on.
    unlessDamaged([&] {
      const PDAnnot annot = PDPageGetAnnot(page, index);
      if (isDict(annot)) annots.push_back(annot);
    });
  }
  return annots;
}

Vector<PDAnnot> PDPageGetAnnotsInLayerOrder(PDPage page, std::span<const BXAtom> subtypes) {
  PageAnnotSet all(page);
  Vector<std::pair<int32_t, PDAnnot>> layered;
  for (const PDAnnot annot : PDPageGetAnnotsInPageOrder(page)) {
    if (!subtypes.empty() && std::ranges::count(subtypes, subtypeOf(annot)) == 0) continue;
    const int32_t layer = AnnotGetDrawLayer(page, all, annot);
    // A popup also depends on its parent: when the parent is not drawn, the popup is dropped
    // whatever its own layer.
    if (layer < 0 ||
        (PDAnnotIsPopupWithParent(annot) && AnnotGetDrawLayer(page, all, PDAnnotPopupOwner(annot)) < 0))
      continue;
    layered.emplace_back(layer, annot);
  }
  // The sort has to be stable to keep the page order within a layer: A, B and C on layers 2, 1 and
  // 2 come out as B, A, C.
  std::stable_sort(layered.begin(), layered.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  Vector<PDAnnot> annots;
  for (const auto& entry : layered) annots.push_back(entry.second);
  return annots;
}

}  // namespace tovk
