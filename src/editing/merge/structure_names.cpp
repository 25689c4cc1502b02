#include "editing/merge/structure_names.h"

#include "document/document.h"
#include "document/structure/checks.h"
#include "document/trees.h"
#include "editing/free_numbers.h"
#include "objects/walks/copy.h"
#include "objects/walks/deep_equal.h"
#include "support/strings.h"

namespace tovk {
namespace {

std::string_view PDStructStripNumberSuffix(std::string_view name) {
  const size_t plus = name.find_last_not_of("0123456789");
  const bool hasSuffix = plus != name.npos && plus > 0 && plus + 1 < name.size() && name[plus] == '+';
  return hasSuffix ? name.substr(0, plus) : name;
}

/* The last number used for each stem, such as "name+". The outer key is RoleMap, ClassMap or IDTree. Many
 * files use the same names, so each search resumes where the last one ended, even in an earlier insertion. */
struct LastNumbers : DocumentPart {
  Map<BXAtom, Map<String, int64_t>> byMap;
};

/* Returns a free name of the form name+1, name+2 ... for an entry of `mapKey`. */
template <class IsTaken>
String numberedName(std::string_view name, PDDoc target, BXAtom mapKey, IsTaken&& isTaken) {
  const String stem = String(PDStructStripNumberSuffix(name)) + '+';
  int64_t& last = documentPart<LastNumbers>(*target).byMap[mapKey][stem];
  last = findFreeNumber(last + 1, [&](int64_t number) { return isTaken(stem + toString(number)); });
  return stem + toString(last);
}

bool hasId(KelObj root, const String& id) { return nameTreeHas(dictOf(root, atoms::IDTree), id); }

bool mapHas(KelObj root, BXAtom mapKey, BXAtom name) { return !isNull(entryOf(dictOf(root, mapKey), name)); }

BXAtom headersKey() { return atomFromText("Headers"); }

/* Whether two class attributes of different documents have the same value. Each value compared takes one from
 * `budget`. When it is used up, and for streams and deep nesting, the answer is false; also for Headers,
 * which have the IDs of elements of their own document. */
bool sameAttributes(KelObj a, KelObj b, int32_t& budget, int32_t depth = 0) {
  constexpr int32_t deepest = 8;
  if (KelObjGetType(a) != KelObjGetType(b) || isStream(a) || depth > deepest || --budget < 0) return false;
  if (isArray(a)) {
    bool same = lengthOf(a) == lengthOf(b);
    for (int32_t i = 0; same && i < lengthOf(a); ++i)
      same = sameAttributes(KelArrayGet(a, i), KelArrayGet(b, i), budget, depth + 1);
    return same;
  }
  if (!isDict(a)) return PDEKelDeepEqual(a, b);
  return !KelDictKnown(a, headersKey()) && KelDictGetCount(a) == KelDictGetCount(b) &&
         std::ranges::all_of(dictEntries(a), [&](const DictEntry& entry) {
           return sameAttributes(entry.value, KelDictGet(b, KelNameValue(entry.key)), budget, depth + 1);
         });
}

/* The class whose attributes in the target are replaced by the source's. */
BXAtom replacedClass() { return atomFromText("TolvArt"); }

using Copies = HashMap<uint64_t, KelObj>;

/* Copy options that replace references to indirect dictionaries and streams by null. The client data is the
 * `Copies` map. */
constexpr KelCopyOptions PDMergeSimpleCopyProcs = {
    [](void* copies, KelObj child, KelObj, KelObj, int32_t, KelDoc, KelObj* known) -> int32_t {
      if (isDictOrStream(child)) return kelCopyNull;
      *known = (*static_cast<Copies*>(copies))[KelObjIdentity(child)];
      return known->indirect ? kelCopyReplace : kelCopyObject;
    },
    [](void* copies, KelObj source, KelObj copy) {
      (*static_cast<Copies*>(copies))[KelObjIdentity(source)] = copy;
    },
    nullptr};

}  // namespace

/* Copies of a document's own pages use the roles and classes that it has. To add those again under new names
 * would double their number with each copy. */
StructureNames::StructureNames(PDDoc target, KelObj sourceRoot, KelObj targetRoot)
    : target_(target),
      sourceRoot_(KelObjEqual(sourceRoot, targetRoot) ? kelNullObj : sourceRoot),
      targetRoot_(targetRoot) {
  resolveRoles();
  resolveClasses();
}

/* Returns the name under which the target has the same entry: `name`, or one of its first numbered names. So
 * documents whose pages go back and forth do not grow. Returns `name` too if the target lacks it, and
 * BXAtomNull if the entry needs a new name. */
template <class IsSame>
BXAtom StructureNames::nameInTarget(BXAtom name, BXAtom mapKey, IsSame&& isSame) {
  constexpr int triedNumbers = 16;
  if (!mapHas(targetRoot_, mapKey, name) || isSame(name)) return name;
  const String stem = String(PDStructStripNumberSuffix(BXAtomGetString(name))) + '+';
  for (int number = 1; number <= triedNumbers && --comparisonsLeft_ > 0; ++number) {
    const BXAtom numbered = atomFromText(stem + toString(number));
    if (mapHas(targetRoot_, mapKey, numbered) && isSame(numbered)) return numbered;
  }
  return BXAtomNull;
}

/* Renames each role of the source that the target's RoleMap maps to another type. What a role maps to can be
 * a role too, and is renamed first. */
void StructureNames::resolveRoles() {
  const KelObj sourceRoles = dictOf(sourceRoot_, atoms::RoleMap);
  const KelObj targetRoles = dictOf(targetRoot_, atoms::RoleMap);
  Set<BXAtom> met;
  for (const DictEntry& entry : dictEntries(sourceRoles)) {
    require(isName(entry.value), err::badStructure);
    Vector<BXAtom> chain;
    for (BXAtom name = KelNameValue(entry.key); name != BXAtomNull && met.insert(name).second;
         name = nameOf(sourceRoles, name))
      chain.push_back(name);
    for (; !chain.empty(); chain.pop_back()) {
      const BXAtom name = chain.back();
      const BXAtom meaning = role(nameOf(sourceRoles, name));
      if (meaning == BXAtomNull) continue;
      const BXAtom known = nameInTarget(
          name, atoms::RoleMap, [&](BXAtom candidate) { return nameOf(targetRoles, candidate) == meaning; });
      roleRenames[name] = known == BXAtomNull ? PDStructMergeNewName(name, atoms::RoleMap) : known;
    }
  }
}

/* Renames the source's classes that have other attributes in the target's ClassMap. A class named like a role
 * that got a new name takes that name too, unless another class has it. */
void StructureNames::resolveClasses() {
  const KelObj targetClasses = dictOf(targetRoot_, atoms::ClassMap);
  const Set<BXAtom> newRoles = usedNames_;
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::ClassMap))) {
    const BXAtom name = KelNameValue(entry.key);
    if (name == replacedClass()) continue;
    BXAtom& result = classRenames[name];
    result = nameInTarget(name, atoms::ClassMap, [&](BXAtom candidate) {
      return sameAttributes(entry.value, KelDictGet(targetClasses, candidate), comparisonsLeft_);
    });
    if (result != BXAtomNull) continue;
    const bool roleNameIsFree = newRoles.contains(role(name)) &&
                                !mapHas(targetRoot_, atoms::ClassMap, role(name)) &&
                                !mapHas(sourceRoot_, atoms::ClassMap, role(name));
    result = roleNameIsFree ? role(name) : PDStructMergeNewName(name, atoms::ClassMap);
  }
}

