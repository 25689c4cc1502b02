/* The codes that the printer layer raises. */
#pragma once

#include "support/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "platform/printer/errors.def"
#undef ERROR

}  // namespace tovk::err
