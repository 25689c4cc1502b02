/*
 * Turns the boxes at the start of a JP2 file into a Header, and a Header back into boxes. For
 * reading, readHeader walks the top-level boxes until it reaches the code stream, and passes the
 * content of "jp2h" to readBoxes, which picks a reader by box type; these readers add to one
 * shared Header. For writing, completeColors first settles the list of color specifications and
 * its order, then writeHeader nests the boxes through a Writer that appends to a single buffer.
 * The output ends with the head of the code stream box, so the code stream has to be appended
 * directly to it.
 */
#include "platform/jpx/header.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/color/engine.h"
#include "support/big_endian.h"
#include "support/byte_reader.h"
#include "support/errors.h"

namespace tovk::jpx {
namespace {

constexpr int64_t largestBox = 16 << 20; /* bytes; limits a box that is read into memory */
constexpr int mostBoxes = 10000;

using Reader = CheckedReader<zerosPastEnd>;

std::vector<uint8_t> restOf(Reader box) {
  const ByteSpan rest = box.bytes(box.left());
  return {rest.begin(), rest.end()};
}

void readColor(Reader box, Header& header) {
  ColorSpec spec;
  spec.method = static_cast<ColorMethod>(box.number(1));
  // A signed byte: 0xFF is a precedence of -1, which ranks below the usual 0.
  spec.precedence = static_cast<int8_t>(box.number(1));
  spec.approximation = static_cast<int>(box.number(1));
  if (spec.method == ColorMethod::enumerated) {
    spec.space = box.number(4);
    if (spec.space == labSpace || spec.space == jabSpace) {
      /* The defaults, if the box has no parameters: L from 0 to 100, a from -85 to 85, b from -75 to 125,
       * for 8-bit samples under D50. */
      spec.lab = {100, 0, 170, 128, 200, 96, illuminants[0]};
      const size_t values = spec.space == labSpace ? 7 : 6; /* Jab has no illuminant */
      // The parameters are taken all together or not at all. Lab needs 28 bytes and Jab 24; with
      // fewer, the values set above stay.
      if (box.left() >= 4 * values)
        for (size_t i = 0; i < values; ++i) (*spec.lab)[i] = box.number(4);
    }
  } else {
    spec.icc = restOf(box);
  }
  header.colors.push_back(std::move(spec));
}

void readPalette(Reader box, Header& header) {
  Palette palette;
  palette.entries = static_cast<int>(box.number(2));
  const int columns = static_cast<int>(box.number(1));
  require(palette.entries >= 1 && palette.entries <= 1024 && columns >= 1, err::badParameter);
  // The low seven bits hold the depth less one, so 0x07 and 0x87 both mean 8 bits. The top bit,
  // which marks signed values, is dropped.
  for (int c = 0; c < columns; ++c) palette.depths.push_back(static_cast<int>(box.number(1) & 0x7F) + 1);
  palette.columns.assign(columns, std::vector<uint16_t>(palette.entries));
  for (int i = 0; i < palette.entries; ++i)
    for (int c = 0; c < columns; ++c) {
      const int depth = palette.depths[c], bytes = (depth + 7) / 8;
      uint32_t value = box.number(std::min(bytes, 4));
      if (bytes > 4) box.number(bytes - 4);
      // Columns hold 16 bits, so deeper values lose their low bits. At depth 24, three bytes such
      // as 0x123456 are read and shifted right by 8, which leaves 0x1234.
      if (depth > 16) value >>= std::min(depth, 32) - 16;
      palette.columns[c][i] = static_cast<uint16_t>(value);
    }
  header.palette = std::move(palette);
}

void readChannels(Reader box, Header& header) {
  const size_t count = box.number(2);
  // The count comes from the file and may promise more than the box holds. Reading stops when no
  // whole entry of six bytes is left.
  for (size_t i = 0; i < count && box.left() >= 6; ++i) {
    Channel channel;
    channel.number = static_cast<int>(box.number(2));
    channel.type = static_cast<Channel::Type>(box.number(2));
    channel.association = static_cast<int>(box.number(2));
    header.channels.push_back(channel);
  }
}

/* The box gives pixels per meter, first vertically and then horizontally. Each is a fraction of two 16-bit
 * numbers, times a power of ten. */
void readResolution(Reader box, Header& header) {
  double numbers[4];
  for (double& n : numbers) n = box.number(2);
  const int down = static_cast<int8_t>(box.number(1)), across = static_cast<int8_t>(box.number(1));
  // A fraction without a denominator has no value, so the resolution stays as it was.
  if (numbers[1] == 0 || numbers[3] == 0) return;
  // Exponents beyond 40 in either direction count as 40.
  auto power = [](int exponent) {
    double v = 1;
    for (int i = 0; i < std::min(std::abs(exponent), 40); ++i) v *= 10;
    return exponent < 0 ? 1 / v : v;
  };
  // Swaps the order of the box: the second fraction is horizontal and goes first. For example,
  // 11811/100 with exponent 2 gives 11811 pixels per meter, about 300 per inch.
  header.resolution = {numbers[2] / numbers[3] * power(across), numbers[0] / numbers[1] * power(down)};
}

/* Reads the child boxes that lie between `from` and `to` in `data`. */
void readBoxes(const std::vector<uint8_t>& data, size_t from, size_t to, int depth, Header& header) {
  while (from + 8 <= to) {
    Reader head(ByteSpan(data).first(to), from);
    size_t length = head.number(4);
    const uint32_t type = head.number(4);
    // A box without a length, or with one that is too large, is cut to the end of its parent. The
    // loop condition makes that at least 8 bytes.
    if (length == 0 || length > to - from) length = to - from;
    // A shorter length would put the end of the body before its start, and a tiny one would hardly
    // advance the loop. This also ends the reading at length 1, the mark of a 64-bit length.
    if (length < 8) return;
    const Reader body(ByteSpan(data).first(from + length), from + 8);
    switch (type) {
      case fourCharacters("colr"): readColor(body, header); break;
      /* Only the first palette counts: thousands would be small in the file but slow to read. */
      case fourCharacters("pclr"):
        if (!header.palette) readPalette(body, header);
        break;
      case fourCharacters("cdef"): readChannels(body, header); break;
      case fourCharacters("resc"):
      case fourCharacters("resd"): readResolution(body, header); break;
      case fourCharacters("res "):
        // Only a "res " box at the outer level is opened, so the recursion goes no deeper than one
        // call, whatever the file nests.
        if (depth == 0) readBoxes(data, from + 8, from + length, 1, header);
        break;
    }
    from += length;
  }
}

}  // namespace

size_t MemorySource::read(int64_t position, void* buffer, size_t count) {
  if (position < 0 || position >= static_cast<int64_t>(data_.size())) return 0;
  count = std::min(count, data_.size() - static_cast<size_t>(position));
  std::memcpy(buffer, data_.data() + position, count);
  return count;
}

const ColorSpec* Header::bestColor(const std::function<bool(const ColorSpec&)>& suits) const {
  const ColorSpec* best = nullptr;
  // The strict comparison keeps the first among equals: of precedences 1, 3 and 3, the second
  // entry wins. `suits` is not asked about entries that could not win anyway. The result points
  // into `colors`, so it lasts only until that list changes.
  for (const ColorSpec& color : colors)
    if ((!best || color.precedence > best->precedence) && suits(color)) best = &color;
  return best;
}

Header readHeader(Source& source, int64_t length) {
  Header header;
  const int64_t end = length > 0 ? length : INT64_MAX;
  // Collects up to `count` bytes, since a source may deliver them in pieces. The result is shorter
  // when the source ends first, so callers go by its size.
  auto fill = [&](int64_t position, size_t count) {
    std::vector<uint8_t> data(count);
    size_t done = 0;
    while (done < count) {
      const size_t read =
          source.read(position + static_cast<int64_t>(done), data.data() + done, count - done);
      if (read == 0) break;
      done += read;
    }
    data.resize(done);
    return data;
  };
  int64_t at = 0;
  for (int box = 0; box < mostBoxes; ++box) {
    // 16 bytes cover the longest box head: length, type and a 64-bit length.
    const std::vector<uint8_t> start = fill(at, 16);
    Reader head(start);
    const uint32_t size = head.number(4), type = head.number(4);
    if (size == codeStreamStart) { /* a bare code stream, without JP2 boxes */
      header.codeStream = at;
      return header;
    }
    require(start.size() >= 8, err::badParameter);
    int64_t body = at + 8, next = at + size;
    if (size == 1) {
      const uint64_t high = head.number(4), low = head.number(4);
      body = at + 16;
      // A high half of 2^30 or more means at least 2^62 bytes. It counts as a box without an end,
      // since the shift could otherwise give a negative length.
      next = high >> 30 ? INT64_MAX : at + static_cast<int64_t>(high << 32 | low);
    } else if (size == 0) {
      next = INT64_MAX;
    }
    // Refuses lengths of 2 to 7, and 64-bit lengths below 16, which would not even cover the head.
    // Each step of the walk therefore moves forward.
    require(next >= body, err::badParameter);
    // This comes before the check against `end`, because the code stream may be the last box and
    // may have an open length.
    if (type == fourCharacters("jp2c")) {
      header.codeStream = body;
      return header;
    }
    // The code stream is still to come, so a box that reaches the end of the file leaves no room
    // for it.
    require(next < end, err::badParameter);
    if (type == fourCharacters("jp2h")) {
      // Checked before `fill` allocates that many bytes, as the length is only a claim of the
      // file.
      require(next - body <= largestBox, err::badParameter);
      const std::vector<uint8_t> data = fill(body, static_cast<size_t>(next - body));
      readBoxes(data, 0, data.size(), 0, header);
    }
    at = next;
  }
  BXRaise(err::badParameter);
}

/* ---- Writing ---- */

namespace {

// Appends big-endian numbers and nested boxes to `data`.
class Writer {
 public:
  void number(uint32_t value, int bytes) {
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
      data.push_back(static_cast<uint8_t>(value >> shift));
  }
  /* A box around whatever `content` writes. */
  template <class F>
  void box(uint32_t type, F&& content) {
    // An offset rather than a pointer, since `content` may make the vector move its storage. The
    // length is written as 0 and filled in once the content is known; inner boxes are finished
    // before the outer one.
    const size_t start = data.size();
    number(0, 4);
    number(type, 4);
    content();
    const uint32_t length = static_cast<uint32_t>(data.size() - start);
    for (int i = 0; i < 4; ++i) data[start + i] = static_cast<uint8_t>(length >> (24 - 8 * i));
  }
  std::vector<uint8_t> data;
};

// The layout mirrors readColor. A plain sRGB specification takes 15 bytes: 8 for the head, 3 for
// method, precedence and approximation, and 4 for the space.
void writeColor(Writer& out, const ColorSpec& spec) {
  out.box(fourCharacters("colr"), [&] {
    out.number(static_cast<uint32_t>(spec.method), 1);
    out.number(static_cast<uint8_t>(spec.precedence), 1);
    out.number(static_cast<uint32_t>(spec.approximation), 1);
    if (spec.method == ColorMethod::enumerated) out.number(spec.space, 4);
    if (spec.lab)
      for (size_t i = 0; i < (spec.space == labSpace ? 7 : 6); ++i) out.number((*spec.lab)[i], 4);
    out.data.insert(out.data.end(), spec.icc.begin(), spec.icc.end());
  });
}

void writePalette(Writer& out, const Palette& palette) {
  out.box(fourCharacters("pclr"), [&] {
    out.number(static_cast<uint32_t>(palette.entries), 2);
    out.number(static_cast<uint32_t>(palette.columns.size()), 1);
    for (int depth : palette.depths) out.number(static_cast<uint32_t>(depth - 1), 1);
    for (int i = 0; i < palette.entries; ++i)
      for (size_t c = 0; c < palette.columns.size(); ++c)
        out.number(palette.columns[c][i], palette.depths[c] > 8 ? 2 : 1);
  });
  // Goes with the palette: column c becomes channel c, looked up with the index in component 0.
  // Three columns make 12 bytes of entries.
  out.box(fourCharacters("cmap"), [&] {
    for (size_t c = 0; c < palette.columns.size(); ++c) {
      out.number(0, 2); /* the component that holds the index */
      out.number(1, 1); /* mapped through the palette */
      out.number(static_cast<uint32_t>(c), 1);
    }
  });
}

void writeResolution(Writer& out, const std::array<double, 2>& resolution) {
  out.box(fourCharacters("res "), [&] {
    out.box(fourCharacters("resc"), [&] {
      // Kept until both fractions are written, because the box puts the two exponents after them.
      uint32_t exponents[2];
      for (int i : {1, 0}) { /* vertical first */
        double value = resolution[i];
        int exponent = 0;
        // Scales the value to fit 16 bits with as many digits as possible, over a denominator of
        // 1. 100000 becomes 10000 with exponent 1, and 2834 becomes 28340 with exponent -1. Zero
        // is left alone, since no scaling would raise it.
        for (; value > 65535 && exponent < INT8_MAX; ++exponent) value /= 10;
        for (; value > 0 && value < 6553.5 && exponent > INT8_MIN; --exponent) value *= 10;
        out.number(static_cast<uint32_t>(value + 0.5), 2);
        out.number(1, 2);
        exponents[i] = static_cast<uint8_t>(exponent);
      }
      out.number(exponents[1], 1);
      out.number(exponents[0], 1);
    });
  });
}

/* Appends an ICC specification to `colors`, after the restricted substitute that its profile may need. */
void appendProfile(ColorSpec spec, std::vector<ColorSpec>& colors) {
  const color::ProfileRef profile = color::Profile::fromIcc(spec.icc);
  require(static_cast<bool>(profile), err::badParameter);
  // Without an engine, the profile is kept unchanged and gets no substitute.
  const UMVInterface2* engine = TAVGet<UMVInterface2>();
  UMVProfile* substitute = nullptr;
  uint32_t isRestricted = 0;
  if (engine && engine->RestrictJPEG2000(profile.get(), &substitute, &isRestricted) == 0 && isRestricted)
    spec.method = ColorMethod::restrictedIcc;
  const auto release = onExit([&] {
    if (substitute) substitute->Release();
  });
  /* No restricted profile describes CMYK or Lab, so the substitute for those is of no use. */
  if (substitute && substitute->space() == profile->space())
    colors.push_back({.method = ColorMethod::restrictedIcc,
                      .approximation = spec.approximation,
                      .icc = substitute->data()});
  // The original goes after its substitute, so completeColors gives it the higher precedence.
  colors.push_back(std::move(spec));
}

}  // namespace

void completeColors(std::vector<ColorSpec>& colors, int channels) {
  // The old list is moved out first, so that `colors` can be refilled during the loop. If a
  // profile raises an error, `colors` is left with only the entries handled before it.
  for (ColorSpec& spec : std::exchange(colors, {})) {
    if (spec.method == ColorMethod::anyIcc)
      appendProfile(std::move(spec), colors);
    else
      colors.push_back(std::move(spec));
  }
  const bool plain = std::ranges::count(colors, ColorMethod::enumerated, &ColorSpec::method) > 0;
  // One or three channels get an enumerated space whenever the list has none. Other counts get one
  // only if the list is empty: CMYK for four, otherwise sRGB.
  if (!plain && (channels == 1 || channels == 3 || colors.empty())) {
    ColorSpec usual;
    usual.space = channels == 1 ? graySpace : channels == 4 ? cmykSpace : sRgbSpace;
    colors.insert(colors.begin(), usual);
  }
  // Numbers the entries from 1 in list order. An RGB profile with a substitute ends up as sRGB 1,
  // substitute 2, original 3. This replaces any precedence that the caller has set.
  for (size_t i = 0; i < colors.size(); ++i) colors[i].precedence = static_cast<int>(i + 1);
}

// `depths` has one entry per component of the code stream and must not be empty, since its first
// entry is read in any case. The color list is written as it stands, so completeColors has to run
// before this.
std::vector<uint8_t> writeHeader(const Header& header, int width, int height,
                                 const std::vector<int>& depths) {
  Writer out;
  out.box(fourCharacters("jP  "), [&] { out.number(0x0D0A870A, 4); });
  out.box(fourCharacters("ftyp"), [&] {
    out.number(fourCharacters("jp2 "), 4); /* brand */
    out.number(0, 4);                      /* minor version */
    out.number(fourCharacters("jp2 "), 4); /* compatibility list */
  });
  out.box(fourCharacters("jp2h"), [&] {
    const bool alike = std::all_of(depths.begin(), depths.end(), [&](int d) { return d == depths[0]; });
    out.box(fourCharacters("ihdr"), [&] {
      out.number(static_cast<uint32_t>(height), 4);
      out.number(static_cast<uint32_t>(width), 4);
      out.number(static_cast<uint32_t>(depths.size()), 2);
      // 255 refers the reader to the "bpcc" box. Depths of 8, 8, 8 give 7 and no such box; 8, 8, 1
      // give 255 and a box with 7, 7, 0.
      out.number(alike ? static_cast<uint32_t>(depths[0] - 1) : 255, 1);
      out.number(7, 1); /* compression type: JPEG 2000 */
      out.number(0, 1); /* the color space is known */
      out.number(0, 1); /* no box of intellectual property rights */
    });
    if (!alike)
      out.box(fourCharacters("bpcc"), [&] {
        for (int depth : depths) out.number(static_cast<uint32_t>(depth - 1), 1);
      });
    for (const ColorSpec& spec : header.colors) writeColor(out, spec);
    if (header.palette) writePalette(out, *header.palette);
    if (!header.channels.empty())
      out.box(fourCharacters("cdef"), [&] {
        out.number(static_cast<uint32_t>(header.channels.size()), 2);
        for (const Channel& channel : header.channels) {
          out.number(static_cast<uint32_t>(channel.number), 2);
          out.number(static_cast<uint32_t>(channel.type), 2);
          out.number(static_cast<uint32_t>(channel.association), 2);
        }
      });
    if (header.resolution) writeResolution(out, *header.resolution);
  });
  // Written by hand, since Writer::box would fill in a length of 8 and so close the box before the
  // code stream.
  out.number(0, 4); /* length 0: the box extends to the end of the file */
  out.number(fourCharacters("jp2c"), 4);
  // `data` is a member, not a local variable, so it would be copied without the explicit move.
  return std::move(out.data);
}

}  // namespace tovk::jpx
