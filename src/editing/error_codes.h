/* The codes that merging raises, and the texts that optimizing shows. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "editing/errors.def"
#undef ERROR

}  // namespace tovk::err
