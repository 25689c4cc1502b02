/* An element's ExtGState combines all `gs` operators in force for it. Usually that is the dictionary of
 * the last one. Otherwise it is a merged direct dictionary that is not attached to the document, so that
 * the document does not change and referenced objects keep their identity. Equal merged dictionaries are
 * shared. */
#pragma once

#include "content/elements/ext_gstate.h"

namespace tovk {

class ExtGStateMerger {
 public:
  /* Returns the ExtGState in force after a `gs` with `dict` under `ctm`, when `earlier` (which may be
   * null) was in force before. The result lives as long as the merger, and is null while no parameter is
   * set. */
  PDEExtGState apply(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& ctm);
  /* Returns the approximate number of bytes allocated since the last call. */
  size_t takeBytes() { return std::exchange(bytes_, 0); }

 private:
  using Key = Vector<uint64_t>;

  ExtGStateRef sum(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& maskMatrix);

  Map<std::array<uint64_t, 8>, ExtGStateRef> steps_; /* the results of `sum`, keyed by its arguments */
  /* Merged dictionaries, keyed by their entries and soft mask matrix. */
  Map<Key, ExtGStateRef> sums_;
  size_t bytes_ = 0;
};

}  // namespace tovk
