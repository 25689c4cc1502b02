/* An element's ExtGState combines all `gs` operators in force for it. Usually that is the dictionary of
 * the last one. Otherwise it is a merged direct dictionary that is not attached to the document, so that
 * the document does not change and referenced objects keep their identity. Equal merged dictionaries are
 * shared. */
#pragma once

#include "content/elements/ext_gstate.h"

namespace tovk {

class ExtGStateMerger {
 public:
  /* The state after `dict` was applied to `earlier` (which may be null) under `ctm`. It lives as long as the
   * merger, and is null while nothing is set. */
  PDEExtGState apply(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& ctm);
  /* Returns the approximate number of bytes allocated since the last call. */
  size_t takeBytes() { return std::exchange(bytes_, 0); }

 private:
  using Key = Vector<uint64_t>;

  ExtGStateRef sum(PDEExtGState earlier, KelObj dict, const PDEDoubleMatrix& maskMatrix);

  Map<std::array<uint64_t, 8>, ExtGStateRef> steps_; /* by the arguments of `sum` */
  Map<Key, ExtGStateRef> sums_;                      /* by the entries and the matrix */
  size_t bytes_ = 0;
};

}  // namespace tovk
