/* The platform's color layer (UMV, the color engine), as the rest of the library uses it. Each call
 * returns the engine's result code, or `umvGeneralError` if no engine is registered. */
#pragma once

#include "platform/color/engine.h"

namespace tovk {

/* For tests: whether an engine is registered. */
inline bool UMVAvailable() { return UMVGetInterface() != nullptr; }

template <auto Method>
struct UMVCall;

template <class... Parameters, uint32_t (*UMVInterface2::*Method)(Parameters...)>
struct UMVCall<Method> {
  uint32_t operator()(Parameters... parameters) const {
    const UMVInterface2* engine = UMVGetInterface();
    return engine ? (engine->*Method)(parameters...) : umvGeneralError;
  }
};

#define UMV_CALL(method, ...) inline constexpr UMVCall<&UMVInterface2::method> UMV##method;
UMV_METHODS(UMV_CALL)
#undef UMV_CALL

/* Returns the color settings key of the gray (`selector` 0), RGB (1) or CMYK (2) working space, else -1. */
constexpr int32_t UMVWorkingSpaceCode(int32_t selector) {
  constexpr uint32_t codes[] = {fourCharacters("wGry"), fourCharacters("wRGB"), fourCharacters("wCMY")};
  return selector >= 0 && selector < 3 ? static_cast<int32_t>(codes[selector]) : -1;
}

}  // namespace tovk
