/* Caches the graphics-layer color spaces that the library needs apart from any document, so that painting
 * many marks in one of them creates it only once. */
#pragma once

#include <array>

#include "frame/bindings/qel.h"
#include "support/memory.h"

namespace tovk {

class CSpaceCache {
 public:
  /* Returns a gray, RGB or CMYK space without a profile. Empty when the graphics layer fails. */
  CQELColorSpace GetDeviceSpace(qel::ColorSpace::Family family);
  /* Returns a calibrated space made from `profile`. Empty for an empty profile. */
  CQELColorSpace GetICCSpace(const CQELColorProfile& profile);

 private:
  std::array<CQELColorSpace, qel::ColorSpace::cmyk + 1> deviceSpaces_; /* indexed by family */
  Vector<CQELColorSpace> iccSpaces_;
};

}  // namespace tovk