BXAtom StructureNames::renamed(const Renames& renames, BXAtom name) {
  const auto found = renames.find(name);
  return found == renames.end() ? name : found->second;
}

BXAtom StructureNames::PDStructMergeNewName(BXAtom name, BXAtom mapKey) {
  const BXAtom result =
      atomFromText(numberedName(BXAtomGetString(name), target_, mapKey, [&](const String& candidate) {
        const BXAtom atom = atomFromText(candidate);
        return usedNames_.contains(atom) || mapHas(targetRoot_, mapKey, atom) ||
               mapHas(sourceRoot_, mapKey, atom);
      }));
  usedNames_.insert(result);
  return result;
}

const Set<String>& StructureNames::sourceIds() {
  if (!sourceIds_) {
    Set<String> ids;
    for (const DictEntry& entry : treeEntries(dictOf(sourceRoot_, atoms::IDTree)))
      ids.emplace(stringBytes(entry.key));
    sourceIds_ = std::move(ids);
  }
  return *sourceIds_;
}

const String& StructureNames::PDStructMergeNewId(const String& id) {
  if (const auto known = idRenames.find(id); known != idRenames.end()) return known->second;
  const auto isTaken = [&](const String& other) {
    return usedIds.contains(other) || sourceIds().contains(other) || hasId(targetRoot_, other);
  };
  const String newId =
      hasId(targetRoot_, id) || usedIds.contains(id) ? numberedName(id, target_, atoms::IDTree, isTaken) : id;
  usedIds.insert(newId);
  return idRenames.emplace(id, newId).first->second;
}

