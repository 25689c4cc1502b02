/* Tables that several fonts read from one object: a CMap stream, or an array of widths.
 *
 * Such a table may take megabytes, and a font dictionary that refers to it takes a line. So it is read once,
 * and shared for as long as a font holds it and the document does not change. Damage is remembered too. */
#pragma once

#include <functional>
#include <memory>

#include "tovk/kel.h"

namespace tovk {

using SharedTable = std::shared_ptr<const void>;

/* Returns what `read` makes of `source`, or raises what it raises. `kind` tells different readings apart. */
SharedTable readSharedTable(KelObj source, BXAtom kind, const std::function<SharedTable()>& read);

}  // namespace tovk
