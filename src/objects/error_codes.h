/* The codes that objects and the reading of files raise. */
#pragma once

#include "tovk/bx.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "objects/errors.def"
#undef ERROR

}  // namespace tovk::err
