/* An image ready to be written: the values of its image dictionary and its encoded data. It is read
 * completely before any output, and can be written more than once. */
#pragma once

#include <memory>

#include "printing/port/data_writers.h"
#include "printing/port/images/sample_rows.h"

namespace tovk {

struct PSImageInfo {
  SampleGrid grid;
  int bits = 8;
  bool isStencil = false;
  std::vector<graphics::Interval> decode; /* the PostScript Decode array */
  /* For each component, the range of samples that are not painted; empty if the image has no color key. */
  std::vector<std::pair<uint8_t, uint8_t>> colorKey;
  /* The image's color space if that is DeviceN with None colorants, else null. */
  graphics::ColorSpaceRef spaceWithNones;

  std::unique_ptr<EncodingWriter> data;
  bool passedThrough = false; /* the data are those of the PDF stream, still compressed */
  String externalPath;        /* file for the printer to read; used if `data` is null */
  PSFilterChain externalChain;

  bool empty() const { return grid.height == 0; }
};

/* Returns the image with its samples unconverted. The stream's compressed data is passed through if the
 * printer can decode it. */
PSImageInfo unchangedImage(PDPSPrintPortImpl& port, const PlacedImage& placed);
/* Returns the image converted to `space`, with 8 bits per component. `space` must be a gray, RGB, CMYK or
 * Lab space, the image's own space, or the base of the image's Indexed space. It must not be Indexed. */
PSImageInfo convertedImage(PDPSPrintPortImpl& port, const PlacedImage& placed,
                           const graphics::ColorSpaceRef& space);
/* Returns a 1-bit stencil mask that paints where `mask` is at least half opaque. */
PSImageInfo stencilImage(PDPSPrintPortImpl& port, const PlacedImage& mask);

/* Paints a stencil in the current color, any other image in the current color space. */
void writeImage(PrintJob& job, const PSImageInfo& image);

/* A masked image (ImageType 3) needs LanguageLevel 3, and an image and stencil that cover the same area.
 * Call `writeMaskedImage` only if `canBeOneMaskedImage` returns true. */
bool canBeOneMaskedImage(const PSOutput& out, const PSImageInfo& image, const PSImageInfo& stencil);
void writeMaskedImage(PrintJob& job, const PSImageInfo& image, const PSImageInfo& stencil);

}  // namespace tovk
