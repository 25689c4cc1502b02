#include "filters/codecs/dct/encoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <initializer_list>

#include "filters/codecs/dct/quantizers.h"
#include "filters/codecs/dct/transform.h"

namespace tovk {

namespace {

/* ---- Codes ---- */

/* The standard's tables for any image: after a few values by how often they occur, the others follow in
 * order. */
DCTHuffmanSpec standardTable(std::array<uint8_t, 16> counts, std::initializer_list<uint8_t> frequent,
                             bool ac) {
  DCTHuffmanSpec spec;
  spec.counts = counts;
  auto next = std::copy(frequent.begin(), frequent.end(), spec.values.begin());
  for (unsigned value = 0; value < 256; ++value) {
    const bool used = ac ? (value & 15) >= 1 && (value & 15) <= 10 : value < 12;
    if (used && std::find(frequent.begin(), frequent.end(), value) == frequent.end())
      *next++ = static_cast<uint8_t>(value);
  }
  return spec;
}

struct TablePair {
  DCTHuffmanSpec dc, ac;
};

TablePair standardTables(bool brightness) {
  if (brightness)
    return {standardTable({0, 1, 5, 1, 1, 1, 1, 1, 1}, {}, false),
            standardTable({0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125},
                          {0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13,
                           0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42,
                           0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82},
                          true)};
  return {
      standardTable({0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {}, false),
      standardTable({0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119},
                    {0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61,
                     0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33,
                     0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1},
                    true)};
}

/* Gives a block's codes to `put`, each with the number whose bits follow it. */
template <class Put>
void codeBlock(const int16_t* block, int32_t& before, Put put) {
  auto sizeOf = [](int32_t value) {
    int size = std::bit_width(static_cast<uint32_t>(std::abs(value)));
    require(size < 16, DCTError::badCode);
    return size;
  };
  const int32_t difference = block[0] - before;
  before = block[0];
  put(false, sizeOf(difference), difference);
  int zeros = 0;
  for (size_t at = 1; at < 64; ++at) {
    const int32_t value = block[DCTNaturalOrder[at]];
    if (value == 0) {
      ++zeros;
      continue;
    }
    for (; zeros > 15; zeros -= 16) put(true, 0xF0, 0);
    put(true, zeros << 4 | sizeOf(value), value);
    zeros = 0;
  }
  if (zeros > 0) put(true, 0, 0);
}

/* Components that tell of colour differences, or are coarser than the others, share the second pair of
 * tables. */
size_t tableOf(const DCTFrame& frame, size_t index, DCTColour colour) {
  const DCTComponent& component = frame.components[index];
  if (colour != DCTColour::plain) return index == 1 || index == 2;
  return component.h < frame.hMost || component.v < frame.vMost;
}

template <class Use>
void forEachBlock(DCTFrame& frame, uint32_t unitRow, Use use) {
  static constexpr int16_t empty[64] = {};
  for (uint32_t unit = 0; unit < frame.unitsWide; ++unit)
    for (size_t i = 0; i < frame.components.size(); ++i) {
      DCTComponent& component = frame.components[i];
      for (uint32_t y = 0; y < component.v; ++y) {
        const int16_t* row = component.row(unitRow * component.v + y);
        for (uint32_t x = 0; x < component.h; ++x)
          use(i, row ? row + (size_t{unit} * component.h + x) * 64 : empty);
      }
    }
}

class BlockWriter {
 public:
  BlockWriter(DCTBitWriter& bits, const TablePair& first, const TablePair& second)
      : bits_(bits),
        tables_{Tables{DCTEncodeTable(first.dc), DCTEncodeTable(first.ac)},
                Tables{DCTEncodeTable(second.dc), DCTEncodeTable(second.ac)}} {}

  void write(const int16_t* block, size_t table, int32_t& before) {
    codeBlock(block, before, [&](bool ac, int code, int32_t value) {
      const DCTEncodeTable& codes = ac ? tables_[table].ac : tables_[table].dc;
      codes.put(bits_, static_cast<uint8_t>(code));
      const int size = code & 15;
      if (size > 0)
        bits_.put(static_cast<uint32_t>(value < 0 ? value - 1 : value) & ((1u << size) - 1), size);
    });
  }

 private:
  DCTBitWriter& bits_;
  struct Tables {
    DCTEncodeTable dc, ac;
  };
  Tables tables_[2];
};

/* ---- Segments ---- */

using Bytes = Vector<uint8_t>;

void put16(Bytes& data, size_t value) {
  data.push_back(static_cast<uint8_t>(value >> 8));
  data.push_back(static_cast<uint8_t>(value));
}

void writeMarker(BXStmRec& target, DCTMarker marker) {
  target.PutByte(0xFF);
  target.PutByte(marker);
}

void writeSegment(BXStmRec& target, DCTMarker marker, const Bytes& data) {
  writeMarker(target, marker);
  Bytes length;
  put16(length, data.size() + 2);
  target.Write(length.data(), 2);
  target.Write(data.data(), data.size());
}

/* ITU-T T.872: an identifier, version 100, two words of flags, and the transform. */
void writeColour(BXStmRec& target, DCTColour colour) {
  writeSegment(target, APP14,
               {0x41, 0x64, 0x6F, 0x62, 0x65, 0, 100, 0x80, 0, 0, 0, static_cast<uint8_t>(colour)});
}

void writeQuantTable(BXStmRec& target, size_t number, const DCTQuantTable& table) {
  const bool wide = std::ranges::max(table) > 255;
  Bytes data = {static_cast<uint8_t>(wide << 4 | number)};
  for (uint8_t at : DCTNaturalOrder) {
    if (wide) data.push_back(static_cast<uint8_t>(table[at] >> 8));
    data.push_back(static_cast<uint8_t>(table[at]));
  }
  writeSegment(target, DQT, data);
}

void writeFrame(BXStmRec& target, const DCTFrame& frame) {
  Bytes data = {8};
  put16(data, frame.height);
  put16(data, frame.width);
  data.push_back(static_cast<uint8_t>(frame.components.size()));
  for (const DCTComponent& component : frame.components)
    data.insert(data.end(),
                {component.id, static_cast<uint8_t>(component.h << 4 | component.v), component.quantTable});
  writeSegment(target, SOF0, data);
}

void writeHuffmanTables(BXStmRec& target, size_t number, const TablePair& tables) {
  Bytes data;
  for (int ac = 0; ac < 2; ++ac) {
    const DCTHuffmanSpec& spec = ac ? tables.ac : tables.dc;
    data.push_back(static_cast<uint8_t>(ac << 4 | static_cast<int>(number)));
    data.insert(data.end(), spec.counts.begin(), spec.counts.end());
    data.insert(data.end(), spec.values.begin(), spec.values.begin() + static_cast<ptrdiff_t>(spec.size()));
  }
  writeSegment(target, DHT, data);
}

void writeScan(BXStmRec& target, const DCTFrame& frame, DCTColour colour) {
  Bytes data = {static_cast<uint8_t>(frame.components.size())};
  for (size_t i = 0; i < frame.components.size(); ++i) {
    data.push_back(frame.components[i].id);
    data.push_back(static_cast<uint8_t>(tableOf(frame, i, colour) * 0x11));
  }
  data.insert(data.end(), {0, 63, 0});
  writeSegment(target, SOS, data);
}

}  // namespace

void DCTWriteImage(BXStmRec& target, DCTFrame& frame, const std::array<DCTQuantTable, 4>& tables,
                   std::optional<DCTColour> colour) {
  const DCTColour coding = colour.value_or(frame.components.size() == 3 ? DCTColour::ycc : DCTColour::plain);
  std::array<std::array<uint32_t, 256>, 4> counts{}; /* for each pair of tables */
  auto eachBlock = [&](auto use) {
    std::array<int32_t, 4> before{};
    for (uint32_t row = 0; row < frame.unitsHigh; ++row)
      forEachBlock(frame, row,
                   [&](size_t i, const int16_t* block) { use(block, tableOf(frame, i, coding), before[i]); });
  };
  eachBlock([&](const int16_t* block, size_t table, int32_t& before) {
    codeBlock(block, before,
              [&](bool ac, int code, int32_t) { ++counts[2 * table + ac][static_cast<size_t>(code)]; });
  });
  const TablePair codes[2] = {{DCTOptimalTable(counts[0]), DCTOptimalTable(counts[1])},
                              {DCTOptimalTable(counts[2]), DCTOptimalTable(counts[3])}};

  writeMarker(target, SOI);
  if (colour) writeColour(target, *colour);
  for (size_t i = 0; i < 4; ++i)
    if (tables[i][0] > 0) writeQuantTable(target, i, tables[i]);
  writeFrame(target, frame);
  for (size_t i = 0; i < 2; ++i)
    if (!codes[i].dc.empty()) writeHuffmanTables(target, i, codes[i]);
  writeScan(target, frame, coding);
  DCTBitWriter bits(target);
  BlockWriter blocks(bits, codes[0], codes[1]);
  eachBlock([&](const int16_t* block, size_t table, int32_t& before) { blocks.write(block, table, before); });
  bits.finish();
  writeMarker(target, EOI);
}

/* ---- Pixels ---- */

struct DCTEncoder::Coder : BlockWriter {
  explicit Coder(DCTBitWriter& bits) : BlockWriter(bits, standardTables(true), standardTables(false)) {}
};

DCTEncoder::DCTEncoder(BXStmRec& target, const DCTEncodeParams& params)
    : target_(target), params_(params), bits_(target), coder_(new Coder(bits_)) {
  require(params.components >= 1 && params.components <= 4, DCTError::badSegment);
  require(params.width <= 0xFFFF && params.height <= 0xFFFF, DCTError::tooBig);
  frame_.width = params.width;
  frame_.height = params.height;
  frame_.components.resize(params.components);
  if (params.components < 3) params_.colour = DCTColour::plain;
  if (params.components == 4 && params.colour != DCTColour::plain) params_.colour = DCTColour::ycck;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].id = static_cast<uint8_t>(i + 1);
    frame_.components[i].h = params.h[i];
    frame_.components[i].v = params.v[i];
  }
  frame_.layOut();
  bool second = false;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    frame_.components[i].quantTable = static_cast<uint8_t>(tableOf(frame_, i, params_.colour));
    second = second || frame_.components[i].quantTable;
    pixels_[i].resize(size_t{frame_.unitsWide} * frame_.hMost * 8 * frame_.vMost * 8);
  }
  quantizers_[0] = makeQuantizer(true);
  if (second) quantizers_[1] = makeQuantizer(false);
  if (params_.optimize) return;

  writeMarker(target_, SOI);
  writeColour(target_, params_.colour);
  for (size_t i = 0; i <= second; ++i) writeQuantTable(target_, i, quantizers_[i].divisors);
  writeFrame(target_, frame_);
  for (size_t i = 0; i <= second; ++i) writeHuffmanTables(target_, i, standardTables(i == 0));
  writeScan(target_, frame_, params_.colour);
}

