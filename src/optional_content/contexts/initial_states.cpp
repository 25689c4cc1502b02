/* A configuration's settings for individual optional content groups: their initial state, and whether they
 * are locked. */
#include "optional_content/arrays.h"
#include "optional_content/configurations.h"
#include "optional_content/contexts/context.h"
#include "optional_content/edits.h"
#include "optional_content/intents.h"
#include "optional_content/lists.h"
#include "tovk/pdoc/groups.h"

namespace tovk {
namespace {

/* Returns the configuration's dictionary. Raises unless both handles belong to one document. */
KelObj configDictFor(PDOCG group, PDOCConfig config) {
  requireMember(registryOf(config), group);
  return config->GetDict();
}

/* Runs `change` on the configuration's dictionary, and sends the change notifications for both the group
 * and the configuration. */
void editGroupInConfig(PDOCG group, PDOCConfig config, const std::function<void(KelObj config)>& change) {
  editGroup(group, [&](KelObj) {
    requireMember(*group->registry, config);
    editConfig(config, change);
  });
}

PDOCG* listedGroups(PDOCConfig config, BXAtom key) {
  const KelObj array = entryOf(PDOCConfigGetKelObj(config), key);
  return newListUnlessEmpty(config->registry->OCGListFromKelArray(array));
}

/* Returns a new array of the groups' dictionaries. For a null list, returns the null object, which removes
 * a dictionary entry when it is stored. */
KelObj arrayOfGroups(PDOCConfig config, const PDOCG* groups) {
  return groups ? OCGListToKelArray(*config->registry, itemsOf(groups)) : kelNullObj;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDOCConfigGetInitState(PDOCConfig config, PDOCConfigBaseState* base, PDOCG** on, PDOCG** off) {
  edge([&] {
    const PDOCConfigBaseState baseState = GetBaseState(PDOCConfigGetKelObj(config));
    Owned<PDOCG> onList(on ? listedGroups(config, atoms::ON) : nullptr);
    if (off) *off = listedGroups(config, atoms::OFF);
    if (on) *on = onList.release();
    if (base) *base = baseState;
  });
}

void PDOCConfigSetInitState(PDOCConfig config, PDOCConfigBaseState base, const PDOCG* on, const PDOCG* off) {
  edge([&] {
    editConfig(config, [&](KelObj dict) {
      const KelObj onArray = arrayOfGroups(config, on);
      const KelObj offArray = arrayOfGroups(config, off);
      setBaseState(dict, base);
      KelDictPut(dict, atoms::ON, onArray);
      KelDictPut(dict, atoms::OFF, offArray);
    });
  });
}

PDOCG* PDOCConfigGetLockedArray(PDOCConfig config) {
  return edge([&] { return listedGroups(config, atoms::Locked); });
}

void PDOCConfigSetLockedArray(PDOCConfig config, const PDOCG* groups) {
  edge([&] {
    editConfig(config, [&](KelObj dict) { KelDictPut(dict, atoms::Locked, arrayOfGroups(config, groups)); });
  });
}

BXBool PDOCGGetInitialState(PDOCG group, PDOCConfig config, BXBool* state) {
  return edge([&] {
    require(state);
    const KelObj dict = configDictFor(group, config);
    PDOCConfigBaseState decided = GetBaseState(dict);
    if (OCArrayContains(entryOf(dict, atoms::ON), group->dict)) decided = kPDOCBaseStateOn;
    if (OCArrayContains(entryOf(dict, atoms::OFF), group->dict)) decided = kPDOCBaseStateOff;
    const bool unchanged = decided == kPDOCBaseStateUnchanged;
    *state = unchanged ? PDOCGGetCurrentState(group, group->registry->GetDocContext())
                       : decided == kPDOCBaseStateOn;
    return !unchanged;
  });
}

void PDOCGSetInitialState(PDOCG group, PDOCConfig config, BXBool state) {
  edge([&] {
    editGroupInConfig(group, config, [&](KelObj dict) {
      OCArrayAddUnique(OCDictGetOrCreateArray(dict, state ? atoms::ON : atoms::OFF), group->dict);
      OCArrayRemoveAll(entryOf(dict, state ? atoms::OFF : atoms::ON), group->dict);
    });
  });
}

void PDOCGRemoveInitialState(PDOCG group, PDOCConfig config) {
  edge([&] {
    editGroupInConfig(group, config, [&](KelObj dict) {
      for (BXAtom key : {atoms::ON, atoms::OFF}) OCArrayRemoveAll(entryOf(dict, key), group->dict);
    });
  });
}

BXBool PDOCGGetLocked(PDOCG group, PDOCConfig config) {
  return edge([&] {
    const KelObj locked = entryOf(configDictFor(group, config), atoms::Locked);
    return OCArrayContains(locked, group->dict);
  });
}

void PDOCGSetLocked(PDOCG group, PDOCConfig config, BXBool locked) {
  edge([&] {
    editGroupInConfig(group, config, [&](KelObj dict) {
      if (!locked) return OCArrayRemoveAll(entryOf(dict, atoms::Locked), group->dict);
      OCArrayAddUnique(OCDictGetOrCreateArray(dict, atoms::Locked), group->dict);
    });
  });
}

BXBool PDOCGUsedInOCConfig(PDOCG group, PDOCConfig config) {
  return edge([&] {
    const Vector<BXAtom> intent = OCIntentGet(configDictFor(group, config));
    return sharesIntent(group->dict, intent);
  });
}
