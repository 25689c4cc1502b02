/* Halftones and OPI records. Raster ports ignore both; they are only carried along for printer ports. */
#pragma once

#include "platform/graphics/function.h"
#include "platform/graphics/geometry.h"
#include "platform/tav/string_atom.h"

namespace tovk::graphics {

struct Halftone;
using HalftoneRef = TAVRef<Halftone>;

/* A halftone of type 1, 5, 6, 10 or 16. */
struct Halftone : TAVObject {
  int type = 1;
  FunctionRef transfer;
  CTAVStringAtom halftoneName; /* the HalftoneName entry; may be empty */

  /* Type 1 */
  float frequency = 0, angle = 0;
  FunctionRef spot;
  bool accurateScreens = false;
  CTAVStringAtom name; /* the name of the spot function, if it is a predefined one */

  /* Types 6, 10 and 16 */
  int width = 0, height = 0, secondWidth = 0, secondHeight = 0;
  CTAVSharedBuff thresholds;

  /* Type 5 */
  HalftoneRef standard;
  std::vector<std::pair<CTAVStringAtom, HalftoneRef>> colorants;
};

/* Locates the full-resolution original of an image, for the OPI comments of a print job. */
struct OpiRecord : TAVObject {
  Rect imageBounds, cropRect;
  std::string fileName, imageId;
  std::vector<std::pair<int, std::vector<uint8_t>>> tiffFields;
};

}  // namespace tovk::graphics
