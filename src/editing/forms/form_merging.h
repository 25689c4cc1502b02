/* Built-in support for interactive forms. Its one job: after pages were inserted, it joins their fields to
 * the target's form, and brings the calculation order, default resources and document scripts along. */
#pragma once

namespace tovk {

/* Listens to insertions on this thread, unless a plug-in serves the "Forms" table. */
void formsStart();

}  // namespace tovk
