/* What DeviceGray, DeviceRGB and DeviceCMYK mean in a content stream, and the color space in which the
 * stream's transparency groups are blended.
 *
 * A device space stands for itself, a working space, the document's output intent, the printer's profile,
 * or the content's DefaultGray, DefaultRGB or DefaultCMYK. The port is given the profile of each device
 * space. That way the profile also applies to images and shadings, and to the bases and alternates of
 * other spaces. */
#pragma once

#include "graphics/color/color_settings.h"
#include "graphics/color/color_space.h"

namespace tovk {

class IPMachine;

class ColorEnvironment {
 public:
  struct Family {
    /* What g, rg or k selects: the device space or the content's default space. */
    Resource<ColorSpace> selected;
    CQELColorProfile profile; /* for device colors; empty: convert by the device formulas */
    bool usesDefault = false;
  };
  std::array<Family, workingSpaces> families;

  /* Returns the content's default color space for a device space, and any other space unchanged. */
  const Resource<ColorSpace>& substitute(const Resource<ColorSpace>& space) const {
    return space->isDevice() ? families[space->space->family].selected : space;
  }
  /* Overprint mode 1 applies only to DeviceCMYK, not to a DefaultCMYK space that replaces it. */
  bool suppressesOverprintMode() const { return families[workingCMYK].usesDefault; }
};

/* Sets `colors` and `blendSpace` in machine.execContext(), and sends the settings to the port. `owner` is the
 * page or stream whose content is about to run. A nested content without default color spaces of its own
 * keeps the environment that it has inherited. */
void IPMachineSetupColorEnvironment(IPMachine& machine, KelObj owner);

/* The space that a group without a color space of its own blends in. */
CQELColorSpace IPMachineGetCMYKSpace(const IPMachine& machine);

/* Reads the CS entry of a transparency group. Empty when there is none, or when it is not a valid blending
 * space, which is reported. */
CQELColorSpace readBlendingSpace(KelObj group);

/* The space that a port renders in. */
CQELColorSpace PortBlendSpace(const CQELPort& port);

/* The space of the document's PDF/X or PDF/A output intent; empty when it has none that can be used. */
Resource<ColorSpace> outputIntentOf(KelDoc doc);

/* Sets the color engine's black point compensation for a run, and restores it on destruction. Also selects
 * the engine named in the color settings. */
class ColorEngineScope : NotCopied {
 public:
  explicit ColorEngineScope(const IPMachine& machine);
  ~ColorEngineScope();

 private:
  /* The engine's black point compensation before the run; empty for a machine that does not draw. */
  std::optional<uint32_t> savedColourOption;
};

}  // namespace tovk
