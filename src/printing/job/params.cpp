/*
 * Turns the settings a client passes into complete, in-range records for one job. The job's
 * constructor settles the print parameters first, because the flattener settings take their
 * default resolutions from that result. Out-of-range numbers are replaced or clamped, while tiling
 * without a medium raises an error.
 */
#include "printing/job/params.h"

#include <algorithm>
#include <cmath>

#include "support/atoms.h"
#include "tovk/pdoc/configurations.h"
#include "tovk/pdoc/contexts.h"
#include "tovk/pdoc/usage.h"

namespace tovk {

PrintParamsRec settledParams(const PrintParamsRec* given) {
  const PrintParamsRec defaults = PRINT_PARAMS_DEFAULTS;
  PrintParamsRec params = takeSizedRecord(given, defaults);
  params.colorMgmtMethod[sizeof params.colorMgmtMethod - 1] = '\0';
  params.proofProfile[sizeof params.proofProfile - 1] = '\0';

  // A level of 0 becomes the default, but 7 becomes 3.
  params.psLevel = params.psLevel < 1 ? defaults.psLevel : std::min(params.psLevel, 3);
  params.copies = std::max(params.copies, 1u);
  // The negated test also catches NaN, for which every comparison is false.
  if (!(params.scale > 0 && std::isfinite(params.scale))) params.scale = defaults.scale;
  if (params.flattenerLevel < 1 || params.flattenerLevel > 100)
    params.flattenerLevel = defaults.flattenerLevel;
  if (params.rasterResolution == 0) params.rasterResolution = defaults.rasterResolution;
  if (params.gradientResolution == 0) params.gradientResolution = defaults.gradientResolution;
  // Tile placement dereferences `deviceMedia` without a check of its own.
  require(params.tileMode == kPDTileNever || params.deviceMedia);

  // The order matters, since each step can switch on what the next one tests: `separationsEPS`
  // with level 3 and 5 copies ends as level 1, EPS mode and 1 copy.
  if (params.separationsEPS) {
    params.psLevel = 1;
    if (!params.epsMode) params.epsMode = kPDPrintEPS;
  }
  if (params.epsMode && params.psLevel == 1) params.separationsEPS = true;
  if (params.epsMode) params.copies = 1;
  return params;
}

PrintParamsRec PrintParamsInitDefaults(const PrintParamsRec* given) {
  const PrintParamsRec defaults = PRINT_PARAMS_DEFAULTS;
  return settledParams(given ? given : &defaults);
}

FlattenerSettingsRec settledFlattenerSettings(const PrintParamsRec& params) {
  FlattenerSettingsRec settings = FLATTENER_SETTINGS_DEFAULTS;
  // Taken before the resolutions from `params` go in, so an unusable client value such as 0.5 or
  // NaN falls back to the built-in default.
  const FlattenerSettingsRec defaults = settings;
  settings.rasterResolution = static_cast<float>(params.rasterResolution);
  settings.gradientResolution = static_cast<float>(params.gradientResolution);
  if (params.flattenerSettings) settings = takeSizedRecord(params.flattenerSettings, settings);
  for (const auto resolution :
       {&FlattenerSettingsRec::gradientResolution, &FlattenerSettingsRec::rasterResolution,
        &FlattenerSettingsRec::pathResolution})
    if (!(settings.*resolution >= 1 && std::isfinite(settings.*resolution)))
      settings.*resolution = defaults.*resolution;
  return settings;
}

OCContextHolder printingOCContext(PDDoc doc, PDOCContext given) {
  // The holder gets a reference of its own, apart from the client's.
  if (given) return OCContextHolder(PDOCContextAddRef(given));
  return OCContextHolder(
      PDOCContextMakeCopyWithAutoStateChanges(PDDocGetOCContext(doc), PDDocGetOCConfig(doc), atoms::Print));
}

// A box of four zeros counts as not given; one nonzero edge is enough to make it count.
bool PrintParamsHasBoundingBox(const PrintParamsRec& params) {
  const BXFixedRect& box = params.boundingBox;
  return box.left || box.top || box.right || box.bottom;
}

}  // namespace tovk
