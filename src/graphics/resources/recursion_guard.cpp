/*
 * Keeps the active guards in a linked list, innermost first, which each new guard searches before
 * joining.
 */
#include "graphics/resources/recursion_guard.h"

#include "graphics/state.h"
#include "objects/value.h"
#include "support/limits.h"

namespace tovk {

RecursionGuard::RecursionGuard(KelObj object, BXAtom kind)
    : object_(object), kind_(kind), outer_(graphicsState().innermostGuard) {
  int depth = 0;
  for (const RecursionGuard* guard = outer_; guard; guard = guard->outer_) {
    // Objects without an entry never match, so only the depth limit ends recursion through them.
    const bool same = guard->kind_ == kind && KelObjHasEntry(object) && KelObjHasEntry(guard->object_) &&
                      KelObjIdentity(guard->object_) == KelObjIdentity(object);
    ++depth;
    require(!same && depth < limits::nestedContent, err::badNestedContent);
  }
  // Linked last: when the constructor raises, no destructor runs to unlink the guard.
  graphicsState().innermostGuard = this;
}

RecursionGuard::~RecursionGuard() { graphicsState().innermostGuard = outer_; }

}  // namespace tovk
