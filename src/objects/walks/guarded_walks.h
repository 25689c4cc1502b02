/* Walks over linked objects. A hostile file has cycles and unlimited depth, so every walk remembers what
 * it has visited and none recurses. */
#pragma once

#include <algorithm>

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

/* The objects that a walk has met. Only an indirect object can be reached twice. */
class Visited {
 public:
  /* True the first time that it is called for an indirect object, and always for a direct one. */
  bool first(KelObj obj) { return !obj.indirect || seen_.insert(KelObjIdentity(obj)).second; }
  bool contains(KelObj obj) const { return obj.indirect && seen_.contains(KelObjIdentity(obj)); }
  /* Allows `obj` to be visited again. A walk that only guards against cycles calls this when it leaves a
   * node. */
  void forget(KelObj obj) {
    if (obj.indirect) seen_.erase(KelObjIdentity(obj));
  }

 private:
  HashSet<uint64_t> seen_;
};

/* Follows `key` (Next, Parent) from `start` on, and returns the first dictionary or stream that `test`
 * accepts. Returns the null object when the chain ends or loops before that. */
template <class Test>
KelObj findAlong(KelObj start, BXAtom key, Test&& test) {
  constexpr int unguardedSteps = 8; /* most chains are shorter than this, and so never fill `visited` */
  Visited visited;
  int steps = 0;
  for (KelObj node = start; isDictOrStream(node); node = KelDictGet(node, key)) {
    if (++steps > unguardedSteps && !visited.first(node)) break;
    if (test(node)) return node;
  }
  return kelNullObj;
}

/* Calls `visit` once for `start` and for each dictionary in the chain that `key` links. A node's `key`
 * entry is read after the node was visited. */
template <class Visit>
void forEachAlong(KelObj start, BXAtom key, Visit&& visit) {
  Visited visited;
  for (KelObj node = start; isDictOrStream(node) && visited.first(node); node = KelDictGet(node, key))
    visit(node);
}

/* Returns the value of `key` in `node`, or else in the nearest ancestor by Parent that has the key; else
 * the null object. */
KelObj KelDictGetInherited(KelObj node, BXAtom key);

/* Visits a tree depth first, parents before their kids, each indirect node once. `visit(node, kids)` appends
 * the node's kids in order to `kids`, which is empty, and returns whether to go on. Returns false when it was
 * stopped. */
template <class Visit>
bool walkTree(KelObj root, Visit&& visit) {
  Visited visited;
  Vector<KelObj> pending{root};
  Vector<KelObj> kids;
  while (!pending.empty()) {
    const KelObj node = pending.back();
    pending.pop_back();
    if (!visited.first(node)) continue;
    kids.clear();
    if (!visit(node, kids)) return false;
    pending.insert(pending.end(), kids.rbegin(), kids.rend());
  }
  return true;
}

}  // namespace tovk
