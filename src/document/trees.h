/* Name trees and number trees: sorted maps in the form that the PDF standard gives them. Both kinds share one
 * body; the type of the key decides between them. */
#pragma once

#include "tovk/pd/trees.h"

namespace tovk {

bool PDTreeLookup(KelObj tree, KelObj key, KelObj* value);
void PDTreePut(KelObj tree, KelObj key, KelObj value);
void PDTreeRemove(KelObj tree, KelObj key);
/* In the order of the tree; false when the procedure stopped it. */
bool PDTreeEnum(KelObj tree, PDTreeEnumProc procedure, void* clientData);

}  // namespace tovk
