/* Reading configuration dictionaries (ISO 32000-1, 8.11.4.3). */
#pragma once

#include "optional_content/registry.h"
#include "tovk/pdoc/configurations.h"

namespace tovk {

/* Returns the BaseState of a configuration dictionary, which may be the null object. The default is ON. */
PDOCConfigBaseState GetBaseState(KelObj config);
void setBaseState(KelObj config, PDOCConfigBaseState base);

/* Returns the configuration's Order or RBGroups entry, falling back to that of the default configuration. */
KelObj ownOrInheritedEntry(PDOCConfig config, BXAtom key);

}  // namespace tovk
