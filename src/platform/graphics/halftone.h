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

  /* The entries of a type 1 halftone (a spot function screen). */
  float frequency = 0, angle = 0;
  FunctionRef spot;
  bool accurateScreens = false;
  CTAVStringAtom name; /* the name of the spot function, if it is a predefined one */

  /* The entries of types 6, 10 and 16 (threshold arrays). */
  int width = 0, height = 0, secondWidth = 0, secondHeight = 0;
  CTAVSharedBuff thresholds;

  /* The entries of type 5: the Default halftone, and one halftone for each colorant. */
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
