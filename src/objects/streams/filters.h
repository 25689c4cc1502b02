/* Stream filters by name, and chains of them.
 *
 * The filters of the PDF standard are in a table (filter_openers.cpp); others are registered per thread.
 * Each filter has two openers: functions that read the filter's parameters and create its decoder or its
 * encoder. */
#pragma once

#include "objects/value.h"
#include "support/streams/stream.h"

namespace tovk {

/* Creates a decoder that reads from `stream`, or an encoder that writes to `stream`. Finishing the encoder
 * also finishes `stream`. `params` is the filter's own dictionary or null. `length` is the number of bytes
 * in `stream`, or 0 when unknown. */
using KelFilterOpener = IOStm (*)(KelDoc doc, IOStm stream, KelObj params, uint64_t length);

struct KelFilterRec {
  BXAtom name;
  KelFilterOpener decode; /* null when the filter cannot decode; likewise `encode` */
  KelFilterOpener encode;
};

void KelFilterRegister(const KelFilterRec& filter);
bool KelFilterUnregister(BXAtom name);
const KelFilterRec* KelFilterLookup(BXAtom name);
/* Raises when there is no such filter, or none in this direction. */
KelFilterOpener KelFilterGetOpener(const KelFilterRec* filter, bool decode);

/* `filter` is a name or an array of names, in decoding order; anything else means no filter. Finish an
 * encoding chain before releasing it. `encodedDict` is the dictionary of the stream that is encoded, if it
 * has one. */
IOStm KelOpenFilterChain(KelDoc doc, KelObj filter, KelObj params, bool decode, IOStm stream, uint64_t length,
                         KelObj encodedDict = kelNullObj);

/* Opens the chain of filters that a stream or its dictionary names. If `params` is null, the dictionary's
 * DecodeParms are used, for encoding too: data encoded without them could not be read. `abbreviated` also
 * accepts the key F for Filter, as in inline images. */
IOStm KelStreamOpenDecodeFilters(KelObj streamOrDict, KelObj params, bool decode, IOStm stream,
                                 bool abbreviated);
/* Opens the decoders for a stream's external file, which FFilter and FDecodeParms in `dict` describe. */
IOStm KelStreamOpenExternalFilters(KelDoc doc, KelObj dict, IOStm stream);

/* Opens the decoded data of a page's Contents: a stream, or an array of streams, which are joined with
 * spaces. If `skipped` is given, a stream of the array that cannot be decoded is left out, and the error
 * is stored in `*skipped`. */
IOStm KelContentsOpenStm(KelObj contents, BXErrorCode* skipped = nullptr);
/* For contents that were found broken: whether there is more of them than could be decoded, as opposed to
 * data that simply stop or have a wrong checksum. */
bool KelContentsHideRest(KelObj contents);

/* The standard filter of a full or abbreviated name, or null. */
const KelFilterRec* KelStandardFilter(BXAtom name);
/* Returns the bits per component that an image filter always delivers, whatever the image's dictionary says;
 * 0 for a filter that leaves it to the dictionary. */
int32_t sampleBitsOf(BXAtom filter);

}  // namespace tovk
