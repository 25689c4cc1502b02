/* Finds group states that make hidden content visible.
 *
 * The membership dictionaries (OCMD) that enclose the content are combined into one tree of conditions. A
 * group that occurs once in the tree gets the state that its condition requires. For groups that occur
 * several times, combinations of states are tried by brute force, up to a limit. */
#include "optional_content/contexts/context.h"
#include "optional_content/contexts/expression.h"
#include "optional_content/intents.h"
#include "optional_content/lists.h"
#include "optional_content/memberships.h"

namespace tovk {
namespace {

/* Limits on the tree and the search: content can be nested in thousands of memberships, each with an
 * expression of the maximum size. */
constexpr size_t mostNodes = size_t{limits::visibilityNodes} * limits::nesting;
constexpr size_t mostNodesVisited = size_t{limits::visibilityNodes} * limits::visibilityTries;

/* A node of the condition tree: a group that must be ON, or a policy over child conditions. A node with
 * neither is empty and imposes no condition. */
struct VE {
  PDOCG group = nullptr;
  PDOCMDVisPolicy policy = kPDOCAllOn;
  Vector<VE> children;

  void add(VE child) {
    if (child.group || !child.children.empty()) children.push_back(std::move(child));
  }
};

VE conditionOf(PDOCG group, const PDOCContextRec& context) {
  return {group && group->IsUsedInContext(context) ? group : nullptr};
}

VE conditionOfExpression(KelObj expression, const PDOCContextRec& context) {
  auto ofGroup = [&](KelObj dict) { return conditionOf(context.registry->FindOCG(dict), context); };
  auto addOperand = [](VE& result, VEOperator op, VE operand) {
    if (op == VEOperator::unknown) return;
    result.policy = op == VEOperator::And ? kPDOCAllOn : op == VEOperator::Or ? kPDOCAnyOn : kPDOCAllOff;
    result.add(std::move(operand));
  };
  return foldExpression<VE>(expression, ofGroup, addOperand);
}

VE conditionOf(PDOCMD membership, const PDOCContextRec& context) {
  const KelObj expression = entryOf(membership->dict, atoms::VE);
  if (isArray(expression)) return conditionOfExpression(expression, context);
  VE condition{nullptr, PDOCMDGetVisPolicy(membership)};
  forEachListedGroup(*membership, [&](PDOCG group) { condition.add(conditionOf(group, context)); });
  return condition;
}

size_t countNodes(const VE& node) {
  size_t count = 1;
  for (const VE& child : node.children) count += countNodes(child);
  return count;
}

class StateSearch {
 public:
  StateSearch(const VE& root, size_t groupCount) : root_(root), marks_(groupCount) {
    mark(root, true);
    sortGroups(groups_);
  }

  /* Returns whether states were found that satisfy the tree. */
  bool run() {
    Vector<Mark*> shared;
    for (PDOCG group : groups_) {
      if (marks_[group->index].uses > 1) shared.push_back(&marks_[group->index]);
    }
    const size_t tries = std::min<size_t>(limits::visibilityTries, mostNodesVisited / countNodes(root_));
    for (uint32_t tried = 0; tried < tries; ++tried) {
      uint32_t digits = tried;
      for (Mark* mark : shared) {
        mark->on = (digits & 1) != 0;
        digits >>= 1;
      }
      /* `tried` has more bits than there are shared groups, so all combinations were tried. */
      if (digits != 0) return false;
      if (holds(root_)) return true;
    }
    return false;
  }

  Vector<PDOCG> groupsToSwitch(const PDOCContextRec& context) const {
    Vector<PDOCG> groups = groups_;
    std::erase_if(groups, [&](PDOCG group) { return marks_[group->index].on == context.GetOCGState(group); });
    return groups;
  }

 private:
  struct Mark {
    uint32_t uses = 0;
    bool on = false;
  };

  static bool negates(const VE& node) { return node.policy == kPDOCAnyOff || node.policy == kPDOCAllOff; }

  void mark(const VE& node, bool wanted) {
    if (node.group) {
      groups_.push_back(node.group);
      ++marks_[node.group->index].uses;
      marks_[node.group->index].on = wanted;
    }
    for (const VE& child : node.children) mark(child, wanted != negates(node));
  }

  bool holds(const VE& node) const {
    if (node.group) return marks_[node.group->index].on;
    auto satisfied = [&](const VE& child) { return holds(child) != negates(node); };
    const bool needsAll = node.policy == kPDOCAllOn || node.policy == kPDOCAllOff;
    return needsAll ? std::ranges::all_of(node.children, satisfied)
                    : std::ranges::any_of(node.children, satisfied);
  }

  const VE& root_;
  Vector<Mark> marks_;   /* indexed by PDOCGRec::index */
  Vector<PDOCG> groups_; /* the groups that occur in the tree */
};

}  // namespace

bool PDOCPageContentMakeVisible(PDPage page, PDOCContext context, uint32_t node) {
  Vector<PDOCMD> path = synced(context, checked(page).doc).registry->visCache.GetOCMDPath(node);
  path.push_back(nullptr);
  return PDOCMDsMakeContentVisible(path.data(), context);
}

}  // namespace tovk

using namespace tovk;

BXBool PDOCMDsMakeContentVisible(const PDOCMD* memberships, PDOCContext context) {
  return edge([&] {
    if (itemsOf(memberships).empty()) return true;
    for (PDOCMD membership : itemsOf(memberships)) synced(context, membership);
    const OCContextHold hold(context);
    PDOCContextSetOCDrawEnumType(context, kPDOCDrawVisible);
    PDOCContextSetNonOCDrawing(context, true);
    if (PDOCMDsAreCurrentlyVisible(memberships, context)) return true;

    VE root;
    size_t nodes = 0;
    for (PDOCMD membership : itemsOf(memberships)) {
      VE condition = conditionOf(membership, *context);
      nodes += countNodes(condition);
      if (nodes > mostNodes) return false;
      root.add(std::move(condition));
    }
    StateSearch search(root, context->states.size());
    if (!search.run()) return false;
    PDOCContextToggleOCGStates(context, search.groupsToSwitch(*context));
    return true;
  });
}
