/* An image as the printer gets it: what its dictionary says, and its encoded data. It is read completely
 * before anything is written, and can be written more than once. */
#pragma once

#include <memory>

#include "printing/port/data_writers.h"
#include "printing/port/images/sample_rows.h"

namespace tovk {

struct ImageData {
  SampleGrid grid;
  int bits = 8;
  bool isStencil = false;
  std::vector<graphics::Interval> decode; /* as PostScript has it */
  std::vector<std::pair<uint8_t, uint8_t>> colorKey;
  graphics::ColorSpaceRef spaceWithNones; /* empty for any other space */

  std::unique_ptr<EncodingWriter> data;
  bool passedThrough = false;
  String externalPath; /* without `data` */
  PSFilterChain externalChain;

  bool empty() const { return grid.height == 0; }
};

/* The image's own samples, for its own space. Where the printer can decode them, as they are stored. */
ImageData unchangedImage(PDPSPrintPortImpl& port, const PlacedImage& placed);
/* A byte for each component of `space`, as for PixelRows. */
ImageData convertedImage(PDPSPrintPortImpl& port, const PlacedImage& placed,
                         const graphics::ColorSpaceRef& space);
/* It paints where the mask is at least half opaque. */
ImageData stencilImage(PDPSPrintPortImpl& port, const PlacedImage& mask);

/* Paints a stencil in the current color, any other image in the current color space. */
void writeImage(PrintJob& job, const ImageData& image);

/* The two ask for LanguageLevel 3 and for grids that cover the same area. */
bool canBeOneMaskedImage(const PSOutput& out, const ImageData& image, const ImageData& stencil);
void writeMaskedImage(PrintJob& job, const ImageData& image, const ImageData& stencil);

}  // namespace tovk
