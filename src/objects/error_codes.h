/* The codes that objects and the reading of files raise. */
#pragma once

#include "tovk/bx.h"

namespace tovk::err {

#define ERROR(name, code, text) inline constexpr BXErrorCode name = code;
#include "objects/errors.def"
#undef ERROR

}  // namespace tovk::err

namespace tovk {

/* The part of the library that an error code comes from: bits 16 to 23 of the code. */
enum class ErrorSubsystem : uint8_t { objects = 1, syntax = 2 };
constexpr ErrorSubsystem subsystemOf(BXErrorCode code) { return ErrorSubsystem(code >> 16 & 0xFF); }

}  // namespace tovk
