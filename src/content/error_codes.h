/* The error codes that the page content model raises. */
#pragma once

#include "graphics/error_codes.h"
#include "objects/error_codes.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "content/errors.def"
#undef ERROR

}  // namespace tovk::err
