/* The codes of errors.def as constants, err::notReplaceable and so on. */
#pragma once

#include "support/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "frame/errors.def"
#undef ERROR

}  // namespace tovk::err
