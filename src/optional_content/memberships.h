/* Reading, evaluating and making membership dictionaries (ISO 32000-1, 8.11.2.2). */
#pragma once

#include <span>

#include "optional_content/registry.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {

/* Indexed by PDOCMDVisPolicy. */
inline constexpr BXAtom policyNames[] = {atoms::AllOn, atoms::AnyOn, atoms::AnyOff, atoms::AllOff};

/* Calls `visit` for each registered group in the OCGs entry, in order. If the membership's dictionary is
 * itself a group, visits that group. */
template <class Visit>
void forEachListedGroup(const PDOCMDRec& membership, Visit&& visit) {
  auto visitIfKnown = [&](KelObj dict) {
    if (const PDOCG group = membership.registry->FindOCG(dict)) visit(group);
  };
  const KelObj groups = membership.GetOCGsEntry();
  if (!isArray(groups)) return visitIfKnown(groups);
  for (KelObj element : elementsOf(groups)) visitIfKnown(element);
}

/* Returns the groups in OCGs and in the visibility expression, without repeats, sorted by index. */
Vector<PDOCG> GetAllOCGs(const PDOCMDRec& membership);
/* Orders groups by index, which is the order in which they were registered. */
inline bool OCGLess(PDOCG a, PDOCG b) { return a->index < b->index; }
/* Sorts by OCGLess and drops the repeats. */
void sortGroups(Vector<PDOCG>& groups);

/* Raises for a destroyed group, a group of another document, or an unknown policy. */
void checkMembershipArguments(const OCProperties& registry, std::span<const PDOCG> groups,
                              PDOCMDVisPolicy policy);
/* Creates an indirect membership dictionary from arguments already checked. `expression` is ignored unless
 * it is an array. */
PDOCMD CreateOCMDDict(OCProperties& registry, std::span<const PDOCG> groups, PDOCMDVisPolicy policy,
                      KelObj expression);

}  // namespace tovk
