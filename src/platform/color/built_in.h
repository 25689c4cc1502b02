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

/* Each profile is made once. Returns null for an unknown code or description. */
ProfileRef builtInByCode(uint32_t code);
ProfileRef builtInByDescription(std::string_view description);

/* Makes a profile for the Lab samples of a JPEG 2000 image. `depths` holds the bits of L, a and b.
 * `rangesAndOffsets` holds a pair for each of them: the span of its values, and the sample that stands for
 * 0. Returns null unless each depth is 1 to 32. */
ProfileRef makePictureLab(const uint8_t* depths, const uint32_t* rangesAndOffsets);

}  // namespace tovk::color
