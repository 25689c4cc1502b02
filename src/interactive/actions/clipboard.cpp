/* The registry of action handlers, and copy and paste of a chain of actions through them. */
#include "document/document.h"
#include "interactive/actions/action.h"
#include "interactive/error_codes.h"
#include "interactive/state.h"

using namespace tovk;

/* One slot for each action of the chain. When the copy stopped early, the remaining slots have no handler. */
struct PDActionClipboardData : BXAlloc {
  // The slot remembers the handler that made the data, so pasting and destroying go to that
  // handler even if another one has since been registered for the subtype.
  struct Slot {
    PDActionHandler* handler = nullptr;
    void* data = nullptr;
  };
  Vector<Slot> slots;
};

namespace tovk {
namespace {

/* Whether the action's document permits export. An action that is just a direct name belongs to no
 * document, so it may always be copied. */
bool mayCopy(PDAction action) {
  // A direct name has no entries, and there is no document to ask for permission.
  if (!KelObjHasEntry(action)) return true;
  const PDDoc doc = PDDocFromKelDoc(KelObjGetDoc(action));
  return PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprExport, nullptr) == kPDPermGranted;
}

bool mayPaste(PDDoc doc) {
  return PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprModify, nullptr) == kPDPermGranted;
}

PDActionHandler* handlerOf(PDAction action) { return PDGetActionHandlerByType(PDActionGetSubtype(action)); }

// Fills the slot and returns true, or returns false to end the copy. The slot is assigned after
// Copy has returned, so a failing Copy leaves it without a handler. Running out of memory is
// raised again, whereas other errors just cut the chain short.
bool copyInto(PDActionClipboardData::Slot& slot, PDAction action) {
  PDActionHandler* handler = handlerOf(action);
  if (!mayCopy(action) || !TOVK_HAS_PROC(handler, Copy)) return false;
  const BXErrorCode error = attempt([&] { slot = {handler, handler->Copy(handler, action)}; });
  require(error != err::outOfMemory, error);
  return !error;
}

}  // namespace

PDActionHandler* PDGetActionHandlerByType(BXAtom subtype) {
  return interactiveState().actionHandlers.find(subtype);
}

}  // namespace tovk

void PDRegisterActionHandler(PDActionHandler* handler) {
  edge([&] {
    // The registry hands back the handler that the new one displaces, if there was one, and it
    // gets its Destroy call here.
    PDActionHandler* replaced = interactiveState().actionHandlers.add(handler);
    if (TOVK_HAS_PROC(replaced, Destroy)) replaced->Destroy(replaced);
  });
}

BXBool PDActionCanCopy(PDAction action) {
  return edge([&]() -> BXBool {
    if (!PDActionIsValid(action) || !mayCopy(action)) return false;
    // One member without a willing handler makes the whole chain uncopyable. PDActionCopy is more
    // lenient and keeps the members before the failing one.
    return PDActionWalkChain(action, [](PDAction member) {
      PDActionHandler* handler = handlerOf(member);
      return TOVK_HAS_PROC(handler, CanCopy) && handler->CanCopy(handler, member);
    });
  });
}

PDActionClipboardData* PDActionCopy(PDAction action) {
  return edge([&]() -> PDActionClipboardData* {
    // The chain is listed before any handler runs, which also gives the number of slots.
    Vector<PDAction> chain;
    PDActionWalkChain(action, [&](PDAction member) {
      chain.push_back(member);
      return true;
    });
    if (chain.empty()) return nullptr;
    auto* clipboard = new PDActionClipboardData;
    // Set up before the slots are allocated, so that a failure there or in a later copy frees the
    // clipboard and the data gathered so far.
    auto undo = onFailure([&] { PDActionDestroyClipboardData(clipboard); });
    clipboard->slots.resize(chain.size());
    for (size_t i = 0; i < chain.size(); ++i) {
      // If the second of three actions fails, slot 0 is filled and slots 1 and 2 stay empty.
      // PDActionCanPaste then answers false, while PDActionPaste would skip the two empty slots.
      if (!copyInto(clipboard->slots[i], chain[i])) break;
    }
    return clipboard;
  });
}

BXBool PDActionCanPaste(PDDoc doc, PDActionClipboardData* clipboard) {
  return edge([&]() -> BXBool {
    if (!clipboard || !mayPaste(doc)) return false;
    return std::all_of(clipboard->slots.begin(), clipboard->slots.end(), [&](const auto& slot) {
      return TOVK_HAS_PROC(slot.handler, CanPaste) && slot.handler->CanPaste(slot.handler, doc, slot.data);
    });
  });
}

PDAction PDActionPaste(PDDoc doc, PDActionClipboardData* clipboard) {
  return edge([&] {
    require(clipboard && mayPaste(doc), err::cannotPaste);
    PDAction first = kelNullObj;
    PDAction last = kelNullObj;
    for (const auto& [handler, data] : clipboard->slots) {
      if (!TOVK_HAS_PROC(handler, Paste)) continue;
      const PDAction pasted = handler->Paste(handler, doc, data);
      if (isNull(pasted)) continue;
      if (isNull(first)) first = pasted;
      // The exchange yields the previously pasted action and makes the new one the last. For A and
      // B the calls are SetNext(null object, A) and SetNext(A, B).
      PDActionSetNext(std::exchange(last, pasted), pasted);
    }
    return first;
  });
}

void PDActionDestroyClipboardData(PDActionClipboardData* clipboard) {
  edge([&] {
    // Takes ownership first, so the clipboard itself is freed even if a DestroyData call raises.
    // Null is accepted and does nothing.
    const std::unique_ptr<PDActionClipboardData> owned(clipboard);
    if (!owned) return;
    for (const auto& [handler, data] : owned->slots) {
      if (TOVK_HAS_PROC(handler, DestroyData)) handler->DestroyData(handler, data);
    }
  });
}
