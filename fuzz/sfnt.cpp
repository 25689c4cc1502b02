/* TrueType fonts, merged with themselves, renamed and cut down. */
#include "decode.h"
#include "fonts/sfnt/truetype.h"

// Hands the input to three font operations in turn; each parses the bytes afresh, in an
// ignoreErrors call of its own, instead of reusing an earlier result.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace tovk;
  startLibrary();
  const ByteSpan font(data, size);
  ignoreErrors([&] { TTFMergeFonts(SfntReadStartFont(font), SfntReadStartFont(font), "Name"); });
  ignoreErrors([&] { TrueTypeRename(SfntReadStartFont(font), "New-Name"); });
  ignoreErrors([&] { TrueTypeSubset(SfntReadStartFont(font), {1, 2}); });
  return 0;
}
