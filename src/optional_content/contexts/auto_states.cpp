/* Automatic state changes: the usage application dictionaries (AS) of a configuration. */
#include "document/preferences.h"
#include "optional_content/contexts/context.h"
#include "optional_content/lists.h"
#include "optional_content/usage_handlers.h"
#include "tovk/pdoc/usage.h"

namespace tovk {
namespace {

/* The limit on (group, category) pairs evaluated. Usage application dictionaries may share their arrays,
 * so the file size does not bound the number of pairs. */
constexpr uint64_t mostUsages = 1 << 22;

/* Returns the groups whose state `event` would change, in the order in which AS lists them. */
Vector<PDOCG> findChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  const OCProperties& registry = *synced(context, config).registry;
  Vector<PDOCG> named;
  UsageMarks marks;
  uint64_t usages = 0;
  for (KelObj application : elementsOf(config->GetEntry(atoms::AS))) {
    if (!isName(entryOf(application, atoms::Event), event)) continue;
    const KelObj listed = entryOf(application, atoms::OCGs);
    const KelObj categories = entryOf(application, atoms::Category);
    usages += (uint64_t{1} + lengthOf(listed)) * (uint64_t{1} + lengthOf(categories));
    require(usages <= mostUsages, err::tooComplex);
    const Vector<PDOCG> groups = registry.OCGListFromKelArray(listed);
    named.insert(named.end(), groups.begin(), groups.end());
    for (KelObj category : elementsOf(categories)) {
      const UsageHandler* handler =
          isName(category) ? UsageHandler::forCategory(KelNameValue(category)) : nullptr;
      if (handler) handler->Apply(groups, context, event, marks);
    }
  }

  Vector<PDOCG> changes;
  for (PDOCG group : named) {
    /* Extract removes the mark, so that a group listed twice is returned once. */
    const auto mark = marks.extract(group);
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
    const auto allowed = reinterpret_cast<PDOCAutoStateProc>(preferences().ocAutoStateProc);
    if (!allowed || !allowed()) return false;
    const Vector<PDOCG> changes = findChanges(context, config, event);
    PDOCContextToggleOCGStates(context, changes);
    return !changes.empty();
  });
}

PDOCContext PDOCContextMakeCopyWithAutoStateChanges(PDOCContext context, PDOCConfig config, BXAtom event) {
  return edge([&] {
    OCContextHolder copy(PDOCContextMakeCopy(context));
    copy->notificationsSuppressed = true;
    PDOCContextApplyAutoStateChanges(copy.get(), config, event);
    copy->notificationsSuppressed = false;
    return copy.release();
  });
}
