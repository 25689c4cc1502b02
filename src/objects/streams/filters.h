/* The filters that the dictionary of a stream names, and the chains that they make.
 *
 * The filters of the PDF standard stand in a table (filter_openers.cpp); others are registered on a thread.
 * Each has an opener for either direction, which reads the filter's parameters and puts its stream over
 * another. */
#pragma once

#include "objects/value.h"
#include "support/streams/stream.h"

namespace tovk {

/* A decoder reads from `stream`; an encoder writes to it, and finishes it too. `params` is the filter's own
 * dictionary or null. `length` is that of the data in `stream`, or 0 when it is not known. */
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
 * encoding chain before releasing it. */
IOStm KelOpenFilterChain(KelDoc doc, KelObj filter, KelObj params, bool decode, IOStm stream,
                         uint64_t length);

/* The chain that a stream or its dictionary names. Without `params` a decoder takes those of the dictionary.
 * Inline images may abbreviate the keys. */
IOStm KelStreamOpenDecodeFilters(KelObj streamOrDict, KelObj params, bool decode, IOStm stream,
                                 bool abbreviated);
/* The chain for the external file that the dictionary names. */
IOStm KelStreamOpenExternalFilters(KelDoc doc, KelObj dict, IOStm stream);

/* The decoded data of a page's contents: a stream, or an array of streams with a space between each two.
 * With `skipped`, a stream of an array that cannot be decoded is left out, and its error is stored there. */
IOStm KelContentsOpenStm(KelObj contents, BXErrorCode* skipped = nullptr);

/* The standard filter of a full or abbreviated name, or null. */
const KelFilterRec* KelStandardFilter(BXAtom name);

}  // namespace tovk
