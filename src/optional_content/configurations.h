/* Reading configuration dictionaries (ISO 32000-1, 8.11.4.3). */
#pragma once

#include "optional_content/registry.h"
#include "tovk/pdoc/configurations.h"

namespace tovk {

/* ON unless the dictionary, which may be the null object, says OFF or Unchanged. */
PDOCConfigBaseState GetBaseState(KelObj config);
void setBaseState(KelObj config, PDOCConfigBaseState base);

/* Order or RBGroups: the configuration's own entry, else that of the default configuration. */
KelObj ownOrInheritedEntry(PDOCConfig config, BXAtom key);

}  // namespace tovk
