/* Chooses how to reach the next piece of text: by Tm, by a line move, or by a number in a TJ array.
 *
 * The cursor tracks the numbers as written, so rounding errors never add up. Parsed text is positioned
 * with the same kind of operator as in its source, so it stays in place even if a viewer has other widths
 * for the font. */
#pragma once

#include <optional>

#include "content/elements/text/text_item.h"

namespace tovk {

/* The decimals of the numbers in a TJ array. */
inline constexpr int adjustmentDecimals = 5;
/* The decimals of the font size and the other text parameters. They are practically not rounded, since the
 * errors would add up along a line. */
inline constexpr int textStateDecimals = 10;

/* The text position that a viewer has after the operators written so far. */
struct TextCursor {
  PDEDoubleMatrix matrix; /* the operands of the last Tm */
  PDEDoublePoint line;    /* the start of the line, in the text space that `matrix` defines */
  PDEDoublePoint pen;     /* the current position, relative to `line` */

  /* The unrounded text matrix of the last TextTarget, and the mapping from that matrix's text space to the
   * text space of `matrix`. Cached because consecutive targets usually have equal matrices. */
  PDEDoubleMatrix wantedMatrix;
  PDEDoubleMatrix wantedToWritten;
};

struct TextTarget {
  PDETextPlacement placement;
  double unit; /* the distance in text space that a TJ number of 1000 moves by */
  bool vertical = false;
  bool afterText = false; /* the Tj or TJ of the previous text is still open */
  int extraDecimals = 0;  /* added precision for a form's content, which may be painted enlarged */
};

/* The operators to write, in the order of the fields. */
struct TextMove {
  bool setsMatrix = false; /* whether to write Tm, with TextCursor::matrix as its operands */
  int matrixDecimals = 0;
  std::optional<PDEDoublePoint> line;
  int lineDecimals = 0;
  double adjustment = 0;
};

/* Returns the operators that reach `target`, and updates `cursor`. */
TextMove moveCursor(TextCursor& cursor, const TextTarget& target);

}  // namespace tovk
