/* Automatic state changes: the usage application dictionaries (AS) of a configuration. */
#include "document/preferences.h"
#include "optional_content/context.h"
#include "optional_content/lists.h"
#include "optional_content/usage_handlers.h"
#include "tovk/pdoc/usage.h"

namespace tovk {
namespace {

/* The groups whose state differs from what the event asks for, in the order in which AS names them. */
Vector<PDOCG> findChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  // Syncing gives each group of the registry a slot in the context's states, which GetOCGState
  // indexes below without a check.
  const OCProperties& registry = *synced(context, config).registry;
  Vector<PDOCG> named;
  UsageMarks marks;
  for (KelObj application : elementsOf(entryOf(config->GetDict(), atoms::AS))) {
    if (!isName(entryOf(application, atoms::Event), event)) continue;
    const Vector<PDOCG> groups = registry.OCGListFromKelArray(entryOf(application, atoms::OCGs));
    named.insert(named.end(), groups.begin(), groups.end());
    for (KelObj category : elementsOf(entryOf(application, atoms::Category))) {
      // A category that is not a name, or has no handler, adds no marks. Its groups still enter
      // the list and are passed over at the end unless another category marks them.
      const UsageHandler* handler =
          isName(category) ? UsageHandler::forCategory(KelNameValue(category)) : nullptr;
      if (handler) handler->Apply(groups, context, event, marks);
    }
  }

  Vector<PDOCG> changes;
  for (PDOCG group : named) {
    const auto mark = marks.extract(group); /* so that a group counts once */
    // A group that no handler marked keeps its state. If A is on and marked off, B is on and
    // marked on, C is unmarked, and AS names A, B, A, C, the result is A alone.
    if (mark && mark.mapped() != context->GetOCGState(group)) changes.push_back(group);
  }
  return changes;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDOCG* PDOCContextFindAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  return edge([&] { return newListUnlessEmpty(findChanges(context, config, event)); });
}

BXBool PDOCContextApplyAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  return edge([&] {
    // Without a client procedure, or when it declines, nothing is evaluated and the result is
    // false.
    const auto allowed = reinterpret_cast<PDOCAutoStateProc>(preferences().ocAutoStateProc);
    if (!allowed || !allowed()) return false;
    const Vector<PDOCG> changes = findChanges(context, config, event);
    // Inverting suffices, because findChanges returns just the groups whose state differs from
    // their mark.
    PDOCContextToggleOCGStates(context, changes);
    return !changes.empty();
  });
}

PDOCContext PDOCContextMakeCopyWithAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  return edge([&] {
    OCContextHolder copy(PDOCContextMakeCopy(context));
    // Silences the state changes in the copy; notifications are on again before the caller
    // receives it.
    copy->notificationsSuppressed = true;
    PDOCContextApplyAutoStateChanges(copy.get(), config, event);
    copy->notificationsSuppressed = false;
    return copy.release();
  });
}
