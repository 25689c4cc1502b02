/* ASCIIHex, ASCII85 and RunLength; the first byte chooses. */
#include "decode.h"
#include "filters/filters.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  constexpr tovk::IOStm (*filters[])(tovk::IOStm) = {
      tovk::ASCIIHexDecodeFilterNew, tovk::ASCII85DecodeFilterNew, tovk::RunLengthDecodeFilterNew};
  decodeAll(data + 1, size - 1, filters[data[0] % 3]);
  return 0;
}
