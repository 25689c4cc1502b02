/* Calls into the platform layers. A method of an interface becomes a function that looks the interface up,
 * returns an empty value when it is not registered, and latches errors:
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
      TAVLatchError(CTAVError("The call of a platform layer failed.", Interface::interfaceName,
                              static_cast<int32_t>(error)));
    return result;
  }
};

}  // namespace tovk
