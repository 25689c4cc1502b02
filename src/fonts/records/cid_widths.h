/* The widths of a CIDFont: its W and W2 arrays, and the defaults DW and DW2. All are in thousandths of an
 * em. */
#pragma once

#include <memory>
#include <optional>

#include "support/memory.h"
#include "tovk/pd/fonts.h"

namespace tovk {

/* CIDs with equal metrics. */
struct CIDWidthRange {
  uint16_t first, last;
  float width;          /* in W2, the vertical displacement */
  float vx = 0, vy = 0; /* in W2, the position vector */
};

struct CIDWidthTable {
  Vector<CIDWidthRange> ranges; /* sorted; they do not overlap */
  Vector<uint32_t> starts;      /* for each 16 CIDs: the first of `ranges` that does not end before them */
  bool damaged = false;         /* the array is malformed, or a number had to be clamped to 32768 */

  const CIDWidthRange* find(uint16_t cid) const;
};

/* Sets `table` from the array under `key`, W or W2; returns false if there is none. A CID that is listed
 * twice keeps its first metrics. Raises badFontWidths, or the error of reading a PDF object, for a malformed
 * array. */
bool PDFontReadCIDWidthsInto(KelObj cidFont, BXAtom key, CIDWidthTable& table);
/* Like PDFontReadCIDWidthsInto, but returns a table that all fonts with the same array share; null if there
 * is no array. Of a malformed array, the table has the entries before the fault. */
std::shared_ptr<const CIDWidthTable> PDFontReadCIDWidths(KelObj cidFont, BXAtom key);

/* The two numbers of DW2: the y of the position vector, and the vertical advance. */
struct DefaultVerticalMetrics {
  float dw2PositionY = 880, dw2Displacement = -1000;
};
/* Returns the defaults if there is no DW2, and nullopt if it is not an array of two elements. */
std::optional<DefaultVerticalMetrics> PDFontReadDW2(KelObj cidFont);

struct PDFontCIDWidths {
  float defaultWidth = 1000;
  DefaultVerticalMetrics vertical;
  std::shared_ptr<const CIDWidthTable> wTable, w2Table; /* null for none */
};

/* Reads DW, W, DW2 and W2, in that order. A malformed entry adds an error to the document's error list; what
 * could not be read keeps its default. */
PDFontCIDWidths PDFontMakeCIDWidths(PDFont cidFont);

/* These return the metrics that W or W2 lists for a CID, or else the defaults. */
float PDFontCIDWidth(const PDFontCIDWidths& widths, uint16_t cid);
CIDWidthRange PDFontCIDVerticalMetrics(const PDFontCIDWidths& widths, uint16_t cid);

}  // namespace tovk
