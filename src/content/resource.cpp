/*
 * Copies a wrapped object into a target document and gives it the resources it inherited from its
 * enclosing content. The object cache links copies to their wrapper, so a later request for the
 * same target finds the earlier copy.
 */
#include "content/resource.h"

#include "content/borrowed_resources.h"
#include "content/kel_copy.h"

namespace tovk {

KelObj PDEResource::PDEObjectCopyKelObjToDoc(KelDoc target) {
  const KelDoc home = doc();
  if (!home) return obj_;
  KelObj copy = home == target ? obj_ : PDEObjCacheGetKelObj(target, this);
  // A copy found in the cache is not merged with the inherited entries again.
  const bool isKnownCopy = !KelObjIsNullValue(copy) && home != target;
  if (KelObjIsNullValue(copy)) {
    copy = PDEKelCopyShared(target, obj_);
    noteCopy(obj_, copy);
  }
  if (inheritedResources_.empty() || !isDictOrStream(copy)) return copy;
  const bool hadResources = isDict(entryOf(copy, atoms::Resources));
  if (!hadResources) KelDictPut(copy, atoms::Resources, neededResources(inheritedResources_[0], target));
  // Without Resources of its own, the object has just received the nearest inherited dictionary,
  // so merging starts at index 1; otherwise it starts at 0.
  if (isStream(copy) && !isKnownCopy)
    for (size_t n = hadResources ? 0 : 1; n < inheritedResources_.size(); ++n)
      addMissingResources(copy, inheritedResources_[n]);
  // The object itself now holds them; for another target they are kept, since further documents
  // may need them.
  if (home == target) inheritedResources_.clear();
  return copy;
}

void PDEResource::noteCopy(KelObj, KelObj copy) { PDEObjCacheInsertCopy(copy, this); }

void PDEResource::PDEObjectSetKelObj(KelObj obj) {
  obj_ = obj;
  inheritedResources_.clear();
  // doc() already refers to the new object here, so `obj_` must be set first.
  PDELiveListMove(*this, doc());
  PDEObjCacheInsert(obj, this);
}

void PDEResource::put(BXAtom key, KelObj value) {
  KelDictPut(obj_, key, value);
  PDEObjCacheNoteChange(obj_);
}

void PDEResource::inheritResources(const ResourceChain& resources) {
  // The first chain that yields a usable dictionary wins; later calls change nothing while it is
  // held.
  if (!inheritedResources_.empty() || !isDictOrStream(obj_)) return;
  for (const KelObj each : resources)
    if (isDict(each) && PDEKelObjGetDoc(each) == doc()) inheritedResources_.push_back(each);
}

ResourceChain PDEResource::resources() const {
  ResourceChain chain = inheritedResources_;
  if (const KelObj own = dictOf(obj_, atoms::Resources); !isNull(own)) chain.insert(chain.begin(), own);
  return chain;
}

/* All resources that are written together share one dictionary: a page can have thousands of forms. */
KelObj PDEResource::neededResources(KelObj inherited, KelDoc target) const {
  if (inherited.indirect) return PDEKelCopyShared(target, inherited);
  return PDEWriterCopyMap(target).indirectCopyOf(inherited);
}

PDERef<PDEKelObj> PDEKelObjCreate(KelObj obj) {
  require(PDEKelObjGetDoc(obj));
  return PDEResourceFor<PDEKelObj>(obj);
}

}  // namespace tovk
