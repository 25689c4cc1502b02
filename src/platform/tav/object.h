/* Reference-counted objects of the platform layers. Every object of the graphics and font layers is a
 * TAVObject, held through TAVRef. An object never moves.
 *
 * Callers can attach pointers of their own under a key; each is freed with the object, through its destroy
 * procedure. */
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>
#include <vector>

#include "platform/tav/string_atom.h"
#include "support/not_copied.h"

namespace tovk {

class TAVObject : NotCopied {
 public:
  TAVObject() = default;
  virtual ~TAVObject();

  void AddRef() { references_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  void RegisterInstance(CTAVStringAtom key, void* instance, void (*destroy)(void* instance));
  void* NGetInstance(const CTAVStringAtom& key) const;

 private:
  struct Instance {
    CTAVStringAtom key;
    void* pointer;
    void (*destroy)(void*);
  };
  std::atomic<uint32_t> references_ = 0;
  std::vector<Instance> instances_;
};

/* Owns one reference, or nothing. */
template <class T>
class TAVRef {
 public:
  TAVRef() = default;
  TAVRef(T* object) noexcept : object_(object) {
    if (object_) object_->AddRef();
  }
  TAVRef(const TAVRef& other) noexcept : TAVRef(other.object_) {}
  TAVRef(TAVRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class Derived>
  TAVRef(const TAVRef<Derived>& other) noexcept : TAVRef(other.get()) {}
  TAVRef& operator=(TAVRef other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~TAVRef() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const TAVRef&, const TAVRef&) = default;

 private:
  T* object_ = nullptr;
};

using CTAVContainer = TAVRef<TAVObject>;

template <class T, class... Arguments>
TAVRef<T> TAVMake(Arguments&&... arguments) {
  return TAVRef<T>(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace tovk
