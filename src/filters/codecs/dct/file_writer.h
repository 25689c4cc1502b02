/* Writes JPEG files around coefficients: what describes the image, its tables, and its scans. */
#pragma once

#include "filters/codecs/dct/built_in_codes.h"
#include "filters/codecs/dct/file_options.h"
#include "filters/codecs/dct/scan_coder.h"

namespace tovk {

/* The tables stand in natural order; a component says which one is its own. */
using DCTQuantTables = std::array<DCTQuantTable, 4>;

/* Chooses each component's codes: those that tell of color differences, or are coarser than the others,
 * share the second pair of tables. */
void DCTAssignTables(DCTFrame& frame, DCTColor color, int optimize);

/* All of a file, in codes made for it. */
void DCTWriteFile(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
                  const DCTFileOptions& options);

/* A sequential file in the built-in codes, one row of units after the other. */
class DCTRowWriter {
 public:
  DCTRowWriter(BXStmRec& target, DCTFrame& frame, const DCTQuantTables& tables, DCTColor color,
               const DCTFileOptions& options, float qFactor);
  /* The row whose blocks are the first ones of the components. */
  void write() { coder_.codeUnits(0); }
  void finish();

 private:
  const DCTScan scan_;
  DCTCodeWriter codes_;
  DCTScanCoder<DCTCodeWriter> coder_;
};

}  // namespace tovk
