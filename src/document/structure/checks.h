/* The checks with which every function of the logical structure begins, before it changes anything. */
#pragma once

#include "document/structure/error_codes.h"
#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {

// The dictionary test comes first, so Type is looked up only in a dictionary.
inline bool isDictOfType(KelObj obj, BXAtom type) { return isDict(obj) && nameOf(obj, atoms::Type) == type; }
inline bool isStructTreeRoot(KelObj obj) { return isDictOfType(obj, atoms::StructTreeRoot); }

// Raises badStructureParameter for a bad argument, as distinct from badStructure, which reports
// damage found in the document.
inline void requireArgument(bool condition) { require(condition, err::badStructureParameter); }
inline void PDSCheckDict(KelObj obj) { requireArgument(isDict(obj)); }
inline void PDSCheckDictOrStream(KelObj obj) { requireArgument(isDictOrStream(obj)); }
inline void PDSTreeRootCheck(KelObj obj) { requireArgument(isStructTreeRoot(obj)); }
// The presence of S is enough, whatever its value, so a new element whose S is still the integer 0
// passes.
inline void PDSElementCheck(KelObj obj) { requireArgument(isDict(obj) && KelDictKnown(obj, atoms::S)); }
inline void PDSPageCheck(KelObj obj) { requireArgument(isDictOfType(obj, atoms::Page)); }

}  // namespace tovk
