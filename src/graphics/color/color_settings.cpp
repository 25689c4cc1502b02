/*
 * Turns the choices stored in a color engine settings object into usable color spaces, and writes
 * new choices back. A read of a working space looks in a cache of one slot per selector, then
 * resolves the stored monitor code, profile, description or built-in code to a profile, and falls
 * back to a default space when that yields nothing suitable. Writers first make sure that the
 * settings object exists, and those for working spaces also empty the selector's cache slot, since
 * a filled slot is returned without looking at the settings again.
 */
#include "graphics/color/color_settings.h"

#include <string_view>

#include "graphics/color/monitor.h"

namespace tovk {
namespace {

constexpr uint32_t settingsKind = fourCharacters("AsCs");
constexpr uint32_t blackPointKey = fourCharacters("kpc ");
constexpr uint32_t outputIntentsKey = fourCharacters("uoi ");
constexpr uint32_t engineKey = fourCharacters("eCMS");
constexpr uint32_t moduleKey = fourCharacters("eCMM");
// Stored under a working space's key, this number stands for whichever profile the main monitor
// has at the time of reading, so no particular profile is recorded.
constexpr uint32_t monitorCode = fourCharacters("mRGB");
constexpr std::string_view monitorPrefix = "Monitor RGB - ";
constexpr const char* unknownProfile = "Unknown Profile";

bool isSelector(int32_t selector) { return selector >= 0 && selector < workingSpaces; }
uint32_t keyOf(int32_t selector) { return static_cast<uint32_t>(UMVWorkingSpaceCode(selector)); }
// The cast comparison relies on WorkingSpace and the engine-side family having equal values. An
// empty profile belongs to no family.
bool isOfFamily(const CUMVProfile& profile, int32_t selector) {
  return profile && static_cast<int32_t>(profile->space()) == selector;
}

// A missing string, a failed conversion and an empty text all give the "Unknown Profile" text, so
// a user interface has something to show.
String textOf(const TAVRef<UMVString>& string) {
  char text[256] = "";
  return string && UMVStringASCII(string.get(), text, 0, sizeof text) == 0 && *text ? text : unknownProfile;
}

TAVRef<UMVString> descriptionOf(const CUMVProfile& profile) {
  if (!profile) return {};
  return engineResult<UMVString>(
      [&](UMVString** made) { return UMVProfileDescription(profile.get(), made); });
}

String DescribeProfileCode(uint32_t code, std::string_view prefix) {
  return String(prefix) + textOf(descriptionOf(profileFromCode(code)));
}

}  // namespace

// Only RGB insists on a profile and raises without one. Gray and CMYK fall back to a calibrated
// base space of their family when no profile can be had.
CQELColorSpace MakeDefaultWorkingSpace(int32_t selector) {
  CUMVProfile profile;
  switch (selector) {
    case workingGray: profile = QELNewGrayProfile({{0.9505f, 1, 1.089f}, {0, 0, 0}, 2.2f}); break;
    case workingRGB:
      profile = mainMonitorProfile();
      require(static_cast<bool>(profile), err::internal);
      break;
    case workingCMYK: profile = GetDefaultCMYKProfile(); break;
    default: return {};
  }
  return profile ? MakeWorkingSpaceFromUMVProfile(profile)
                 : QELNewBaseColorSpace(static_cast<qel::ColorSpace::Family>(selector), calibratedSpaceFlags);
}

/* ---- The engine's settings object ---- */

uint32_t ColorSettingsObj::ensureSettings() {
  uint32_t error = 0;
  if (!settings_)
    settings_ = engineResult<UMVSettings>([&](UMVSettings** made) {
      error = UMVMakeSettings(made, settingsKind);
      return error;
    });
  // Reads as (settings_ || error) ? error : umvGeneralError. An existing or newly made object
  // gives 0, a failed call gives its own error, and a call that reports success but makes nothing
  // gives umvGeneralError, so 0 guarantees a usable settings_.
  return settings_ || error ? error : umvGeneralError;
}

uint32_t ColorSettingsObj::EnsureSettingsWithEngineDefaults() {
  // The zeros below are written only along with a new object, so an engine choice already stored
  // is not overwritten.
  if (settings_) return 0;
  uint32_t error = ensureSettings();
  if (!error) error = UMVSetSettingsUnsigned32(settings_.get(), engineKey, 0);
  return error ? error : UMVSetSettingsUnsigned32(settings_.get(), moduleKey, 0);
}

// A missing object and a failed read look the same to the caller: both give `missing`.
uint32_t ColorSettingsObj::number(uint32_t key, uint32_t missing) const {
  uint32_t value = 0;
  return settings_ && UMVGetSettingsUnsigned32(settings_.get(), key, &value) == 0 ? value : missing;
}

CUMVProfile ColorSettingsObj::storedProfile(uint32_t key) const {
  if (!settings_) return {};
  return engineResult<UMVProfile>(
      [&](UMVProfile** made) { return UMVGetSettingsProfile(settings_.get(), key, made); });
}

TAVRef<UMVString> ColorSettingsObj::storedString(uint32_t key) const {
  if (!settings_) return {};
  return engineResult<UMVString>(
      [&](UMVString** made) { return UMVGetSettingsString(settings_.get(), key, made); });
}

/* ---- Working spaces ---- */

/* A working space is stored as a profile, as the description of one, or as the code of a built-in one. */
CUMVProfile ColorSettingsObj::chosenProfile(int32_t selector) const {
  const uint32_t key = keyOf(selector);
  const uint32_t code = number(key, 0);
  // The monitor code is tested before the stored profile and description, while other codes are
  // the last resort. Code 0, which ResetWorkingSpace writes, is the same as no code and ends in an
  // empty profile, hence the default space.
  if (code == monitorCode) return mainMonitorProfile();
  if (const CUMVProfile profile = storedProfile(key)) return profile;
  if (const TAVRef<UMVString> description = storedString(key))
    return profileFromDescription(description.get());
  return code ? profileFromCode(code) : CUMVProfile();
}

CQELColorSpace ColorSettingsObj::GetWorkingSpace(int32_t selector) {
  if (!isSelector(selector)) return {};
  // A reference into the cache, so the assignments below fill the slot. If the default raises, the
  // slot stays empty and the next call tries again.
  CQELColorSpace& space = _cspaceCache[selector];
  if (space) return space;
  // A description can name a profile of another family, since it is stored unchecked. A CMYK
  // profile found for workingRGB is passed over here and the default RGB space is used.
  if (const CUMVProfile profile = chosenProfile(selector); isOfFamily(profile, selector))
    space = MakeWorkingSpaceFromUMVProfile(profile);
  if (!space) space = MakeDefaultWorkingSpace(selector);
  return space;
}

String ColorSettingsObj::GetWorkingSpaceDescription(int32_t selector, bool withPrefix) const {
  const uint32_t key = keyOf(selector);
  const uint32_t code = number(key, 0);
  if (code != 0 && code != monitorCode) return DescribeProfileCode(code, "");
  if (const TAVRef<UMVString> description = storedString(key)) return textOf(description);
  if (const CUMVProfile profile = storedProfile(key)) return textOf(descriptionOf(profile));
  return DescribeProfileCode(monitorCode, withPrefix ? monitorPrefix : "");
}

uint32_t ColorSettingsObj::SetWorkingSpace(int32_t selector, std::span<const uint8_t> iccData) {
  // Called here as well as in the setter below, so that a failure to make the settings is returned
  // to the caller and doesn't reach the `require`, which raises for errors other than
  // umvBadProfile.
  if (const uint32_t error = ensureSettings()) return error;
  const uint32_t error = SetWorkingSpaceUMVProfile(selector, profileFromData(iccData));
  require(error == 0 || error == umvBadProfile, err::internal);
  return error;
}

uint32_t ColorSettingsObj::SetWorkingSpaceUMVProfile(int32_t selector, const CUMVProfile& profile) {
  if (const uint32_t error = ensureSettings()) return error;
  // The selector is checked before it indexes the cache, and a refused profile leaves both the
  // cached space and the stored choice as they were.
  if (!isSelector(selector) || !isOfFamily(profile, selector)) return umvBadProfile;
  _cspaceCache[selector] = {};
  return UMVSetSettingsProfile(settings_.get(), keyOf(selector), profile.get());
}

void ColorSettingsObj::SetWorkingSpaceByDescription(int32_t selector, const char* description) {
  if (!isSelector(selector) || ensureSettings() != 0) return;
  // Returning before the slot is emptied keeps the space already built when the name is unchanged.
  if (GetWorkingSpaceDescription(selector, false) == description) return;
  _cspaceCache[selector] = {};
  // Whatever follows the prefix is ignored: "Monitor RGB - X" stores the monitor code for every X.
  if (std::string_view(description).starts_with(monitorPrefix))
    UMVSetSettingsUnsigned32(settings_.get(), keyOf(selector), monitorCode);
  else if (const TAVRef<UMVString> string = engineString(description))
    UMVSetSettingsString(settings_.get(), keyOf(selector), string.get());
}

void ColorSettingsObj::ResetWorkingSpace(int32_t selector) {
  // Indexes the cache directly, so the selector must be 0 to 2. Without a settings object nothing
  // has been chosen, and emptying the slot is enough.
  _cspaceCache[selector] = {};
  if (settings_) UMVSetSettingsUnsigned32(settings_.get(), keyOf(selector), 0);
}

/* ---- Flags ---- */

bool ColorSettingsObj::GetBlackPointCompensation() const {
  // Without a settings object the answer is false, but an object that lacks the key counts as on.
  return settings_ && number(blackPointKey, 1) != 0;
}

void ColorSettingsObj::SetBlackPointCompensation(bool on) {
  if (EnsureSettingsWithEngineDefaults() == 0) UMVSetSettingsUnsigned32(settings_.get(), blackPointKey, on);
}

bool ColorSettingsObj::GetUseOutputIntents() const { return number(outputIntentsKey, 1) != 0; }

void ColorSettingsObj::SetUseOutputIntents(bool on) {
  if (ensureSettings() == 0) UMVSetSettingsUnsigned32(settings_.get(), outputIntentsKey, on);
}

void ColorSettingsObj::GetEngineSelection(uint32_t* engine, uint32_t* module) {
  if (EnsureSettingsWithEngineDefaults() != 0) return;
  // The caller's own value serves as the fallback, so the variables must be initialized before the
  // call.
  if (engine) *engine = number(engineKey, *engine);
  if (module) *module = number(moduleKey, *module);
}

}  // namespace tovk
