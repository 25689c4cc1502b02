/* Inline images: BI, a dictionary with abbreviated keys, ID, the data, EI.
 *
 * Nothing says how long the data is, so whoever reads a content stream has to decode each image to get past
 * it. Behind BI:
 *
 *     KelObj dict = KelReadInlineImageDict(doc, content);
 *     InlineImageData image = readInlineImage(content, dict, resources, InlineSamples::keep);
 *
 * A damaged image costs only itself: the content is left behind its EI, as well as that can be told. A
 * content stream that can seek, such as one over memory, is also put right when the data was too short. */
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
  uint64_t start = 0;         /* where the data begins in the content */
  uint64_t encodedLength = 0; /* bytes that it takes there */
  /* 0, imageDataShort or expectedEI. The samples are usable all the same. */
  BXErrorCode fault = 0;
};

/* Reads from behind ID to behind EI. Raises what `inlineImageGeometry` raises, and unknownImageFilter. */
InlineImageData readInlineImage(const IOStm& content, KelObj dict, KelObj resources, InlineSamples samples);
/* The same for a caller that knows the geometry. */
InlineImageData readInlineImage(const IOStm& content, KelObj dict, const ImageGeometry& geometry,
                                InlineSamples samples);

/* For an image whose dictionary could not be read: reads on to behind the next likely EI. */
void skipToEndOfInlineImage(BXStmRec& content);

/* Reads from behind BI to behind EI and keeps nothing. Returns whether the image was sound. */
bool skipInlineImage(KelDoc doc, const IOStm& content, KelObj resources);

}  // namespace tovk
