/* The permission check and notifications around every edit of a document's optional content, and helpers
 * that build the stored values. */
#pragma once

#include <functional>
#include <span>

#include "document/text_strings.h"
#include "optional_content/registry.h"

namespace tovk {

void requireEditPermission(PDDoc doc);

/* Sends DocWillChangeOC with the argument `before`, checks the permission, runs `change`, and sends
 * DocDidChangeOC with the result of `change`. On failure, sends DocDidChangeOC with the argument
 * `afterFailure` and the error code, and then raises that error. If a listener closes the document,
 * `registry` no longer exists when this returns. */
void editDocument(OCProperties& registry, PDOCChange kind, void* before, void* afterFailure,
                  const std::function<void*()>& change);

/* Call editDocument for one group or configuration, which must not have been destroyed. `change` receives
 * the dictionary of that group or configuration. */
void editGroup(PDOCG group, const std::function<void(KelObj dict)>& change);
void editConfig(PDOCConfig config, const std::function<void(KelObj dict)>& change);

/* Returns a new direct array of the groups' dictionaries. Raises for a destroyed group or one of another
 * document. */
KelObj OCGListToKelArray(const OCProperties& registry, std::span<const PDOCG> groups);

}  // namespace tovk
