#include "optional_content/copy.h"

#include <algorithm>

#include "objects/entries.h"
#include "optional_content/configurations.h"
#include "optional_content/edits.h"
#include "optional_content/intents.h"
#include "optional_content/mapped_arrays.h"
#include "optional_content/memberships.h"
#include "tovk/pdoc/groups.h"

namespace tovk {
namespace {

/* The groups that a configuration sets to one state, by listing them or through its base state. */
Vector<PDOCG> groupsInState(PDOCConfig config, bool on) {
  const OCProperties& registry = *config->registry;
  const KelObj dict = config->GetDict();
  Vector<PDOCConfigBaseState> states(registry.nextGroupIndex(), GetBaseState(dict));
  for (PDOCG group : registry.OCGListFromKelArray(entryOf(dict, atoms::ON)))
    states[group->index] = kPDOCBaseStateOn;
  for (PDOCG group : registry.OCGListFromKelArray(entryOf(dict, atoms::OFF)))
    states[group->index] = kPDOCBaseStateOff;
  Vector<PDOCG> groups = registry.GetOCGs();
  std::erase_if(groups, [&](PDOCG group) {
    return states[group->index] != (on ? kPDOCBaseStateOn : kPDOCBaseStateOff);
  });
  return groups;
}

/* Whether every element of the Order array is an array that begins with a label string. */
bool isGroupedByDocument(KelObj order) {
  for (KelObj element : elementsOf(order)) {
    if (!isArray(element) || !isString(KelArrayGet(element, 0))) return false;
  }
  return true;
}

KelObj PDDocMakeLabelString(PDDoc labelled, KelDoc target) {
  const TextHolder name(BXTextNew());
  PDDocGetFileNameText(labelled, name.get());
  return stringFromText(target, name.get());
}

/* Name, Creator and Intent of a configuration. A source configuration is merged into the target
 * configuration that has an equal key. */
struct FindMatchingOCConfigData {
  explicit FindMatchingOCConfigData(KelObj config) : intent(OCIntentGet(config)) {
    std::ranges::sort(intent);
    for (BXAtom key : {atoms::Name, atoms::Creator}) {
      const KelObj text = entryOf(config, key);
      if (!isString(text)) continue;
      const TextHolder decoded(textFromString(text));
      const auto units = textUnits(decoded.get());
      texts[key].assign(units.begin(), units.end());
    }
  }
  bool operator<(const FindMatchingOCConfigData& other) const {
    return std::tie(texts, intent) < std::tie(other.texts, other.intent);
  }

  Map<BXAtom, Vector<char16_t>> texts;
  Vector<BXAtom> intent;
};

class BringSrcOCConfigOverData {
 public:
  BringSrcOCConfigOverData(PDDoc target, PDDoc source, OCMapProc map, void* clientData, bool groupByDocument)
      : target_(OCProperties::Get(target)),
        source_(OCProperties::Get(source)),
        mapping_{target->kel, map, clientData},
        groupByDocument_(groupByDocument) {}

  void run() {
    if (!source_.HasOC() || !copyGroups()) return;
    target_.knowsMembershipsOfPages = false;
    PDOCConfigMergeFrom(target_.GetDefaultConfig(), source_.GetDefaultConfig());
    Map<FindMatchingOCConfigData, PDOCConfig> existing;
    for (PDOCConfig config : target_.alternateConfigs())
      existing.emplace(FindMatchingOCConfigData(config->dict), config);
    for (PDOCConfig config : source_.alternateConfigs()) {
      const auto match = existing.find(FindMatchingOCConfigData(config->dict));
      if (match == existing.end()) {
        PDOCConfigCopyToDoc(config);
      } else {
        PDOCConfigMergeFrom(match->second, config);
      }
    }
    target_.noteChange();
  }

 private:
  /* Registers the copied groups in the target, with their current states. Returns whether there were any. */
  bool copyGroups() {
    for (PDOCG group : source_.GetOCGs()) {
      const KelObj dict = mapping_(group->dict);
      if (isNull(dict) || target_.FindOCG(dict)) continue;
      const PDOCG copy = PDOCGCreateFromKelObj(dict);
      PDOCGSetCurrentState(copy, target_.GetDocContext(),
                           PDOCGGetCurrentState(group, source_.GetDocContext()));
      newGroups_.insert(copy);
    }
    return !newGroups_.empty();
  }

