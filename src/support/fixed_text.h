/* Texts in large constant tables. A table of pointers or string views has to be relocated when a process
 * starts, which reads and copies all of it; this type holds the characters themselves. */
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

namespace tovk {

/* Up to `size` - 1 characters, and a zero. */
template <size_t size>
struct FixedText {
  constexpr FixedText() = default;
  template <size_t length>
  constexpr FixedText(const char (&text)[length]) {
    static_assert(length <= size);
    std::copy_n(text, length, characters);
  }
  constexpr operator std::string_view() const { return characters; }

  char characters[size] = {};
};

}  // namespace tovk