/* Updates the element IDs in a table cell's Headers attribute. */
void StructureNames::renameHeaders(KelObj attributes) {
  const KelObj headers = arrayOf(attributes, headersKey());
  if (!renamedHeaders_.first(headers)) return;
  for (int32_t i = 0; i < lengthOf(headers); ++i) {
    const KelObj id = KelArrayGet(headers, i);
    if (isString(id))
      KelArrayPut(headers, i, newString(KelObjGetDoc(headers), PDStructMergeNewId(String(stringBytes(id)))));
  }
}

KelObj StructureNames::PDStructMergeCopyAttrObj(KelObj attributes) {
  require(isDictOrStream(attributes), err::badStructure);
  KelObj& known = attributeCopies_[KelObjIdentity(attributes)];
  if (known.indirect) return known;
  const KelObj copy =
      KelObjCopyToDoc(attributes, KelObjGetDoc(targetRoot_), &PDMergeSimpleCopyProcs, &attributeCopies_);
  known = copy.indirect ? copy : indirectCopy(copy);
  renameHeaders(known);
  return known;
}

void StructureNames::PDStructMergeCopyRoleMap() {
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::RoleMap))) {
    const BXAtom name = role(KelNameValue(entry.key));
    if (!mapHas(targetRoot_, atoms::RoleMap, name))
      putName(ensureDict(targetRoot_, atoms::RoleMap), name, role(KelNameValue(entry.value)));
  }
}

void StructureNames::PDStructMergeCopyClassMap() {
  const KelDoc doc = KelObjGetDoc(targetRoot_);
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::ClassMap))) {
    const BXAtom name = KelNameValue(entry.key);
    if (name != replacedClass() && mapHas(targetRoot_, atoms::ClassMap, className(name))) continue;
    KelObj& copy = attributeCopies_[KelObjIdentity(entry.value)];
    if (isArray(entry.value) && !copy.indirect) {
      copy = KelNewArray(doc, true, 0);
      for (KelObj attributes : elementsOf(entry.value))
        if (isDictOrStream(attributes)) append(copy, PDStructMergeCopyAttrObj(attributes));
    }
    if (!isArray(entry.value) && !isDictOrStream(entry.value)) continue;
    KelDictPut(ensureDict(targetRoot_, atoms::ClassMap), className(name),
               isArray(entry.value) ? copy : PDStructMergeCopyAttrObj(entry.value));
  }
}

}  // namespace tovk
