/* The general-purpose stream filters of PDF. A decoder is a stream to read, over a source of encoded data.
 * An encoder is a stream to write, over a target; with `finishTarget`, finishing the encoder finishes the
 * target too. The image filters are in image_filters.h. */
#pragma once

#include "support/streams/stream.h"

namespace tovk {

/* With `endMark`, the two ASCII encoders end their data with ">" or "~>". */
IOStm ASCIIHexDecodeFilterNew(IOStm source);
IOStm ASCIIHexEncodeFilterNew(IOStm target, bool finishTarget, bool endMark = true);

IOStm ASCII85DecodeFilterNew(IOStm source);
IOStm ASCII85EncodeFilterNew(IOStm target, bool finishTarget, bool endMark = true);

IOStm RunLengthDecodeFilterNew(IOStm source);
/* If `rowLength` (in bytes) is not 0, no run crosses the end of a row. */
IOStm RunLengthEncodeFilterNew(IOStm target, bool finishTarget, uint32_t rowLength = 0);

/* The predictor of image samples: 1 none, 2 TIFF, 10 to 15 PNG. */
struct PredictorParams {
  int32_t predictor = 1;
  int32_t columns = 1;
  int32_t colors = 1;
  int32_t bitsPerComponent = 8;

  /* Raises `code` unless the values are valid. */
  void check(BXErrorCode code = err::badParameter) const;
};

/* Returns a filter that applies the predictor to what is written to `stream`, or undoes it in what is read
 * from `stream`. Finishing the filter finishes `stream`. Without a predictor, returns `stream` itself. */
IOStm PredictorNew(IOStm stream, const PredictorParams& params);

struct FlateParams {
  PredictorParams predictor = {};
  int32_t effort = 6; /* zlib's compression level, -1 to 9 */
};
IOStm FlateDecodeFilterNew(IOStm source, const PredictorParams& predictor = {});
IOStm FlateEncodeFilterNew(IOStm target, bool finishTarget, const FlateParams& params = {});

struct LZWParams {
  PredictorParams predictor = {};
  bool earlyChange = true; /* the code length increases one code early */
};
IOStm LZWDecodeFilterNew(IOStm source, const LZWParams& params = {});
IOStm LZWEncodeFilterNew(IOStm target, bool finishTarget, const LZWParams& params = {});

}  // namespace tovk
