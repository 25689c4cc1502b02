/* Cached resources: what the interpreter builds from a PDF object and may need again.
 *
 * A resource class derives from CachedRes, names its kind, and has a factory:
 *
 *     class Form : public CachedRes {
 *      public:
 *       static constexpr BXAtom kind = atoms::Form;
 *       static Resource<Form> create(KelObj stream);  // return makeResource<Form>(...);
 *     };
 *
 *     Resource<Form> form(stream);  // from the thread's cache, or built and entered
 *
 * A resource enters the cache when its factory has returned, and does not change afterwards. The factory runs
 * under a RecursionGuard, so an object that is part of itself raises. The cache has a budget in bytes and
 * drops what was used longest ago; a handle keeps its resource alive beyond that. Any change to a document
 * makes its entries unreachable, so edits need no explicit invalidation. */
#pragma once

#include <concepts>

#include "graphics/error_codes.h"
#include "graphics/resources/recursion_guard.h"
#include "support/atoms.h"
#include "support/counted_pointer.h"
#include "support/memory.h"

namespace tovk {

class TAVObject;
struct IPExecContext;

struct CacheKey {
  KelObj object = {};
  BXAtom kind = BXAtomNull;
  /* The document's serial number; 0 for numbers and common names, which all documents share. */
  uint32_t document = 0;
  uint64_t changeCount = 0;  /* the document's change count when the key was made */
  uint8_t suppressedICC = 0; /* the preference PDPrefSetSuppressICCSpaces, which changes colors */
  const IPExecContext* context = nullptr; /* for resources that depend on the content that uses them */

  friend bool operator==(const CacheKey& a, const CacheKey& b);
};

CacheKey CacheKeyInit(KelObj object, BXAtom kind);
/* As CacheKeyInit, for a resource that is valid only in `context`. A null `context` stands for all. */
inline CacheKey CacheKeyInitForDoc(KelObj object, BXAtom kind, const IPExecContext* context) {
  CacheKey key = CacheKeyInit(object, kind);
  key.context = context;
  return key;
}

class CachedRes : public BXAlloc, NotCopied {
 public:
  virtual ~CachedRes();

  /* The key it is cached under; empty while the resource is being built, or if it was never cached. */
  const CacheKey& key() const { return key_; }
  KelObj object() const { return key_.object; }

  /* The approximate bytes that freeing the resource releases. Called on insertion into the cache and by
   * CachedResResize. */
  virtual size_t memorySize() const { return typicalSize; }

  /* Registers `container`, the graphics-layer object made for this resource, so that
   * CachedResFindForContainer(container) finds this resource. The resource must keep `container` alive. */
  void SetContainer(const TAVObject* container);

  void AddReference() { ++references_; }
  void DropReference() {
    if (--references_ == 0) delete this;
  }

 protected:
  CachedRes() = default;
  static constexpr size_t typicalSize = 512;

 private:
  friend void CachedResInsert(const CacheKey& key, CachedRes& resource);
  void ClearContainer() noexcept;

  uint32_t references_ = 0;
  const TAVObject* container_ = nullptr;
  CacheKey key_;
};

/* Returns the cached resource, or null. Unless the caller takes a reference, it is valid only until the
 * next insertion. */
CachedRes* CachedResLookup(const CacheKey& key);
/* Inserts `resource`, replacing any entry under `key`. A resource may be inserted under several keys; its
 * key() stays the first one. */
void CachedResInsert(const CacheKey& key, CachedRes& resource);
void CachedResRemove(const CacheKey& key);
void CachedResRemoveForContext(const IPExecContext* context) noexcept;
/* Updates the cache's byte count for a resource that has grown since its insertion. */
void CachedResResize(const CachedRes& resource);
/* The living resource of that kind that was made for a graphics-layer object; null when there is none. */
CachedRes* CachedResFindForContainer(const TAVObject* container, BXAtom kind);

/* Within a run, a resource that fails to build is tried only once: rememberAndRaise caches the error, and
 * raiseIfDamaged raises it again on later uses. */
void raiseIfDamaged(const CacheKey& key);
[[noreturn]] void rememberAndRaise(const CacheKey& key, BXErrorCode error);

/* Drops the entries of a document. This also happens automatically when the document closes. */
void ResCachePurgeDoc(KelDoc doc);
/* Drops all entries; returns whether there were any. */
bool ResCachePurgeAll();

/* A reference-counted handle, possibly empty. Copying and destroying it do not need T's definition. */
template <class T>
class Resource {
 public:
  Resource() = default;
  Resource(std::nullptr_t) {}
  explicit Resource(T* resource) : held_(resource) {}
  template <class Derived>
    requires(!std::same_as<Derived, T> && std::derived_from<Derived, T>)
  Resource(const Resource<Derived>& other) : held_(other.get()) {}

  /* Returns the cached resource of `object`, or builds it with T::create(object, arguments...), whose
   * errors propagate. */
  template <class... Arguments>
  explicit Resource(KelObj object, Arguments&&... arguments)
      : Resource(inContext(nullptr, object, std::forward<Arguments>(arguments)...)) {}

  /* As the constructor above, for a resource that is valid only in `context` and is evicted when that
   * context ends. */
  template <class... Arguments>
  static Resource inContext(const IPExecContext* context, KelObj object, Arguments&&... arguments) {
    const CacheKey key = CacheKeyInitForDoc(object, T::kind, context);
    if (CachedRes* found = CachedResLookup(key)) return Resource(static_cast<T*>(found));
    const RecursionGuard guard(object, T::kind);
    raiseIfDamaged(key);
    Resource made;
    if (const BXErrorCode error =
            attempt([&] { made = T::create(object, std::forward<Arguments>(arguments)...); }))
      rememberAndRaise(key, error);
    if (made) CachedResInsert(key, *made.held_);
    return made;
  }

  /* Empty when no resource of T's kind was made for that graphics-layer object. */
  static Resource ofContainer(const TAVObject* container) {
    return Resource(static_cast<T*>(CachedResFindForContainer(container, T::kind)));
  }

  T* get() const { return static_cast<T*>(held_.get()); }
  T* operator->() const { return get(); }
  T& operator*() const { return *get(); }
  explicit operator bool() const { return static_cast<bool>(held_); }
  friend bool operator==(const Resource&, const Resource&) = default;

 private:
  CountedPointer<CachedRes> held_;
};

template <class T, class... Arguments>
Resource<T> makeResource(Arguments&&... arguments) {
  return Resource<T>(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace tovk
