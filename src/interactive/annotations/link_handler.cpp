/* The built-in handler that copies and pastes links. Clients can call its procedures directly, so these
 * are wrapped in `edge` like exported functions. */
#include "document/document.h"
#include "interactive/annotations/annotation.h"
#include "interactive/state.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

struct ActionDataDestroyer {
  void operator()(PDActionClipboardData* data) const {
    ignoreErrors([&] { PDActionDestroyClipboardData(data); });
  }
};
using ActionData = std::unique_ptr<PDActionClipboardData, ActionDataDestroyer>;

struct ClipData : BXAlloc {
  uint32_t flags;
  BXFixedRect rect;
  PDLinkAnnotBorder border;
  PDColorValueRec color;
  BXAtom highlightMode;
  ActionData action;         /* may be null */
  ActionData previousAction; /* the PA entry; may be null */
};

/* Both return the null object when the entry is not a valid action. */
PDAction actionOf(PDAnnot link) { return PDActionGetKelObj(PDLinkAnnotGetAction(link)); }
PDAction previousActionOf(PDAnnot link) { return PDActionGetKelObj(KelDictGet(link, atoms::PA)); }

BXFixed halfOfSum(int64_t a, int64_t b) { return saturate<BXFixed>((a + b) / 2); }

BXFixedPoint centerOfCropBox(PDPage page) {
  BXFixedRect box;
  PDPageGetCropBox(page, &box);
  return {halfOfSum(box.left, box.right), halfOfSum(box.top, box.bottom)};
}

BXFixedRect centeredOn(const BXFixedRect& rect, BXFixedPoint center) {
  const BXFixed halfWidth = halfOfSum(rect.right, -int64_t{rect.left});
  const BXFixed halfHeight = halfOfSum(rect.top, -int64_t{rect.bottom});
  return {BXFixedAddClamped(center.h, -halfWidth), BXFixedAddClamped(center.v, halfHeight),
          BXFixedAddClamped(center.h, halfWidth), BXFixedAddClamped(center.v, -halfHeight)};
}

BXBool canCopy(PDAnnotHandler*, PDPage page, PDAnnot link) {
  return edge([&]() -> BXBool {
    const BXErrorCode refused = attempt([&] {
      const PDDoc doc = page ? PDPageGetDoc(page) : PDDocFromKelDoc(KelObjGetDoc(PDAnnotGetKelObj(link)));
      PDDocRequirePerm(doc, kPDPermObjLink, kPDPermOprExport);
    });
    if (refused || PDAnnotGetSubtype(link) != atoms::Link) return false;
    auto isCopyable = [](PDAction action) { return isNull(action) || PDActionCanCopy(action); };
    return isCopyable(actionOf(link)) && isCopyable(previousActionOf(link));
  });
}

void* copy(PDAnnotHandler* handler, PDPage page, PDAnnot link) {
  return edge([&]() -> void* {
    if (!canCopy(handler, page, link)) return nullptr;
    auto data = std::make_unique<ClipData>();
    data->action.reset(PDActionCopy(actionOf(link)));
    data->previousAction.reset(PDActionCopy(previousActionOf(link)));
    PDAnnotGetRect(link, &data->rect);
    PDAnnotGetColor(link, &data->color);
    PDLinkAnnotGetBorder(link, &data->border);
    data->highlightMode = PDAnnotGetHighlightMode(link);
    data->flags = PDAnnotGetFlags(link);
    return data.release();
  });
}

BXBool canPaste(PDAnnotHandler*, PDPage page, const BXFixedPoint*, void* clipData) {
  return edge([&]() -> BXBool {
    const auto* data = static_cast<const ClipData*>(clipData);
    if (!data) return false;
    const PDDoc doc = PDPageGetDoc(page);
    auto fits = [&](const ActionData& action) { return !action || PDActionCanPaste(doc, action.get()); };
    return fits(data->action) && fits(data->previousAction) &&
           PDDocPermRequest(doc, kPDPermObjLink, kPDPermOprCreate, nullptr) == kPDPermGranted;
  });
}

PDAnnot paste(PDAnnotHandler* handler, PDPage page, const BXFixedPoint* center, void* clipData) {
  return edge([&] {
    require(canPaste(handler, page, center, clipData), err::transferNotPermitted);
    const auto& data = *static_cast<const ClipData*>(clipData);
    const BXFixedRect rect = centeredOn(data.rect, center ? *center : centerOfCropBox(page));
    const PDAnnot link = PDPageAddNewAnnot(page, kPDAfterLast, atoms::Link, &rect);
    PDLinkAnnotSetBorder(link, &data.border);
    PDAnnotSetColor(link, &data.color);
    PDAnnotSetHighlightMode(link, data.highlightMode);
    PDAnnotSetFlags(link, data.flags);
    const PDDoc doc = PDPageGetDoc(page);
    if (data.action) KelDictPut(link, atoms::A, PDActionPaste(doc, data.action.get()));
    if (data.previousAction) KelDictPut(link, atoms::PA, PDActionPaste(doc, data.previousAction.get()));
    return link;
  });
}

constinit PDAnnotHandler linkHandler = {
    .size = sizeof(PDAnnotHandler),
    .GetType = [](PDAnnotHandler*) { return atoms::Link; },
    .CanCopy = canCopy,
    .Copy = copy,
    .CanPaste = canPaste,
    .Paste = paste,
    .DestroyData = [](PDAnnotHandler*, void* data) { delete static_cast<ClipData*>(data); },
};

}  // namespace

void PDLinkAnnotHandlerRegister() { interactiveState().annotHandlers.addBuiltIn(&linkHandler); }

}  // namespace tovk
