/* Writes a JPEG file from coefficients: its header, tables and scans. */
#pragma once

#include "filters/codecs/dct/built_in_codes.h"
#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/scan_coder.h"

namespace tovk {

/* Quantization tables in natural order, indexed by DCTComponent::quantTable. */
using DCTQuantTables = std::array<DCTQuantTable, 4>;

/* Chooses each component's pair of Huffman tables. Chrominance and subsampled components share the second
 * pair, unless `optimize` is 2: then each component has its own. */
void DCTAssignTables(DCTFrame& frame, DCTColor color, int optimize);

/* Writes a whole file, with optimized Huffman tables. */
void DCTWriteFile(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                  const DCTFileOptions& options);

/* Writes a sequential file with the fixed Huffman tables, one row of MCUs at a time. */
class DCTRowWriter {
 public:
  DCTRowWriter(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
               const DCTFileOptions& options, float qFactor);
  /* Writes one row of MCUs, taken from row 0 of the components' coefficients. */
  void write() { coder_.JpegEncodeBlocks(0); }
  void finish();

 private:
  const DCTScan scan_;
  DCTCodeWriter codes_;
  DCTScanCoder<DCTCodeWriter> coder_;
};

}  // namespace tovk
