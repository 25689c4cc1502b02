/* The methods of the color engine's interface that the built-in engine does not implement. */
#pragma once

namespace tovk {

/* Registers them all with one procedure that returns umvGeneralError. A plug-in that binds the whole
 * interface by name thus finds every method. */
void UMVRegisterUnsupported();

}  // namespace tovk
