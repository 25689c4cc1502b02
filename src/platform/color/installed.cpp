/*
 * Finds ICC files in a folder tree, lists them by description and loads one on request. The list
 * holds only descriptions and paths, so a lookup opens the file again and reads it whole. The
 * search has fixed limits on depth and file count and keeps whatever it found up to them.
 */
#include "platform/color/installed.h"

#include <fcntl.h>
#include <lcms2.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <tuple>

#include "support/os/file.h"

namespace tovk::color {
namespace {

// Folders at this depth are not entered. Items directly in the searched folder have depth 0, so
// files lie at most eight subfolders down.
constexpr int deepest = 8;
constexpr size_t mostFiles = 5000;
constexpr int64_t largest = int64_t{1} << 28;

/* Returns an empty string when the file is not an ICC profile. */
std::string descriptionOf(const std::string& path) {
  os::Descriptor file;
  if (os::open(path.c_str(), O_RDONLY, file)) return {};
  FILE* stream = fdopen(file.get(), "rb");
  if (!stream) return {};
  file.release(); /* `stream` now owns the descriptor, and `reader` will own `stream` */
  cmsIOHANDLER* reader = cmsOpenIOhandlerFromStream(nullptr, stream);
  if (!reader) {
    std::fclose(stream);
    return {};
  }
  cmsHPROFILE handle = cmsOpenProfileFromIOhandlerTHR(nullptr, reader);
  // The temporary Profile closes the handle, and with it the reader and the stream. Its space
  // plays no part in the description.
  return handle ? Profile(handle, Space::gray).description() : std::string();
}

}  // namespace

std::vector<InstalledProfile> findProfiles(const std::string& folder) {
  std::vector<InstalledProfile> found;
  std::error_code error;
  const auto options = std::filesystem::directory_options::skip_permission_denied;
  size_t files = 0;
  // An error ends the loop but keeps what was found; a missing folder gives an empty list.
  for (std::filesystem::recursive_directory_iterator item(folder, options, error), end;
       !error && item != end && files < mostFiles; item.increment(error)) {
    if (item.depth() >= deepest) item.disable_recursion_pending();
    std::string extension = item->path().extension().string();
    // Setting bit 0x20 makes ASCII letters lowercase and leaves the dot (0x2E) unchanged, so .ICC
    // matches too.
    std::transform(extension.begin(), extension.end(), extension.begin(), [](char c) { return c | 0x20; });
    if (extension != ".icc" && extension != ".icm") continue;
    ++files;
    InstalledProfile profile{descriptionOf(item->path().string()), item->path().string()};
    if (!profile.description.empty()) found.push_back(std::move(profile));
  }
  // Ordering equal descriptions by path makes `unique` keep the same file whatever order the
  // folder is listed in.
  std::sort(found.begin(), found.end(), [](const InstalledProfile& a, const InstalledProfile& b) {
    return std::tie(a.description, a.path) < std::tie(b.description, b.path);
  });
  found.erase(std::unique(found.begin(), found.end(),
                          [](const auto& a, const auto& b) { return a.description == b.description; }),
              found.end());
  return found;
}

const std::vector<InstalledProfile>& installedProfiles() {
  static const auto& profiles = *new std::vector<InstalledProfile>([] {
    const char* data = std::getenv("TOVK_DATA_DIR");
    return findProfiles(std::string(data ? data : TOVK_DATA_DIR) + "/color/icc");
  }());
  return profiles;
}

ProfileRef installedByDescription(std::string_view description) {
  for (const InstalledProfile& profile : installedProfiles()) {
    if (profile.description != description) continue;
    os::Descriptor file;
    int64_t size = 0;
    size_t read = 0;
    // The size is tested before memory is allocated for it.
    if (os::open(profile.path.c_str(), O_RDONLY, file) || os::sizeOf(file.get(), size) || size > largest)
      return {};
    std::vector<uint8_t> bytes(static_cast<size_t>(size));
    if (os::readAt(file.get(), bytes.data(), bytes.size(), 0, read) || read != bytes.size()) return {};
    return Profile::fromIcc(bytes);
  }
  return {};
}

}  // namespace tovk::color
