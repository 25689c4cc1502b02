/* Reading, evaluating and making membership dictionaries (ISO 32000-1, 8.11.2.2). */
#pragma once

#include <span>

#include "optional_content/registry.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {

/* By PDOCMDVisPolicy. */
inline constexpr BXAtom policyNames[] = {atoms::AllOn, atoms::AnyOn, atoms::AnyOff, atoms::AllOff};

/* Calls `visit` for each known group of the OCGs entry, in order; a group used directly is its own. */
template <class Visit>
void forEachListedGroup(const PDOCMDRec& membership, Visit&& visit) {
  auto visitIfKnown = [&](KelObj dict) {
    if (const PDOCG group = membership.registry->FindOCG(dict)) visit(group);
  };
  const KelObj groups = membership.IsOCG() ? membership.dict : entryOf(membership.dict, atoms::OCGs);
  if (!isArray(groups)) return visitIfKnown(groups);
  for (KelObj element : elementsOf(groups)) visitIfKnown(element);
}

/* The groups of OCGs and of the visibility expression, each once, by index. */
Vector<PDOCG> GetAllOCGs(const PDOCMDRec& membership);
/* Orders groups by index and drops the repeats. */
void sortGroups(Vector<PDOCG>& groups);

/* By the expression if there is one, else by the policy. Groups of other intents are left out, and what no
 * group decides is visible. The context is up to date and of the same document. Does not allocate. */
bool isVisible(const PDOCMDRec& membership, const PDOCContextRec& context);

/* Raises unless a membership can be made of these: see PDOCMDCreate. */
void checkMembershipArguments(const OCProperties& registry, std::span<const PDOCG> groups,
                              PDOCMDVisPolicy policy);
/* A new indirect dictionary, from checked arguments. The expression counts only if it is an array. */
PDOCMD CreateOCMDDict(OCProperties& registry, std::span<const PDOCG> groups, PDOCMDVisPolicy policy,
                      KelObj expression);

}  // namespace tovk
