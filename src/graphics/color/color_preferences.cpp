/* The thread's color settings, and the preferences that clients change them through. */
#include "document/globals.h"
#include "graphics/color/color_state.h"
#include "graphics/color/monitor.h"

namespace tovk {

void colorSettingsStart() { block().colorSettings = new ColorSettingsState; }
// The block's pointer is already null while the state is being destroyed, and a second stop
// deletes null, which does nothing.
void colorSettingsStop() { delete std::exchange(block().colorSettings, nullptr); }

// Callers share ownership, so an object in use outlives PDClearCaches, which drops only the
// thread's reference; the next call here then makes a new one.
std::shared_ptr<ColorSettingsObj> PDAcquireColorSettings() {
  ColorSettingsState& state = colorState();
  if (!state.settings) {
    state.settings = std::allocate_shared<ColorSettingsObj>(Allocator<ColorSettingsObj>());
    // The state keeps this preference outside the object, so it carries over to each newly made
    // one. Only the value 1 turns compensation on; 0 and 2 both pass false.
    state.settings->SetBlackPointCompensation(state.blackPointCompensation == 1);
  }
  return state.settings;
}

bool PDGetColorSettingsChanged() { return colorState().settingsChanged; }
void PDSetColorSettingsChanged(bool changed) { colorState().settingsChanged = changed; }

namespace {

/* With `hasProfile`, calls `store` to save the profile and turns the working space on; otherwise turns the
 * working space off. Returns 0 or the error of `store`. */
template <class Store>
BRError changeWorkingSpace(int32_t selector, bool hasProfile, Store&& store) {
  // This reference keeps the settings alive while `store` runs. If `store` fails, the function
  // returns before the preference bit and the changed flag are touched.
  const std::shared_ptr<ColorSettingsObj> settings = PDAcquireColorSettings();
  if (!hasProfile)
    settings->ResetWorkingSpace(selector); /* transparency would still be blended in it */
  else if (const BRError error = store(*settings))
    return error;
  uint8_t& turnedOff = globals().preferences.useDefaultWorkingSpace;
  /* The preference has a bit for each family; its position is the number of components. */
  const int family = 1 << componentsOf(selector);
  // A set bit means that the family's working space is off, so storing a profile clears it. Gray
  // uses 1 << 1 = 2, RGB 1 << 3 = 8 and CMYK 1 << 4 = 16: with 26 stored, choosing an RGB profile
  // leaves 26 & ~8 = 18.
  turnedOff = static_cast<uint8_t>(hasProfile ? turnedOff & ~family : turnedOff | family);
  PDSetColorSettingsChanged(true);
  return 0;
}

BRError setWorkingSpace(int32_t selector, const void* iccData, int32_t length) {
  return edge([&] {
    // Null data with length 0 is the request to turn the space off. Null with a positive length is
    // rejected, so that it can't pass for that request.
    require(length >= 0 && (iccData || length == 0));
    return changeWorkingSpace(selector, iccData != nullptr, [&](ColorSettingsObj& settings) {
      return settings.SetWorkingSpace(selector,
                                      {static_cast<const uint8_t*>(iccData), static_cast<size_t>(length)});
    });
  });
}

BRError setWorkingSpace(int32_t selector, BRProfile profile) {
  return edge([&] {
    return changeWorkingSpace(selector, profile != nullptr, [&](ColorSettingsObj& settings) {
      return settings.SetWorkingSpaceUMVProfile(selector, reinterpret_cast<UMVProfile*>(profile));
    });
  });
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BRError PDPrefSetWorkingGray(const void* iccData, int32_t length) {
  return setWorkingSpace(workingGray, iccData, length);
}
BRError PDPrefSetWorkingRGB(const void* iccData, int32_t length) {
  return setWorkingSpace(workingRGB, iccData, length);
}
BRError PDPrefSetWorkingCMYK(const void* iccData, int32_t length) {
  return setWorkingSpace(workingCMYK, iccData, length);
}
BRError PDPrefSetWorkingGray_UMV(BRProfile profile) { return setWorkingSpace(workingGray, profile); }
BRError PDPrefSetWorkingRGB_UMV(BRProfile profile) { return setWorkingSpace(workingRGB, profile); }
BRError PDPrefSetWorkingCMYK_UMV(BRProfile profile) { return setWorkingSpace(workingCMYK, profile); }

BRError BRSetWorkingSpace(int32_t selector, const char* description) {
  return edge([&]() -> BRError {
    if (selector < 0 || selector >= workingSpaces || !description) return umvGeneralError;
    PDAcquireColorSettings()->SetWorkingSpaceByDescription(selector, description);
    // Set even when the description was already the current one, because the call above returns no
    // result to tell the cases apart.
    PDSetColorSettingsChanged(true);
    return 0;
  });
}

uint16_t PDPrefGetBlackPointCompensation() {
  return edge([] { return colorState().blackPointCompensation; });
}

void PDPrefSetBlackPointCompensation(uint16_t value) {
  edge([&] {
    // The new value is in the state before PDAcquireColorSettings runs, so an object made at this
    // point already starts with it. Repeating the old value does nothing.
    if (std::exchange(colorState().blackPointCompensation, value) != value)
      PDAcquireColorSettings()->SetBlackPointCompensation(value == 1);
  });
}

BXBool PDPrefGetUseOutputIntents() {
  return edge([]() -> BXBool { return PDAcquireColorSettings()->GetUseOutputIntents(); });
}

void PDPrefSetUseOutputIntents(BXBool on) {
  edge([&] {
    // Negating both sides compares truth values, so 2 and 1 count as the same setting and don't
    // mark the settings as changed.
    if (!on == !PDPrefGetUseOutputIntents()) return;
    PDAcquireColorSettings()->SetUseOutputIntents(on);
    PDSetColorSettingsChanged(true);
  });
}

BXBool PDPrefSetColorCal(const PDColorCalRec* calibration) {
  return edge([&]() -> BXBool {
    require(calibration);
    if (!PDPrefSetColorCalImpl(*calibration)) return false;
    // Reached only after the record has been accepted, so a rejected one leaves the earlier
    // calibration in place for PDPrefGetColorCal.
    colorState().calibration = *calibration;
    return RegisterMonitorProfiles();
  });
}

BXBool PDPrefGetColorCal(PDColorCalRec* calibration) {
  return edge([&]() -> BXBool {
    require(calibration);
    if (!colorState().calibration) return false;
    *calibration = *colorState().calibration;
    return true;
  });
}

void PDClearCaches() {
  if (!threadBlock) return;
  ColorSettingsState& state = colorState();
  // The black point value and the calibration stay in the state; only what can be made again is
  // dropped.
  state.settings = nullptr;
  state.spaces = {};
  MonitorProfileRelease();
  PDSetColorSettingsChanged(true);
}
