/* RBGroups: sets of groups of which a viewer keeps at most one ON. */
#include "document/until_change.h"
#include "objects/walks/guarded_walks.h"
#include "optional_content/arrays.h"
#include "optional_content/configurations.h"
#include "optional_content/edits.h"
#include "optional_content/lists.h"

namespace tovk {
namespace {

/* Copies an RBGroups array and its inner arrays, so that editing the copy changes no other configuration. */
KelObj copyOfSets(KelDoc doc, KelObj sets) {
  const KelObj copy = KelNewArray(doc, false, lengthOf(sets));
  for (KelObj set : elementsOf(sets)) {
    if (isArray(set)) append(copy, directCopyOf(set));
  }
  return copy;
}

/* For each RBGroups array, the sets that list each group, in order. So asking for one group after the other,
 * or making one set after the other, takes linear time. */
struct ListingSets {
  using Cache = UntilChange<ListingSets>;
  using ByGroup = HashMap<uint64_t, Vector<KelObj>>;

  ByGroup& of(KelObj sets) {
    const auto [entry, isNew] = byArray.try_emplace(KelObjIdentity(sets));
    if (isNew) {
      Visited visited;
      for (KelObj set : elementsOf(sets)) {
        if (!visited.first(set)) continue;
        for (KelObj group : elementsOf(set))
          if (KelObjHasEntry(group)) entry->second[KelObjIdentity(group)].push_back(set);
      }
    }
    return entry->second;
  }

  HashMap<uint64_t, ByGroup> byArray;
};

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDOCConfigMakeRadioButtonGroup(PDOCConfig config, const PDOCG* groups) {
  edge([&] {
    if (itemsOf(groups).empty()) return;
    editConfig(config, [&](KelObj dict) {
      const KelObj newSet = OCGListToKelArray(*config->registry, itemsOf(groups));
      if (!isArray(entryOf(dict, atoms::RBGroups)))
        KelDictPut(dict, atoms::RBGroups,
                   copyOfSets(KelObjGetDoc(dict), ownOrInheritedEntry(config, atoms::RBGroups)));
      const KelObj sets = entryOf(dict, atoms::RBGroups);
      ListingSets& known = ListingSets::Cache::of(config->registry->doc());
      ListingSets::ByGroup& listing = known.of(sets);
      for (PDOCG group : itemsOf(groups))
        for (KelObj set : listing[KelObjIdentity(group->dict)]) OCArrayRemoveAll(set, group->dict);
      append(sets, newSet);
      for (PDOCG group : itemsOf(groups)) listing[KelObjIdentity(group->dict)] = {newSet};
      /* Other configurations may share the sets that were changed. */
      std::erase_if(known.byArray, [&](const auto& entry) { return &entry.second != &listing; });
      ListingSets::Cache::keep(config->registry->doc());
    });
  });
}

PDOCG* PDOCConfigGetRadioButtonGroupForOCG(PDOCConfig config, PDOCG group) {
  return edge([&]() -> PDOCG* {
    requireMember(registryOf(config), group);
    const KelObj sets = ownOrInheritedEntry(config, atoms::RBGroups);
    if (!isArray(sets) || !group->alive()) return nullptr;
    const auto& listing = ListingSets::Cache::of(config->registry->doc()).of(sets);
    const auto found = listing.find(KelObjIdentity(group->dict));
    if (found == listing.end() || found->second.empty()) return nullptr;
    return newList(config->registry->OCGListFromKelArray(found->second.front()));
  });
}

PDOCG** PDOCConfigGetAllRadioButtonGroups(PDOCConfig config) {
  return edge([&] {
    const KelObj sets = ownOrInheritedEntry(config, atoms::RBGroups);
    Vector<PDOCG*> lists;
    lists.reserve(static_cast<size_t>(lengthOf(sets)));
    auto undo = onFailure([&] { std::ranges::for_each(lists, BXfree); });
    for (KelObj set : elementsOf(sets)) {
      if (PDOCG* list = newListUnlessEmpty(config->registry->OCGListFromKelArray(set))) lists.push_back(list);
    }
    return newList(lists);
  });
}
