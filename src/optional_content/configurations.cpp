/*
 * Reads and edits the configuration dictionaries of a document, and creates, destroys and lists
 * the configurations themselves. Changes run as callbacks of editConfig, which hands them the
 * dictionary, or of editDocument, which lets them work on the registry. Readers look straight into
 * the dictionary and turn an absent entry into a default, a null or the default configuration's
 * entry. Most of them reach the dictionary through PDOCConfigGetKelObj, which refuses a null
 * handle.
 */
#include "optional_content/configurations.h"

#include "objects/entries.h"
#include "optional_content/edits.h"
#include "optional_content/intents.h"
#include "optional_content/lists.h"

namespace tovk {
namespace {

// An entry of another type gives null, just as an absent one does.
BXText getText(PDOCConfig config, BXAtom key) {
  const KelObj entry = entryOf(PDOCConfigGetKelObj(config), key);
  return isString(entry) ? textFromString(entry) : nullptr;
}

void setText(PDOCConfig config, BXAtom key, BXText text) {
  editConfig(config, [&](KelObj dict) { KelDictPut(dict, key, stringFromText(KelObjGetDoc(dict), text)); });
}

}  // namespace

PDOCConfigBaseState GetBaseState(KelObj config) {
  switch (nameOf(config, atoms::BaseState)) {
    case atoms::OFF: return kPDOCBaseStateOff;
    case atoms::Unchanged: return kPDOCBaseStateUnchanged;
    // ON itself, an unknown name and an absent entry all end here.
    default: return kPDOCBaseStateOn;
  }
}

// ON is stored as the absence of the entry, which GetBaseState reads as ON; a value outside the
// enumeration is treated the same way. Setting ON over an existing OFF therefore removes the
// entry.
void setBaseState(KelObj config, PDOCConfigBaseState base) {
  if (base != kPDOCBaseStateOff && base != kPDOCBaseStateUnchanged)
    return KelDictRemove(config, atoms::BaseState);
  const BXAtom name = base == kPDOCBaseStateOff ? atoms::OFF : atoms::Unchanged;
  putName(config, atoms::BaseState, name);
}

KelObj ownOrInheritedEntry(PDOCConfig config, BXAtom key) {
  const KelObj own = entryOf(PDOCConfigGetKelObj(config), key);
  // Only a null entry is inherited: an own entry of any other type, even an empty array, hides the
  // default configuration's.
  return isNull(own) ? config->registry->GetDefaultConfig()->GetEntry(key) : own;
}

}  // namespace tovk

using namespace tovk;

PDOCConfig PDDocGetOCConfig(PDDoc doc) {
  return edge([&] { return OCProperties::Get(doc).GetDefaultConfig(); });
}

void PDDocEnumOCConfigs(PDDoc doc, PDOCConfigEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    OCProperties& registry = OCProperties::Get(doc);
    // The handles are gathered before the first call, default configuration first, so that a
    // procedure that edits Configs does not shift the elements still to come.
    Vector<PDOCConfig> configs{registry.GetDefaultConfig()};
    for (KelObj dict : elementsOf(entryOf(registry.GetOCPropertiesDict(), atoms::Configs)))
      configs.push_back(registry.FindConfig(dict));
    for (PDOCConfig config : configs) {
      if (!procedure(config, clientData)) return;
    }
  });
}

PDOCConfig PDOCConfigCreate(PDDoc doc) {
  return edge([&] {
    OCProperties& registry = OCProperties::Get(doc);
    PDOCConfig config = nullptr;
    // No configuration can be named before the change, so null is passed; the callback returns the
    // new one and also keeps it for the caller.
    editDocument(registry, kPDOCConfigCreated, nullptr, nullptr, [&] {
      config = registry.CreateConfig();
      return config;
    });
    return config;
  });
}

void PDOCConfigDestroy(PDOCConfig config) {
  edge([&] {
    OCProperties& registry = registryOf(config);
    // The default configuration is left in place, without an error and without starting an edit.
    if (config->IsDefault()) return;
    editDocument(registry, kPDOCConfigDestroyed, config, nullptr, [&] {
      // Checked directly before the destruction, so that a configuration that is no longer a
      // living member raises instead of being destroyed again.
      requireLivingMember(registry, config);
      registry.DestroyConfig(config);
      return nullptr;
    });
  });
}

PDDoc PDOCConfigGetPDDoc(PDOCConfig config) {
  return edge([&] { return registryOf(config).doc(); });
}

KelObj PDOCConfigGetKelObj(PDOCConfig config) {
  return edge([&] {
    require(config);
    return config->GetDict();
  });
}

BXText PDOCConfigGetName(PDOCConfig config) {
  return edge([&] { return getText(config, atoms::Name); });
}

void PDOCConfigSetName(PDOCConfig config, BXText name) {
  edge([&] { setText(config, atoms::Name, name); });
}

BXText PDOCConfigGetCreator(PDOCConfig config) {
  return edge([&] { return getText(config, atoms::Creator); });
}

void PDOCConfigSetCreator(PDOCConfig config, BXText creator) {
  edge([&] { setText(config, atoms::Creator, creator); });
}

BXAtom* PDOCConfigGetIntent(PDOCConfig config) {
  return edge([&] { return newList(OCIntentGet(PDOCConfigGetKelObj(config)), BXAtomNull); });
}

void PDOCConfigSetIntent(PDOCConfig config, const BXAtom* intent) {
  edge([&] { editConfig(config, [&](KelObj dict) { OCIntentSet(dict, itemsOf(intent, BXAtomNull)); }); });
}

BXBool PDOCConfigGetOCGOrder(PDOCConfig config, KelObj* order) {
  return edge([&] {
    require(order);
    *order = ownOrInheritedEntry(config, atoms::Order);
    // Tells whether the order is the configuration's own. Another configuration without Order
    // yields the default's array and false; the default one returns true even when it has no
    // Order.
    return config->IsDefault() || !isNull(config->GetEntry(atoms::Order));
  });
}

void PDOCConfigSetOCGOrder(PDOCConfig config, KelObj order) {
  edge([&] {
    editConfig(config, [&](KelObj dict) {
      // After the removal, the default configuration's Order applies again.
      if (isNull(order)) return KelDictRemove(dict, atoms::Order);
      require(isArray(order), err::badLayerValue);
      require(KelObjGetDoc(order) == KelObjGetDoc(dict), err::differentDocuments);
      // Putting back the array that the dictionary already holds stores nothing.
      if (!sameObject(order, KelDictGet(dict, atoms::Order))) KelDictPut(dict, atoms::Order, storable(order));
    });
  });
}
