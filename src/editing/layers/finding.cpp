/* Finds an existing optional content membership dictionary equal to a requested one, for reuse. */
#include "editing/layers/references.h"
#include "optional_content/edits.h"
#include "optional_content/lists.h"
#include "optional_content/memberships.h"
#include "tovk/pdoc/pages.h"

namespace tovk {
namespace {

/* The values compared to decide whether two memberships are equal. */
struct PDOCMDFindData {
  PDOCMDFindData(Vector<PDOCG> listed, PDOCMDVisPolicy given, KelObj array)
      : groups(std::move(listed)), policy(given), expression(isArray(array) ? array : kelNullObj) {
    sortGroups(groups);
    if (groups.size() == 1 && policy == kPDOCAllOn) policy = kPDOCAnyOn;
  }

  /* A direct dictionary never matches: it already belongs to a container and cannot be shared. */
  bool matches(PDOCMD membership) const {
    if (!membership->dict.indirect) return false;
    Vector<PDOCG> listed;
    forEachListedGroup(*membership, [&](PDOCG group) { listed.push_back(group); });
    const PDOCMDFindData other(std::move(listed), PDOCMDGetVisPolicy(membership), membership->GetVE());
    return groups == other.groups && policy == other.policy && KelObjEqual(expression, other.expression);
  }

  Vector<PDOCG> groups;
  PDOCMDVisPolicy policy;
  KelObj expression;
};

}  // namespace
}  // namespace tovk

using namespace tovk;

PDOCMD PDOCMDFindOrCreate(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy) {
  return PDOCMDFindOrCreateEx(doc, groups, policy, kelNullObj);
}

PDOCMD PDOCMDFindOrCreateEx(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy, KelObj expression) {
  return edge([&]() -> PDOCMD {
    OCProperties& registry = OCProperties::Get(doc);
    requireEditPermission(doc);
    const std::span<const PDOCG> given = itemsOf(groups);
    if (given.empty()) return nullptr;
    checkMembershipArguments(registry, given, policy);
    require(!KelObjHasEntry(expression) || KelObjGetDoc(expression) == doc->kel, err::differentDocuments);

    if (!registry.knowsMembershipsOfPages) PDDocEnumOCMDs(doc);
    const PDOCMDFindData wanted({given.begin(), given.end()}, policy, expression);
    for (PDOCMD membership : registry.EnumCachedOCMDs()) {
      if (wanted.matches(membership)) return membership;
    }
    const bool groupWillDo =
        wanted.groups.size() == 1 && wanted.policy == kPDOCAnyOn && isNull(wanted.expression);
    const PDOCMD group = groupWillDo ? registry.GetOCMDForKelObj(given[0]->dict) : nullptr;
    return group ? group : CreateOCMDDict(registry, given, policy, expression);
  });
}
