#include "text/structure/page_structure.h"

#include "document/document.h"
#include "document/structure/values.h"
#include "text/structure/containers.h"
#include "text/structure/content_geometry.h"

namespace tovk {

void WXEStructNode::walk(const std::function<void(const WXEStructNode&, size_t)>& visit) const {
  Vector<std::pair<const WXEStructNode*, size_t>> pending{{this, 0}};
  while (!pending.empty()) {
    const auto [node, depth] = pending.back();
    pending.pop_back();
    visit(*node, depth);
    for (auto kid = node->kids.rbegin(); kid != node->kids.rend(); ++kid)
      pending.push_back({*kid, depth + 1});
  }
}

BXFixedRect WXEStructNode::GetBBox() const {
  BXFixedRect box = emptyBox;
  walk([&](const WXEStructNode& node, size_t) {
    if (node.container) box = unite(box, WXEGetBBox(node.container->innerContent(), node.toPage));
  });
  return box;
}

const WXEStructNode* WXEStructBuilder::Build(PDPage page) {
  if (!nodes_.empty() && KelObjEqual(checked(page).page, page_)) return &nodes_.front();
  reset();
  const KelObj root = PDSKelDocGetStructTreeRoot(checked(page).doc->kel);
  if (isNull(root)) return nullptr;
  auto undo = onFailure([&] { reset(); });
  page_ = page->page;
  nodes_.push_back({WXEStructNode::Kind::root, root, atoms::StructTreeRoot});
  auto visit = [&](const ElementPlace& place) {
    const int32_t mcid = place.element->type == kPDEContainer ? PDSContainerGetMCID(place.element) : -1;
    if (mcid >= 0 && unlessDamaged([&] { attach(place, mcid); })) unownedContent = true;
    return ElementStep::enter;
  };
  contentDamaged = unlessDamaged([&] {
    content_ = ContentRef::adopt(PDEContentCreateFromKelObj(&page_, nullptr));
    walkElements(content_.get(), visit, {.skipDamagedForms = true});
  });
  return &nodes_.front();
}

void WXEStructBuilder::reset() {
  leaves_.clear();
  elementNodes_.clear();
  nodes_.clear();
  owners_ = {};
  content_ = nullptr;
  contentDamaged = false;
  unownedContent = false;
}

void WXEStructBuilder::attach(const ElementPlace& place, int32_t mcid) {
  const KelObj content = isNull(place.form) ? page_ : place.form;
  const KelObj owner = owners_.ownerOf(content, mcid);
  require(isDict(owner), err::badStructure);
  const Leaves& leaves = leavesOf(owner);
  const auto found = leaves.find({KelObjIdentity(content), mcid});
  require(found != leaves.end(), err::badStructure);
  WXEStructNode& leaf = *found->second;
  if (leaf.container) return;
  leaf.container = static_cast<PDEContainer>(place.element);
  leaf.type = leaf.container->mark.tag;
  leaf.toPage = place.toPage;
}

/* Returns the leaves for the element's marked-content kids on this page, creating them on the first call. */
const WXEStructBuilder::Leaves& WXEStructBuilder::leavesOf(KelObj element) {
  const auto entry = leaves_.try_emplace(KelObjIdentity(element));
  Leaves& leaves = entry.first->second;
  if (!entry.second) return leaves;
  WXEStructNode& node = nodeOf(element);
  walkKids(element, [&](const StructKid& kid, const KidPlace& place) {
    const bool onThisPage = KelObjEqual(kid.page, page_) || (isNull(kid.page) && !isNull(kid.stream));
    if (kid.kind != KidKind::markedContent || !onThisPage) return WalkStep::skip;
    WXEStructNode& leaf =
        nodes_.emplace_back(WXEStructNode{WXEStructNode::Kind::markedContent, kid.content()});
    leaf.index = place.index;
    leaf.mcid = kid.mcid;
    addKid(node, leaf);
    leaves.try_emplace({KelObjIdentity(kid.content()), kid.mcid}, &leaf);
    return WalkStep::skip;
  });
  return leaves;
}

/* Returns the element's node, creating it and any missing ancestor nodes. Elements whose P entries never
 * reach the root stay outside the tree. */
WXEStructNode& WXEStructBuilder::nodeOf(KelObj element) {
  WXEStructNode* below = nullptr;
  auto adopt = [&](WXEStructNode& parent) {
    if (!below) return;
    below->index = PDSDictFindValue(parent.object, atoms::K, below->object);
    addKid(parent, *below);
  };
  const KelObj known = findUpward(element, [&](KelObj ancestor) {
    if (elementNodes_.contains(KelObjIdentity(ancestor))) return true;
    WXEStructNode& node = nodes_.emplace_back(
        WXEStructNode{WXEStructNode::Kind::element, ancestor, nameOf(ancestor, atoms::S)});
    elementNodes_[KelObjIdentity(ancestor)] = &node;
    adopt(node);
    below = &node;
    return false;
  });
  if (isDict(known)) adopt(*elementNodes_.at(KelObjIdentity(known)));
  if (below && isStructTreeRoot(entryOf(below->object, atoms::P))) adopt(nodes_.front());
  const auto node = elementNodes_.find(KelObjIdentity(element));
  require(node != elementNodes_.end(), err::badStructure);
  return *node->second;
}

void WXEStructBuilder::addKid(WXEStructNode& parent, WXEStructNode& kid) {
  auto rank = [](const WXEStructNode* node) {
    return static_cast<uint32_t>(node->index);
  }; /* the cast makes an index of -1 sort last */
  parent.kids.insert(std::ranges::upper_bound(parent.kids, rank(&kid), {}, rank), &kid);
  kid.parent = &parent;
}

}  // namespace tovk
