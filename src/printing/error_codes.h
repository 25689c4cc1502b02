/* The codes of errors.def as constants: the errors that printing raises, and the labels in printer's
 * marks, which are looked up like error messages. */
#pragma once

#include "graphics/error_codes.h"
#include "objects/images/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "printing/errors.def"
#undef ERROR

}  // namespace tovk::err
