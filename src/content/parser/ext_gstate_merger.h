/* An element's ExtGState combines all `gs` operators in force for that element. Usually the dictionary of
 * the last `gs` is enough. Otherwise the dictionaries are merged into a new direct one, and equal merged
 * dictionaries are shared.
 *
 * A merged dictionary belongs to the parsed document, so it can refer to that document's objects without
 * copying them. Nothing in the document refers to it, so the document does not change. */
#pragma once

#include "content/elements/ext_gstate.h"

namespace tovk {

class ExtGStateMerger {
 public:
  /* Returns the ExtGState in force after a `gs` operator with `dict`. `earlier` is the ExtGState in force
   * before, or null; `ctm` is the CTM at the operator. The result lives as long as the merger, and is null
   * while no parameter is set. */
  PDEExtGState apply(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& ctm);
  /* Returns the approximate number of bytes allocated since the last call. */
  size_t takeBytes() { return std::exchange(bytes_, 0); }

 private:
  using Key = Vector<uint64_t>;

  ExtGStateRef merge(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& maskMatrix);

  Map<std::array<uint64_t, 8>, ExtGStateRef> steps_; /* the results of `merge`, keyed by its arguments */
  /* Merged dictionaries, keyed by their entries and soft mask matrix. */
  Map<Key, ExtGStateRef> merged_;
  size_t bytes_ = 0;
};

}  // namespace tovk
