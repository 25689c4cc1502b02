/*
 * Numbers the nestings of memberships and answers later whether content at a node is visible.
 * While a context records, its pushes find or add a child of the enclosing node. Queries follow
 * parent links toward the root and store results in the nodes, stamped with the context and the
 * document's change count. The registry holds the tree, so nodes outlast a recording.
 */
#include "optional_content/contexts/vis_cache.h"

#include "objects/document.h"
#include "optional_content/contexts/context.h"

namespace tovk {

uint32_t OCVisCache::FindOrAddChild(uint32_t parent, PDOCMD membership) {
  uint32_t& child = childOf_[{parent, reinterpret_cast<uintptr_t>(membership)}];
  // A new map entry starts at 0, which is no child's number because node 0 is the root.
  if (child == 0) {
    nodes_.push_back({parent, membership});
    child = checkedCast<uint32_t>(nodes_.size() - 1);
  }
  return child;
}

/* Walks from `node` toward the root, but stops at the first node with a valid cached result: marked
 * content may nest without limit, so the whole path may be long. */
bool OCVisCache::NodeIsVisible(const PDOCContextRec& context, uint32_t node) {
  const uint64_t objectChanges = context.registry->kelDoc()->changeCount;
  Vector<uint32_t> unanswered;
  for (node = known(node); node != 0; node = nodes_[node].parent) {
    if (nodes_[node].askedBy == context.stamp && nodes_[node].objectChanges == objectChanges) break;
    unanswered.push_back(node);
  }
  bool visible = nodes_[node].visible;
  // Settles the outermost node first, since each result builds on its parent's. With path 0, 3, 7,
  // 9 and node 3 cached, 7 precedes 9.
  for (; !unanswered.empty(); unanswered.pop_back()) {
    OCVisCacheEntry& entry = nodes_[unanswered.back()];
    visible = visible && entry.membership->IsVisible(context);
    entry = {entry.parent, entry.membership, visible, context.stamp, objectChanges};
  }
  return visible;
}

Vector<PDOCMD> OCVisCache::GetOCMDPath(uint32_t node) const {
  Vector<PDOCMD> path;
  for (node = known(node); node != 0; node = nodes_[node].parent) path.push_back(nodes_[node].membership);
  return path;
}

void PDOCContextCreateVisCache(PDOCContext context) {
  // Memberships pushed before recording have no nodes, so recording can only start outside them.
  require(synced(context).recording || context->stack.empty(), err::badLayerValue);
  context->recording = true;
}

uint32_t PDOCContextGetVisCacheNode(PDOCContext context) {
  return synced(context).recording ? context->current().node : 0;
}

void PDOCContextSavePageVisCache(PDOCContext context, PDPage page) {
  synced(context, checked(page).doc).recording = false;
}

bool PDOCPageContentIsVisible(PDPage page, PDOCContext context, uint32_t node) {
  return synced(context, checked(page).doc).registry->visCache.NodeIsVisible(*context, node);
}

}  // namespace tovk
