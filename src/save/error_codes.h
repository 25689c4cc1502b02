/* The error codes that saving raises, and the codes whose messages it shows as progress texts. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "save/errors.def"
#undef ERROR

}  // namespace tovk::err
