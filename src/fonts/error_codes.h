/* The error codes of fonts and encodings. */
#pragma once

#include "support/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "fonts/errors.def"
#undef ERROR

}  // namespace tovk::err
