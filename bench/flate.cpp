/* Flate streams against plain zlib calls over whole blocks of memory. */
#include <zlib.h>

#include <string>

#include "filters/filters.h"
#include "measure.h"
#include "support/streams/kinds.h"

using namespace tovk;

// Packs about 20 MB of made-up object text and unpacks it, with zlib's one-call functions and
// through our filter streams, and prints both speeds. Decoding is timed with one read for
// everything, then with reads of 4,096 and of 100 bytes. The exit code tells whether the last
// decoder gave the text back whole.
int main() {
  StartedLibrary library;
  std::string text;
  // The product scatters the first number (0, 7919, 15838), so neighboring lines are alike but not
  // equal.
  for (uint32_t i = 0; text.size() < 20'000'000; ++i) {
    text += std::to_string(i * 7919 % 100003) + " 0 obj << /Type /Page /Parent " + std::to_string(i / 10) +
            " 0 R >> endobj\n";
  }
  double megabytes = static_cast<double>(text.size()) / 1e6;
  auto* data = reinterpret_cast<const uint8_t*>(text.data());

  std::string packed(compressBound(text.size()), 0);
  uLongf packedSize = 0;
  double theirs = secondsFor(
      [&] {
        // compress2 reads the room in the buffer from this variable and writes the packed size
        // into it, so each run must set it again.
        packedSize = packed.size();
        compress2(reinterpret_cast<Bytef*>(packed.data()), &packedSize, data, text.size(), 6);
      },
      3);
  double ours = secondsFor(
      [&] {
        IOStm encoder = FlateEncodeFilterNew(BXMemWriteStmNew(packed.data(), packed.size()), true);
        encoder->Write(data, text.size());
        encoder->Finish();
      },
      3);
  compare("compress", megabytes, "MB", ours, "zlib", theirs);

  std::string unpacked(text.size(), 0);
  theirs = secondsFor([&] {
    uLongf size = unpacked.size();
    uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size, reinterpret_cast<Bytef*>(packed.data()),
               packedSize);
  });
  for (size_t piece : {text.size(), size_t{4096}, size_t{100}}) {
    ours = secondsFor([&] {
      IOStm decoder = FlateDecodeFilterNew(BXMemReadStmNew(packed.data(), packedSize));
      for (size_t at = 0; at < text.size(); at += piece)
        decoder->Read(unpacked.data() + at, std::min(piece, text.size() - at));
    });
    compare(("decompress, " + std::to_string(piece) + " at a time").c_str(), megabytes, "MB", ours, "zlib",
            theirs);
  }
  return unpacked == text ? 0 : 1;
}
