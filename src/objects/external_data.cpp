/*
 * Opens the file that a file specification names, but only if its resolved place lies under the
 * folder of the document's own file. Any other file gives an empty stream instead of an error,
 * while a specification that yields no path raises fileNotFound.
 */
#include "objects/external_data.h"

#include <filesystem>

#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

namespace fs = std::filesystem;

/* The true place of a file of the machine, free of links; empty for anything else. */
fs::path placeOf(const PathName& path) {
  BXAtom text = BXAtomFromString("Cstring");
  BXPlatformPath platform = nullptr;
  if (!path || path.GetFileSys() != BXGetDefaultFileSys()) return {};
  if (BXFileSysAcquirePlatformPath(path.GetFileSys(), path.Get(), text, &platform)) return {};
  std::error_code error;
  fs::path place = fs::canonical(BXPlatformPathGetCstringPtr(platform), error);
  BXFileSysReleasePlatformPath(path.GetFileSys(), platform);
  return error || !fs::is_regular_file(place, error) ? fs::path() : place;
}

// Compares whole path components, not characters: below the folder /a/b, /a/b/c matches and /a/bc
// does not.
bool isBelow(const fs::path& place, const fs::path& folder) {
  return std::mismatch(folder.begin(), folder.end(), place.begin(), place.end()).first == folder.end();
}

}  // namespace

IOStm KelOpenExternalData(KelDoc doc, KelObj fileSpec) {
  BXFileSys fileSys = nullptr;
  BXPathName found = nullptr;
  if (kelState().fileSpec) kelState().fileSpec(fileSpec, &fileSys, &found);
  require(found != nullptr, err::fileNotFound);
  PathName path(found, fileSys, false, true);
  fs::path place = placeOf(path);
  fs::path own = doc->file ? placeOf(PathName(doc->file)) : fs::path();
  // A document without a file of its own has no folder to compare with, so it gets the empty
  // stream too.
  if (place.empty() || own.empty() || !isBelow(place, own.parent_path())) return BXMemReadStmNew(nullptr, 0);
  return BXFileReadStmNew(File::Open(path, kBXFileRead));
}

}  // namespace tovk
