/* Stops endless recursion through nested objects: color spaces, forms, glyphs, pattern cells and soft
 * masks. All of them recurse on the C++ stack. */
#pragma once

#include "support/not_copied.h"
#include "tovk/kel.h"

namespace tovk {

/* Marks the pair (`object`, `kind`) as in progress on this thread until destruction. Raises
 * err::badNestedContent when the pair is already in progress, or when limits::nestedContent guards exist. */
class RecursionGuard : NotCopied {
 public:
  RecursionGuard(KelObj object, BXAtom kind);
  ~RecursionGuard();

 private:
  const KelObj object_;
  const BXAtom kind_;
  const RecursionGuard* const outer_;
};

}  // namespace tovk
