/* The screen side of color management. There is one display, and its profile is sRGB unless a client's color
 * engine says otherwise. Without an engine, profiles and spaces are empty. */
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
/* Returns GetMonitorProfile(), or with `wantCMYK` the profile of the working CMYK space. */
CQELColorProfile GetRGBOutputProfile(bool wantCMYK);
/* A calibrated space on the display's profile. */
CQELColorSpace GetMonitorColorSpace();
/* A calibrated space on sRGB. */
CQELColorSpace PDGetDefaultRGBColorSpace();

/* Both set the destination profile of a raster port. SetupWindowPortProfile uses the monitor profile, or
 * the working gray space for a gray image, and raises when there is no monitor profile.
 * SetupThumbnailPortProfile handles only RGB images. */
void SetupWindowPortProfile(const CQELPort& port);
void SetupThumbnailPortProfile(const CQELPort& port);

/* Returns whether `calibration` is valid for a monitor. */
bool PDPrefSetColorCalImpl(const PDColorCalRec& calibration);
/* Fetches the display's profile again. */
bool RegisterMonitorProfiles();

}  // namespace tovk
