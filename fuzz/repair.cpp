/* Files whose cross-reference data is not even looked at. */
#include "open_file.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  readDocument(data, size, tovk::KelDocRepair);
  return 0;
}
