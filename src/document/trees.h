/* Name trees and number trees: the sorted maps of the PDF standard. Both share one implementation; the
 * type of the key selects the kind. */
#pragma once

#include <span>

#include "objects/dictionary.h"
#include "tovk/pd/trees.h"

namespace tovk {

/* Replaces what the tree holds by `pairs`, whose keys must ascend, and sends no notification. `pairsName` is
 * Names or Nums. Direct objects that have a container are copied, so that the old nodes stay whole. If it
 * fails, the tree keeps what it had. */
void PDTreeFill(KelObj tree, BXAtom pairsName, std::span<const DictEntry> pairs);
/* Renumbers a number tree in place, so that its nodes and values stay the same objects. `kept` maps the keys
 * of the pairs that stay to their new keys, in the same order, and values. The other pairs are removed. Sends
 * no notification. Returns false, and changes nothing, if the tree's keys are out of order. */
bool PDNumTreeRenumber(KelObj tree, const HashMap<int32_t, DictEntry>& kept);
/* Calls `procedure` for each pair in tree order. Returns false if `procedure` stopped the enumeration. */
bool PDTreeEnum(KelObj tree, PDTreeEnumProc procedure, void* clientData);
/* Returns a copy of the pairs, so that the tree may change during a loop. Empty for an object that is no
 * dictionary. */
Vector<DictEntry> treeEntries(KelObj tree);

}  // namespace tovk
