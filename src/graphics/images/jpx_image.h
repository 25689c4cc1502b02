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

/* The decode filter of an image stream, with its header read; null when the data is no JPEG 2000 that can be
 * read. Its format is the color components in 1, 2, 4, 8 or 16 bits, never fewer than they have. Size,
 * levels, depths, palette and color specifications are asked of its decoder(). */
JPXStream JP2KStreamOpenImage(KelObj stream);

/* The deepest palette column or, without a palette, the deepest color component. */
int JP2KImageGetMaxBitDepth(JPXDecodeStream& image);
/* The components of a color: the columns of the palette, else those that the stream delivers. */
int JP2KImageGetChannels(JPXDecodeStream& image);
/* Makes the stream deliver the opacity channel alone, in 8 bits. Returns false when there is none. */
bool JP2KFilterSelectTransparency(JPXDecodeStream& image);

/* How the samples of an image become colors. */
struct JPXColors {
  CQELColorProfile profile;        /* of the colors; empty when they are in the working space */
  ImageDataConverterRef converter; /* null when the samples can be used as they are */
  Vector<uint8_t> palette; /* at most 256 colors, a byte for each channel; empty unless samples are indexes */
  int paletteEntries = 0;
};

/* Decides by the image's color specification, and sets the format of the stream to what the converter takes.
 * `working` is the profile of the working space for its channels. Empty when it has no specification that can
 * be used; raises badColorSpace when that does not fit the channels. */
std::optional<JPXColors> ImageDataConverterCreate(JPXDecodeStream& image, const CQELColorProfile& working);

/* The working space of 1, 3 or 4 components; raises badColorSpace for any other number. */
Resource<ColorSpace> workingColorSpace(int components);

struct JPXColorSetup {
  Resource<ColorSpace> space;
  ImageDataConverterRef converter;
};

/* The color space of an image whose dictionary names none. Sets the format of the stream. */
JPXColorSetup SetupJPXColorSpace(JPXDecodeStream& image);
/* Whether the image has the channels of `space`, and besides them at most an opacity. */
bool jpxSuitsColorSpace(JPXDecodeStream& image, const ColorSpace& space);
/* For an image whose dictionary names `space`: sets the format of the stream to samples of that space, and
 * returns the converter that they need, or null. Raises badColorSpace when the image has too few channels. */
ImageDataConverterRef fitJPXToColorSpace(JPXDecodeStream& image, const ColorSpace& space);

}  // namespace tovk
