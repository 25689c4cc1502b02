#include "content/writer/text_position.h"

#include "content/writer/tokens.h"

namespace tovk {
namespace {

constexpr double largestAdjustment = 32767;
/* For text that was not parsed from a content stream: the largest move that is written as a TJ adjustment,
 * in thousandths of the font size. */
constexpr double largestKerning = 5000;

/* The decimals of the Tm, Td and TD operands for text that was parsed from a content stream. Text
 * extractors find word breaks by comparing gaps and font sizes exactly, so the slightest rounding can
 * change the words. A text matrix needs more decimals than a line move, because it includes the CTM. */
constexpr int parsedMatrixDecimals = 11;
constexpr int parsedLineDecimals = 6;

/* Returns the decimals for writing the target's text matrix. For text that a client made, that is enough
 * for six significant digits, and at least four. */
int decimalsOfMatrix(const TextTarget& target) {
  const double factor = enlargement(target.placement.textMatrix);
  const int forShrinking = decimalsForShrinking(factor);
  if (target.placement.hasPlacement) return parsedMatrixDecimals + forShrinking;
  return std::max(4 + target.extraDecimals, 6 - decimalsFor(factor) + forShrinking);
}

/* Decides whether a Tm is needed for the target's matrix, and updates the cursor. For text that was not
 * parsed (no `hasPlacement`), a mere translation is left to a line move (Td). */
void takeMatrix(TextCursor& cursor, const TextTarget& target, TextMove& move) {
  const PDETextPlacement& place = target.placement;
  if (place.hasPlacement && place.textMatrix == cursor.wantedMatrix &&
      std::fabs(cursor.wantedToWritten.e) + std::fabs(cursor.wantedToWritten.f) == 0)
    return;
  move.matrixDecimals = decimalsOfMatrix(target);
  const PDEDoubleMatrix written = PDEMatrixRound(
      place.hasPlacement ? place.textMatrix : PDEMatrixTranslate(place.textMatrix, place.origin()),
      move.matrixDecimals);
  const bool canMoveLine = !place.hasPlacement && written.inverse();
  move.setsMatrix = canMoveLine ? !PDEMatrixEqualLinear(written, cursor.matrix) : written != cursor.matrix;
  if (move.setsMatrix) cursor = {written};
  const auto inverse = place.textMatrix == cursor.matrix ? std::nullopt : cursor.matrix.inverse();
  cursor.wantedMatrix = place.textMatrix;
  cursor.wantedToWritten = inverse ? place.textMatrix * *inverse : identityMatrix;
}

/* Adds a line move (Td) to the point `to`, which is in the text space of the cursor's matrix. */
void moveLine(TextCursor& cursor, PDEDoublePoint to, TextMove& move) {
  const PDEDoublePoint by = PDEPointRound(to - cursor.line, move.lineDecimals);
  move.line = move.line.value_or(PDEDoublePoint{}) + by;
  cursor.line = cursor.line + by;
  cursor.pen = {};
}

}  // namespace

TextMove moveCursor(TextCursor& cursor, const TextTarget& target) {
  const PDETextPlacement& place = target.placement;
  TextMove move;
  takeMatrix(cursor, target, move);
  move.lineDecimals = (place.hasPlacement ? parsedLineDecimals : 3 + target.extraDecimals) +
                      decimalsFor(enlargement(cursor.matrix));
  /* Distances below three quarters of the last written decimal are rounding errors, not moves. */
  double tolerance = 0.75;
  for (int i = 0; i < move.lineDecimals; ++i) tolerance /= 10;
  const auto isZero = [&](PDEDoublePoint p) {
    return std::fabs(p.x) < tolerance && std::fabs(p.y) < tolerance;
  };

  /* Parsed text that began a line in its source begins one here too. */
  const bool startsLine = place.hasPlacement && place.textPosition == PDEDoublePoint{};
  if (startsLine) {
    const PDEDoublePoint start = cursor.wantedToWritten.map(place.lineStart);
    if (!isZero(start - cursor.line) || !isZero(cursor.pen)) moveLine(cursor, start, move);
  }

  /* What remains becomes a TJ number if it lies along the line and is small enough, else a line move. */
  const PDEDoublePoint origin = cursor.wantedToWritten.map(place.origin());
  const PDEDoublePoint rest = origin - (cursor.line + cursor.pen);
  if (isZero(rest)) return move;
  const PDEDoublePoint direction = target.vertical ? PDEDoublePoint{0, 1} : PDEDoublePoint{1, 0};
  const double adjustment =
      PDEDoubleRound(-1000 * dot(rest, direction) / target.unit, place.hasPlacement ? adjustmentDecimals : 0);
  const bool followsLine = place.hasPlacement && (startsLine || !isZero(cursor.pen));
  double limit = target.afterText && !move.setsMatrix ? largestKerning : 0;
  if (followsLine) limit = largestAdjustment;
  if (std::fabs(cross(rest, direction)) < tolerance && std::fabs(adjustment) <= limit) {
    move.adjustment = adjustment;
    cursor.pen = cursor.pen - direction * (adjustment * target.unit / 1000);
  } else {
    moveLine(cursor, origin, move);
  }
  return move;
}

}  // namespace tovk
