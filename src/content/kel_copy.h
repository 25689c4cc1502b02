/* Copying objects between documents so that nothing is copied twice. PDEKelCopyRecursive, which clients have
 * too, is in tovk/pde/objects.h.
 *
 * What a PDE object stands for is copied into a document once for as long as that object lives. Anything else
 * is copied once for each PDEWriterCopyMap, which a whole write shares. An object of the target is its own
 * copy. */
#pragma once

#include "content/object.h"

namespace tovk {

/* While it lives, all copies into `target` share what they copy. A map inside another for the same target
 * joins that one. */
class PDEWriterCopyMap {
 public:
  explicit PDEWriterCopyMap(KelDoc target);
  ~PDEWriterCopyMap();
  PDEWriterCopyMap(const PDEWriterCopyMap&) = delete;
  PDEWriterCopyMap& operator=(const PDEWriterCopyMap&) = delete;

  /* The copy that the target has of an indirect object; the null object when it has none. */
  KelObj lookUp(KelObj source) const;
  void put(KelObj source, KelObj copy) const;

 private:
  using Copies = HashMap<uint64_t, KelObj>; /* by the identity of the source */

  KelDoc target_;
  PDEWriterCopyMap* outer_;
  Copies ownCopies_;
  Copies& copies_;
};

/* `source` itself in its own document, otherwise an indirect copy, which may exist already. */
KelObj PDEKelCopyShared(KelDoc target, KelObj source);

/* `value` as something that can be put into a container of `target`: a reference to an indirect object or to
 * its copy, or a new copy of a direct one. */
KelObj PDEResourceValueForDoc(KelDoc target, KelObj value);

}  // namespace tovk
