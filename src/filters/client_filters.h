/* Filters that plug-ins open over their own streams. Plug-ins call them through a function table, hence
 * the C linkage. With `close`, closing the filter closes the underlying stream too.
 *
 * They return null when a filter cannot be made, and the stream then stays the client's. The one error that
 * they raise is err::bytesNotReady, after which the client can try again. Records begin with their size; a
 * size of 0, or one larger than the record type, is refused. */
#pragma once

#include "tovk/filter_records.h"

namespace tovk {

extern "C" {

BXStm ASCII85DecodeStmOpenDefault(BXStm source, uint16_t close);
BXStm FlateDecodeStmOpenDefault(BXStm source, uint16_t close);
BXStm FlateEncodeStmOpenDefault(BXStm target, uint16_t close);
BXStm LZWEncodeStmOpenDefault(BXStm target, uint16_t close);

BXStm DCTDecodeStmOpen(BXStm source, uint16_t close, const DCTDecodeRec* params, DCTDecodeInfoRec* info);
BXStm DCTEncodeStmOpen(BXStm target, uint16_t close, const DCTEncodeRec* params);

/* Converts a JPEG image to a baseline one, for printers that accept no other. The source stays open.
 * Raises when the source holds no valid image. */
BXStm DCTTranscodeThroughTempFile(BXStm source);

BXStm JPXDecodeStmOpen(BXStm source, uint16_t close, const JPXDecodeRec* params, JPXDecodeInfoRec* info);
BXStm JPXEncodeStmOpen(BXStm target, uint16_t close, const JPXEncodeRec* params);

}  // extern "C"

}  // namespace tovk
