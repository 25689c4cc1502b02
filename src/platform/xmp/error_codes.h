/* The error codes that the XMP code raises. */
#pragma once

#include "support/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "platform/xmp/errors.def"
#undef ERROR

}  // namespace tovk::err
