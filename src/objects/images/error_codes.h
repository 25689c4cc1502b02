/* The codes that reading an image raises. */
#pragma once

#include "tovk/bx.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "objects/images/errors.def"
#undef ERROR

}  // namespace tovk::err
