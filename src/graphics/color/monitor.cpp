/*
 * Keeps the display's profile in the shared color state, and builds on it the monitor's color
 * space and the destination profile of raster ports. The cache is filled on first use by
 * mainMonitorProfile, through which the other functions here read it. A separate check decides
 * whether a monitor calibration is physically possible.
 */
#include "graphics/color/monitor.h"

#include "document/preferences.h"
#include "graphics/color/color_state.h"
#include "support/geometry/fixed.h"

namespace tovk {
namespace {

bool isPossible(PDChromaticity color) {
  // `y` must be above 0 because converting a chromaticity to XYZ divides by it. The sum may not
  // exceed 1, since the remainder is z: (0.64, 0.33) passes with 0.97.
  return color.x >= 0 && color.x < fixedOne && color.y > 0 && color.y <= fixedOne &&
         color.x + color.y <= fixedOne;
}

/* Whether the chromaticities do not lie on one line. If they do, the primaries' XYZ matrix is singular. */
bool spansTriangle(PDChromaticity a, PDChromaticity b, PDChromaticity c) {
  // Widening the first factor makes each product 64 bits wide; a product of two fixed-point
  // differences can overflow 32.
  return int64_t{b.x - a.x} * (c.y - a.y) != int64_t{b.y - a.y} * (c.x - a.x);
}

/* Makes `profile` the port's destination profile if it matches the color family of the port's image.
 * Returns whether it matched. */
bool setDestination(const CQELPort& port, const CUMVProfile& profile) {
  const CQELRasterPort raster = QELPortAs<qel::RasterPort>(port);
  const CQELImage image = raster ? raster->GetImage(0) : CQELImage();
  if (!image || !profile || qel::spaceOf(image->parts.space->family) != profile->space()) return false;
  raster->SetDstProfile(profile);
  return true;
}

}  // namespace

CUMVProfile PDGetCachedMonitorProfile() { return colorState().monitorProfile; }
void PDSetCachedMonitorProfile(CUMVProfile profile) { colorState().monitorProfile = std::move(profile); }
void MonitorProfileRelease() { PDSetCachedMonitorProfile({}); }

CUMVProfile mainMonitorProfile() {
  // A failed fetch leaves the cache empty, so the next call asks the engine again.
  if (!PDGetCachedMonitorProfile())
    PDSetCachedMonitorProfile(engineResult<UMVProfile>(UMVMainMonitorProfile));
  return PDGetCachedMonitorProfile();
}

CQELColorProfile GetMonitorProfile() { return profileFromCode(fourCharacters("sRGB")); }

CQELColorSpace GetMonitorColorSpace() { return colorState().spaces.GetICCSpace(mainMonitorProfile()); }
CQELColorSpace PDGetDefaultRGBColorSpace() { return colorState().spaces.GetICCSpace(GetMonitorProfile()); }

void SetupWindowPortProfile(const CQELPort& port) {
  const CUMVProfile monitor = mainMonitorProfile();
  require(static_cast<bool>(monitor), err::internal);
  if (setDestination(port, monitor)) return;
  for (const int32_t selector : {workingGray, workingCMYK}) {
    // With this preference set, the port is left without a destination profile for that family.
    if (PDPrefGetUseDefaultWorkingSpace(componentsOf(selector))) continue;
    if (const CQELColorSpace space = PDAcquireColorSettings()->GetWorkingSpace(selector))
      setDestination(port, space->profile);
  }
}

bool PDPrefSetColorCalImpl(const PDColorCalRec& calibration) {
  const auto& [white, red, green, blue, redGamma, greenGamma, blueGamma] = calibration;
  return isPossible(white) && isPossible(red) && isPossible(green) && isPossible(blue) && redGamma > 0 &&
         greenGamma > 0 && blueGamma > 0 && spansTriangle(red, green, blue);
}

bool RegisterMonitorProfiles() {
  // Without this release, the next call would return the cached profile and fetch nothing.
  MonitorProfileRelease();
  mainMonitorProfile();
  return true;
}

}  // namespace tovk
