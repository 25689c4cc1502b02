/* The ExtGState dictionaries of a content stream that is being written. Each dictionary holds every
 * parameter that has been set up to its place in the stream, so a single `gs` is enough for any change of
 * state. Equal dictionaries are shared. */
#pragma once

#include <deque>

#include "content/elements/ext_gstate.h"

namespace tovk {

struct WrittenExtGState {
  KelObj dict; /* belongs to the document being written */
  PDEDoubleMatrix maskMatrix;
  bool hasSoftMask;
};

class WrittenExtGStates {
 public:
  explicit WrittenExtGStates(KelDoc doc) : doc_(doc) {}

  struct Step {
    const WrittenExtGState* next; /* equal to the `present` argument of `step` when no `gs` is needed */
    bool resets;                  /* `next` resets some parameters to their initial values */
  };
  /* Returns the ExtGState to write in order to get from `present` to `wanted`. Either may be null, for a
   * state without ExtGState. */
  Step step(const WrittenExtGState* present, PDEExtGState wanted);

 private:
  const WrittenExtGState* share(KelObj dict, const PDEDoubleMatrix& maskMatrix);

  KelDoc doc_;
  std::deque<WrittenExtGState, Allocator<WrittenExtGState>> all_;
  HashMap<uint64_t, Vector<const WrittenExtGState*>> byHash_;
  /* The results of `step`, keyed by its arguments. The reference keeps `wanted` alive. */
  Map<std::pair<const WrittenExtGState*, PDEExtGState>, std::pair<Step, ExtGStateRef>> steps_;
};

}  // namespace tovk
