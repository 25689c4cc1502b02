/* The codes that the support layer raises. Every folder has such a header for its own errors.def, a list of
 * lines ERROR(name, code, "text"); the message table reads them all. */
#pragma once

#include "tovk/bx.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "support/errors.def"
#undef ERROR

}  // namespace tovk::err
