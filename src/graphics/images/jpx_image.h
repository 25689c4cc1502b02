/* JPEG 2000 images, which describe themselves: their dictionary needs neither ColorSpace nor
 * BitsPerComponent. */
#pragma once

#include <optional>

#include "filters/jpx.h"
#include "graphics/color/color_space.h"
#include "graphics/images/converters.h"

namespace tovk {

using JPXStream = CountedPointer<JPXDecodeStream>;

/* The name of the filter that is applied last to a stream's data; BXAtomNull when there is none. */
BXAtom lastFilterOf(KelObj stream);

/* Opens the JPXDecode filter of an image stream and reads its header; null when the data is not readable
 * JPEG 2000. The filter delivers the color components in 1, 2, 4, 8 or 16 bits, never fewer than their
 * depth. Its decoder() gives the size, levels, depths, palette and color specifications. */
JPXStream JP2KStreamOpenImage(KelObj stream);

/* Returns the largest bit depth of the palette's columns or, without a palette, of the color components. */
int JP2KImageGetMaxBitDepth(JPXDecodeStream& image);
/* Returns the number of color channels: the palette's columns, else the components that the stream
 * delivers. */
int JP2KImageGetChannels(JPXDecodeStream& image);
/* Returns the bounds of the image in pixels of the resolution level that the stream delivers. */
jpx::Box JP2KImageGetResBox(JPXDecodeStream& image);
/* Makes the stream deliver the opacity channel alone, in 8 bits; if the palette holds it, `converter` is set
 * and makes it from the indexes. Returns false when there is none. */
bool JP2KFilterSelectTransparency(JPXDecodeStream& image, ImageDataConverterRef& converter);

/* How the samples of an image become colors. */
struct JPXColors {
  /* The profile of the resulting colors; empty when they are in the working space. */
  CQELColorProfile profile;
  ImageDataConverterRef converter; /* null when the samples can be used as they are */
  Vector<uint8_t> palette; /* at most 256 colors, a byte for each channel; empty unless samples are indexes */
  int paletteEntries = 0;
};

/* Chooses the conversion from the image's color specification, and sets the stream's sample format to the
 * converter's input. `working` is the working-space profile for the image's number of channels. Returns
 * nothing when there is no usable color specification box. Raises badColorSpace when that box does not
 * match the channels. */
std::optional<JPXColors> ImageDataConverterCreate(JPXDecodeStream& image, const CQELColorProfile& working);

/* The working space of 1, 3 or 4 components; raises badColorSpace for any other number. */
Resource<ColorSpace> workingColorSpace(int components);

struct JPXColorSetup {
  Resource<ColorSpace> space;
  ImageDataConverterRef converter;
};

/* Returns the color space and converter for an image whose dictionary has no ColorSpace. Also sets the
 * sample format that `image` delivers. */
JPXColorSetup SetupJPXColorSpace(JPXDecodeStream& image);
/* Whether the image has as many channels as `space` has components, or one more for opacity. Always true
 * for an Indexed space. */
bool jpxSuitsColorSpace(JPXDecodeStream& image, const ColorSpace& space);
/* For an image whose dictionary names `space`: makes `image` deliver samples for that space. Returns the
 * converter that the samples need, or null. Raises badColorSpace when the image has too few channels. */
ImageDataConverterRef fitJPXToColorSpace(JPXDecodeStream& image, const ColorSpace& space);

}  // namespace tovk
