/* JPEG 2000 pictures: the header, and the first tiles at the smallest and the largest size. */
#include "decode.h"
#include "platform/jpx/decoder.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  ignoreErrors([&] {
    jpx::Decoder decoder(std::make_unique<jpx::MemorySource>(std::vector<uint8_t>(data, data + size)));
    const jpx::Box box = decoder.GetImageResolutionBoundingBox(decoder.GetMaxRes());
    if (int64_t{box.width()} * box.height() > 1 << 20) return;
    for (int level : {1, decoder.GetMaxRes()})
      for (int column = 0; column < std::min(decoder.tilesWide(), 3); ++column)
        decoder.DecodeTile(column, 0, level, 8, decoder.colorComponents());
  });
  return 0;
}
