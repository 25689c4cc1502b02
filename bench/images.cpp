/* Image codecs on a picture made here: how many million pixels a second they write and read. */
#include <cmath>
#include <functional>
#include <vector>

#include "filters/image_filters.h"
#include "measure.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// Makes a color picture and a black and white one, and has report() time JPEG on the first, Fax
// and JBIG2 on the second. Each codec comes as two functions that wrap a stream in a filter, so
// the same timing code serves them all. The reading runs decode the bytes that the last writing
// run left behind.
constexpr uint32_t width = 2400, height = 1800;

void report(const char* name, const std::vector<uint8_t>& pixels, const std::function<IOStm(IOStm)>& encoder,
            const std::function<IOStm(IOStm)>& decoder) {
  constexpr double millions = width * height / 1e6;
  Vector<uint8_t> coded;
  double writing = secondsFor(
      [&] {
        // Emptied for each run, so that the size printed at the end is that of a single one.
        coded.clear();
        IOStm stream = encoder(BXVectorWriteStmNew(coded));
        stream->Write(pixels.data(), pixels.size());
        stream->Finish();
      },
      3);
  std::vector<uint8_t> back(pixels.size());
  double reading = secondsFor(
      [&] { decoder(BXMemReadStmNew(coded.data(), coded.size()))->Read(back.data(), back.size()); }, 5);
  std::printf("%-12s %8zu KB   write %6.1f   read %6.1f   million pixels/s\n", name, coded.size() / 1000,
              millions / writing, millions / reading);
}

}  // namespace

int main() {
  StartedLibrary library;
  // Color takes 3 bytes a pixel and ink one bit. The ink rows are 300 bytes without padding, which
  // works because the width is a multiple of 8.
  std::vector<uint8_t> color(size_t{width} * height * 3), ink(size_t{width} / 8 * height);
  uint32_t noise = 1;
  for (uint32_t y = 0; y < height; ++y)
    for (uint32_t x = 0; x < width; ++x) {
      noise = noise * 1664525 + 1013904223;
      const double wave = std::sin(x * 0.02) * std::cos(y * 0.03) + std::sin((x + y) * 0.2) * 0.2;
      uint8_t* pixel = &color[(size_t{y} * width + x) * 3];
      // The values fit a byte without clamping: wave stays within 1.2 either way and the noise
      // adds 0 to 7, so they lie between 44 and 219.
      for (int i = 0; i < 3; ++i)
        pixel[i] = static_cast<uint8_t>(128 + 70 * wave * (1 - 0.3 * i) + (noise >> 29));
      const bool letter = (x % 24 < 14) && (y % 40 < 24) && ((x * x + y * 7) / 61 % 3 == 0);
      // Sets the bits outside the letters, with the leftmost pixel in the highest bit. Pixel 10 of
      // a row is in its byte 1, under the mask 0x20.
      if (!letter) ink[(size_t{y} * width + x) / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
    }

  DCTParams jpeg;
  jpeg.width = width;
  jpeg.height = height;
  jpeg.components = 3;
  jpeg.h[0] = jpeg.v[0] = 2;
  report(
      "JPEG", color, [&](IOStm target) { return DCTEncodeFilterNew(std::move(target), true, jpeg); },
      [](IOStm source) { return DCTDecodeFilterNew(std::move(source)); });
  CCITTFaxParams fax;
  // A negative k selects purely two-dimensional coding, Group 4. The decoder needs the same
  // parameters, while those for JPEG and JBIG2 get the stream alone.
  fax.k = -1;
  fax.columns = width;
  report(
      "Fax", ink, [&](IOStm target) { return CCITTFaxEncodeFilterNew(std::move(target), true, fax); },
      [&](IOStm source) { return CCITTFaxDecodeFilterNew(std::move(source), fax); });
  JBIG2EncodeParams jbig2;
  jbig2.width = width;
  jbig2.height = height;
  report(
      "JBIG2", ink, [&](IOStm target) { return JBIG2EncodeFilterNew(std::move(target), true, jbig2); },
      [](IOStm source) { return JBIG2DecodeFilterNew(std::move(source)); });
}
