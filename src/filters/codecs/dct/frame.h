/* What the DCT codec (JPEG, ITU-T T.81) knows of an image: its components, their blocks and coefficients, and
 * the tables. Decoder and encoder share it. */
#pragma once

#include <array>
#include <cstdint>

#include "support/memory.h"

namespace tovk {

/* Thrown inside the codec. The codec's entry points report it or turn it into a library error. */
enum class DCTError {
  notJPEG,      /* no SOI marker */
  unsupported,  /* lossless, arithmetic or differential coding, or samples of more than 8 bits */
  badSegment,   /* a segment with invalid values */
  missingTable, /* a scan comes before the frame header, or before a table that it needs */
  badCode,      /* an invalid Huffman code */
  truncated,    /* the data ends early, or a marker interrupts it */
  tooBig,
};

inline void require(bool condition, DCTError error) {
  if (!condition) throw error;
}

enum DCTMarker : uint8_t {
  SOF0 = 0xC0, /* baseline */
  SOF1 = 0xC1, /* extended */
  SOF2 = 0xC2, /* progressive */
  DHT = 0xC4,
  DAC = 0xCC,
  RST0 = 0xD0,
  RST7 = 0xD7,
  SOI = 0xD8,
  EOI = 0xD9,
  SOS = 0xDA,
  DQT = 0xDB,
  DRI = 0xDD,
  APP0 = 0xE0,
  APP14 = 0xEE,
  COM = 0xFE,
};

/* The color transform: none, YCbCr, or YCbCr with black for CMYK. */
enum class DCTColor : uint8_t { plain, ycc, ycck };

/* The natural position of each coefficient of the zigzag order. */
inline constexpr std::array<uint8_t, 64> DCTNaturalOrder = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

using DCTQuantTable = std::array<uint16_t, 64>; /* in natural order */

struct DCTComponent {
  uint8_t id = 0;
  uint8_t h = 1, v = 1; /* sampling factors */
  uint8_t quantTable = 0;
  uint8_t codeTable = 0; /* index of the pair of Huffman tables that the encoder uses */

  uint32_t width = 0, height = 0;          /* in samples */
  uint32_t blocksWide = 0, blocksHigh = 0; /* including the padding of the last MCUs */

  /* Returns row `y` of the blocks for writing, and allocates it at the first call. Each block has 64
   * coefficients in natural order. */
  int16_t* writableRow(uint32_t y) {
    if (coefficients.size() <= y) coefficients.resize(y + 1);
    if (coefficients[y].empty()) coefficients[y].resize(size_t{blocksWide} * 64);
    return coefficients[y].data();
  }
  /* Returns a row of blocks; null for a row that was never written, whose coefficients all count as 0. */
  int16_t* row(uint32_t y) {
    return y < coefficients.size() && !coefficients[y].empty() ? coefficients[y].data() : nullptr;
  }
  Vector<Vector<int16_t>> coefficients;
};

struct DCTFrame {
  DCTMarker process = SOF0;
  uint32_t width = 0, height = 0;
  uint8_t hMax = 1, vMax = 1; /* the largest sampling factors */
  /* The number of MCUs across and down; an MCU holds the blocks of all components for one piece of the
   * image. */
  uint32_t unitsWide = 0, unitsHigh = 0;
  Vector<DCTComponent> components;

  size_t rowBytes() const { return size_t{width} * components.size(); }
};

/* Checks the image's size and the sampling factors, and computes all other sizes of the frame from them. */
void DCTSetupFrameGeometry(DCTFrame& frame);

}  // namespace tovk
