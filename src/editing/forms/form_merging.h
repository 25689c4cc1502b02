/* Built-in support for interactive forms. Its one job: after pages were inserted, it joins their fields to
 * the target's form, and brings the calculation order, default resources and document scripts along. */
#pragma once

namespace tovk {

/* Registers the listener for page insertions on this thread, unless a plug-in provides the HFT "Forms". */
void formsStart();

}  // namespace tovk
