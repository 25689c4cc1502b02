/* What a JPEG file can say and be, apart from its image. */
#pragma once

#include <cstdint>
#include <optional>

#include "support/memory.h"

namespace tovk {

/* How many pixels there are to the inch (unit 1) or the centimetre (2), or only their proportions (0). */
struct DCTDensity {
  uint8_t unit = 0;
  uint16_t x = 0, y = 0;
};

/* What a file says beside its image. */
struct DCTNotes {
  /* The blocks behind the color transform. */
  enum Block : uint8_t { lastBlockWithoutData = 2, scansBlock = 3, captionBlock = 4, creatorBlock = 5 };

  std::optional<DCTDensity> density;
  Vector<uint8_t> comment;
  Vector<uint8_t> caption;
  uint16_t creator = 0; /* a number for the application */
  /* Of a progressive image: where those scans end after which all of it is better than before. */
  struct ScanEnd {
    uint8_t scan;
    uint32_t offset;
  };
  Vector<ScanEnd> scanEnds;
};

struct DCTFileOptions {
  int progression = 0; /* 1 to 4: a progressive image, in one of these ways (see scans.h) */
  int optimize = 0; /* 0 the usual codes; 1 the best ones for this image, 2 even for each of its components */
  bool restarts = false; /* a marker after each row of units, behind which a reader can go on after damage */
  bool averages = true;  /* subsampled components are means of pixels; else single pixels are picked */
  DCTNotes notes;        /* a density is written only where the colors are those of its format */
};

}  // namespace tovk
