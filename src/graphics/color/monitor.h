/* The screen side of color management. There is one display, and its profile is sRGB unless a client's color
 * engine says otherwise. Without an engine, profiles and spaces are empty. */
#pragma once

#include "graphics/color/profiles.h"
#include "tovk/pd/color.h"

namespace tovk {

CUMVProfile PDGetCachedMonitorProfile();
void PDSetCachedMonitorProfile(CUMVProfile profile);
void MonitorProfileRelease();
/* The cached profile; fetched from the engine when there is none yet. */
CUMVProfile mainMonitorProfile();

/* The built-in display profile, sRGB, for pictures that are not shown on this machine's display. */
CQELColorProfile GetMonitorProfile();
/* That one, or with `wantCMYK` the profile of the working CMYK space. */
CQELColorProfile GetRGBOutputProfile(bool wantCMYK);
/* A calibrated space on the display's profile. */
CQELColorSpace GetMonitorColorSpace();
/* A calibrated space on sRGB. */
CQELColorSpace PDGetDefaultRGBColorSpace();

/* Tells a raster port what the device colors of its image mean: those of the display, or of the working gray
 * space. The first raises when there is no monitor profile; the second only knows RGB images. */
void SetupWindowPortProfile(const CQELPort& port);
void SetupThumbnailPortProfile(const CQELPort& port);

/* Whether a calibration describes a possible monitor. */
bool PDPrefSetColorCalImpl(const PDColorCalRec& calibration);
/* Fetches the display's profile again. */
bool RegisterMonitorProfiles();

}  // namespace tovk
