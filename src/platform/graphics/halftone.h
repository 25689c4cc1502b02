/* Halftones and records of picture servers. Nothing here is drawn with: printers get these back as they were
 * given. */
#pragma once

#include "platform/graphics/function.h"
#include "platform/graphics/geometry.h"
#include "platform/tav/string_atom.h"

namespace tovk::graphics {

struct Halftone;
using HalftoneRef = TAVRef<Halftone>;

/* Of the kinds that PDF numbers 1, 5, 6, 10 and 16. */
struct Halftone : TAVObject {
  int type = 1;
  FunctionRef transfer;
  CTAVStringAtom halftoneName; /* by which a printer may know it; may be empty */

  /* Type 1 */
  float frequency = 0, angle = 0;
  FunctionRef spot;
  bool accurateScreens = false;
  CTAVStringAtom name; /* of a predefined spot function */

  /* Types 6, 10 and 16 */
  int width = 0, height = 0, secondWidth = 0, secondHeight = 0;
  CTAVSharedBuff thresholds;

  /* Type 5 */
  HalftoneRef standard;
  std::vector<std::pair<CTAVStringAtom, HalftoneRef>> colorants;
};

/* Where an image's full-size original is, for the comments of a print job. */
struct OpiRecord : TAVObject {
  Rect imageBounds, cropRect;
  std::string fileName, imageId;
  std::vector<std::pair<int, std::vector<uint8_t>>> tiffFields;
};

}  // namespace tovk::graphics
