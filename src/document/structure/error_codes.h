/* The codes that the logical structure raises. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "document/structure/errors.def"
#undef ERROR

}  // namespace tovk::err
