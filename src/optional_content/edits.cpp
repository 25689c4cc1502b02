/*
 * Runs a change to optional content between its two notifications, after a permission check, and
 * raises an error only once the listeners have heard of it.
 */
#include "optional_content/edits.h"

#include "objects/entries.h"
#include "support/notifications.h"

namespace tovk {

void requireEditPermission(PDDoc doc) { PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify); }

void editDocument(OCProperties& registry, PDOCChange kind, void* before, void* afterFailure,
                  const std::function<void*()>& change) {
  const DocHold hold(registry.doc());
  BXNotifyDocWillChangeOC(registry.doc(), kind, before);
  void* after = afterFailure;
  const BXErrorCode error = attempt([&] {
    requireEditPermission(registry.doc());
    // Set up only after the permission check, so a refused edit does not count as a change, while
    // a `change` that raises halfway does, since it may already have altered something.
    auto count = onExit([&] { registry.noteChange(); });
    after = change();
  });
  BXNotifyDocDidChangeOC(registry.doc(), kind, after, error);
  raiseIf(error);
}

void editGroup(PDOCG group, const std::function<void(KelObj)>& change) {
  editDocument(registryOf(group), kPDOCGroupChanged, group, group, [&] {
    require(group->alive(), err::badLayerValue);
    change(group->dict);
    return group;
  });
}

void editConfig(PDOCConfig config, const std::function<void(KelObj)>& change) {
  editDocument(registryOf(config), kPDOCConfigChanged, config, config, [&] {
    // The default configuration passes without a living dictionary, because GetOrCreateDict makes
    // one when the document has none.
    require(config->IsDefault() || config->alive(), err::badLayerValue);
    change(config->GetOrCreateDict());
    return config;
  });
}

KelObj OCGListToKelArray(const OCProperties& registry, std::span<const PDOCG> groups) {
  for (PDOCG group : groups) requireLivingMember(registry, group);
  const KelObj array = KelNewArray(registry.kelDoc(), false, checkedCast<int32_t>(groups.size()));
  for (PDOCG group : groups) append(array, group->dict);
  return array;
}

}  // namespace tovk
