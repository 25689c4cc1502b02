/*
 * Collects the resources that pages use and orders them so that each comes after those it depends
 * on. The Enum overrides go through `add`, which lists the object under the resource being walked
 * and then lets the base class descend into it. The shared state is `siblings_`, which points to
 * the list that receives the next resource found, so AddPage sets it before it starts a walk.
 * AddPage then flattens what was found into the page's list and updates the page range of each
 * resource in it.
 */
#include "printing/job/resource_tree.h"

#include <algorithm>
#include <bit>

#include "document/document.h"
#include "objects/type_tests.h"
#include "tovk/pd/resources.h"

namespace tovk {
namespace {

uint64_t identityOf(KelObj object) {
  return object.indirect ? KelObjIdentity(object) : std::bit_cast<uint64_t>(object);
}

/* Returns all resources reachable from `roots`, children first. Each is listed once, even in a cycle. */
Vector<CPDRes*> inDependencyOrder(const Vector<CPDRes*>& roots) {
  struct Step {
    CPDRes* node;
    size_t nextChild;
  };
  Vector<CPDRes*> order;
  HashSet<const CPDRes*> seen;
  // The stack is explicit, so deep nesting costs heap rather than call stack here. If A uses B and
  // C, and B uses C, then C and B are finished first, A's own step to C finds it in `seen`, and
  // the order is C, B, A.
  Vector<Step> path;
  for (CPDRes* root : roots) {
    if (seen.insert(root).second) path.push_back({root, 0});
    while (!path.empty()) {
      Step& step = path.back();
      if (step.nextChild == step.node->children.size()) {
        order.push_back(step.node);
        path.pop_back();
      } else if (CPDRes* child = step.node->children[step.nextChild++]; seen.insert(child).second) {
        // This may move the elements of `path`, so `step` must not be used afterwards; its
        // `nextChild` was already advanced above.
        path.push_back({child, 0});
      }
    }
  }
  return order;
}

}  // namespace

bool CPDRes::isInline(int languageLevel) const {
  if (!object.indirect || isName(object) || !ResKindGetName(kind)) return true;
  if (kind == ResKind::dataSource || kind == ResKind::shadingFunction) return languageLevel < 3;
  return kind == ResKind::pattern && languageLevel < 2;
}

template <class Walk>
void CPDResTree::add(KelObj object, ResKind kind, Walk&& walk) {
  if (isNull(object)) return;
  std::unique_ptr<CPDRes>& slot = nodes_[{identityOf(object), kind}];
  if (!slot) slot = std::make_unique<CPDRes>(object, kind);
  // Refers to the node itself and not to the map's slot, so it stays valid while `walk` adds more
  // entries to `nodes_`.
  CPDRes& node = *slot;
  siblings_->push_back(&node);
  // An object seen before is still listed under its new parent, but its children are not collected
  // a second time. This also ends the walk of a cycle.
  if (WasVisited(object)) return;

  auto leave = onExit([this, outer = std::exchange(siblings_, &node.children)] { siblings_ = outer; });
  walk();
  node.perPage =
      (!object.indirect && !isName(object)) ||
      std::any_of(node.children.begin(), node.children.end(), [](CPDRes* child) { return child->perPage; });
}

void CPDResTree::EnumColorSpace(KelObj name, KelObj space) {
  add(space, ResKind::colorSpace, [&] { ResourceEnumerator::EnumColorSpace(name, space); });
}

void CPDResTree::EnumExtGState(KelObj state) {
  add(state, ResKind::extGState, [&] { ResourceEnumerator::EnumExtGState(state); });
}

void CPDResTree::EnumFont(KelObj name, KelObj font) {
  if (isDict(font)) add(font, ResKind::font, [&] { ResourceEnumerator::EnumFont(name, font); });
}

void CPDResTree::EnumForm(KelObj form) {
  if (isStream(form)) add(form, ResKind::form, [&] { ResourceEnumerator::EnumForm(form); });
}

void CPDResTree::EnumFunction(KelObj function, ResKind kind) {
  add(function, kind, [&] { ResourceEnumerator::EnumFunction(function, kind); });
}

void CPDResTree::EnumHalftone(KelObj halftone) {
  add(halftone, ResKind::halftone, [&] { ResourceEnumerator::EnumHalftone(halftone); });
}

void CPDResTree::EnumImage(KelObj image) {
  add(image, ResKind::image, [&] { ResourceEnumerator::EnumImage(image); });
}

void CPDResTree::EnumPattern(KelObj pattern) {
  add(pattern, ResKind::pattern, [&] { ResourceEnumerator::EnumPattern(pattern); });
}

void CPDResTree::EnumShading(KelObj shading) {
  add(shading, ResKind::shading, [&] { ResourceEnumerator::EnumShading(shading); });
}

void CPDResTree::EnumProperties(KelObj, KelObj propertyList, KelObj) {
  add(propertyList, ResKind::properties, [] {});
}

/* Adds everything that the Resources of the page dictionary reach. */
void CPDResTree::AddPageResources(KelObj page) {
  /* A page tree may list one page dictionary twice. EnumPage skips a dictionary it has seen, so walk the
   * resources directly in that case. */
  if (WasVisited(page))
    skippingDamage([&] { EnumResourcesDict(PDPageGetInheritedAttr(page, atoms::Resources)); });
  EnumPage(page);
}

void CPDResTree::AddPage(PDPage page, std::span<const KelObj> appearances) {
  const int32_t number = PDPageGetNumber(page);
  if (!listOfPage_.contains(number)) {
    Vector<CPDRes*> roots;
    siblings_ = &roots;
    AddPageResources(PDPageGetKelObj(page));
    for (const KelObj form : appearances) skippingDamage([&] { EnumForm(form); });

    Vector<CPDRes*> list = inDependencyOrder(roots);
    // Only the previous list is compared. If pages 0 and 1 have equal lists, page 2 has another
    // and page 3 has that of page 0 again, `lists_` gets three entries and the pages map to 0, 0,
    // 1 and 2.
    if (lists_.empty() || lists_.back() != list) lists_.push_back(std::move(list));
    listOfPage_[number] = lists_.size() - 1;
  }
  for (CPDRes* node : ofPage(number)) {
    if (node->firstUser < 0) {
      node->firstUser = number;
      // A node joins `all_` at its first use. The page's list has children first, so `all_` is in
      // dependency order too.
      all_.push_back(node);
    }
    node->lastUser = number;
    // Once false, this stays false. With pages added in the order 4, 7, 4, it is cleared at 7, and
    // the return to 4 does not set it again.
    node->singlePage = node->singlePage && node->firstUser == number;
  }
}

CPDRes* CPDResTree::Find(KelObj object, ResKind kind) const {
  const auto found = nodes_.find({identityOf(object), kind});
  return found == nodes_.end() ? nullptr : found->second.get();
}

std::span<CPDRes* const> CPDResTree::ofPage(int32_t page) const {
  const auto found = listOfPage_.find(page);
  return found == listOfPage_.end() ? std::span<CPDRes* const>() : lists_[found->second];
}

}  // namespace tovk

using namespace tovk;

void PDDocEnumResources(PDDoc doc, int32_t first, int32_t last, BXAtom category, PDResourceEnumProc procedure,
                        void* clientData) {
  edge([&] {
    require(procedure);
    int32_t count = 0;
    PDDocCheckValid(doc);
    PDDocCheckPageRange(doc, &first, &last, &count);
    CPDResTree tree(kPDWalkAnnotations);
    for (int32_t page = first; page <= last; ++page) tree.AddPage(AcquiredPDPage(doc, page));
    // The whole page range has been collected by now, so a resource shared by several pages is
    // reported once. The client ends the enumeration by returning 0.
    for (const CPDRes* node : tree.all()) {
      const BXAtom own = ResKindGetCategory(node->kind);
      if ((category == BXAtomNull || category == own) && !procedure(node->object, own, clientData)) return;
    }
  });
}
