/* The permission check and notifications around every edit of a document's optional content, and helpers
 * that build the stored values. */
#pragma once

#include <functional>
#include <span>

#include "document/text_strings.h"
#include "optional_content/registry.h"

namespace tovk {

void requireEditPermission(PDDoc doc);

/* Sends DocWillChangeOC with `before`, checks the permission, runs `change`, and sends DocDidChangeOC with
 * the result of `change`. On failure DocDidChangeOC is sent with `afterFailure` and the error, which is
 * then raised. */
void editDocument(OCProperties& registry, PDOCChange kind, void* before, void* afterFailure,
                  const std::function<void*()>& change);

/* editDocument for one group or configuration, which must not be destroyed. `change` receives its
 * dictionary. */
void editGroup(PDOCG group, const std::function<void(KelObj dict)>& change);
void editConfig(PDOCConfig config, const std::function<void(KelObj dict)>& change);

/* Returns a new direct array of the groups' dictionaries. Raises for a destroyed group or one of another
 * document. */
KelObj OCGListToKelArray(const OCProperties& registry, std::span<const PDOCG> groups);

}  // namespace tovk
