/* The error codes of merging, and the codes of the progress texts of optimizing. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "editing/errors.def"
#undef ERROR

}  // namespace tovk::err
