/* Fax data behind two bytes: the first chooses the format, the second the width. */
#include "decode.h"
#include "filters/image_filters.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  tovk::CCITTFaxParams format;
  format.k = data[0] % 3 - 1;
  format.endOfLine = data[0] & 4;
  format.byteAlign = data[0] & 8;
  format.endOfBlock = data[0] & 16;
  format.uncompressed = data[0] & 32;
  format.damagedRowsAllowed = data[0] & 64 ? 10 : 0;
  format.rows = data[0] & 128 ? 100 : 0;
  format.columns = data[1] + 1u;
  decodeAll(data + 2, size - 2,
            [&](tovk::IOStm source) { return tovk::CCITTFaxDecodeFilterNew(std::move(source), format); });
  return 0;
}
