/* When pages of one document (the source) are inserted into another (the target), maps the role names,
 * class names and element IDs of the source's structure tree to those used in the target. Names that mean
 * something else there get a suffix, as in Chapter+1. */
#pragma once

#include <optional>

#include "editing/merge/context.h"

namespace tovk {

class StructureNames {
 public:
  /* Computes the new role and class names. Raises badStructure for a RoleMap value that is not a name. */
  StructureNames(PDDoc target, KelObj sourceRoot, KelObj targetRoot);

  BXAtom role(BXAtom name) const { return renamed(roleRenames, name); }
  BXAtom className(BXAtom name) const { return renamed(classRenames, name); }
  /* Returns the target's ID for a source element ID. Repeated calls return the same ID. */
  const String& PDStructMergeNewId(const String& id);

  /* Returns an indirect copy of an attribute object, made only once. Its references to indirect dictionaries
   * and streams become null, and the IDs in Headers are updated. */
  KelObj PDStructMergeCopyAttrObj(KelObj attributes);

  /* These add the source's RoleMap and ClassMap entries to the target's. */
  void PDStructMergeCopyRoleMap();
  void PDStructMergeCopyClassMap();

 private:
  using Renames = Map<BXAtom, BXAtom>;
  static BXAtom renamed(const Renames& renames, BXAtom name);
  void resolveRoles();
  void resolveClasses();
  template <class IsSame>
  BXAtom nameInTarget(BXAtom name, BXAtom mapKey, IsSame&& isSame);
  BXAtom PDStructMergeNewName(BXAtom name, BXAtom mapKey);
  void renameHeaders(KelObj attributes);
  /* The IDs of the source, which are listed only when one clashes: pages may be copied one by one. */
  const Set<String>& sourceIds();

  const PDDoc target_;
  KelObj sourceRoot_; /* whose roles and classes are added to the target's; may be null */
  KelObj targetRoot_;
  Renames roleRenames, classRenames;
  Set<BXAtom> usedNames_;
  int32_t comparisonsLeft_ = 1 << 20; /* when none are left, clashing names get new ones */
  Map<String, String> idRenames;
  Set<String> usedIds;
  std::optional<Set<String>> sourceIds_;
  Visited renamedHeaders_;
  HashMap<uint64_t, KelObj> attributeCopies_; /* keyed by the identity of the source's attribute object */
};

}  // namespace tovk
