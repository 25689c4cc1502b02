/* Queries about a page that are answered from its resources and streams, without running its content.
 * Nothing in the library calls them. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

bool PDPageContentsHaveEncryptKey(PDPage page);

/* Looks up `name` under `category` in the Resources of `owner`, or of its nearest ancestor that has
 * Resources. */
KelObj PDGetInheritedResources(KelObj owner, BXAtom category, KelObj name);

}  // namespace tovk
