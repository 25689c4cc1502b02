/* The codes that inserting and replacing pages raise. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "editing/merge/errors.def"
#undef ERROR

}  // namespace tovk::err
