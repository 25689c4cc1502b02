/* Questions about a page that are answered from its resources and streams, without running it. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {

bool PDPageContentsHaveEncryptKey(PDPage page);

/* The named entry of a category in the Resources of `owner`, or of its nearest ancestor that has Resources.
 */
KelObj PDGetInheritedResources(KelObj owner, BXAtom category, KelObj name);

}  // namespace tovk
