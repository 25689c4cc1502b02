/* The profiles that are asked for by a code of four characters or by their exact description. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

struct BuiltIn {
  uint32_t code;           /* 0: only known by its description */
  const char* description; /* null: only known by its code */
  ProfileRef (*make)();
};
extern const std::span<const BuiltIn> builtIns;

/* Each is made once; empty for what is not there. */
ProfileRef builtInByCode(uint32_t code);
ProfileRef builtInByDescription(std::string_view description);

/* Three numbers of a picture that stand for Lab: each component's depth in bits, then the range and offset of
 * L, a and b. */
ProfileRef makePictureLab(const uint8_t* depths, const uint32_t* rangesAndOffsets);

}  // namespace tovk::color
