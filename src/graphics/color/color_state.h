/* The per-thread state of color management. */
#pragma once

#include <optional>

#include "graphics/color/color_settings.h"
#include "graphics/color/space_cache.h"
#include "support/thread_block.h"
#include "tovk/pd/color.h"

namespace tovk {

struct ColorSettingsState : BXAlloc {
  std::shared_ptr<ColorSettingsObj> settings;
  bool settingsChanged = false;
  uint16_t blackPointCompensation = 1;
  std::optional<PDColorCalRec> calibration;

  /* The four members below are caches, filled on first use. */
  CUMVProfile monitorProfile;
  CSpaceCache spaces;
  CQELFunction zeroFunction;
  Map<BXAtom, CQELFunction> spotFunctions;

  /* The codes of the color engine and color management module last passed to UMVSetEngine. */
  uint32_t engine = 0, engineModule = 0;
};

inline ColorSettingsState& colorState() { return *block().colorSettings; }

}  // namespace tovk
