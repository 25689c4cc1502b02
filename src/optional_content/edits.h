/* The bracket around every change of a document's optional content, and the values that edits store. */
#pragma once

#include <functional>
#include <span>

#include "document/text_strings.h"
#include "optional_content/registry.h"

namespace tovk {

void requireEditPermission(PDDoc doc);

/* Sends DocWillChangeOC with `before`, checks the permission, runs `change`, and sends DocDidChangeOC with
 * what it returned. When that fails listeners get `afterFailure` and the error, which is then raised. */
void editDocument(OCProperties& registry, PDOCChange kind, void* before, void* afterFailure,
                  const std::function<void*()>& change);

/* The bracket for one living handle. `change` gets its dictionary. */
void editGroup(PDOCG group, const std::function<void(KelObj dict)>& change);
void editConfig(PDOCConfig config, const std::function<void(KelObj dict)>& change);

/* A new direct array of the groups' dictionaries. Raises for a stranger or a dead group. */
KelObj OCGListToKelArray(const OCProperties& registry, std::span<const PDOCG> groups);

}  // namespace tovk
