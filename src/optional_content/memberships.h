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
  const KelObj groups = membership.IsOCG() ? membership.dict : entryOf(membership.dict, atoms::OCGs);
  if (!isArray(groups)) return visitIfKnown(groups);
  for (KelObj element : elementsOf(groups)) visitIfKnown(element);
}

/* Returns the groups in OCGs and in the visibility expression, without repeats, sorted by index. */
Vector<PDOCG> GetAllOCGs(const PDOCMDRec& membership);
/* Orders groups by index and drops the repeats. */
void sortGroups(Vector<PDOCG>& groups);

/* Evaluates the visibility expression if there is one, else the policy. Groups of other intents are
 * ignored, and an undetermined result is visible. The context must be synced and of the same document.
 * Does not allocate. */
bool isVisible(const PDOCMDRec& membership, const PDOCContextRec& context);

/* Raises for a destroyed group, a group of another document, or an unknown policy. */
void checkMembershipArguments(const OCProperties& registry, std::span<const PDOCG> groups,
                              PDOCMDVisPolicy policy);
/* Creates an indirect membership dictionary from arguments already checked. `expression` is ignored unless
 * it is an array. */
PDOCMD CreateOCMDDict(OCProperties& registry, std::span<const PDOCG> groups, PDOCMDVisPolicy policy,
                      KelObj expression);

}  // namespace tovk
