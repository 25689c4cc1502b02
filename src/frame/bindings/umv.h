/* The color engine, as the library's other parts use it. Each call returns the engine's result, or "gen "
 * when there is no engine. */
#pragma once

#include "platform/color/engine.h"

namespace tovk {

inline bool UMVAvailable() { return TAVGet<UMVInterface2>() != nullptr; }

template <auto Method>
struct UMVCall;

template <class... Parameters, uint32_t (*UMVInterface2::*Method)(Parameters...)>
struct UMVCall<Method> {
  uint32_t operator()(Parameters... parameters) const {
    const UMVInterface2* engine = TAVGet<UMVInterface2>();
    return engine ? (engine->*Method)(parameters...) : umvGeneralError;
  }
};

#define UMV_CALL(method, ...) inline constexpr UMVCall<&UMVInterface2::method> UMV##method;
UMV_METHODS(UMV_CALL)
#undef UMV_CALL

/* The key of a working space in color settings: of gray, RGB or CMYK. */
constexpr int32_t UMVWorkingSpaceCode(int32_t selector) {
  constexpr uint32_t codes[] = {fourCharacters("wGry"), fourCharacters("wRGB"), fourCharacters("wCMY")};
  return selector >= 0 && selector < 3 ? static_cast<int32_t>(codes[selector]) : -1;
}

}  // namespace tovk
