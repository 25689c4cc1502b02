/* PDE objects that wrap one KelObj: fonts, color spaces, XObjects, property lists. */
#pragma once

#include "content/kel_utilities.h"
#include "content/object_cache.h"
#include "support/atoms.h"

namespace tovk {

/* Resource dictionaries in the order in which a name is looked up in them: those of a form, then those of the
 * enclosing forms, then those of the page. */
using ResourceChain = Vector<KelObj>;

class PDEResource : public PDEObjectRec {
 public:
  PDEResource(PDEType type, KelObj obj) : PDEObjectRec(type, PDEKelObjGetDoc(obj)), obj_(obj) {}
  ~PDEResource() override { PDEObjCachePurgeObject(this); }

  KelObj kelObj() const final { return obj_; }
  KelObj PDEObjectCopyKelObjToDoc(KelDoc target) override;
  void PDEObjectSetKelObj(KelObj obj) override;
  /* Called for each new copy of the wrapped object, also when that is copied as part of another object.
   * The entries of `copy` may not have been filled in yet. */
  virtual void noteCopy(KelObj source, KelObj copy);

  KelDoc doc() const { return PDEKelObjGetDoc(obj_); }
  /* Sets a dictionary entry. Existing copies in other documents stay unchanged and are not reused. */
  virtual void put(BXAtom key, KelObj value);

  /* Records the resources of the enclosing content as a fallback. Old files omit the Resources of forms,
   * patterns and Type 3 fonts, or some of their entries, and viewers then use the page's. Such an object gets
   * what it needs when it is written, because writing the page renames the page's resources. */
  void inheritResources(const ResourceChain& resources);
  /* Returns the object's own Resources, if it has any, and the inherited ones. */
  ResourceChain resources() const;

  /* True for a stand-in for a missing resource. It is written as a name without a Resources entry. */
  bool isStandIn = false;

 protected:
  /* Returns the part of `inherited` that this resource needs, as an object of `target`. */
  virtual KelObj neededResources(KelObj inherited, KelDoc target) const;

 private:
  KelObj obj_;
  ResourceChain inheritedResources_;
};

/* Returns the cached T that wraps `obj`, or creates T(obj, arguments...). */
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

/* Returns the shared wrapper of `obj`. Raises badParameter if `obj` belongs to no document. */
PDERef<PDEKelObj> PDEKelObjCreate(KelObj obj);

}  // namespace tovk
