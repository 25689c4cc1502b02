/* Name trees and number trees: the sorted maps of the PDF standard. Both share one implementation; the
 * type of the key selects the kind. */
#pragma once

#include "tovk/pd/trees.h"

namespace tovk {

/* Stores `value` under `key`, a string or an integer, replacing any earlier value. Sends no notification. */
void PDTreePut(KelObj tree, KelObj key, KelObj value);
/* Calls `procedure` for each pair in tree order. Returns false if `procedure` stopped the enumeration. */
bool PDTreeEnum(KelObj tree, PDTreeEnumProc procedure, void* clientData);

}  // namespace tovk
