/* Calls into the platform layers. PlatformCall turns a method of a layer's interface into a function
 * object. A call looks the interface up, and returns an empty value if the interface is not registered or
 * the method raises; a raised error is latched:
 *
 *     inline constexpr PlatformCall<&QELNewImageInterface::NewImage> QELNewImage;
 */
#pragma once

#include "platform/tav/error.h"
#include "platform/tav/interfaces.h"
#include "support/errors.h"

namespace tovk {

template <auto Method>
struct PlatformCall;

template <class Interface, class Result, class... Parameters, Result (*Interface::*Method)(Parameters...)>
struct PlatformCall<Method> {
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
