/* Remembers which indirect objects a walk over the document has visited. */
#pragma once

#include <utility>

#include "objects/entry.h"
#include "save/linearized/huge_vector.h"

namespace tovk {

class TraverseList {
 public:
  /* The outermost scope begins a new walk, so that all objects count as unvisited again. */
  class Scope : NotCopied {
   public:
    explicit Scope(TraverseList& list) : list_(list) {
      if (list.scopes_++ == 0) ++list.walk_;
    }
    ~Scope() { --list_.scopes_; }

   private:
    TraverseList& list_;
  };

  /* Marks the object as visited. Returns false if the current walk has visited it before. */
  bool visit(KelObj obj) {
    const uint32_t number = numberOf(obj);
    if (number >= lastWalk_.size()) lastWalk_.resize(number + 1);
    return std::exchange(lastWalk_[number], walk_) != walk_;
  }

 private:
  huge_vector<uint32_t> lastWalk_; /* by object number: the value of walk_ at the object's last visit */
  uint32_t walk_ = 0;
  int scopes_ = 0;
};

}  // namespace tovk
