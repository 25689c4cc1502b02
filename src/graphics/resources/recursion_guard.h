/* Keeps what a file nests from nesting without end: color spaces in color spaces, forms in forms, glyphs,
 * pattern cells and soft masks in each other. All of them recurse on the C++ stack. */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* While it lives, `object` counts as being built or run on this thread, as a thing of that `kind`. Raises
 * err::badNestedContent when it is already, or when limits::nestedContent guards are alive. */
class RecursionGuard {
 public:
  RecursionGuard(KelObj object, BXAtom kind);
  ~RecursionGuard();
  RecursionGuard(const RecursionGuard&) = delete;
  RecursionGuard& operator=(const RecursionGuard&) = delete;

 private:
  const KelObj object_;
  const BXAtom kind_;
  const RecursionGuard* const outer_;
};

}  // namespace tovk
