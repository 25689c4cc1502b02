/* 16.16 fixed-point numbers, used for page geometry. fixedMin and fixedMax stand for infinity: a result
 * that does not fit saturates to them. The exported fixed-point functions are declared in tovk/bx/geometry.h.
 */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

inline constexpr BXFixed fixedOne = 0x10000;
inline constexpr BXFixed fixedMax = INT32_MAX;
inline constexpr BXFixed fixedMin = INT32_MIN;

/* Addition and subtraction that wrap around on overflow. */
constexpr BXFixed fixedAdd(BXFixed a, BXFixed b) {
  return static_cast<BXFixed>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
constexpr BXFixed fixedSub(BXFixed a, BXFixed b) {
  return static_cast<BXFixed>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

/* Like BXFixedMul, with shortcuts for whole-number factors. If only one factor is whole, an overflow wraps
 * around. */
BXFixed BXFixedMulFast(BXFixed a, BXFixed b);
BXFixed BXFixedAddClamped(BXFixed a, BXFixed b);

constexpr double BXFixedToDouble(BXFixed x) { return x / 65536.0; }
BXFixed BXFloatToFixed(double number); /* unlike FloatToBXFixed, does not round to float first */

/* ---- The rest of the family. Nothing in the library calls these. ---- */

BXFixed BXFixedSqrt(BXFixed x); /* the root of the absolute value of x */
BXFixed BXFixedHypot(BXFixed x, BXFixed y);
BXFixed BXInt16RatioToFixed(int16_t a, int16_t b);

}  // namespace tovk
