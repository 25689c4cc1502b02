/* The codes that printing raises, and the texts of its marks. */
#pragma once

#include "graphics/error_codes.h"
#include "objects/images/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "printing/errors.def"
#undef ERROR

}  // namespace tovk::err
