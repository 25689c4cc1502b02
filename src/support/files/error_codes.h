/* The error codes of files, and their mapping from errno values. */
#pragma once

#include "support/error_codes.h"
#include "tovk/bx.h"

namespace tovk {

namespace err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "support/files/errors.def"
#undef ERROR

}  // namespace err

/* The code for an errno value; 0 for 0. */
BXErrorCode codeForErrno(int error);

}  // namespace tovk
