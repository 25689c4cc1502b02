/* A shared pointer to an object that counts its own references, so that a plain handle can be given to a
 * client and taken back. T supplies AddReference() and DropReference(); the last drop destroys it. */
#pragma once

#include <cstddef>
#include <utility>

namespace tovk {

template <class T>
class CountedPointer {
 public:
  CountedPointer() = default;
  CountedPointer(std::nullptr_t) {}
  explicit CountedPointer(T* object) : object_(object) {
    if (object_) object_->AddReference();
  }
  CountedPointer(const CountedPointer& other) : CountedPointer(other.object_) {}
  CountedPointer(CountedPointer&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~CountedPointer() {
    if (object_) object_->DropReference();
  }
  CountedPointer& operator=(CountedPointer other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  /* Takes over a reference that `detach` gave away. */
  static CountedPointer adopt(T* object) {
    CountedPointer pointer;
    pointer.object_ = object;
    return pointer;
  }
  T* detach() { return std::exchange(object_, nullptr); }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  friend bool operator==(const CountedPointer& a, const CountedPointer& b) { return a.object_ == b.object_; }

 private:
  T* object_ = nullptr;
};

}  // namespace tovk
