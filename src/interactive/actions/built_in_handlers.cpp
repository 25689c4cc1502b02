/* The nine built-in action handlers. They share their procedures, which switch on the action's subtype.
 * The PDActionHandler records are static, so clipboard data stays usable after a client has replaced the
 * handler that made the data. */
#include <variant>

#include "interactive/actions/action_data.h"
#include "interactive/entries.h"
#include "interactive/state.h"

namespace tovk {
namespace {

using ActionContent = std::variant<CGotoActionData, CURIActionData, CNamedActionData, CHideActionData,
                                   CLaunchActionData, CThreadActionData, CSetOCGStateActionData>;

// The subtype is kept beside the content because CGotoActionData serves GoTo, GoToR and GoToE
// alike, and paste needs the exact one to create the new action.
struct CPDActionHandlerData : BXAlloc {
  BXAtom subtype;
  ActionContent content;
};

// The returned object also selects the variant's alternative, which canPaste and paste later
// dispatch on. A subtype without a case raises badAction, so PDActionNewHandlerData gives null for
// it, as for a malformed action.
ActionContent readContent(BXAtom subtype, PDAction action) {
  switch (subtype) {
    case atoms::GoTo:
    case atoms::GoToR:
    case atoms::GoToE: return CGotoActionData(action);
    case atoms::URI: return CURIActionData(action);
    case atoms::Named: return CNamedActionData(action);
    case atoms::Hide: return CHideActionData(action);
    case atoms::Launch: return CLaunchActionData(action);
    case atoms::Thread: return CThreadActionData(action);
    case atoms::SetOCGState: return CSetOCGStateActionData(action);
    default: BXRaise(err::badAction);
  }
}

/* Null when the action is malformed or of another subtype. */
std::unique_ptr<CPDActionHandlerData> PDActionNewHandlerData(PDAction action) {
  std::unique_ptr<CPDActionHandlerData> data;
  unlessDamaged([&] {
    const BXAtom subtype = PDActionGetSubtype(action);
    data.reset(new CPDActionHandlerData{{}, subtype, readContent(subtype, action)});
  });
  return data;
}

// Makes a complete trial copy and frees it at once, so the answer rests on the same checks as copy
// itself.
BXBool canCopy(PDActionHandler*, PDAction action) { return PDActionNewHandlerData(action) != nullptr; }

// Ownership leaves the unique_ptr here: the caller holds a bare pointer that has to come back
// through destroyData. A malformed action gives null.
void* copy(PDActionHandler*, PDAction action) { return PDActionNewHandlerData(action).release(); }

// Just two kinds of content depend on the target document: a GoTo needs its page number to exist
// there, and a SetOCGState needs its own document. The others can be pasted anywhere, but null
// data, which copy returns for a malformed action, cannot.
BXBool canPaste(PDActionHandler*, PDDoc doc, void* data) {
  if (!data) return false;
  const ActionContent& content = static_cast<CPDActionHandlerData*>(data)->content;
  if (const auto* goTo = std::get_if<CGotoActionData>(&content)) return goTo->canPaste(doc);
  if (const auto* states = std::get_if<CSetOCGStateActionData>(&content)) return states->canPaste(doc);
  return true;
}

PDAction paste(PDActionHandler*, PDDoc doc, void* data) {
  require(data, err::cannotPaste);
  // Not const, because CThreadActionData::paste is not a const method.
  auto& copied = *static_cast<CPDActionHandlerData*>(data);
  const PDAction action = PDActionNew(doc, copied.subtype);
  // The action already exists in the document when its content is filled in. If that raises, the
  // half-filled action is destroyed again.
  auto undo = onFailure([&] { KelObjDestroy(action); });
  std::visit([&](auto& content) { content.paste(doc, action); }, copied.content);
  return action;
}

// The cast has to name the type that copy released, or the variant's destructor would not run.
void destroyData(PDActionHandler*, void* data) { delete static_cast<CPDActionHandlerData*>(data); }

// The subtype is a template argument because GetType is a plain function pointer: its lambda can
// capture nothing, but it can return a compile-time constant.
template <BXAtom subtype>
constexpr PDActionHandler handlerFor = {
    .size = sizeof(PDActionHandler),
    .GetType = [](PDActionHandler*) { return subtype; },
    .CanCopy = canCopy,
    .Copy = copy,
    .CanPaste = canPaste,
    .Paste = paste,
    .DestroyData = destroyData,
};

// These are initialized at compile time, so they are complete before any code runs, and their
// addresses stay valid for the registry and for clipboard slots.
constinit PDActionHandler CGotoAction = handlerFor<atoms::GoTo>;
constinit PDActionHandler CGotoRAction = handlerFor<atoms::GoToR>;
constinit PDActionHandler CGotoEAction = handlerFor<atoms::GoToE>;
constinit PDActionHandler CURIAction = handlerFor<atoms::URI>;
constinit PDActionHandler CNamedAction = handlerFor<atoms::Named>;
constinit PDActionHandler CHideAction = handlerFor<atoms::Hide>;
constinit PDActionHandler CLaunchAction = handlerFor<atoms::Launch>;
constinit PDActionHandler CThreadAction = handlerFor<atoms::Thread>;
constinit PDActionHandler CSetOCGStateAction = handlerFor<atoms::SetOCGState>;

}  // namespace

void PDActionHandlerListCreate() {
  for (PDActionHandler* handler : {&CGotoAction, &CGotoRAction, &CGotoEAction, &CURIAction, &CNamedAction,
                                   &CHideAction, &CLaunchAction, &CThreadAction, &CSetOCGStateAction})
    interactiveState().actionHandlers.addBuiltIn(handler);
}

}  // namespace tovk
