/* The codes that annotations, actions, bookmarks and threads raise. */
#pragma once

#include "document/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "interactive/errors.def"
#undef ERROR

}  // namespace tovk::err
