/* The color profiles that are installed on this machine: those in the folder where all programs look, and
 * below it. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

struct InstalledProfile {
  std::string description, path;
};

/* The profiles of a folder in the order of their descriptions, one for each. Only their beginnings are read.
 */
std::vector<InstalledProfile> findProfiles(const std::string& folder);

/* Those of the machine, as they were when somebody first asked. */
const std::vector<InstalledProfile>& installedProfiles();
/* Empty when there is none, or it cannot be used. */
ProfileRef installedByDescription(std::string_view description);

}  // namespace tovk::color
