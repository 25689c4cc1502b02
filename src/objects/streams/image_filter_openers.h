/* Functions that create the decoders and encoders of the image filters; see KelFilterOpener in filters.h. */
#pragma once

#include "objects/streams/filters.h"

namespace tovk {

IOStm CCITTFaxDecodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm CCITTFaxEncodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm DCTDecodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm DCTEncodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm JBIG2DecodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm JBIG2EncodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm JPXDecodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm JPXEncodeFilterOpen(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
/* Like JPXEncodeFilterOpen, for the data of an image. Its dictionary, which may be null, tells what `params`
 * need not: the depth of the samples, and whether they are palette indexes. */
IOStm JPXEncodeImageOpen(KelObj image, IOStm stream, KelObj params);

}  // namespace tovk