DCTEncoder::~DCTEncoder() = default;

DCTEncoder::Quantizer DCTEncoder::makeQuantizer(bool brightness) const {
  const uint32_t longest = std::max(params_.width, params_.height);
  const float coarseness = std::max(params_.coarseness, 0.0f);
  const int more = coarseness > 1.31f;
  const int brightnessSize = std::min((longest >= 950) + (longest >= 1400) + (longest >= 2000) + more, 3);
  const int differencesSize = std::min(2 + (longest >= 600) + (longest >= 1200) + more, 4);
  const int coarser = frame_.hMost + frame_.vMost > 2 ? 2 : 0; /* fewer samples: each counts more */
  const dct::Table& base =
      brightness ? dct::brightness[brightnessSize] : dct::differences[std::max(differencesSize - coarser, 0)];
  const dct::Table& floor = brightness ? dct::brightnessFloor : dct::differencesFloor;
  const float most = coarseness <= 1.01f ? 85 : std::min(std::floor((coarseness - 1) * 18 + 85), 255.0f);

  Quantizer result;
  for (size_t i = 0; i < 64; ++i) {
    float value = std::floor(base[i] * coarseness + 0.5f);
    if (i == 0 && coarseness > 1) value = base[i] + std::floor((coarseness - 1) * base[i] * 0.5f + 0.5f);
    const int threshold = static_cast<int>(std::clamp(value, 1.0f, most));
    const int finer = std::max(static_cast<int>(static_cast<float>(threshold) * 0.75f + 0.5f), int{floor[i]});
    result.thresholds[DCTNaturalOrder[i]] = static_cast<uint16_t>(threshold);
    result.divisors[DCTNaturalOrder[i]] = static_cast<uint16_t>(threshold > floor[i] ? finer : threshold);
  }
  return result;
}

