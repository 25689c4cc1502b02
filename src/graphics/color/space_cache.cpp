#include "graphics/color/space_cache.h"

#include "graphics/color/profiles.h"

namespace tovk {

CQELColorSpace CSpaceCache::GetDeviceSpace(qel::ColorSpace::Family family) {
  CQELColorSpace& space = deviceSpaces_.at(family);
  if (!space) space = QELNewBaseColorSpace(family, calibratedSpaceFlags);
  return space;
}

CQELColorSpace CSpaceCache::GetICCSpace(const CQELColorProfile& profile) {
  constexpr size_t mostSpaces = 32;
  /* A cached space keeps its profile alive, so no other profile can have the same address. */
  for (const CQELColorSpace& space : iccSpaces_)
    if (space->profile == profile) return space;
  const CQELColorSpace space = MakeWorkingSpaceFromUMVProfile(profile);
  if (iccSpaces_.size() == mostSpaces) iccSpaces_.clear();
  if (space) iccSpaces_.push_back(space);
  return space;
}

}  // namespace tovk
