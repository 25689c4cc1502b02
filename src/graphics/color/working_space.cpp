/*
 * Makes the default gray, RGB or CMYK working space by finding a profile for the selector and
 * wrapping it in a calibrated space. When there is no gray or CMYK profile, the result is a plain
 * space of that family.
 */
#include "graphics/color/working_space.h"

#include "frame/bindings/umv.h"
#include "support/errors.h"

namespace tovk {
namespace {

constexpr uint32_t workingSpaceFlags = 0x10;

/* What the engine answers with a reference for us. */
template <class Call>
CQELColorProfile profileFrom(Call&& call) {
  UMVProfile* made = nullptr;
  if (call(&made) || !made) return {};
  const CQELColorProfile profile = made;
  // `profile` holds its own reference by now, so this gives up the one that came from the engine.
  made->Release();
  return profile;
}

CQELColorProfile pressProfile() {
  const TAVRef<UMVString> name = TAVMake<UMVString>("U.S. Web Coated (SWOP) v2");
  return profileFrom([&](UMVProfile** made) { return UMVProfileFromDescription(made, name.get()); });
}

}  // namespace

CQELColorSpace MakeDefaultWorkingSpace(int32_t selector) {
  if (selector < 0 || selector > 2) return {};
  CQELColorProfile profile;
  if (selector == 0) {
    profile = QELNewGrayProfile({{0.9505f, 1, 1.089f}, {0, 0, 0}, 2.2f});
  } else if (selector == 1) {
    profile = profileFrom([](UMVProfile** made) { return UMVMainMonitorProfile(made); });
    // RGB has no fallback: a missing monitor profile raises here.
    require(static_cast<bool>(profile), err::internal);
  } else {
    profile = pressProfile();
  }
  // The cast needs the selector numbers to equal the family values for gray and CMYK.
  return profile ? QELNewCalColorSpace(profile, workingSpaceFlags, {})
                 : QELNewBaseColorSpace(static_cast<qel::ColorSpace::Family>(selector), workingSpaceFlags);
}

}  // namespace tovk
