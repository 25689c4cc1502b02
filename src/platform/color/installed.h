/* The ICC profiles that are installed in the system's profile folder and its subfolders. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

struct InstalledProfile {
  std::string description, path;
};

/* The profiles of a folder, sorted by description and without duplicates. Only the start of each file is
 * read. */
std::vector<InstalledProfile> findProfiles(const std::string& folder);

/* The system's profiles. The folder is scanned once, at the first call. */
const std::vector<InstalledProfile>& installedProfiles();
/* Returns null when there is no such profile, or it is unusable. */
ProfileRef installedByDescription(std::string_view description);

}  // namespace tovk::color
