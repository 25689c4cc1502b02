/*
 * Stores a picture as a PNG file with a single block of data and reads such a file back. The
 * writer replaces each byte by its difference from a guess made from its neighbours, packs the
 * rows with zlib and wraps them in chunks. The reader relies on this exact order of chunks and
 * takes its values from fixed places. Both sides must guess alike, so they share paeth and treat
 * neighbours outside the picture as 0.
 */
#include "png.h"

#include <zlib.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>

namespace {

// The array has a ninth byte, the closing zero, so its users name the length 8.
constexpr char signature[] = "\x89PNG\r\n\x1a\n";

// The highest byte comes first: 258 becomes 0, 0, 1, 2.
std::string number(uint32_t v) {
  return {static_cast<char>(v >> 24), static_cast<char>(v >> 16), static_cast<char>(v >> 8),
          static_cast<char>(v)};
}
uint32_t numberAt(const std::string& data, size_t at) {
  uint32_t v = 0;
  // Without the cast a byte above 127 could be a negative char and set all the higher bits.
  for (size_t i = 0; i < 4; ++i) v = v << 8 | static_cast<uint8_t>(data[at + i]);
  return v;
}

// The length counts the data alone, but the checksum covers the type as well. An empty chunk thus
// takes 12 bytes.
std::string chunk(const std::string& type, const std::string& data) {
  const std::string body = type + data;
  const uLong sum = crc32(0, reinterpret_cast<const Bytef*>(body.data()), static_cast<uInt>(body.size()));
  return number(static_cast<uint32_t>(data.size())) + body + number(static_cast<uint32_t>(sum));
}

/* The neighbour that the sum of left and above, less what lies between, comes nearest to. */
int paeth(int left, int above, int corner) {
  // For left 10, above 20 and corner 12, p is 18 and the distances are 8, 2 and 6, so above wins.
  // Ties go to left, then above.
  const int p = left + above - corner, a = std::abs(p - left), b = std::abs(p - above),
            c = std::abs(p - corner);
  return a <= b && a <= c ? left : b <= c ? above : corner;
}

}  // namespace

bool writePng(const std::string& path, const Picture& p) {
  const int row = p.width * p.components;
  std::string raw;
  for (int y = 0; y < p.height; ++y) {
    // Each row starts with the number of its filter; 4 is Paeth.
    raw += '\4';
    for (int i = 0; i < row; ++i) {
      const uint8_t* at = &p.pixels[static_cast<size_t>(y) * row + i];
      const int left = i < p.components ? 0 : at[-p.components], above = y ? at[-row] : 0;
      const int corner = y && i >= p.components ? at[-row - p.components] : 0;
      // The difference wraps at 256: 5 less a guess of 250 is stored as 11, and 11 + 250 wraps
      // back to 5.
      raw += static_cast<char>(*at - paeth(left, above, corner));
    }
  }
  // This is room for the worst case; compress2 then sets size to the length it really used.
  uLongf size = compressBound(static_cast<uLong>(raw.size()));
  std::string packed(size, '\0');
  compress2(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(raw.data()),
            static_cast<uLong>(raw.size()), 9);
  packed.resize(size);
  std::ofstream file(path, std::ios::binary);
  file << std::string(signature, 8)
       << chunk("IHDR", number(p.width) + number(p.height) + '\x08' + (p.components == 3 ? '\2' : '\0') +
                            std::string(3, '\0'))
       << chunk("IDAT", packed) << chunk("IEND", "");
  return static_cast<bool>(file);
}

std::optional<Picture> readPng(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string data{std::istreambuf_iterator<char>(file), {}};
  // The smallest file has 8 bytes of signature, 25 of IHDR and 12 each for an empty IDAT and IEND,
  // together 57. A file that cannot be opened reads as empty and ends here too.
  if (data.size() < 57 || data.compare(0, 8, signature, 8) != 0) return std::nullopt;
  Picture p;
  p.width = static_cast<int>(numberAt(data, 16));
  p.height = static_cast<int>(numberAt(data, 20));
  p.components = data[25] == 2 ? 3 : 1;
  const int row = p.width * p.components;
  std::string raw(static_cast<size_t>(p.height) * (row + 1), '\0');
  uLongf size = static_cast<uLongf>(raw.size());
  // The signature and IHDR take 33 bytes, so the length of IDAT stands at 33 and its data begins
  // at 41.
  if (uncompress(reinterpret_cast<Bytef*>(raw.data()), &size, reinterpret_cast<const Bytef*>(&data[41]),
                 numberAt(data, 33)) != Z_OK)
    return std::nullopt;
  p.pixels.resize(static_cast<size_t>(p.height) * row);
  for (int y = 0; y < p.height; ++y)
    for (int i = 0; i < row; ++i) {
      // Going from the top left, the neighbours in pixels are already restored when they are
      // needed.
      uint8_t* at = &p.pixels[static_cast<size_t>(y) * row + i];
      const int left = i < p.components ? 0 : at[-p.components], above = y ? at[-row] : 0;
      const int corner = y && i >= p.components ? at[-row - p.components] : 0;
      *at =
          static_cast<uint8_t>(raw[static_cast<size_t>(y) * (row + 1) + 1 + i] + paeth(left, above, corner));
    }
  return p;
}
