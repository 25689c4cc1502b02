/* Finds an existing optional content membership dictionary equal to a requested one, for reuse. */
#include "document/until_change.h"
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
      : groups(std::move(listed)), policy(given) {
    if (isArray(array)) expression = KelObjIdentity(array);
    sortGroups(groups);
    if (groups.size() == 1 && policy == kPDOCAllOn) policy = kPDOCAnyOn;
  }
  auto operator<=>(const PDOCMDFindData&) const = default;

  Vector<PDOCG> groups;
  PDOCMDVisPolicy policy;
  std::optional<uint64_t> expression; /* the array's identity */
};

PDOCMDFindData valuesOf(PDOCMD membership) {
  Vector<PDOCG> listed;
  forEachListedGroup(*membership, [&](PDOCG group) { listed.push_back(group); });
  return {std::move(listed), PDOCMDGetVisPolicy(membership), membership->GetVE()};
}

/* The document's memberships by their values; the oldest of equal ones. */
struct KnownMemberships {
  /* Leaves out a direct dictionary, which already belongs to a container and cannot be shared. */
  void add(PDOCMD membership) {
    if (membership->dict.indirect) byValues.emplace(valuesOf(membership), membership);
  }

  Map<PDOCMDFindData, PDOCMD> byValues;
  size_t count = 0; /* how many memberships the registry had then */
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
    using Cache = UntilChange<KnownMemberships>;
    KnownMemberships& known = Cache::of(doc);
    if (known.count != registry.membershipCount()) {
      known.byValues.clear();
      for (PDOCMD membership : registry.EnumCachedOCMDs()) known.add(membership);
      known.count = registry.membershipCount();
    }
    const auto found = known.byValues.find(wanted);
    if (found != known.byValues.end()) return found->second;

    const bool groupWillDo = wanted.groups.size() == 1 && wanted.policy == kPDOCAnyOn && !wanted.expression;
    const PDOCMD group = groupWillDo ? registry.GetOCMDForKelObj(given[0]->dict) : nullptr;
    const PDOCMD result = group ? group : CreateOCMDDict(registry, given, policy, expression);
    known.add(result);
    known.count = registry.membershipCount();
    Cache::keep(doc);
    return result;
  });
}
