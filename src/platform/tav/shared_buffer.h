/* A reference-counted buffer: a block of its own, or the caller's memory with a release callback. Address
 * and size never change. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/tav/object.h"

namespace tovk {

class CTAVSharedBuff {
 public:
  using ReleaseProc = void (*)(void* data, void* word);

  CTAVSharedBuff() = default;
  /* A new block, all 0; empty when there is no memory. */
  explicit CTAVSharedBuff(size_t size);
  /* Wraps the caller's memory without a copy. `release(data, word)` runs when the last owner is gone, and
   * also when this constructor fails. */
  CTAVSharedBuff(void* data, size_t size, ReleaseProc release = nullptr, void* word = nullptr);

  uint8_t* data() const { return bytes_ ? bytes_->data : nullptr; }
  size_t size() const { return bytes_ ? bytes_->size : 0; }
  explicit operator bool() const { return static_cast<bool>(bytes_); }
  friend bool operator==(const CTAVSharedBuff&, const CTAVSharedBuff&) = default;

 private:
  struct Bytes : TAVObject {
    Bytes(uint8_t* data, size_t size, ReleaseProc release, void* word)
        : data(data), size(size), release(release), word(word) {}
    ~Bytes() override {
      if (release) release(data, word);
    }
    uint8_t* const data;
    const size_t size;
    void (*const release)(void*, void*);
    void* const word;
  };
  TAVRef<Bytes> bytes_;
};

}  // namespace tovk
