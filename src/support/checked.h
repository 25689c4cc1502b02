/* Arithmetic on sizes that come from a file, a client or a product of two numbers. An overflow counts as out
 * of memory: nothing of that size could be allocated. */
#pragma once

#include <concepts>
#include <limits>
#include <type_traits>
#include <utility>

#include "support/errors.h"

namespace tovk {

template <std::integral T>
T checkedAdd(T a, std::type_identity_t<T> b) {
  T sum;
  require(!__builtin_add_overflow(a, b, &sum), err::outOfMemory);
  return sum;
}

template <std::integral T>
T checkedMul(T a, std::type_identity_t<T> b) {
  T product;
  require(!__builtin_mul_overflow(a, b, &product), err::outOfMemory);
  return product;
}

/* Converts `value` to the type To. Raises `code` when it does not fit. */
template <std::integral To, std::integral From>
To checkedCast(From value, BXErrorCode code = err::outOfRange) {
  require(std::in_range<To>(value), code);
  return static_cast<To>(value);
}

/* Whether [offset, offset + length) lies inside [0, size), without ever wrapping. */
constexpr bool rangeFits(uint64_t offset, uint64_t length, uint64_t size) {
  return offset <= size && length <= size - offset;
}

/* A floating-point number as an integer; what does not fit becomes the nearest that does, NaN becomes 0. */
template <std::integral To>
constexpr To saturate(double value) {
  if (value != value) return 0;
  /* The largest To may have no exact double, but that number plus one is a power of two and has one. */
  constexpr double above = 2.0 * static_cast<double>(std::numeric_limits<To>::max() / 2 + 1);
  if (value >= above) return std::numeric_limits<To>::max();
  if (value < static_cast<double>(std::numeric_limits<To>::min())) return std::numeric_limits<To>::min();
  return static_cast<To>(value);
}

/* Whether a client's record, whose member `size` gives its length in bytes, is long enough to hold `field`.
 */
#define TOVK_HAS_FIELD(record, field) \
  ((record)->size >= offsetof(std::remove_cvref_t<decltype(*(record))>, field) + sizeof((record)->field))

}  // namespace tovk
