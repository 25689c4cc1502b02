/* Profiles of the color engine, and the calibrated color spaces made of them. A function that returns an
 * object returns an empty reference when the engine fails or is absent. */
#pragma once

#include <span>

#include "frame/bindings/qel.h"
#include "frame/bindings/umv.h"

namespace tovk {

/* The option flags that color spaces are made with. Bit 0x2 makes a CMYK space overprint as in overprint
 * mode 1. Bit 0x10 has no effect in the built-in graphics layer. */
inline constexpr uint32_t deviceSpaceFlags = 0x12;
inline constexpr uint32_t calibratedSpaceFlags = 0x10;
inline constexpr uint32_t plainSpaceFlags = 0x2; /* for masks and replacement colors */

using CUMVProfile = CQELColorProfile; /* the color engine and the graphics layer share one profile class */

/* Runs an engine call that returns a new object through its argument, and takes over that reference. */
template <class Object, class Call>
TAVRef<Object> engineResult(Call&& call) {
  Object* made = nullptr;
  if (call(&made) != 0 || !made) return {};
  const TAVRef<Object> held = made;
  made->Release();
  return held;
}

/* Returns a copy of `text` as a string object of the color engine. */
TAVRef<UMVString> engineString(const char* text);

/* Find a profile by its four-character code, by its exact description, or read it from ICC data. */
CUMVProfile profileFromCode(uint32_t code);
CUMVProfile profileFromDescription(const UMVString* description);
CUMVProfile profileFromDescription(const char* description);
CUMVProfile profileFromData(std::span<const uint8_t> iccData);
/* Returns the built-in CMYK press profile, the fallback when no other is set. */
CUMVProfile GetDefaultCMYKProfile();

/* Returns a calibrated color space made from `profile`. */
CQELColorSpace MakeWorkingSpaceFromUMVProfile(const CUMVProfile& profile);

/* Whether colors can be converted into the space's profile; false without one. */
bool ProfileIsOutputCapable(const CQELColorSpace& space);

/* Returns a new space with the process family and the profile of `space`, and the option flags of a
 * working space. */
CQELColorSpace CQELColorSpaceFromProfile(const CQELColorSpace& space);
/* Like CQELColorSpaceFromProfile. For a Separation space, that function is applied to the alternate space. */
CQELColorSpace CQELColorSpaceRebuild(const CQELColorSpace& space);

}  // namespace tovk
