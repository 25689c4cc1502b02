/* RBGroups: sets of groups of which a viewer keeps at most one ON. */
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
      for (KelObj set : elementsOf(sets)) {
        for (PDOCG group : itemsOf(groups)) OCArrayRemoveAll(set, group->dict);
      }
      append(sets, newSet);
    });
  });
}

PDOCG* PDOCConfigGetRadioButtonGroupForOCG(PDOCConfig config, PDOCG group) {
  return edge([&]() -> PDOCG* {
    requireMember(registryOf(config), group);
    for (KelObj set : elementsOf(ownOrInheritedEntry(config, atoms::RBGroups))) {
      if (OCArrayContains(set, group->dict)) return newList(config->registry->OCGListFromKelArray(set));
    }
    return nullptr;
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
