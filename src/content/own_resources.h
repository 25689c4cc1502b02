/* Elements that were taken from another document. */
#pragma once

#include "content/elements/content.h"

namespace tovk {

/* Call this after `content` was written into `doc`. The writer has copied the resources that belong to other
 * documents. Here the elements go on with those copies, so that changing a pasted image leaves the original
 * alone. Fonts and color spaces cannot be changed, and stay as they are. So do the resources of the scratch
 * document that no other document uses: a client may change a new image and place it again, as another one.
 *
 * Returns the graphics states that the elements had before, whose objects a client may have borrowed. */
Vector<GStateRef> takeOwnResources(PDEContentRec& content, KelDoc doc);

}  // namespace tovk
