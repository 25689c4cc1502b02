/* OPI dictionaries (Open Prepress Interface, versions 1.3 and 2.0): the high-resolution image that a prepress
 * system puts in the place of an image or form. */
#pragma once

#include <optional>
#include <utility>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

struct KelOPI {
  String fileName;
  String id;            /* the entry ID in OPI 1.3, MainImage in OPI 2.0 */
  float bounds[4] = {}; /* 0, 0, width, height; all 0 when the size is not given */
  float cropRect[4] = {};
  Vector<std::pair<int32_t, String>> tags; /* TIFF fields by number */
};

/* `dict` is the value of the OPI entry of an image or form, or the 1.3 or 2.0 dictionary inside that
 * value. Returns nothing when the dictionary names no file. */
std::optional<KelOPI> KelReadOPIDict(KelObj dict);

}  // namespace tovk
