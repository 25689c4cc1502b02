/* The text of a CMap, and a look-up of its own bytes. */
#include "decode.h"
#include "fonts/cmaps/parser.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace tovk;
  startLibrary();
  ignoreErrors([&] {
    const auto cmap = CMapParse(*BXMemReadStmNew(data, size));
    std::string_view text(reinterpret_cast<const char*>(data), size);
    for (CMapCode code; CMapDecodeNext(*cmap, text, code);) {
    }
  });
  return 0;
}
