/* CFF fonts, read and written again: with all glyphs, and merged with themselves. */
#include "decode.h"
#include "fonts/cff/merge.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace tovk;
  startLibrary();
  ignoreErrors([&] {
    const auto font = CffReadStartFont({data, size});
    CFFMergeFonts(*font, *font);
    CffSubset(*font, {1, 2, 3}, true);
  });
  return 0;
}
