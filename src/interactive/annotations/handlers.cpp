/* The registry of annotation handlers, and copy and paste through them. */
#include "interactive/annotations/annotation.h"
#include "interactive/state.h"

using namespace tovk;

struct PDAnnotClipboardData : BXAlloc {
  PDAnnotHandler* handler = nullptr;
  void* data = nullptr;
};

void PDRegisterAnnotHandler(PDAnnotHandler* handler) {
  edge([&] { interactiveState().annotHandlers.add(handler); });
}

PDAnnotHandler* PDGetAnnotHandlerByName(BXAtom subtype) {
  return edge([&] { return interactiveState().annotHandlers.find(subtype); });
}

BXBool PDAnnotCanCopy(PDPage page, PDAnnot annot) {
  return edge([&]() -> BXBool {
    PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(annot));
    if (!TOVK_HAS_PROC(handler, CanCopy) || !TOVK_HAS_PROC(handler, Copy)) return false;
    return handler->CanCopy(handler, page, annot);
  });
}

PDAnnotClipboardData* PDAnnotCopy(PDPage page, PDAnnot annot) {
  return edge([&]() -> PDAnnotClipboardData* {
    PDAnnotHandler* handler = PDGetAnnotHandlerByName(PDAnnotGetSubtype(annot));
    if (!TOVK_HAS_PROC(handler, Copy)) return nullptr;
    auto clipboard = std::make_unique<PDAnnotClipboardData>();
    clipboard->handler = handler;
    clipboard->data = handler->Copy(handler, page, annot);
    return clipboard.release();
  });
}

BXBool PDAnnotCanPaste(PDPage page, const BXFixedPoint* center, PDAnnotClipboardData* clipboard) {
  PDAnnotHandler* handler = clipboard ? clipboard->handler : nullptr;
  if (!TOVK_HAS_PROC(handler, CanPaste) || !TOVK_HAS_PROC(handler, Paste)) return false;
  BXBool accepted = false;
  ignoreErrors([&] { accepted = handler->CanPaste(handler, page, center, clipboard->data); });
  return accepted;
}

PDAnnot PDAnnotPaste(PDPage page, const BXFixedPoint* center, PDAnnotClipboardData* clipboard) {
  return edge([&] {
    require(clipboard && TOVK_HAS_PROC(clipboard->handler, Paste), err::cannotPaste);
    return clipboard->handler->Paste(clipboard->handler, page, center, clipboard->data);
  });
}

void PDAnnotDestroyClipboardData(PDAnnotClipboardData* clipboard) {
  edge([&] {
    const std::unique_ptr<PDAnnotClipboardData> owned(clipboard);
    if (owned && TOVK_HAS_PROC(owned->handler, DestroyData))
      owned->handler->DestroyData(owned->handler, owned->data);
  });
}
