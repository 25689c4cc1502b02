/* Interned strings of the platform layers: dictionary keys, colorant names, instance keys. Atoms with the
 * same text share one pointer, so they are compared by pointer; the text lives as long as any of these
 * atoms. Atoms are shared by all threads. */
#pragma once

#include <utility>

namespace tovk {

class CTAVStringAtom {
 public:
  CTAVStringAtom() = default;
  CTAVStringAtom(const char* text);
  CTAVStringAtom(const CTAVStringAtom& other) noexcept;
  CTAVStringAtom(CTAVStringAtom&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
  CTAVStringAtom& operator=(CTAVStringAtom other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }
  ~CTAVStringAtom();

  /* Null for the empty atom. */
  const char* text() const { return text_; }

  friend bool operator==(const CTAVStringAtom&, const CTAVStringAtom&) = default;

 private:
  const char* text_ = nullptr;
};

}  // namespace tovk
