/* The tree of all nestings of memberships that recording contexts have met in a document.
 *
 * A node is a membership inside its parent node; node 0 is outside all of them. The tree only grows, so a
 * node number means the same on every page and in every run. */
#pragma once

#include "optional_content/visibility.h"
#include "support/memory.h"

namespace tovk {

class OCVisCache {
 public:
  uint32_t FindOrAddChild(uint32_t parent, PDOCMD membership);
  /* In both, a number that was never given out counts as 0. */
  bool NodeIsVisible(const PDOCContextRec& context, uint32_t node);
  Vector<PDOCMD> GetOCMDPath(uint32_t node) const; /* innermost first */

 private:
  struct OCVisCacheEntry {
    uint32_t parent = 0;
    PDOCMD membership = nullptr;
    /* With all that enclose it. Holds until the context or any object of the document changes. */
    bool visible = true;
    OCContextStamp askedBy = {};
    uint64_t objectChanges = 0;
  };

  uint32_t known(uint32_t node) const { return node < nodes_.size() ? node : 0; }

  Vector<OCVisCacheEntry> nodes_ = Vector<OCVisCacheEntry>(1);
  Map<std::pair<uint32_t, uintptr_t>, uint32_t> childOf_; /* by parent and membership */
};

}  // namespace tovk
