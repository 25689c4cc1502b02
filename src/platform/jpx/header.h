/* What a JP2 file says about its image, around the code stream: colors, palette, channels, resolution. */
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tovk::jpx {

/* The first four bytes of a code stream: the markers SOC and SIZ. */
inline constexpr uint32_t codeStreamStart = 0xFF4FFF51;

/* Bytes that can be read in any order. */
class Source {
 public:
  virtual ~Source() = default;
  /* Returns the number of bytes read; 0 at the end. An error raised here reaches the caller of the
   * decoder. */
  virtual size_t read(int64_t position, void* buffer, size_t count) = 0;
};

class MemorySource : public Source {
 public:
  explicit MemorySource(std::vector<uint8_t> data) : data_(std::move(data)) {}
  size_t read(int64_t position, void* buffer, size_t count) override;

 private:
  const std::vector<uint8_t> data_;
};

/* The values of both enums are those of the JP2 file format. */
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
  uint32_t space = 0;       /* an EnumeratedSpace, for the enumerated method */
  std::vector<uint8_t> icc; /* the profile, for the two ICC methods */
  /* For the Lab and Jab spaces: range and offset of each component, then the illuminant as a
   * four-character code or, with "CT" in the high half, a color temperature. */
  std::optional<std::array<uint32_t, 7>> lab;
};

/* The codes of the named illuminants D50, D65, D75, SA, SC, F2, F7 and F11: each is its name in ASCII.
 * Encoding parameters select one by its position in this list. */
inline constexpr uint32_t illuminants[] = {0x00443530, 0x00443635, 0x00443735, 0x00005341,
                                           0x00005343, 0x00004632, 0x00004637, 0x00463131};
/* "CT" in the high half of an illuminant code: the low half is then a color temperature. */
inline constexpr uint32_t temperatureMark = 0x43540000;

struct Palette {
  int entries = 0;
  std::vector<int> depths;                    /* bits per value of each column */
  std::vector<std::vector<uint16_t>> columns; /* values of more than 16 bits keep their high 16 */
};

struct Channel {
  enum Type { color = 0, opacity = 1, premultipliedOpacity = 2, unspecified = 65535 };
  int number = 0; /* the component or palette column that holds the channel */
  Type type = color;
  int association = 0; /* 0: applies to the whole image; else the number of a color, from 1 */
};

struct Header {
  std::vector<ColorSpec> colors; /* in the order of the file; none in a bare code stream */
  std::optional<Palette> palette;
  std::vector<Channel> channels;                   /* empty: each component is a color */
  std::optional<std::array<double, 2>> resolution; /* pixels per meter, horizontal and vertical */
  int64_t codeStream = 0;                          /* position in the source where the code stream begins */

  /* Of the color specifications that suit, the one with the highest precedence, the first among equals; null
   * when there is none. */
  const ColorSpec* bestColor(const std::function<bool(const ColorSpec&)>& suits = [](const ColorSpec&) {
    return true;
  }) const;
};

/* Raises when there is no code stream. `length` is the length of the file; 0 means all of `source`. */
Header readHeader(Source& source, int64_t length = 0);

/* Prepares the color specifications of a new file, so that every reader finds one that it can use.
 *
 * A baseline reader takes only "restricted" ICC profiles, those without tables. A profile that qualifies is
 * marked so; any other gray or RGB profile gets a restricted substitute in front of it. An enumerated space
 * is added as a last resort. Precedences are set so that later entries win.
 *
 * `channels` is the number of channels of the image, or of its palette. Raises badParameter for a profile
 * that cannot be read. */
void completeColors(std::vector<ColorSpec>& colors, int channels);

/* Returns the bytes of a JP2 file that precede the code stream. Nothing may follow the code stream. */
std::vector<uint8_t> writeHeader(const Header& header, int width, int height, const std::vector<int>& depths);

}  // namespace tovk::jpx
