/* Replacing an optional content group by another, and destroying one. Both rewrite every membership
 * dictionary that lists the group, and every OC or Properties entry that is the group itself. */
#include "editing/layers/references.h"
#include "objects/lifetime.h"
#include "optional_content/arrays.h"
#include "optional_content/edits.h"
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

void replaceInContent(OCProperties& registry, KelObj group, KelObj replacement) {
  const Vector<FixupDictsEntry> references = PDDocEnumOCMDs(registry.doc());
  for (PDOCMD membership : registry.EnumCachedOCMDs()) ReplaceOCG(membership->dict, group, replacement);

  KelObj property = replacement;
  bool propertiesChanged = false;
  for (const FixupDictsEntry& reference : references) {
    if (!sameObject(reference.membership->dict, group)) continue;
    if (reference.isProperty && isNull(property)) property = membershipWithoutGroups(registry.kelDoc());
    KelDictPutKey(reference.holder, reference.key, reference.isProperty ? property : replacement);
    propertiesChanged |= reference.isProperty;
  }
  if (propertiesChanged) notifyAllPagesChanged(registry.doc());
}

void removeFromConfig(KelObj config, KelObj group) {
  for (BXAtom key : {atoms::ON, atoms::OFF, atoms::Locked, atoms::Order, atoms::RBGroups})
    OCArrayTreeRemove(entryOf(config, key), group);
  for (KelObj application : elementsOf(entryOf(config, atoms::AS)))
    OCArrayRemoveAll(entryOf(application, atoms::OCGs), group);
}

void DestroyOCG(OCProperties& registry, PDOCG group) {
  const KelObj dict = group->dict;
  replaceInContent(registry, dict, kelNullObj);
  removeFromConfig(registry.GetDefaultConfig()->GetDict(), dict);
  for (PDOCConfig config : registry.alternateConfigs()) removeFromConfig(config->dict, dict);
  OCArrayRemoveAll(entryOf(registry.GetOCPropertiesDict(), atoms::OCGs), dict);
  if (const PDOCMD own = registry.GetOCMDForKelObj(dict)) registry.DestroyOCMD(own);
  registry.RemoveOCG(group);
  KelObjDestroyUnacquired(dict, true);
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
      replaceInContent(registry, oldGroup->dict, newGroup->dict);
      return newGroup;
    });
  });
}
