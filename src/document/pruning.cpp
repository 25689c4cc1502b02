#include "document/pruning.h"

#include "document/structure/values.h"
#include "objects/array.h"

namespace tovk {

Pruning::Pruning(Vector<KelObj> nodes, BXAtom parentKey, BXAtom kidsKey, KelObj root) {
  HashMap<uint64_t, int32_t> kidsLeft;
  Vector<KelObj> parents;
  const auto isEmptied = [&](KelObj parent) {
    for (int32_t i = PDSDictCountValues(parent, kidsKey); i-- > 0;)
      if (!gone.contains(PDSDictGetNthValue(parent, kidsKey, i))) return false;
    return true;
  };
  /* `nodes` grows as ancestors are emptied. */
  for (size_t i = 0; i < nodes.size(); ++i) {
    const KelObj node = nodes[i];
    if (!node.indirect || KelObjEqual(node, root) || !gone.first(node)) continue;
    removed.push_back(node);
    const KelObj parent = dictOf(node, parentKey);
    if (!parent.indirect) continue;
    const auto [left, isNew] =
        kidsLeft.try_emplace(KelObjIdentity(parent), PDSDictCountValues(parent, kidsKey));
    if (isNew) parents.push_back(parent);
    /* In a damaged file a node's parent may not have it as a kid, so the count is only a first test. */
    if (--left->second == 0 && isEmptied(parent)) nodes.push_back(parent);
  }
  for (KelObj parent : parents)
    if (!gone.contains(parent)) trimmed.push_back(parent);
}

void removeElements(KelObj array, const Visited& gone) {
  Vector<int32_t> places;
  for (int32_t i = 0; i < lengthOf(array); ++i)
    if (gone.contains(KelArrayGet(array, i))) places.push_back(i);
  removeElements(array, places);
}

}  // namespace tovk
