/* A form inherits from the content that paints it every parameter that it does not set. So the parser marks
 * the states of a form's elements, in the wasSetFlags of the graphics state and of the text state: a
 * parameter that is not set there, and has its initial value, is inherited. States that a client makes lack
 * the mark: what they do not set has its initial value. The mark goes along when a client gives the state of
 * one element to another. */
#pragma once

#include <cstdint>

namespace tovk {

inline constexpr uint32_t inheritsUnset = 0x80000000;

}  // namespace tovk
