/* A cache of tables that several fonts read from one PDF object: a CMap, an array of widths, or a
 * CIDToGIDMap.
 *
 * Such a table may take megabytes, and many small font dictionaries can refer to one. So each table is
 * parsed once, and shared for as long as a font holds it and the document does not change. Parse errors
 * are cached too. */
#pragma once

#include <functional>
#include <memory>

#include "tovk/kel.h"

namespace tovk {

using SharedTable = std::shared_ptr<const void>;

/* Returns the cached table for `source`, calling `read` on a miss, or raises the error of `read`. `kind`
 * distinguishes different tables parsed from the same object. */
SharedTable readSharedTable(KelObj source, BXAtom kind, const std::function<SharedTable()>& read);

}  // namespace tovk
