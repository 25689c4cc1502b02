#include "content/resource.h"

#include "content/borrowed_resources.h"
#include "content/kel_copy.h"

namespace tovk {

KelObj PDEResource::PDEObjectCopyKelObjToDoc(KelDoc target) {
  const KelDoc home = doc();
  if (!home) return obj_;
  KelObj copy = home == target ? obj_ : PDEObjCacheGetKelObj(target, this);
  const bool isKnownCopy = !KelObjIsNullValue(copy) && home != target;
  if (KelObjIsNullValue(copy)) {
    copy = PDEKelCopyShared(target, obj_);
    noteCopy(obj_, copy);
  }
  if (KelObjIsNullValue(inheritedResources_) || !isDictOrStream(copy)) return copy;
  if (!isDict(entryOf(copy, atoms::Resources)))
    KelDictPut(copy, atoms::Resources, neededResources(inheritedResources_, target));
  else if (isStream(copy) && !isKnownCopy)
    addMissingResources(copy, inheritedResources_);
  if (home == target) inheritedResources_ = kelNullObj;
  return copy;
}

void PDEResource::noteCopy(KelObj, KelObj copy) { PDEObjCacheInsertCopy(copy, this); }

void PDEResource::PDEObjectSetKelObj(KelObj obj) {
  obj_ = obj;
  inheritedResources_ = kelNullObj;
  PDELiveListMove(*this, doc());
  PDEObjCacheInsert(obj, this);
}

void PDEResource::put(BXAtom key, KelObj value) {
  KelDictPut(obj_, key, value);
  PDEObjCacheNoteChange(obj_);
}

void PDEResource::inheritResources(KelObj resources) {
  if (!KelObjIsNullValue(inheritedResources_) || !isDictOrStream(obj_)) return;
  if (isDict(resources) && PDEKelObjGetDoc(resources) == doc()) inheritedResources_ = resources;
}

KelObj PDEResource::resources() const {
  const KelObj own = dictOf(obj_, atoms::Resources);
  return isNull(own) ? inheritedResources_ : own;
}

KelObj PDEResource::neededResources(KelObj inherited, KelDoc target) const {
  return PDEResourceValueForDoc(target, inherited);
}

PDERef<PDEKelObj> PDEKelObjCreate(KelObj obj) {
  require(PDEKelObjGetDoc(obj));
  return PDEResourceFor<PDEKelObj>(obj);
}

}  // namespace tovk
