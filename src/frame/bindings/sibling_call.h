/* Calls of the sibling libraries. A method of an interface becomes a function that looks the interface up,
 * answers nothing when nobody stands behind it, and latches what goes wrong:
 *
 *     inline constexpr SiblingCall<&QELNewImageInterface::NewImage> QELNewImage;
 */
#pragma once

#include "platform/tav/error.h"
#include "platform/tav/interfaces.h"
#include "support/errors.h"

namespace tovk {

template <auto Method>
struct SiblingCall;

template <class Interface, class Result, class... Parameters, Result (*Interface::*Method)(Parameters...)>
struct SiblingCall<Method> {
  Result operator()(Parameters... parameters) const {
    Result result{};
    const BXErrorCode error = attempt([&] {
      if (const Interface* table = TAVGet<Interface>())
        result = (table->*Method)(std::forward<Parameters>(parameters)...);
    });
    if (error)
      TAVLatchError(CTAVError("The call of a sibling library failed.", Interface::interfaceName,
                              static_cast<int32_t>(error)));
    return result;
  }
};

}  // namespace tovk
