/* The options and metadata of a JPEG file. */
#pragma once

#include <cstdint>
#include <optional>

#include "support/memory.h"

namespace tovk {

/* The JFIF density: pixels per inch (unit 1) or centimeter (2), or only an aspect ratio (0). */
struct DCTDensity {
  uint8_t unit = 0;
  uint16_t x = 0, y = 0;
};

/* The metadata of a file. */
struct DCTNotes {
  /* The blocks that follow the color transform in APP14. */
  enum Block : uint8_t { lastBlockWithoutData = 2, scansBlock = 3, captionBlock = 4, creatorBlock = 5 };

  std::optional<DCTDensity> density;
  Vector<uint8_t> comment;
  Vector<uint8_t> caption;
  uint16_t creator = 0; /* a code for the application that wrote the file */
  /* For a progressive image: the index and ending file offset of each scan that completes a refinement of
   * the whole image. */
  struct ScanEnd {
    uint8_t scan;
    uint32_t offset;
  };
  Vector<ScanEnd> scanEnds;
};

struct DCTFileOptions {
  int progression = 0; /* 0: sequential; 1 to 4: progressive, by one of the scan scripts of scans.h */
  /* Huffman tables: 0 fixed, 1 optimized for the image, 2 optimized for each component. */
  int optimize = 0;
  bool restarts = false; /* a restart marker after each row of MCUs */
  bool averages = true;  /* subsampled components are means of pixels; else single pixels are picked */
  DCTNotes notes;        /* the density is written only for JFIF colors (gray or YCbCr) */
};

}  // namespace tovk
