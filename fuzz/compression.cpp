/* Flate and LZW with predictors, whose parameters stand before the data. */
#include "decode.h"
#include "filters/filters.h"

// Byte 0 chooses the filter, bytes 1 to 5 the predictor, and the data starts at byte 6.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 6) return 0;
  // Bytes 2 and 3 are little-endian: 16 and 1 give 272. The last value is a power of two from 1 to
  // 16: byte 8 gives 1 << 3, which is 8.
  tovk::PredictorParams params{data[1] % 17, data[2] | data[3] << 8, data[4] % 64, 1 << data[5] % 5};
  decodeAll(data + 6, size - 6, [&](tovk::IOStm source) {
    switch (data[0] % 4) {
      case 0: return tovk::FlateDecodeFilterNew(std::move(source), params);
      case 1: return tovk::LZWDecodeFilterNew(std::move(source), {params, true});
      case 2: return tovk::LZWDecodeFilterNew(std::move(source), {params, false});
      default: return tovk::PredictorNew(std::move(source), params);
    }
  });
  return 0;
}
