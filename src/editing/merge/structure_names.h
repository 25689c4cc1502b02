/* The roles, classes and element IDs of a structure tree that joins another. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

class StructureNames {
 public:
  /* Finds new names for the roles and classes that clash. */
  StructureNames(KelObj sourceRoot, KelObj targetRoot);

  BXAtom role(BXAtom name) const { return renamed(roleRenames_, name); }
  BXAtom className(BXAtom name) const { return renamed(classRenames_, name); }
  /* Gives the element this ID, or one made from it when it is taken, and enters it in the IDTree. */
  void assignId(KelObj element, const String& id);
  /* Adds the source's RoleMap and ClassMap to the target's. */
  void copyMaps();

 private:
  using Renames = Map<BXAtom, BXAtom>;
  static BXAtom renamed(const Renames& renames, BXAtom name);
  BXAtom newName(BXAtom name, BXAtom mapKey);

  KelObj sourceRoot_, targetRoot_;
  Renames roleRenames_, classRenames_;
  Set<BXAtom> used_;
};

/* A copy of attribute objects without the dictionaries and streams that they refer to. */
KelObj PDStructMergeCopyAttrObj(KelObj attributes, KelDoc target);

}  // namespace tovk
