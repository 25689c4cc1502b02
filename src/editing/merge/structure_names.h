/* The roles, classes and element IDs of a structure tree that joins another. Those that clash get new names,
 * as in Chapter+1. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

class StructureNames {
 public:
  /* Finds the new names of roles and classes. Raises badStructure for a role that is mapped to no name. */
  StructureNames(KelObj sourceRoot, KelObj targetRoot);

  BXAtom role(BXAtom name) const { return renamed(roleRenames, name); }
  BXAtom className(BXAtom name) const { return renamed(classRenames, name); }
  /* The ID in the target for an ID of the source: the same for each call. */
  const String& PDStructMergeNewId(const String& id);

  /* An indirect copy of an attribute object, made once, without the dictionaries and streams that it refers
   * to. The IDs in its Headers are the new ones. */
  KelObj PDStructMergeCopyAttrObj(KelObj attributes);

  /* These add the source's maps to the target's. */
  void PDStructMergeCopyRoleMap();
  void PDStructMergeCopyClassMap();

 private:
  using Renames = Map<BXAtom, BXAtom>;
  static BXAtom renamed(const Renames& renames, BXAtom name);
  void resolveRoles();
  void resolveClasses();
  BXAtom PDStructMergeNewName(BXAtom name, BXAtom mapKey);
  void renameHeaders(KelObj attributes);

  KelObj sourceRoot_, targetRoot_;
  Renames roleRenames, classRenames;
  Set<BXAtom> usedNames_;
  Map<String, String> idRenames;
  Set<String> usedIds;
  Set<String> sourceIds_;
  Map<BXAtom, Map<String, int64_t>> lastNumbers_; /* by the root's key of a map, and by stem */
  Visited renamedHeaders_;
  HashMap<uint64_t, KelObj> attributeCopies_; /* by the identity of the source */
};

}  // namespace tovk
