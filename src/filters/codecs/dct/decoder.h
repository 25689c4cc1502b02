/* Decodes JPEG images (ITU-T T.81): baseline, extended and progressive, with Huffman codes and 8 bits a
 * sample.
 *
 * Rows come out as they are decoded, unless the scans of a file each hold only a part of what makes a sample:
 * then all coefficients are collected first.
 *
 * Where the data is damaged, decoding goes on at the next restart marker, and what is lost before it takes
 * the last sound color. Without such a marker the scan ends there. */
#pragma once

#include <optional>

#include "filters/codecs/dct/entropy.h"
#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/frame.h"

namespace tovk {

class DCTDecoder {
 public:
  explicit DCTDecoder(BXStmRec& source) : source_(source), bits_(source) {}

  /* See DCTDecodeFilterFillGaps. */
  void fillGaps(uint32_t height) { assumedHeight_ = height; }
  /* Reads up to the first scan. */
  void readHeader();

  /* Of these, color is what the file says, if it does. */
  DCTFrame frame;
  std::array<DCTQuantTable, 4> quantTables{};
  std::optional<DCTColor> color;
  DCTNotes notes;

  /* Decodes the next unit row. False when there is none, or damage ended the data. A file's last marker is
   * read with its last row. */
  bool decodeUnitRow();
  std::optional<DCTError> error; /* the first one, which may have been overcome */

  /* Reads all coefficients into the frame, to be coded anew, and the tables that they belong to. */
  void decodeCoefficients();

  /* The samples of the last unit row, and of the two before it: line `y` of a component. */
  const uint8_t* line(size_t component, uint32_t y) const;

 private:
  struct Scan {
    struct Part {
      DCTComponent* component;
      const DCTDecodeTable *dc, *ac;
      int32_t before; /* the first coefficient of the block before */
      int32_t sound;  /* and of the last block that was sound */
    };
    Vector<Part> parts;
    int first = 0, last = 63; /* coefficients, in the file's order */
    int high = 0, low = 0;    /* bits decoded before, and bits still to come */
  };
  using BlockDecoder = void (DCTDecoder::*)(Scan::Part&, int16_t* block);

  static constexpr uint32_t endOfData = 0x100; /* in place of a marker */
  bool readSegments();
  uint32_t readMarker();
  void readSegment(uint32_t marker);
  void readFrame(uint32_t marker, const Vector<uint8_t>& data);
  void readQuantTables(const Vector<uint8_t>& data);
  void readHuffmanTables(const Vector<uint8_t>& data);
  void readColor(const Vector<uint8_t>& data);
  void readNotes(uint32_t marker, const Vector<uint8_t>& data);
  void readScan(const Vector<uint8_t>& data);

  bool isWhole() const;
  void decodeAllScans();
  void decodeScan();
  void decodeUnits(uint32_t row, BlockDecoder decode);
  void decodeOwnBlocks(BlockDecoder decode);
  BlockDecoder blockDecoder() const;
  bool startUnit();
  bool endUnit();
  void startRestartInterval();
  void restart(bool sound);

  void readFirst(Scan::Part& part);
  void decodeSequential(Scan::Part& part, int16_t* block);
  void decodeFirstDC(Scan::Part& part, int16_t* block);
  void refineDC(Scan::Part& part, int16_t* block);
  void decodeFirstAC(Scan::Part& part, int16_t* block);
  void refineAC(Scan::Part& part, int16_t* block);
  void loseBlock(Scan::Part& part, int16_t* block);

  bool hasCoefficients(uint32_t row);
  void transformUnitRow(uint32_t row);

  BXStmRec& source_;
  DCTBitReader bits_;
  std::array<std::optional<DCTDecodeTable>, 4> dcTables_, acTables_;
  std::array<std::optional<DCTQuantTable>, 4> usedTables_; /* by component, as its first scan found them */
  std::optional<uint32_t> assumedHeight_;                  /* set when gaps in the header are filled */
  Scan scan_;
  uint32_t restartInterval_ = 0, unitsToRestart_ = 0, nextRestart_ = 0;
  uint64_t lostUnits_ = 0;                  /* still to come, before the data goes on */
  bool scanOver_ = false;                   /* no data is left for the scan */
  bool cutOff_ = false;                     /* some scan was over too early */
  uint64_t soundUnits_ = 0, unitsLost_ = 0; /* in all */
  uint32_t bandsToSkip_ = 0;                /* blocks without further coefficients, in progressive scans */
  bool buffered_ = false;
  bool ended_ = false; /* the file's last marker was read */
  uint32_t row_ = 0;
  uint64_t blocksKept_ = 0; /* of all components, when coefficients are collected */
  uint64_t blocksVisited_ = 0, coefficientsVisited_ = 0; /* by all scans */
  Vector<Vector<uint8_t>> samples_;
};

}  // namespace tovk
