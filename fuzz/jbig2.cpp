/* JBIG2 segments, with fewer pixels allowed than usual, so that each run is short. */
#include "decode.h"
#include "filters/codecs/jbig2/decoder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  tovk::ignoreErrors([&] { tovk::JBIG2DecodeToBitmap({}, {data, size}, tovk::JBIG2Budget(1 << 22)); });
  return 0;
}
