/*
 * Decides whether content tied to a membership shows in a given context, and reads and creates the
 * dictionaries behind that decision. A visibility expression takes precedence; without one, the
 * listed groups are weighed by the policy in P. Groups that are unregistered or share no intent
 * with the context are ignored, and content with nothing left to decide by is visible. The C
 * functions get their handles from the registry, and IsVisible remembers the last answer for each
 * handle.
 */
#include "optional_content/memberships.h"

#include <optional>
#include <variant>

#include "objects/document.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "optional_content/contexts/context.h"
#include "optional_content/contexts/expression.h"
#include "optional_content/edits.h"
#include "optional_content/lists.h"

namespace tovk {
namespace {

/* The value of a visibility expression; nullopt when it is undetermined. */
using Truth = std::optional<bool>;

// Folds the expression from its groups upward, skipping undetermined operands. An And over on,
// undetermined and off goes true, true, false; an Or over the same operands ends true.
Truth OCEvalVE(KelObj expression, const PDOCContextRec& context) {
  auto ofGroup = [&](KelObj dict) -> Truth {
    const PDOCG group = context.registry->FindOCG(dict);
    if (!group || !group->IsUsedInContext(context)) return std::nullopt;
    return context.GetOCGState(group);
  };
  auto addOperand = [](Truth& result, VEOperator op, Truth operand) {
    if (!operand) return;
    if (op == VEOperator::And) result = result.value_or(true) && *operand;
    if (op == VEOperator::Or) result = result.value_or(false) || *operand;
    if (op == VEOperator::Not) result = !*operand;
  };
  return foldExpression<Truth>(expression, ofGroup, addOperand);
}

// Borrows the expression walk just to reach the groups, so combining operands does nothing.
// Repeats are kept here and left to sortGroups.
void OCCollectVEGroups(const OCProperties& registry, KelObj expression, Vector<PDOCG>& groups) {
  auto collect = [&](KelObj dict) {
    if (const PDOCG group = registry.FindOCG(dict)) groups.push_back(group);
    return std::monostate();
  };
  foldExpression<std::monostate>(expression, collect, [](auto&&...) {});
}

PDOCMDVisPolicy GetVisPolicy(const PDOCMDRec& membership) {
  if (membership.IsOCG()) return kPDOCAnyOn;
  // An absent or unknown P means AnyOn. The position found is the policy value itself, so
  // policyNames must keep the order of the enumeration.
  const auto found = std::ranges::find(policyNames, nameOf(membership.dict, atoms::P));
  if (found == std::end(policyNames)) return kPDOCAnyOn;
  return static_cast<PDOCMDVisPolicy>(found - policyNames);
}

bool evaluate(const PDOCMDRec& membership, const PDOCContextRec& context) {
  const KelObj expression = membership.GetVE();
  if (isArray(expression)) return OCEvalVE(expression, context).value_or(true);

  bool anyOn = false;
  bool anyOff = false;
  forEachListedGroup(membership, [&](PDOCG group) {
    // The conditional selects which flag to set. With one group on and one off both flags are set,
    // so AnyOn and AnyOff show the content while AllOn and AllOff hide it.
    if (group->IsUsedInContext(context)) (context.GetOCGState(group) ? anyOn : anyOff) = true;
  });
  if (!anyOn && !anyOff) return true;
  switch (GetVisPolicy(membership)) {
    case kPDOCAllOn: return !anyOff;
    case kPDOCAnyOff: return anyOff;
    case kPDOCAllOff: return !anyOn;
    default: return anyOn;
  }
}

}  // namespace

void sortGroups(Vector<PDOCG>& groups) {
  std::ranges::sort(groups, OCGLess);
  // unique drops only neighbouring repeats, so the sort has to come first.
  groups.erase(std::unique(groups.begin(), groups.end()), groups.end());
}

Vector<PDOCG> GetAllOCGs(const PDOCMDRec& membership) {
  Vector<PDOCG> groups;
  forEachListedGroup(membership, [&](PDOCG group) { groups.push_back(group); });
  if (!membership.IsOCG()) OCCollectVEGroups(*membership.registry, membership.GetVE(), groups);
  sortGroups(groups);
  return groups;
}

void checkMembershipArguments(const OCProperties& registry, std::span<const PDOCG> groups,
                              PDOCMDVisPolicy policy) {
  for (PDOCG group : groups) requireLivingMember(registry, group);
  // AllOff is the last entry of policyNames; a larger value would make CreateOCMDDict read past
  // the end.
  require(policy <= kPDOCAllOff, err::badLayerValue);
}

PDOCMD CreateOCMDDict(OCProperties& registry, std::span<const PDOCG> groups, PDOCMDVisPolicy policy,
                      KelObj expression) {
  const KelDoc doc = registry.kelDoc();
  const KelObj dict = KelNewDict(doc, true, 0);
  putName(dict, atoms::Type, atoms::OCMD);
  // For a single group AllOn and AnyOn mean the same, so P can be left out. One group with AllOff
  // gets P and an array of one element.
  const bool isDefault = policy == kPDOCAnyOn || (policy == kPDOCAllOn && groups.size() == 1);
  if (!isDefault) putName(dict, atoms::P, policyNames[policy]);
  /* Some viewers ignore P unless OCGs is an array. */
  if (groups.size() == 1 && isDefault)
    KelDictPut(dict, atoms::OCGs, groups[0]->dict);
  else if (!groups.empty())
    KelDictPut(dict, atoms::OCGs, OCGListToKelArray(registry, groups));
  if (isArray(expression)) KelDictPut(dict, atoms::VE, storable(expression));
  return registry.GetOCMDForKelObj(dict);
}

}  // namespace tovk

