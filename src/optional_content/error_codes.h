/* The error codes that optional content raises. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "optional_content/errors.def"
#undef ERROR

}  // namespace tovk::err
