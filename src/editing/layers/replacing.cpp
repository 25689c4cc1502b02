/* Replacing an optional content group by another, and destroying one. Both rewrite every membership
 * dictionary that lists the group, and every OC or Properties entry that is the group itself. */
#include "document/until_change.h"
#include "editing/layers/references.h"
#include "objects/lifetime.h"
#include "optional_content/arrays.h"
#include "optional_content/edits.h"
#include "optional_content/memberships.h"
#include "tovk/pdoc/pages.h"

namespace tovk {
namespace {

/* Replaces `group` in a membership dictionary. A null `replacement` removes it from OCGs, and leaves a
 * null (undetermined) operand in VE. */
void ReplaceOCG(KelObj membership, KelObj group, KelObj replacement) {
  const KelObj listed = entryOf(membership, atoms::OCGs);
  if (sameObject(listed, group)) KelDictPut(membership, atoms::OCGs, replacement);
  if (isNull(replacement) && OCArrayContains(listed, group)) {
    OCArrayRemoveAll(listed, group);
    if (KelArrayLength(listed) == 0)
      KelDictRemove(membership, atoms::OCGs); /* some readers hide content with an empty OCGs */
  }
  OCArrayReplaceAll(listed, group, replacement);
  OCArrayReplaceAll(entryOf(membership, atoms::VE), group, replacement);
}

/* Returns a membership dictionary without groups, which is always visible. It replaces the value of a
 * Properties entry, since the entry cannot be removed while content streams use its name. */
KelObj membershipWithoutGroups(KelDoc doc) {
  const KelObj dict = KelNewDict(doc, true, 1);
  putName(dict, atoms::Type, atoms::OCMD);
  return dict;
}

/* What may refer to a group. */
struct GroupHolders {
  Vector<FixupDictsEntry> references;
  HashMap<PDOCG, Vector<PDOCMD>> memberships; /* by the groups that they list */
  std::optional<size_t> membershipCount;      /* how many memberships the registry had then */
};
using KnownHolders = UntilChange<GroupHolders>;

GroupHolders& holdersIn(OCProperties& registry) {
  GroupHolders& known = KnownHolders::of(registry.doc());
  if (known.membershipCount == registry.membershipCount()) return known;
  known.references = PDDocEnumOCMDs(registry.doc());
  known.memberships.clear();
  for (PDOCMD membership : registry.EnumCachedOCMDs()) {
    if (membership->IsOCG()) continue;
    for (PDOCG group : GetAllOCGs(*membership)) known.memberships[group].push_back(membership);
  }
  known.membershipCount = registry.membershipCount();
  return known;
}

/* Returns whether a Properties entry was changed; then call notifyAllPagesChanged. */
bool replaceInContent(GroupHolders& holders, PDOCG oldGroup, KelObj replacement) {
  const KelObj group = oldGroup->dict;
  for (PDOCMD membership : holders.memberships[oldGroup]) ReplaceOCG(membership->dict, group, replacement);

  KelObj property = replacement;
  bool propertiesChanged = false;
  for (const FixupDictsEntry& reference : holders.references) {
    if (!sameObject(reference.membership->dict, group)) continue;
    if (reference.isProperty && isNull(property)) property = membershipWithoutGroups(KelObjGetDoc(group));
    KelDictPutKey(reference.holder, reference.key, reference.isProperty ? property : replacement);
    propertiesChanged |= reference.isProperty;
  }
  return propertiesChanged;
}

void removeFromConfig(KelObj config, KelObj group) {
  for (BXAtom key : {atoms::ON, atoms::OFF, atoms::Locked, atoms::Order, atoms::RBGroups})
    OCArrayTreeRemove(entryOf(config, key), group);
  for (KelObj application : elementsOf(entryOf(config, atoms::AS)))
    OCArrayRemoveAll(entryOf(application, atoms::OCGs), group);
}

void DestroyOCG(OCProperties& registry, PDOCG group) {
  const KelObj dict = group->dict;
  GroupHolders& holders = holdersIn(registry);
  const bool propertiesChanged = replaceInContent(holders, group, kelNullObj);
  removeFromConfig(registry.GetDefaultConfig()->GetDict(), dict);
  for (PDOCConfig config : registry.alternateConfigs()) removeFromConfig(config->dict, dict);
  OCArrayRemoveAll(entryOf(registry.GetOCPropertiesDict(), atoms::OCGs), dict);
  if (const PDOCMD own = registry.GetOCMDForKelObj(dict)) registry.DestroyOCMD(own);
  registry.RemoveOCG(group);
  KelObjDestroyUnacquired(dict, true);
  /* What refers to the other groups is as it was, so destroying many in a row takes linear time. */
  holders.membershipCount = registry.membershipCount();
  KnownHolders::keep(registry.doc());
  if (propertiesChanged) notifyAllPagesChanged(registry.doc());
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDOCGDestroy(PDOCG group) {
  edge([&] {
    OCProperties& registry = registryOf(group);
    editDocument(registry, kPDOCGroupDestroyed, group, nullptr, [&] {
      requireLivingMember(registry, group);
      DestroyOCG(registry, group);
      return nullptr;
    });
  });
}

void PDDocReplaceOCG(PDOCG oldGroup, PDOCG newGroup) {
  edge([&] {
    OCProperties& registry = registryOf(oldGroup);
    if (oldGroup == newGroup) return;
    editDocument(registry, kPDOCGroupReplaced, oldGroup, newGroup, [&] {
      for (PDOCG group : {oldGroup, newGroup}) requireLivingMember(registry, group);
      if (replaceInContent(holdersIn(registry), oldGroup, newGroup->dict))
        notifyAllPagesChanged(registry.doc());
      return newGroup;
    });
  });
}
