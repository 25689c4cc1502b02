/* The tree of all nestings of membership dictionaries (OCMD) met in a document's content. A context adds
 * nodes between PDOCContextCreateVisCache and PDOCContextSavePageVisCache.
 *
 * A node is a membership inside its parent node; node 0 is outside all memberships. Nodes are never
 * removed, so a node number means the same on every page and in every interpreter run. */
#pragma once

#include "optional_content/contexts/visibility.h"
#include "support/memory.h"

namespace tovk {

class OCVisCache {
 public:
  uint32_t FindOrAddChild(uint32_t parent, PDOCMD membership);
  /* This function and the next treat an unknown node number as 0. */
  bool NodeIsVisible(const PDOCContextRec& context, uint32_t node);
  /* The memberships of the node and its ancestors, innermost first. */
  Vector<PDOCMD> GetOCMDPath(uint32_t node) const;

 private:
  struct OCVisCacheEntry {
    uint32_t parent = 0;
    PDOCMD membership = nullptr;
    /* The cached visibility, including enclosing memberships. Valid until the context or any object of the
     * document changes. */
    bool visible = true;
    OCContextStamp askedBy = {};
    uint64_t objectChanges = 0;
  };

  uint32_t known(uint32_t node) const { return node < nodes_.size() ? node : 0; }

  Vector<OCVisCacheEntry> nodes_ = Vector<OCVisCacheEntry>(1);
  /* Maps (parent node, membership) to the child's node number. */
  Map<std::pair<uint32_t, uintptr_t>, uint32_t> childOf_;
};

}  // namespace tovk
