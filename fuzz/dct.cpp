/* JPEG images, decoded and written anew. */
#include "decode.h"
#include "filters/image_filters.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  decodeAll(data, size, [](tovk::IOStm source) { return tovk::DCTDecodeFilterNew(std::move(source)); });
  // Inputs of 2000 bytes or more are only decoded. The transcoder reads the data from a fresh
  // stream, independent of the decoding above.
  if (size < 2000)
    tovk::ignoreErrors(
        [&] { tovk::DCTTranscodeStart(*tovk::BXMemReadStmNew(data, size), *tovk::BXCountStmNew()); });
  return 0;
}
