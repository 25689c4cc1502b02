#include "editing/merge/structure_names.h"

#include "document/document.h"
#include "document/structure/checks.h"
#include "editing/free_numbers.h"
#include "objects/walks/copy.h"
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
  for (const DictEntry& entry : treeEntries(dictOf(sourceRoot, atoms::IDTree)))
    sourceIds_.emplace(stringBytes(entry.key));
}

/* Renames each role of the source that the target's RoleMap has too. A role keeps its name if both
 * RoleMaps map it to the same type, and neither maps that type any further. */
void StructureNames::resolveRoles() {
  const KelObj sourceRoles = dictOf(sourceRoot_, atoms::RoleMap);
  const KelObj targetRoles = dictOf(targetRoot_, atoms::RoleMap);
  for (const DictEntry& entry : dictEntries(sourceRoles)) {
    require(isName(entry.value), err::badStructure);
    const BXAtom name = KelNameValue(entry.key);
    const BXAtom meaning = KelNameValue(entry.value);
    if (isNull(entryOf(targetRoles, name))) continue;
    const auto endsThere = [&](KelObj roles) {
      const BXAtom further = nameOf(roles, meaning);
      return further == BXAtomNull || further == name;
    };
    if (nameOf(targetRoles, name) != meaning || !endsThere(sourceRoles) || !endsThere(targetRoles))
      roleRenames[name] = PDStructMergeNewName(name, atoms::RoleMap);
  }
}

/* Renames the source's classes that the target's ClassMap has too. A class named like a renamed role takes
 * the role's new name, unless another class has that name. */
void StructureNames::resolveClasses() {
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::ClassMap))) {
    const BXAtom name = KelNameValue(entry.key);
    if (!mapHas(targetRoot_, atoms::ClassMap, name) || name == atomFromText("TolvArt")) continue;
    const bool roleNameIsFree = !mapHas(targetRoot_, atoms::ClassMap, role(name)) &&
                                !mapHas(sourceRoot_, atoms::ClassMap, role(name));
    classRenames[name] = roleNameIsFree ? role(name) : PDStructMergeNewName(name, atoms::ClassMap);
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

const String& StructureNames::PDStructMergeNewId(const String& id) {
  if (const auto known = idRenames.find(id); known != idRenames.end()) return known->second;
  const auto isTaken = [&](const String& other) {
    return usedIds.contains(other) || sourceIds_.contains(other) || hasId(targetRoot_, other);
  };
  const String newId =
      hasId(targetRoot_, id) || usedIds.contains(id) ? numberedName(id, target_, atoms::IDTree, isTaken) : id;
  usedIds.insert(newId);
  return idRenames.emplace(id, newId).first->second;
}

/* Updates the element IDs in a table cell's Headers attribute. */
void StructureNames::renameHeaders(KelObj attributes) {
  const KelObj headers = arrayOf(attributes, atomFromText("Headers"));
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
    putName(ensureDict(targetRoot_, atoms::RoleMap), role(KelNameValue(entry.key)),
            role(KelNameValue(entry.value)));
  }
}

void StructureNames::PDStructMergeCopyClassMap() {
  const KelDoc doc = KelObjGetDoc(targetRoot_);
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::ClassMap))) {
    KelObj& copy = attributeCopies_[KelObjIdentity(entry.value)];
    if (isArray(entry.value) && !copy.indirect) {
      copy = KelNewArray(doc, true, 0);
      for (KelObj attributes : elementsOf(entry.value))
        if (isDictOrStream(attributes)) append(copy, PDStructMergeCopyAttrObj(attributes));
    }
    if (!isArray(entry.value) && !isDictOrStream(entry.value)) continue;
    KelDictPut(ensureDict(targetRoot_, atoms::ClassMap), className(KelNameValue(entry.key)),
               isArray(entry.value) ? copy : PDStructMergeCopyAttrObj(entry.value));
  }
}

}  // namespace tovk
