#include "editing/merge/structure_names.h"

#include <string>

#include "objects/copy.h"

namespace tovk {
namespace {

std::string_view PDStructStripNumberSuffix(std::string_view name) {
  const size_t plus = name.find_last_not_of("0123456789");
  const bool hasSuffix = plus != name.npos && plus > 0 && plus + 1 < name.size() && name[plus] == '+';
  return hasSuffix ? name.substr(0, plus) : name;
}

/* The first of name+1, name+2 ... that is not taken. */
template <class IsTaken>
String numberedName(std::string_view name, IsTaken&& isTaken) {
  const String stem = String(PDStructStripNumberSuffix(name)) + '+';
  for (int number = 1;; ++number) {
    const String candidate = stem + std::to_string(number).c_str();
    if (!isTaken(candidate)) return candidate;
  }
}

bool hasId(KelObj root, const String& id) {
  const KelObj tree = dictOf(root, atoms::IDTree);
  KelObj element = kelNullObj;
  return isDict(tree) && PDNameTreeGet(tree, id.data(), static_cast<int32_t>(id.size()), &element);
}

}  // namespace

StructureNames::StructureNames(KelObj sourceRoot, KelObj targetRoot)
    : sourceRoot_(sourceRoot), targetRoot_(targetRoot) {
  const KelObj sourceRoles = dictOf(sourceRoot, atoms::RoleMap);
  const KelObj targetRoles = dictOf(targetRoot, atoms::RoleMap);
  for (const DictEntry& entry : dictEntries(sourceRoles)) {
    const BXAtom name = KelNameValue(entry.key);
    const BXAtom meaning = nameOf(sourceRoles, name);
    if (meaning == BXAtomNull || isNull(entryOf(targetRoles, name))) continue;
    const auto endsThere = [&](KelObj roles) {
      const BXAtom further = nameOf(roles, meaning);
      return further == BXAtomNull || further == name;
    };
    if (nameOf(targetRoles, name) != meaning || !endsThere(sourceRoles) || !endsThere(targetRoles))
      roleRenames_[name] = newName(name, atoms::RoleMap);
  }
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot, atoms::ClassMap))) {
    const BXAtom name = KelNameValue(entry.key);
    if (isNull(entryOf(dictOf(targetRoot, atoms::ClassMap), name)) || name == atomFromText("TolvArt"))
      continue;
    classRenames_[name] = roleRenames_.contains(name) ? role(name) : newName(name, atoms::ClassMap);
  }
}

BXAtom StructureNames::renamed(const Renames& renames, BXAtom name) {
  const auto found = renames.find(name);
  return found == renames.end() ? name : found->second;
}

BXAtom StructureNames::newName(BXAtom name, BXAtom mapKey) {
  const BXAtom result = atomFromText(numberedName(BXAtomGetString(name), [&](const String& candidate) {
    const BXAtom atom = atomFromText(candidate);
    return used_.contains(atom) || KelDictKnown(dictOf(targetRoot_, mapKey), atom) ||
           KelDictKnown(dictOf(sourceRoot_, mapKey), atom);
  }));
  used_.insert(result);
  return result;
}

void StructureNames::assignId(KelObj element, const String& id) {
  const KelDoc doc = KelObjGetDoc(element);
  if (isNull(dictOf(targetRoot_, atoms::IDTree)))
    KelDictPut(targetRoot_, atoms::IDTree, PDNameTreeNew(PDDocFromKelDoc(doc)));
  const auto isTaken = [&](const String& other) {
    return hasId(targetRoot_, other) || hasId(sourceRoot_, other);
  };
  const String newId = hasId(targetRoot_, id) ? numberedName(id, isTaken) : id;
  putString(element, atoms::ID, newId);
  PDNameTreePut(dictOf(targetRoot_, atoms::IDTree), newString(doc, newId), element);
}

void StructureNames::copyMaps() {
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::RoleMap))) {
    if (!isName(entry.value)) continue;
    putName(ensureDictEntry(targetRoot_, atoms::RoleMap), role(KelNameValue(entry.key)),
            role(KelNameValue(entry.value)));
  }
  for (const DictEntry& entry : dictEntries(dictOf(sourceRoot_, atoms::ClassMap))) {
    KelDictPut(ensureDictEntry(targetRoot_, atoms::ClassMap), className(KelNameValue(entry.key)),
               PDStructMergeCopyAttrObj(entry.value, KelObjGetDoc(targetRoot_)));
  }
}

KelObj PDStructMergeCopyAttrObj(KelObj attributes, KelDoc target) {
  KelCopyOptions procs = {};
  procs.decide = [](void*, KelObj child, KelObj parent, KelObj, int32_t, KelDoc, KelObj*) -> int32_t {
    const bool isListedAttributes = isArray(parent) && isName(entryOf(child, atoms::O));
    return isDictOrStream(child) && !isListedAttributes ? kelCopyNull : kelCopyObject;
  };
  return KelObjCopyToDoc(attributes, target, &procs, nullptr);
}

}  // namespace tovk
