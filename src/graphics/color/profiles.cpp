/*
 * Wraps the color engine's calls that create profiles and strings, so that callers hold counted
 * references instead of raw pointers and error codes. The profiles then become calibrated color
 * spaces of the graphics layer, either directly or by rebuilding an existing space around its
 * profile.
 */
#include "graphics/color/profiles.h"

namespace tovk {

TAVRef<UMVString> engineString(const char* text) {
  return engineResult<UMVString>([&](UMVString** made) { return UMVMakeString(made, text, 0); });
}

CUMVProfile profileFromCode(uint32_t code) {
  return engineResult<UMVProfile>([&](UMVProfile** made) { return UMVProfileFromCode(made, code); });
}

CUMVProfile profileFromDescription(const UMVString* description) {
  return engineResult<UMVProfile>(
      [&](UMVProfile** made) { return UMVProfileFromDescription(made, description); });
}

CUMVProfile profileFromDescription(const char* description) {
  // The temporary string lives until the end of this statement, so the raw pointer stays valid
  // during the lookup.
  return profileFromDescription(engineString(description).get());
}

CUMVProfile profileFromData(std::span<const uint8_t> iccData) {
  return engineResult<UMVProfile>([&](UMVProfile** made) {
    return UMVMakeBufferProfile(made, iccData.data(), static_cast<uint32_t>(iccData.size()));
  });
}

CUMVProfile GetDefaultCMYKProfile() {
  const CUMVProfile profile = profileFromDescription("U.S. Web Coated (SWOP) v2");
  // The second name is tried only if the engine has no profile with the first; the result may
  // still be empty.
  return profile ? profile : profileFromDescription("U.S. Web Coated (SWOP)");
}

CQELColorSpace MakeWorkingSpaceFromUMVProfile(const CUMVProfile& profile) {
  return profile ? QELNewCalColorSpace(profile, calibratedSpaceFlags, {}) : CQELColorSpace();
}

bool ProfileIsOutputCapable(const CQELColorSpace& space) {
  uint32_t capable = 0;
  // `capable` counts only after the engine has returned 0.
  return space && space->profile && UMVProfileOutputCapable(space->profile.get(), &capable) == 0 && capable;
}

CQELColorSpace CQELColorSpaceFromProfile(const CQELColorSpace& space) {
  if (!space) return {};
  return space->profile ? QELNewCalColorSpace(space->profile, calibratedSpaceFlags, space->range)
                        : QELNewBaseColorSpace(space->family, calibratedSpaceFlags);
}

CQELColorSpace CQELColorSpaceRebuild(const CQELColorSpace& space) {
  if (!space || space->family != qel::ColorSpace::separation) return CQELColorSpaceFromProfile(space);
  const CTAVStringAtom& name = space->colorants[0];
  const CQELColorSpace alternate = CQELColorSpaceFromProfile(space->base);
  // A space with an empty `fullInk` is defined by its tint function and otherwise by `fullInk`, so
  // the matching constructor is needed. The name, spot mark and flags are kept from the old space.
  return space->fullInk.empty()
             ? QELNewSeparation2ColorSpace(name, alternate, space->tint, space->isSpot, space->flags)
             : QELNewSeparationColorSpace(name, alternate, space->fullInk, space->isSpot, space->flags);
}

}  // namespace tovk
