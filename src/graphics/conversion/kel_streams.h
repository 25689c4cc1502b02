/* Creates stream objects from bytes, reads their decoded data, and represents their filters as a list. */
#pragma once

#include <span>

#include "objects/value.h"
#include "platform/tav/shared_buffer.h"
#include "support/streams/stream.h"

namespace tovk {

struct FilterSpec {
  KelObj name;
  KelObj parms = {}; /* the null object for none */
};

/* The filters of a stream, in their order. Raises err::tooComplex for more than a stream may have. */
class FilterList {
 public:
  static FilterList FromAtoms(KelDoc doc, std::span<const BXAtom> names);
  /* Makes the list from a stream's Filter and DecodeParms values, which are single values or arrays. */
  static FilterList FromKelValues(KelObj filter, KelObj parms);

  void Append(FilterSpec spec);
  const Vector<FilterSpec>& specs() const { return specs_; }

  /* New direct values for a stream dictionary in `doc`; the null object where the entry is not needed. */
  KelObj FilterValue(KelDoc doc) const;
  KelObj DecodeParmsValue(KelDoc doc) const;

 private:
  Vector<FilterSpec> specs_;
};

/* The filters of a stream. Nothing in the library calls it: it reads them with the stream's data. */
FilterList GetFilterList(KelObj stream);

/* Returns a new stream object with a copy of the bytes. With `encode` they are encoded by the filters;
 * otherwise they are taken to be encoded already. */
KelObj QELBytesToKelStream(KelDoc doc, std::span<const uint8_t> bytes, const FilterList& filters = {},
                           bool encode = false);

IOStm OpenDecodedData(KelObj stream);
/* Returns at most the first `limit` decoded bytes. Memory is allocated as data arrives, so a large `limit`
 * costs nothing. */
Vector<uint8_t> ReadDecodedData(KelObj stream, uint64_t limit);

/* Copies `bytes` into a buffer for the graphics layer, zero-padded to `size` if that is larger. Raises
 * when out of memory. */
CTAVSharedBuff sharedCopy(std::span<const uint8_t> bytes, size_t size = 0);
/* Returns at most the first `limit` decoded bytes of a stream, in a buffer for the graphics layer. */
inline CTAVSharedBuff KelStreamToTAVDataStore(KelObj stream, uint64_t limit) {
  return sharedCopy(ReadDecodedData(stream, limit));
}

}  // namespace tovk
