/* Inline images: BI, a dictionary with abbreviated keys, ID, the data, EI.
 *
 * Nothing gives the length of the data, so a reader of a content stream has to decode each image to get
 * past it. After BI, call KelReadInlineImageDict and then readInlineImage.
 *
 * A damaged image does not affect the rest: the content is left positioned after its EI, as far as that
 * can be found. A seekable content stream, such as one over memory, also recovers from data that is too
 * short. */
#pragma once

#include "objects/images/geometry.h"
#include "objects/value.h"
#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

/* The entry under the abbreviation of `key` (a full name, such as Width), else under `key` itself. */
KelObj inlineImageEntry(KelObj dict, BXAtom key);
bool isInlineImageMask(KelObj dict);

/* DeviceGray, DeviceRGB or DeviceCMYK for these names and for G, RGB and CMYK; else BXAtomNull. */
BXAtom inlineDeviceSpace(KelObj name);

/* The geometry that the dictionary describes. The name of a color space is looked up in `resources`. Raises
 * badImage, numberTooSmall, deepImageMask, badColorSpace, or a type error. */
ImageGeometry inlineImageGeometry(KelObj dict, KelObj resources);

enum class InlineSamples { keep, drop };

struct InlineImageData {
  ImageGeometry geometry;
  Vector<uint8_t> samples;    /* decoded; fewer than the geometry asks for when the data is short */
  uint64_t start = 0;         /* offset of the data in the content stream */
  uint64_t encodedLength = 0; /* bytes that the data takes up in the content stream */
  /* 0, or a flaw that leaves the samples usable: imageDataShort or expectedEI. */
  BXErrorCode fault = 0;
};

/* Reads from after ID through EI. Raises what `inlineImageGeometry` raises, and unknownImageFilter. */
InlineImageData readInlineImage(const IOStm& content, KelObj dict, KelObj resources, InlineSamples samples);
/* Like the function above, but with the geometry given by the caller. */
InlineImageData readInlineImage(const IOStm& content, KelObj dict, const ImageGeometry& geometry,
                                InlineSamples samples);

/* For an image whose dictionary could not be read: skips past the next likely EI. */
void skipToEndOfInlineImage(BXStmRec& content);

/* Skips from after BI through EI. Returns whether the image was well-formed. */
bool skipInlineImage(KelDoc doc, const IOStm& content, KelObj resources);

}  // namespace tovk