void DCTEncoder::writeRow(const uint8_t* row) {
  if (rows_ >= frame_.height) return;
  const uint32_t unitHeight = 8u * frame_.vMost, y = rows_ % unitHeight;
  takePixels(row, y);
  if (++rows_ == frame_.height) /* the last units are filled with the last row */
    for (uint32_t below = y + 1; below < unitHeight; ++below) takePixels(row, below);
  if (rows_ % unitHeight == 0 || rows_ == frame_.height) finishUnitRow();
}

void DCTEncoder::takePixels(const uint8_t* row, uint32_t y) {
  const size_t count = frame_.components.size(), stride = size_t{frame_.unitsWide} * frame_.hMost * 8;
  uint8_t* out[4] = {};
  for (size_t i = 0; i < count; ++i) out[i] = pixels_[i].data() + y * stride;
  const uint8_t flip = params_.colour == DCTColour::ycck ? 255 : 0;
  for (uint32_t x = 0; x < frame_.width; ++x, row += count) {
    size_t first = 0;
    if (params_.colour != DCTColour::plain) {
      constexpr int32_t half = 1 << 15, middle = (128 << 16) + half - 1;
      const int32_t red = row[0] ^ flip, green = row[1] ^ flip, blue = row[2] ^ flip;
      out[0][x] = static_cast<uint8_t>((19595 * red + 38470 * green + 7471 * blue + half) >> 16);
      out[1][x] = static_cast<uint8_t>((-11059 * red - 21709 * green + 32768 * blue + middle) >> 16);
      out[2][x] = static_cast<uint8_t>((32768 * red - 27439 * green - 5329 * blue + middle) >> 16);
      first = 3;
    }
    for (size_t i = first; i < count; ++i) out[i][x] = row[i];
  }
  for (size_t i = 0; i < count; ++i)
    std::fill(out[i] + frame_.width, out[i] + stride, out[i][frame_.width - 1]);
}

