/* Decodes JPEG images (ITU-T T.81): baseline, extended and progressive, with Huffman codes and 8 bits a
 * sample. A "unit" is a minimum coded unit (MCU).
 *
 * Rows come out as they are decoded, unless the image is spread over several scans: then all coefficients
 * are collected first.
 *
 * After damage, decoding continues at the next restart marker, and the lost blocks repeat the last good DC
 * value. Without such a marker the scan ends there. */
#pragma once

#include <optional>

#include "filters/codecs/dct/entropy.h"
#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/frame.h"

namespace tovk {

class DCTDecoder {
 public:
  /* An image that is spread over several scans may have `mostBlocks` blocks. */
  DCTDecoder(BXStmRec& source, uint64_t mostBlocks)
      : source_(source), bits_(source), mostBlocks_(mostBlocks) {}

  /* Tolerates an incomplete header: a frame without a height gets `height` rows, missing Huffman tables
   * are the standard's examples, and a quantizer of 0 counts as 1. */
  void fillGaps(uint32_t height) { assumedHeight_ = height; }
  /* Reads the header: all segments up to the data of the first scan. */
  void DCTDecodeAdvance();

  /* What the header says. `color` is the color transform, if the file states one. */
  DCTFrame frame;
  std::array<DCTQuantTable, 4> quantTables{};
  std::optional<DCTColor> color;
  DCTNotes notes;

  /* Decodes the next row of MCUs. False when there is none, or damage ended the data. EOI is read with the
   * last row. */
  bool DCTDecodeMcuRow();
  std::optional<DCTError> error; /* the first error, even if decoding recovered */

  /* Reads all coefficients into the frame, for transcoding, and their quantization tables. */
  void DCTDecodeForTranscode();

  /* Returns line `y` of a component's samples. It must lie in one of the last three decoded rows of MCUs. */
  const uint8_t* line(size_t component, uint32_t y) const;

 private:
  struct Scan {
    struct Part {
      DCTComponent* component;
      const DCTDecodeTable *dc, *ac;
      int32_t predictor;  /* the DC value of the previous block */
      int32_t lastIntact; /* the DC value of the last intact block */
    };
    Vector<Part> parts;
    int first = 0, last = 63; /* spectral selection (Ss, Se), in zigzag order */
    int high = 0, low = 0;    /* successive approximation (Ah, Al) */
  };
  using BlockDecoder = void (DCTDecoder::*)(Scan::Part&, int16_t* block);

  static constexpr uint32_t endOfData = 0x100; /* returned by JpegNextMarker when the data ends */
  bool JpegReadMarkers();
  uint32_t JpegNextMarker();
  void readSegment(uint32_t marker);
  void JpegReadSOF(uint32_t marker, const Vector<uint8_t>& data);
  void JpegReadDQT(const Vector<uint8_t>& data);
  void JpegReadDHT(const Vector<uint8_t>& data);
  void JpegReadAPP14(const Vector<uint8_t>& data);
  void readNotes(uint32_t marker, const Vector<uint8_t>& data);
  void JpegReadSOS(const Vector<uint8_t>& data);
  Scan::Part DCTSetupScanTables(const Scan& scan, uint8_t componentId, uint8_t tableNumbers);

  bool isWhole() const;
  void decodeAllScans();
  void JpegDecodeScanToBuffer();
  void JpegDecodeBlocks(uint32_t row, BlockDecoder decode);
  void decodeOwnBlocks(BlockDecoder decode);
  BlockDecoder blockDecoder() const;
  bool startUnit();
  bool endUnit();
  void DCTResetPredictors();
  void JpegDecodeRestart(bool intact);

  void readDC(Scan::Part& part);
  void decodeSequential(Scan::Part& part, int16_t* block);
  void decodeFirstDC(Scan::Part& part, int16_t* block);
  void refineDC(Scan::Part& part, int16_t* block);
  void decodeFirstAC(Scan::Part& part, int16_t* block);
  void refineAC(Scan::Part& part, int16_t* block);
  void loseBlock(Scan::Part& part, int16_t* block);

  void DCTAllocWork();
  bool hasCoefficients(uint32_t row);
  void DCTReconstructBlocks(uint32_t row);

  BXStmRec& source_;
  DCTBitReader bits_;
  const uint64_t mostBlocks_;
  std::array<std::optional<DCTDecodeTable>, 4> dcTables_, acTables_;
  /* Each component's quantization table, as it was at the component's first scan. */
  std::array<std::optional<DCTQuantTable>, 4> usedTables_;
  std::optional<uint32_t> assumedHeight_; /* set by fillGaps */
  Scan scan_;
  uint32_t restartInterval_ = 0, unitsToRestart_ = 0, nextRestart_ = 0;
  uint64_t unitsToFill_ = 0;                 /* MCUs still to fill in before the data continues */
  bool scanOver_ = false;                    /* no data is left for the scan */
  bool cutOff_ = false;                      /* some scan ended early */
  uint64_t intactUnits_ = 0, unitsLost_ = 0; /* totals of intact and of lost MCUs */
  uint32_t eobRun_ = 0;                      /* EOBRUN, in progressive scans */
  bool buffered_ = false;                    /* all coefficients were collected first */
  bool ended_ = false;                       /* EOI was read */
  uint32_t row_ = 0;                         /* the next row of MCUs */
  uint64_t blocksKept_ = 0;                  /* blocks of all components, when coefficients are collected */
  uint64_t blocksVisited_ = 0, coefficientsVisited_ = 0; /* summed over all scans, to limit the work */
  Vector<Vector<uint8_t>> samples_;                      /* for each component, the last three rows of MCUs */
};

}  // namespace tovk
