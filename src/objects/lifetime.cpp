#include "objects/lifetime.h"

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/streams/stream.h"

namespace tovk {

/* ---- Containers ---- */

namespace {

/* Converts a scalar for use in another document; a 64-bit integer gets an entry there. Other objects
 * cannot leave their document. */
KelObj valueForDoc(KelObj value, KelDoc doc) {
  bool isName = !value.indirect && (value.type == kelName || value.type == kelLongName);
  if (isName) return KelNameFromKey(doc, KelNameObjGetStringAtom(doc, value));
  if (!value.indirect && value.type == kelInteger64)
    return KelNewInteger64(doc, false, KelInteger64Value(value));
  require(KelDocFromIndex(value.value) == doc, err::hasContainer);
  return value;
}

/* Whether the object whose entry has this `id` is `container` itself, or contains `container` at any
 * depth. */
bool holds(uint32_t id, KelObjEntry* container) {
  while (container->id != id) {
    if (container->isIndirect() || !container->container) return false;
    container = KelObjGetEntry(container->container);
  }
  return true;
}

}  // namespace

void KelObjAdoptIntoContainer(KelObj* value, KelObj container, bool strict) {
  if (KelObjIsDirectScalar(*value) && value->type != kelName) return;
  if (!KelObjIsNullValue(container)) *value = valueForDoc(*value, KelDocFromIndex(container.value));
  if (!KelObjIsDirectTableHeld(*value)) return;
  KelObjEntry* entry = KelObjGetEntryIfPresent(*value);
  if (!entry) return;
  if (KelObjIsNullValue(container)) {
    entry->container = 0;
    return;
  }
  require(!entry->container || (!strict && entry->container == container.value), err::hasContainer);
  require(!strict || !holds(entry->id, KelObjGetEntry(container.value)), err::hasContainer);
  entry->container = container.value;
}

KelObj KelObjGetContainer(KelObj obj) {
  KelObjEntry* entry = KelObjIsDirectTableHeld(obj) ? KelObjGetEntryIfPresent(obj) : nullptr;
  return entry && entry->container ? KelObjFromEntry(KelObjGetEntry(entry->container)) : kelNullObj;
}

/* ---- Holding ---- */

KelObjHolder::KelObjHolder(KelObj obj) : obj_(obj) { KelObjAcquire(obj); }

KelObjHolder& KelObjHolder::operator=(const KelObjHolder& other) {
  KelObjHolder copy(other);
  std::swap(obj_, copy.obj_);
  return *this;
}

KelObjHolder::~KelObjHolder() {
  ignoreErrors([&] { KelObjRelease(obj_); });
}

/* ---- Destroying ---- */

namespace {

uint32_t timesAcquired(const KelObjEntry* entry) {
  const auto& acquired = entry->doc()->acquired;
  auto found = acquired.find(entry->id);
  return found == acquired.end() ? 0 : found->second;
}

/* Returns the immediate children: the values of a dictionary, the elements of an array, or the dictionary
 * of a stream. */
Vector<KelObj> contents(const KelObjView& view) {
  Vector<KelObj> inside;
  if (view.type == kelArray) inside = static_cast<KelArrayValue*>(view.entry->record)->elements;
  if (view.type == kelStream) inside.push_back(static_cast<KelStreamRec*>(view.entry->record)->dictionary);
  if (view.type == kelDict)
    for (const KelDictItem& item : KelDictItems(view.obj)) inside.push_back(item.value);
  return inside;
}

/* Destroys one child of an object, for KelObjDestroyDeep. An indirect object that was never loaded stays. */
void KelObjDestroyElement(KelObj element) {
  if (!element.indirect) return KelObjDestroyDeep(element);
  KelObjEntry* entry = KelObjGetEntryIfPresent(element);
  if (entry && entry->wasLoaded()) KelObjEntryDestroy(entry);
}

/* Destroys the direct objects inside an entry, but for acquired ones. Recurses, but no deeper than objects
 * may be nested. */
void destroyInside(KelObjEntry* entry) {
  if (!entry->hasRecord()) return;
  KelObjEntryGetValue(entry);
  Vector<KelObj> inside = contents({entry->type, KelObjFromEntry(entry), entry->doc(), entry});
  entry->record->clear();
  for (KelObj obj : inside) {
    KelObjEntry* held = KelObjIsDirectTableHeld(obj) ? KelObjGetEntryIfPresent(obj) : nullptr;
    if (!held || timesAcquired(held)) continue;
    destroyInside(held);
    KelObjEntryDestroy(held);
  }
}

}  // namespace

void KelObjEntryForget(KelIndirectEntry* entry, KelLoadState state, uint64_t place) {
  if (entry->locks || !entry->isLoaded() || timesAcquired(entry)) return;
  /* Must not raise: the object would stay loaded, but empty. What is left inside goes with the document. */
  ignoreErrors([&] { destroyInside(entry); });
  KelObjEntryDiscardValue(entry);
  KelObjEntryLeaveCollection(entry);
  entry->integer64 = 0;
  entry->type = kelAny;
  entry->state = state;
  entry->place = place;
}

void KelObjEntryDestroy(KelObjEntry* entry) {
  if (entry->state == kelFree) return;
  KelDoc doc = entry->doc();
  require(!entry->locks && !timesAcquired(entry), err::objectRefuses);
  if (entry->isIndirect()) KelObjEntryLeaveCollection(asIndirect(entry));
  {
    KelObjEntryLock lock(entry);
    KelObjEntryMarkModified(entry);
    /* Load a swapped-out value first: only discarding a loaded value detaches the direct objects inside
     * it. */
    if (entry->state == kelUnloaded) KelObjEntryLoad(entry);
    KelObjEntryDiscardValue(entry);
  }
  KelObjEntryReset(entry);
  if (entry->generation < kelLastGeneration) ++entry->generation;
  if (entry->isIndirect()) asIndirect(entry)->saveGeneration = entry->generation;
  KelDocFreeEntry(doc, entry, false);
  entry->flags |= kelEntryModified;
  if (entry->isIndirect()) asIndirect(entry)->modifiedStamp = doc->changeStamp;
}

void KelObjDestroyDeep(KelObj obj) {
  KelObjView view = KelObjResolve(obj, kelAny);
  if (!view.entry) return;
  for (KelObj inside : contents(view)) KelObjDestroyElement(inside);
  KelObjDestroy(obj);
}

void KelObjDestroyUnacquired(KelObj obj, bool destroy) {
  KelObjView view = KelObjResolve(obj, kelAny);
  if (!view.entry || timesAcquired(view.entry)) return;
  for (KelObj inside : contents(view))
    if (KelObjIsDirectTableHeld(inside)) KelObjDestroyUnacquired(inside, true);
  if (destroy) KelObjDestroy(obj);
}

}  // namespace tovk

using namespace tovk;

void KelObjAcquire(KelObj obj) {
  edge([&] {
    if (KelObjHasEntry(obj)) ++KelObjGetEntry(obj.value)->doc()->acquired[obj.value];
  });
}

void KelObjRelease(KelObj obj) {
  edge([&] {
    if (!KelObjHasEntry(obj)) return;
    auto& acquired = KelObjGetEntry(obj.value)->doc()->acquired;
    auto found = acquired.find(obj.value);
    require(found != acquired.end(), err::alreadyReleased);
    if (--found->second == 0) acquired.erase(found);
  });
}

void KelObjDestroy(KelObj obj) {
  edge([&] {
    if (KelObjEntry* entry = KelObjGetEntryAny(obj)) KelObjEntryDestroy(entry);
  });
}

/* A KelObj stays valid through every save, so there is nothing to refresh. */
void KelObjRefreshAfterLinearizedSave(KelObj*) {}
