/* Built-in support for interactive forms, limited to one job. After pages of one document (the source) are
 * inserted into another (the target), their fields are added to the target's form. The source's
 * calculation order, default resources and document-level JavaScripts are merged too. */
#pragma once

namespace tovk {

/* Registers the listener for page insertions on this thread, unless a plug-in provides the HFT "Forms". */
void formsStart();

}  // namespace tovk
