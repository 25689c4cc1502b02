/* Color management for the screen. There is one display, whose profile is sRGB unless a color engine
 * supplied by the client gives another. Without a color engine, the profiles and spaces returned are
 * empty. */
#pragma once

#include "graphics/color/profiles.h"
#include "tovk/pd/color.h"

namespace tovk {

CUMVProfile PDGetCachedMonitorProfile();
void PDSetCachedMonitorProfile(CUMVProfile profile);
void MonitorProfileRelease();
/* Returns the display's profile, which is fetched from the color engine on first use and then cached. */
CUMVProfile mainMonitorProfile();

/* Returns the built-in display profile, sRGB, for images that are not shown on this machine's display. */
CQELColorProfile GetMonitorProfile();
/* Returns a calibrated color space made from the display's profile. */
CQELColorSpace GetMonitorColorSpace();
/* Returns a calibrated color space made from the sRGB profile. */
CQELColorSpace PDGetDefaultRGBColorSpace();

/* Sets the destination profile of a raster port: the monitor profile for an RGB image, and otherwise that of
 * the working space. Raises when there is no monitor profile. */
void SetupWindowPortProfile(const CQELPort& port);

/* Returns whether `calibration` is valid for a monitor. Sets nothing: PDPrefSetColorCal does. */
bool PDPrefSetColorCalImpl(const PDColorCalRec& calibration);
/* Fetches the display's profile again. */
bool RegisterMonitorProfiles();

}  // namespace tovk
