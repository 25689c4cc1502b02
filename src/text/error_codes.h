/* The codes that text extraction raises. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "text/errors.def"
#undef ERROR

}  // namespace tovk::err
