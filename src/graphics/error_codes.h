/* The codes that content interpretation and drawing raise. */
#pragma once

#include "document/error_codes.h"
#include "objects/images/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "graphics/errors.def"
#undef ERROR

}  // namespace tovk::err
