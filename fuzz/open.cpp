/* Files as they come: by their cross-reference data, or repaired. */
#include "open_file.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  readDocument(data, size, [](KelDoc doc) { tovk::KelDocOpen(doc, nullptr, true, 0); });
  return 0;
}
