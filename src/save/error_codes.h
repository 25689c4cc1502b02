/* The codes that saving raises, or shows as the state of a long save. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "save/errors.def"
#undef ERROR

}  // namespace tovk::err
