/* The color settings of a thread: the three working spaces, black point compensation, the use of output
 * intents and the choice of engine. They are kept in a settings object of the color engine, which is made at
 * the first write. Without an engine, reads give the defaults and writes do nothing. */
#pragma once

#include <array>
#include <memory>

#include "graphics/color/profiles.h"
#include "support/memory.h"

namespace tovk {

/* Selects a working space. The values equal gray, rgb and cmyk of qel::ColorSpace::Family. */
enum WorkingSpace : int32_t { workingGray, workingRGB, workingCMYK, workingSpaces };

/* Maps a working-space selector to its number of components (1, 3 or 4). The preferences identify a
 * working space by that number. */
constexpr int32_t componentsOf(int32_t selector) { return selector == workingGray ? 1 : selector + 2; }

inline constexpr uint32_t umvBadProfile = fourCharacters("bPro");

class ColorSettingsObj : public BXAlloc {
 public:
  /* Returns the working space for a WorkingSpace value; empty for any other selector. Raises when the RGB
   * space needs a monitor profile and there is none. */
  CQELColorSpace GetWorkingSpace(int32_t selector);
  /* Returns the name to show in a user interface. With `withPrefix`, the name of the monitor profile
   * begins with "Monitor RGB - ". */
  String GetWorkingSpaceDescription(int32_t selector, bool withPrefix) const;

  /* Both setters return 0 or a color engine error: umvBadProfile when the profile is invalid or does not
   * match the selector's color family. */
  uint32_t SetWorkingSpace(int32_t selector, std::span<const uint8_t> iccData);
  uint32_t SetWorkingSpaceUMVProfile(int32_t selector, const CUMVProfile& profile);
  /* Chooses an installed or built-in profile by its description. One that is not found gives the default. */
  void SetWorkingSpaceByDescription(int32_t selector, const char* description);
  /* Makes the space the default one again. */
  void ResetWorkingSpace(int32_t selector);

  bool GetBlackPointCompensation() const;
  void SetBlackPointCompensation(bool on);
  bool GetUseOutputIntents() const;
  void SetUseOutputIntents(bool on);
  /* Gets the codes of the chosen color engine and of its color management module. Either pointer may be
   * null; a value that is not in the settings is left unchanged. */
  void GetEngineSelection(uint32_t* engine, uint32_t* module);

 private:
  uint32_t ensureSettings();
  uint32_t EnsureSettingsWithEngineDefaults();
  /* Returns the number that is stored under `key`, or `missing`. */
  uint32_t number(uint32_t key, uint32_t missing) const;
  CUMVProfile storedProfile(uint32_t key) const;
  TAVRef<UMVString> storedString(uint32_t key) const;
  CUMVProfile chosenProfile(int32_t selector) const;

  TAVRef<UMVSettings> settings_;
  std::array<CQELColorSpace, workingSpaces> _cspaceCache; /* each is empty until first requested */
};

/* The working space of a thread that has set none; empty for a selector outside 0 to 2. */
CQELColorSpace MakeDefaultWorkingSpace(int32_t selector);

/* The thread's settings, made on first use. */
std::shared_ptr<ColorSettingsObj> PDAcquireColorSettings();

/* Whether the color settings have changed since the caches that depend on them were last cleared. */
bool PDGetColorSettingsChanged();
void PDSetColorSettingsChanged(bool changed);

void colorSettingsStart();
void colorSettingsStop();

}  // namespace tovk
