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
  WXEStructElemNew(WXEStructNode::Kind::root, root).type = atoms::StructTreeRoot;
  auto visit = [&](const ElementPlace& place) {
    const int32_t mcid = place.element->type == kPDEContainer ? PDSContainerGetMCID(place.element) : -1;
    if (mcid >= 0 && unlessDamaged([&] { attach(place, mcid); })) unownedContent = true;
    return ElementStep::enter;
  };
  contentDamaged = unlessDamaged([&] {
    content_ = ContentRef::adopt(PDEContentCreateFromKelObj(&page_, nullptr));
    walkElements(content_.get(), visit, {.skipDamagedForms = true});
  });
  /* The cast makes an index of -1 sort last. */
  const auto rank = [](const WXEStructNode* node) { return static_cast<uint32_t>(node->index); };
  for (WXEStructNode& node : nodes_) std::ranges::stable_sort(node.kids, {}, rank);
  return &nodes_.front();
}

void WXEStructBuilder::reset() {
  leaves_.clear();
  elementNodes_.clear();
  nodes_.clear();
  kidIndexes_.clear();
  arraysWithLeaves_.clear();
  owners_ = {};
  pages_ = {};
  content_ = nullptr;
  contentDamaged = false;
  unownedContent = false;
}

WXEStructNode& WXEStructBuilder::WXEStructElemNew(WXEStructNode::Kind kind, KelObj object) {
  return nodes_.emplace_back(WXEStructNode{kind, object});
}

/* Connects the container at `place` with the leaf of its MCID. Raises badStructure if no element has it as
 * a kid. */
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

/* Returns the leaves for the element's marked-content kids on this page, creating them on the first call.
 * If a damaged file lets several elements share one K array, only the first of them gets leaves. */
const WXEStructBuilder::Leaves& WXEStructBuilder::leavesOf(KelObj element) {
  const auto entry = leaves_.try_emplace(KelObjIdentity(element));
  Leaves& leaves = entry.first->second;
  if (!entry.second) return leaves;
  WXEStructNode& node = nodeOf(element);
  const KelObj kids = entryOf(element, atoms::K);
  if (isArray(kids) && !arraysWithLeaves_.insert(KelObjIdentity(kids)).second) return leaves;
  walkKids(element, pages_.pageOf(element), [&](const StructKid& kid, const KidPlace& place) {
    const bool onThisPage = KelObjEqual(kid.page, page_) || (isNull(kid.page) && !isNull(kid.stream));
    if (kid.kind != KidKind::markedContent || !onThisPage) return WalkStep::skip;
    WXEStructNode& leaf = WXEStructElemNew(WXEStructNode::Kind::markedContent, kid.content());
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
    below->index = indexOfKid(parent.object, below->object);
    addKid(parent, *below);
  };
  const KelObj known = findUpward(element, [&](KelObj ancestor) {
    if (elementNodes_.contains(KelObjIdentity(ancestor))) return true;
    WXEStructNode& node = WXEStructElemNew(WXEStructNode::Kind::element, ancestor);
    node.type = nameOf(ancestor, atoms::S);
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

/* Returns the index of `element` in the K entry of `parent`, or -1. Each K array is read only once. */
int32_t WXEStructBuilder::indexOfKid(KelObj parent, KelObj element) {
  const KelObj kids = entryOf(parent, atoms::K);
  if (!isArray(kids)) return KelObjEqual(kids, element) ? 0 : -1;
  const auto [entry, isNew] = kidIndexes_.try_emplace(KelObjIdentity(kids));
  HashMap<uint64_t, int32_t>& indexes = entry->second;
  for (int32_t i = 0, count = isNew ? KelArrayLength(kids) : 0; i < count; ++i)
    if (const KelObj kid = KelArrayGet(kids, i); KelObjHasEntry(kid)) indexes.emplace(KelObjIdentity(kid), i);
  const auto found = indexes.find(KelObjIdentity(element));
  return found == indexes.end() ? -1 : found->second;
}

/* Build sorts the kids when all have been added. */
void WXEStructBuilder::addKid(WXEStructNode& parent, WXEStructNode& kid) {
  parent.kids.push_back(&kid);
  kid.parent = &parent;
}

}  // namespace tovk
