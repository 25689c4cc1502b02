/* PDE objects that stand for one object of a document: fonts, color spaces, XObjects, property lists. */
#pragma once

#include "content/kel_utilities.h"
#include "content/object_cache.h"
#include "support/atoms.h"

namespace tovk {

class PDEResource : public PDEObjectRec {
 public:
  PDEResource(PDEType type, KelObj obj) : PDEObjectRec(type, PDEKelObjGetDoc(obj)), obj_(obj) {}
  ~PDEResource() override { PDEObjCachePurgeObject(this); }

  KelObj kelObj() const final { return obj_; }
  KelObj copyKelObjToDoc(KelDoc target) override;
  void setKelObj(KelObj obj) override;
  /* Called for each new copy, which may still be empty, also when the object is only reached through another.
   */
  virtual void noteCopy(KelObj source, KelObj copy);

  KelDoc doc() const { return PDEKelObjGetDoc(obj_); }
  /* Changes an entry. Copies that other documents have stay as they are, and are not used again. */
  virtual void put(BXAtom key, KelObj value);

  /* Old files leave out the Resources of forms, patterns and Type 3 fonts, which then use those of the page.
   * Writing the page renames these, so such a resource gets its own when it is written. */
  void inheritResources(KelObj resources);
  /* Its own, or the inherited ones, or the null object. */
  KelObj resources() const;

  /* It stands in for a resource that the content names but lacks, and is written as a name without an entry.
   */
  bool isStandIn = false;

 protected:
  /* What of `inherited` the resource needs, as an object of `target`. */
  virtual KelObj neededResources(KelObj inherited, KelDoc target) const;

 private:
  KelObj obj_;
  KelObj inheritedResources_ = {};
};

/* The one T that stands for `obj`; a new T(obj, arguments...) when there is none. */
template <class T, class... Arguments>
PDERef<T> PDEResourceFor(KelObj obj, Arguments... arguments) {
  if (const PDEObject known = PDEObjCacheLookup(obj, T::kind)) return PDERef<T>(static_cast<T*>(known));
  PDERef<T> resource = PDEObjectCreate<T>(obj, arguments...);
  PDEObjCacheInsert(obj, resource.get());
  return resource;
}

/* Lets any PDE object hold a plain dictionary or array that may have to outlive its document. */
struct PDEKelObj final : PDEResource {
  static constexpr PDEType kind = kPDEKelObj;
  explicit PDEKelObj(KelObj obj) : PDEResource(kind, obj) {}
  void dump(const PDEDump& out) override { out.procedure(this, "", out.clientData); }
};

/* Raises badParameter for a value without a document. */
PDERef<PDEKelObj> PDEKelObjCreate(KelObj obj);

}  // namespace tovk