using namespace tovk;

/* The result is cached in the membership, since content may refer to one large membership a million times. */
bool PDOCMDRec::IsVisible(const PDOCContextRec& context) const {
  /* Changes to a direct dictionary without a container do not increment changeCount, so its result cannot
   * be cached. */
  if (!dict.indirect && KelObjIsNullValue(KelObjGetContainer(dict))) return evaluate(*this, context);
  // Read before evaluating, so if the count rises during the evaluation, the stored answer is
  // already out of date and the next call evaluates again.
  const uint64_t objectChanges = registry->kelDoc()->changeCount;
  if (lastAnswer.askedBy != context.stamp || lastAnswer.objectChanges != objectChanges)
    lastAnswer = {evaluate(*this, context), context.stamp, objectChanges};
  return lastAnswer.visible;
}

PDOCMD PDOCMDCreate(PDDoc doc, const PDOCG* groups, PDOCMDVisPolicy policy) {
  return edge([&]() -> PDOCMD {
    // A null or empty list creates nothing and returns null, even before the permission is
    // checked.
    if (itemsOf(groups).empty()) return nullptr;
    OCProperties& registry = OCProperties::Get(doc);
    requireEditPermission(doc);
    checkMembershipArguments(registry, itemsOf(groups), policy);
    return CreateOCMDDict(registry, itemsOf(groups), policy, kelNullObj);
  });
}

PDOCMD PDOCMDGetFromKelObj(KelObj dict) {
  return edge([&] {
    OCProperties* registry = OCProperties::FromKelObj(dict);
    return registry ? registry->GetOCMDForKelObj(dict) : nullptr;
  });
}

KelObj PDOCMDGetKelObj(PDOCMD membership) {
  return edge([&] {
    require(membership);
    return membership->alive() ? membership->dict : kelNullObj;
  });
}

PDDoc PDOCMDGetPDDoc(PDOCMD membership) {
  return edge([&] { return isNull(PDOCMDGetKelObj(membership)) ? nullptr : membership->registry->doc(); });
}

PDOCG* PDOCMDGetOCGs(PDOCMD membership) {
  return edge([&] {
    require(membership);
    // Unlike PDDocGetOCGs, this gives null instead of an empty list when there are no groups.
    return newListUnlessEmpty(GetAllOCGs(*membership));
  });
}

PDOCMDVisPolicy PDOCMDGetVisPolicy(PDOCMD membership) {
  return edge([&] {
    require(membership);
    return GetVisPolicy(*membership);
  });
}

BXBool PDOCMDGetVisibilityExpression(PDOCMD membership, KelObj* expression) {
  return edge([&] {
    const KelObj entry = entryOf(PDOCMDGetKelObj(membership), atoms::VE);
    if (isNull(entry)) return false;
    // `expression` may be null if the caller only wants to know whether there is one; it is left
    // untouched when the result is false.
    if (expression) *expression = entry;
    return true;
  });
}

BXBool PDOCMDIsCurrentlyVisible(PDOCMD membership, PDOCContext context) {
  return edge([&] {
    // Comes before the null test, so the context passes through synced even for a null membership,
    // which counts as visible.
    synced(context);
    return !membership || membership->IsVisible(synced(context, membership));
  });
}

BXBool PDOCMDsAreCurrentlyVisible(const PDOCMD* memberships, PDOCContext context) {
  return edge([&] {
    // A null or empty list counts as visible, and the context is then not looked at. Otherwise the
    // first hidden membership ends the search.
    return std::ranges::all_of(itemsOf(memberships), [&](PDOCMD membership) {
      return PDOCMDIsCurrentlyVisible(membership, context);
    });
  });
}

PDOCMD PDAnnotGetOCMD(PDAnnot annot) {
  // An annotation without an OC dictionary gives null, which PDOCMDIsCurrentlyVisible treats as
  // visible.
  return edge([&] { return PDOCMDGetFromKelObj(entryOf(annot, atoms::OC)); });
}