  /* Appends the elements of `source` to the configuration's array under `key`, replacing each group by its
   * copy in the target document. Does not create an empty array. */
  void appendArray(KelObj config, BXAtom key, KelObj source, OCArrayKind kind) {
    const bool existed = isArray(entryOf(config, key));
    const KelObj array = ensureArray(config, key);
    KelArrayCopyMapped(array, source, kind, mapping_);
    if (!existed && KelArrayLength(array) == 0) KelDictRemove(config, key);
  }

  /* Appends the Locked, RBGroups and AS entries of the configuration dictionary `source` to those of
   * `target`. */
  void appendRules(KelObj target, KelObj source) {
    appendArray(target, atoms::Locked, entryOf(source, atoms::Locked), OCArrayKind::groups);
    appendArray(target, atoms::RBGroups, entryOf(source, atoms::RBGroups), OCArrayKind::radioButtons);
    for (KelObj application : elementsOf(entryOf(source, atoms::AS))) {
      const KelObj copy = KelUsageEntryCopyMapped(application, mapping_);
      if (!isNull(copy)) append(ensureArray(target, atoms::AS), copy);
    }
  }

  /* Appends `sourceOrder` as one nested array, labelled with the source document's file name. */
  void appendLabelled(KelObj order, KelObj sourceOrder) {
    const KelObj labelled = KelNewArray(mapping_.target, false, 0);
    append(labelled, PDDocMakeLabelString(source_.doc(), mapping_.target));
    KelArrayCopyMapped(labelled, sourceOrder, OCArrayKind::order, mapping_);
    if (KelArrayLength(labelled) > 1) append(order, labelled);
  }

  void PDOCConfigMergeFrom(PDOCConfig target, PDOCConfig source) {
    mergeStates(target, source);
    mergeOrder(target, ownOrInheritedEntry(source, atoms::Order));
    if (isArray(source->GetEntry(atoms::RBGroups))) takeOverInherited(target, atoms::RBGroups);
    appendRules(target->GetOrCreateDict(), source->GetDict());
  }

  void mergeStates(PDOCConfig target, PDOCConfig source) {
    mapping_.countWork(source_.groupCount());
    const KelObj dict = target->GetOrCreateDict();
    PDOCConfigBaseState base = GetBaseState(dict);
    const bool sourceUnchanged = GetBaseState(source->GetDict()) == kPDOCBaseStateUnchanged;
    if (target->IsDefault() && base == kPDOCBaseStateUnchanged) base = kPDOCBaseStateOn;
    if (!target->IsDefault() && sourceUnchanged && base != kPDOCBaseStateUnchanged) {
      spellOutBaseState(target);
      base = kPDOCBaseStateUnchanged;
    }
    if (base != kPDOCBaseStateOff) appendGroups(dict, atoms::OFF, groupsInState(source, false));
    if (base == kPDOCBaseStateOn) return;
    /* Reached when the target's BaseState is not ON, so groups that are to be ON must be listed. For the
     * default configuration these are all source groups that are not OFF, because there Unchanged means
     * ON. */
    Vector<PDOCG> on = target->IsDefault() ? source_.GetOCGs() : groupsInState(source, true);
    const Vector<PDOCG> off = groupsInState(source, false);
    std::erase_if(on, [&](PDOCG group) { return std::ranges::binary_search(off, group, OCGLess); });
    appendGroups(dict, atoms::ON, on);
  }

  /* Sets BaseState to Unchanged without changing the state of the groups that the target document had
   * before the merge: those that relied on BaseState are first listed in ON or OFF. */
  void spellOutBaseState(PDOCConfig config) {
    const bool on = GetBaseState(config->dict) == kPDOCBaseStateOn;
    Vector<PDOCG> groups = groupsInState(config, on);
    std::erase_if(groups, [&](PDOCG group) { return newGroups_.contains(group); });
    KelDictPut(config->dict, on ? atoms::ON : atoms::OFF, OCGListToKelArray(target_, groups));
    setBaseState(config->dict, kPDOCBaseStateUnchanged);
  }

