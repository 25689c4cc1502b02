/* Taking nodes out of a tree whose nodes link to their parents, such as the fields of a form. An ancestor
 * that is left without kids goes too. Nothing is changed here but the arrays given to removeElements. */
#pragma once

#include "objects/walks/guarded_walks.h"

namespace tovk {

struct Pruning {
  /* `nodes` are the ones to take out. A node's parent stands under `parentKey`, and its kids, one value or an
   * array, under `kidsKey`. The tree's `root` always stays; it may be the null object. */
  Pruning(Vector<KelObj> nodes, BXAtom parentKey, BXAtom kidsKey, KelObj root);

  Visited gone;
  Vector<KelObj> removed; /* the same objects, each before its parent */
  Vector<KelObj> trimmed; /* the nodes that stay, but lose some of their kids */
};

/* Removes the objects in `gone` from the array. Does nothing for an object that is no array. */
void removeElements(KelObj array, const Visited& gone);

}  // namespace tovk
