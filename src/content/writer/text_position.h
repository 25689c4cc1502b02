/* How the pen gets to the next piece of text: by Tm, by a move of the line, or by a number in a TJ array.
 *
 * The cursor follows the numbers as they are written, so rounding never adds up. Text from a content stream
 * is moved in the way that it was there, which holds even where a reader has other widths for the font than
 * we. */
#pragma once

#include <optional>

#include "content/elements/text_item.h"

namespace tovk {

/* Of the numbers in a TJ array. */
inline constexpr int adjustmentDecimals = 2;

/* Where a reader's pen is. */
struct TextCursor {
  PDEDoubleMatrix matrix; /* of the last Tm */
  PDEDoublePoint line;    /* in its space */
  PDEDoublePoint pen;     /* from the start of the line */

  /* Kept for the next piece, which mostly has the same matrix. */
  PDEDoubleMatrix wantedMatrix;
  PDEDoubleMatrix wantedToWritten;
};

struct TextTarget {
  PDETextPlacement placement;
  double unit; /* what 1000 in a TJ array is, in text space */
  bool vertical = false;
  bool afterText = false; /* a string or an array is waiting to be ended */
  int extraDecimals = 0;  /* for content that may be enlarged */
};

/* To be written in this order. */
struct TextMove {
  bool setsMatrix = false; /* Tm with the cursor's matrix */
  int matrixDecimals = 0;
  std::optional<PDEDoublePoint> line;
  int lineDecimals = 0;
  double adjustment = 0;
};

/* Moves the cursor too. */
TextMove moveCursor(TextCursor& cursor, const TextTarget& target);

}  // namespace tovk
