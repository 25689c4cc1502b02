/* The text of a CMap, read as a CMap file and as an embedded CMap, and a look-up of its own bytes. */
#include "decode.h"
#include "fonts/cmaps/parser.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace tovk;
  startLibrary();
  for (bool embedded : {false, true})
    ignoreErrors([&] {
      const IOStm stream = BXMemReadStmNew(data, size);
      const auto cmap = embedded ? CMapParseEmbedded(*stream, nullptr) : CMapParse(*stream);
      std::string_view text(reinterpret_cast<const char*>(data), size);
      for (CMapCode code; CMapDecodeNext(*cmap, text, code);) {
      }
    });
  return 0;
}
