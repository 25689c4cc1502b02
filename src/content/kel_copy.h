/* Copies objects between documents without copying anything twice. The public PDEKelCopyRecursive is
 * declared in tovk/pde/objects.h.
 *
 * A KelObj that a PDE object wraps is copied into a document once during the life of that PDE object. Any
 * other object is copied once per PDEWriterCopyMap; the content writer keeps one map while it writes a
 * content stream. Objects that already belong to the target document are not copied. */
#pragma once

#include <memory>

#include "content/object.h"

namespace tovk {

class ResourceLender; /* defined in borrowed_resources.cpp */

/* While this map lives, each source object is copied into `target` at most once. A nested map for the same
 * target shares the entries of the outer one. */
class PDEWriterCopyMap : NotCopied {
 public:
  explicit PDEWriterCopyMap(KelDoc target);
  ~PDEWriterCopyMap();

  /* Returns the target's copy of the indirect object `source`, or the null object if there is none. */
  KelObj PDEWriterCopyMapLookup(KelObj source) const;
  void PDEWriterCopyMapPut(KelObj source, KelObj copy) const;

  /* Returns an indirect copy of a direct dictionary: the same one each time. */
  KelObj indirectCopyOf(KelObj dict);

  KelDoc target() const { return target_; }
  /* The lender for the resource dictionary with this identity; null until the caller sets it. */
  std::shared_ptr<ResourceLender>& lenderFor(uint64_t resources) { return copies_.lenders[resources]; }
  /* The optional content groups that were copied, each with its copy. */
  const Vector<std::pair<KelObj, KelObj>>& copiedGroups() const { return copies_.groups; }

 private:
  struct Copies {
    HashMap<uint64_t, KelObj> byIdentity; /* keyed by KelObjIdentity of the source */
    Vector<std::pair<KelObj, KelObj>> groups;
    HashMap<uint64_t, std::shared_ptr<ResourceLender>> lenders;
    HashMap<uint64_t, KelObj> ofDirect; /* for indirectCopyOf, keyed like byIdentity */
  };

  KelDoc target_;
  PDEWriterCopyMap* outer_;
  Copies ownCopies_;
  Copies& copies_;
};

/* Returns `source` if it belongs to `target`, otherwise an indirect copy, reusing an earlier one. */
KelObj PDEKelCopyShared(KelDoc target, KelObj source);

/* Returns `value` in a form that an array or dictionary of `target` can hold: a reference to an indirect
 * object or to its copy, or a new copy of a direct one. */
KelObj PDEResourceValueForDoc(KelDoc target, KelObj value);

}  // namespace tovk
