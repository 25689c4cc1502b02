/* A configuration's settings for individual optional content groups: their initial state, and whether they
 * are locked. */
#include "document/until_change.h"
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

/* The groups in ON, OFF and Locked arrays, so that asking or setting one layer after the other takes linear
 * time. */
class ListedGroups {
 public:
  static bool contains(const PDOCGRec& group, KelObj array) {
    if (!isArray(array)) return false;
    Members& members = Cache::of(group.registry->doc()).members_[KelObjIdentity(array)];
    /* A single question is answered sooner by the array itself. */
    if (!std::exchange(members.wasAsked, true)) return OCArrayContains(array, group.dict);
    if (!members.isRead)
      for (KelObj element : elementsOf(array))
        if (KelObjHasEntry(element)) members.groups.insert(KelObjIdentity(element));
    members.isRead = true;
    return members.groups.contains(KelObjIdentity(group.dict));
  }

  /* Adds the group to the array `key` of the configuration, or removes it. */
  static void set(const PDOCGRec& group, KelObj config, BXAtom entry, bool listed) {
    const KelObj array = listed ? ensureArray(config, entry) : arrayOf(config, entry);
    if (contains(group, array) == listed) return;
    Members& members = Cache::of(group.registry->doc()).members_[KelObjIdentity(array)];
    if (listed) {
      append(array, group.dict);
      members.groups.insert(KelObjIdentity(group.dict));
    } else {
      OCArrayRemoveAll(array, group.dict);
      members.groups.erase(KelObjIdentity(group.dict));
    }
    Cache::keep(group.registry->doc());
  }

 private:
  using Cache = UntilChange<ListedGroups>;
  struct Members {
    bool wasAsked = false, isRead = false;
    HashSet<uint64_t> groups;
  };
  HashMap<uint64_t, Members> members_; /* by the array's identity */
};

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
    if (ListedGroups::contains(*group, entryOf(dict, atoms::ON))) decided = kPDOCBaseStateOn;
    if (ListedGroups::contains(*group, entryOf(dict, atoms::OFF))) decided = kPDOCBaseStateOff;
    const bool unchanged = decided == kPDOCBaseStateUnchanged;
    *state = unchanged ? PDOCGGetCurrentState(group, group->registry->GetDocContext())
                       : decided == kPDOCBaseStateOn;
    return !unchanged;
  });
}

void PDOCGSetInitialState(PDOCG group, PDOCConfig config, BXBool state) {
  edge([&] {
    editGroupInConfig(group, config, [&](KelObj dict) {
      ListedGroups::set(*group, dict, atoms::ON, state);
      ListedGroups::set(*group, dict, atoms::OFF, !state);
    });
  });
}

void PDOCGRemoveInitialState(PDOCG group, PDOCConfig config) {
  edge([&] {
    editGroupInConfig(group, config, [&](KelObj dict) {
      for (BXAtom key : {atoms::ON, atoms::OFF}) ListedGroups::set(*group, dict, key, false);
    });
  });
}

BXBool PDOCGGetLocked(PDOCG group, PDOCConfig config) {
  return edge([&] {
    return BXBool{ListedGroups::contains(*group, entryOf(configDictFor(group, config), atoms::Locked))};
  });
}

void PDOCGSetLocked(PDOCG group, PDOCConfig config, BXBool locked) {
  edge([&] {
    editGroupInConfig(group, config,
                      [&](KelObj dict) { ListedGroups::set(*group, dict, atoms::Locked, locked); });
  });
}

BXBool PDOCGUsedInOCConfig(PDOCG group, PDOCConfig config) {
  return edge([&] {
    const Vector<BXAtom> intent = OCIntentGet(configDictFor(group, config));
    return sharesIntent(group->dict, intent);
  });
}