/* Each sample is the mean of the pixels that it stands for. Where that is one, the pixels are the samples. */
const Vector<uint8_t>& DCTEncoder::downsample(size_t index, Vector<uint8_t>& samples) const {
  const DCTComponent& component = frame_.components[index];
  if (component.h == frame_.hMost && component.v == frame_.vMost) return pixels_[index];
  const uint32_t wide = component.blocksWide * 8, high = component.v * 8u;
  const size_t stride = size_t{frame_.unitsWide} * frame_.hMost * 8;
  samples.resize(size_t{wide} * high);
  auto out = samples.begin();
  for (uint32_t y = 0; y < high; ++y) {
    const uint32_t top = y * frame_.vMost / component.v, bottom = (y + 1) * frame_.vMost / component.v;
    for (uint32_t x = 0; x < wide; ++x) {
      const uint32_t left = x * frame_.hMost / component.h, right = (x + 1) * frame_.hMost / component.h;
      uint32_t sum = 0;
      for (uint32_t line = top; line < bottom; ++line)
        for (uint32_t column = left; column < right; ++column) sum += pixels_[index][line * stride + column];
      const uint32_t area = (bottom - top) * (right - left);
      *out++ = static_cast<uint8_t>((sum + area / 2) / area);
    }
  }
  return samples;
}

void DCTEncoder::finishUnitRow() {
  const uint32_t unitRow = (rows_ - 1) / (8u * frame_.vMost), kept = params_.optimize ? unitRow : 0;
  Vector<uint8_t> space;
  for (size_t i = 0; i < frame_.components.size(); ++i) {
    DCTComponent& component = frame_.components[i];
    const Quantizer& quantizer = quantizers_[component.quantTable];
    const size_t stride = size_t{component.blocksWide} * 8;
    const Vector<uint8_t>& samples = downsample(i, space);
    for (uint32_t y = 0; y < component.v; ++y) {
      int16_t* block = component.writeRow(kept * component.v + y);
      for (uint32_t x = 0; x < component.blocksWide; ++x, block += 64) {
        float coefficients[64];
        DCTForwardTransform(samples.data() + y * 8 * stride + x * 8, stride, coefficients);
        for (size_t at = 0; at < 64; ++at) {
          const float value = coefficients[at] / 8;
          const bool zero = at > 0 && std::abs(value) * 2 < quantizer.thresholds[at];
          block[at] = zero ? int16_t{0} : static_cast<int16_t>(std::lround(value / quantizer.divisors[at]));
        }
      }
    }
  }
  if (!params_.optimize)
    forEachBlock(frame_, 0, [&](size_t i, const int16_t* block) {
      coder_->write(block, frame_.components[i].quantTable, before_[i]);
    });
}

bool DCTEncoder::finish() {
  const bool complete = rows_ == frame_.height;
  const Vector<uint8_t> grey(frame_.rowBytes(), 128);
  while (rows_ < frame_.height) writeRow(grey.data());
  if (params_.optimize) {
    DCTWriteImage(target_, frame_, {quantizers_[0].divisors, quantizers_[1].divisors}, params_.colour);
  } else {
    bits_.finish();
    writeMarker(target_, EOI);
  }
  return complete;
}

}  // namespace tovk
