/* Functions that create the decoders and encoders of the image filters; see KelFilterOpener in filters.h. */
#pragma once

#include "objects/streams/filters.h"

namespace tovk {

IOStm openFaxDecoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openFaxEncoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openDCTDecoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openDCTEncoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openJBIG2Decoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openJBIG2Encoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openJPXDecoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);
IOStm openJPXEncoder(KelDoc doc, IOStm stream, KelObj params, uint64_t length);

}  // namespace tovk
