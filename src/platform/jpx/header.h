/* What a JP2 file says about its picture, around the code stream: colors, palette, channels, resolution. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tovk::jpx {

/* Bytes that can be read in any order. */
class Source {
 public:
  virtual ~Source() = default;
  /* Returns the number of bytes read; 0 at the end. What it raises reaches the caller of the decoder. */
  virtual size_t read(int64_t position, void* buffer, size_t count) = 0;
};

class MemorySource : public Source {
 public:
  explicit MemorySource(std::vector<uint8_t> data) : data_(std::move(data)) {}
  size_t read(int64_t position, void* buffer, size_t count) override;

 private:
  const std::vector<uint8_t> data_;
};

/* The numbers of the file format. */
enum class ColorMethod { enumerated = 1, restrictedIcc = 2, anyIcc = 3, vendor = 4 };
enum EnumeratedSpace {
  cmykSpace = 12,
  labSpace = 14,
  sRgbSpace = 16,
  graySpace = 17,
  sYccSpace = 18,
  jabSpace = 19,
  esRgbSpace = 20,
  rommRgbSpace = 21,
  esYccSpace = 24
};

struct ColorSpec {
  ColorMethod method = ColorMethod::enumerated;
  int precedence = 0;
  int approximation = 0;
  uint32_t space = 0;       /* enumerated */
  std::vector<uint8_t> icc; /* of the two ICC methods */
  /* Of Lab and Jab: range and offset of each component, and the illuminant as a four-character code or, with
   * "CT" in the high half, a color temperature. */
  std::optional<std::array<uint32_t, 7>> lab;
};

/* Illuminants that have a name, in the order of the numbers that parameters give them: D50, D65, D75, SA, SC,
 * F2, F7, F11. The codes are the names' characters. */
inline constexpr uint32_t illuminants[] = {0x00443530, 0x00443635, 0x00443735, 0x00005341,
                                           0x00005343, 0x00004632, 0x00004637, 0x00463131};
/* Marks a color temperature, which stands in the low half. */
inline constexpr uint32_t temperatureMark = 0x43540000;

struct Palette {
  int entries = 0;
  std::vector<int> depths;                    /* of each column */
  std::vector<std::vector<uint16_t>> columns; /* deeper values keep their high bits */
};

struct Channel {
  enum Type { color = 0, opacity = 1, premultipliedOpacity = 2, unspecified = 65535 };
  int number = 0; /* the component or palette column that holds it */
  Type type = color;
  int association = 0; /* 0 the whole picture; else the number of a color */
};

struct Header {
  std::vector<ColorSpec> colors; /* in the order of the file; none in a bare code stream */
  std::optional<Palette> palette;
  std::vector<Channel> channels;                   /* none: each component is a color */
  std::optional<std::array<double, 2>> resolution; /* pixels per meter, horizontal and vertical */
  int64_t codeStream = 0;                          /* where it begins */

  /* The one that readers should follow: of the highest precedence, the first among equals. */
  const ColorSpec* bestColor() const;
};

/* Raises when there is no code stream. `length` ends the file earlier than its source; 0 does not. */
Header readHeader(Source& source, int64_t length = 0);

/* Adds fallback color specifications for readers that support no ICC profiles, or only restricted ones. Later
 * entries take precedence over earlier ones. `channels` is the number of channels of the image, or of its
 * palette. */
void completeColors(std::vector<ColorSpec>& colors, int channels);

/* The file up to the beginning of its code stream, which must be all that follows. */
std::vector<uint8_t> writeHeader(const Header& header, int width, int height, const std::vector<int>& depths);

}  // namespace tovk::jpx