  void appendGroups(KelObj config, BXAtom key, const Vector<PDOCG>& sourceGroups) {
    for (PDOCG group : sourceGroups) {
      const KelObj copy = mapping_(group->dict);
      if (!isNull(copy)) append(ensureArray(config, key), copy);
    }
  }

  /* Returns the configuration's array under `key`, made safe to edit. If the array is indirect, it is
   * first replaced by a direct copy. If it is missing, the configuration gets a copy of what it inherited
   * from the default configuration before the merge. */
  KelObj takeOverInherited(PDOCConfig config, BXAtom key) {
    const KelObj dict = config->GetOrCreateDict();
    const KelObj own = entryOf(dict, key);
    const KelObj old = isNull(own) ? inherited_[key] : own;
    if (isArray(old) && (isNull(own) || own.indirect)) KelDictPut(dict, key, directCopyOf(old));
    return ensureArray(dict, key);
  }

  void mergeOrder(PDOCConfig target, KelObj sourceOrder) {
    if (lengthOf(sourceOrder) == 0) return;
    const bool labelled = groupByDocument_ && !isNull(target->GetEntry(atoms::Order));
    KelObj order = takeOverInherited(target, atoms::Order);
    if (labelled && !isGroupedByDocument(order)) {
      const KelObj old = order;
      order = KelNewArray(mapping_.target, false, 0);
      KelDictPut(target->GetDict(), atoms::Order, order);
      KelArrayInsert(old, 0, PDDocMakeLabelString(target_.doc(), mapping_.target));
      append(order, old);
    }
    if (labelled && !isGroupedByDocument(sourceOrder)) return appendLabelled(order, sourceOrder);
    KelArrayCopyMapped(order, sourceOrder, OCArrayKind::order, mapping_);
  }

  void PDOCConfigCopyToDoc(PDOCConfig config) {
    const KelObj source = config->dict;
    const KelObj copy = PDOCConfigCreate(target_.doc())->dict;
    for (BXAtom key : {atoms::Name, atoms::Creator}) {
      const KelObj text = entryOf(source, key, KelTypeString);
      KelDictPut(copy, key, KelObjCopy(text, mapping_.target, false));
    }
    setBaseState(copy, GetBaseState(source));
    Vector<BXAtom> intent = OCIntentGet(source);
    if (std::ranges::count(intent, atoms::All) > 0) intent = {atoms::All};
    if (KelDictKnown(source, atoms::Intent)) OCIntentSet(copy, intent);
    for (BXAtom key : {atoms::ON, atoms::OFF})
      appendArray(copy, key, entryOf(source, key), OCArrayKind::groups);
    const KelObj order = arrayOf(source, atoms::Order);
    if (isArray(order) && KelDictKnownKeyString(target_.GetOCPropertiesDict(), "MultiDocBinder")) {
      appendLabelled(ensureArray(copy, atoms::Order), order);
    } else {
      appendArray(copy, atoms::Order, order, OCArrayKind::order);
    }
    appendRules(copy, source);
  }

  /* Order and RBGroups of the target's default configuration, before anything is appended to them. */
  Map<BXAtom, KelObj> snapshotInherited() const {
    Map<BXAtom, KelObj> arrays;
    for (BXAtom key : {atoms::Order, atoms::RBGroups}) {
      const KelObj array = arrayOf(target_.GetDefaultConfig()->GetDict(), key);
      if (isArray(array) && !target_.alternateConfigs().empty()) arrays[key] = directCopyOf(array);
    }
    return arrays;
  }

  OCProperties& target_;
  OCProperties& source_;
  const Doc2DocOCCopyData mapping_;
  const bool groupByDocument_;
  Map<BXAtom, KelObj> inherited_ = snapshotInherited();
  HashSet<PDOCG> newGroups_;
};

}  // namespace

void PDDocCopyOCFromDoc(PDDoc target, PDDoc source, OCMapProc map, void* clientData, bool groupByDocument) {
  const PermissionScope mayModify(target, kPDPermObjDocument, kPDPermOprModify);
  BringSrcOCConfigOverData(target, source, map, clientData, groupByDocument).run();
}

}  // namespace tovk
