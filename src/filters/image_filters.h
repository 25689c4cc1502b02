/* The stream filters that hold images, over the codecs of codecs/. A decoder delivers the samples of one row
 * after the other, each from a new byte on; an encoder takes them so. */
#pragma once

#include "filters/codecs/ccitt.h"
#include "support/streams/stream.h"

namespace tovk {

IOStm CCITTFaxDecodeFilterNew(IOStm source, const CCITTFormat& format);
/* An unfinished last row is left out, and Finish raises. */
IOStm CCITTFaxEncodeFilterNew(IOStm target, bool finishTarget, const CCITTFormat& format);

/* Reads `length` bytes (`toTheEnd`: all), and before that all of `globals`, the segments that several images
 * share, if there are any. Delivers black as 0. */
IOStm JBIG2DecodeFilterNew(IOStm source, uint64_t length, IOStm globals);

struct JBIG2EncodeParams {
  uint32_t width = 0;
  uint32_t height = 0;
  bool blackIs1 = false;
  bool completeFile = false; /* not for PDF, which leaves out what surrounds the page */
};
/* What is written beyond the image is dropped. */
IOStm JBIG2EncodeFilterNew(IOStm target, bool finishTarget, const JBIG2EncodeParams& params);

}  // namespace tovk
