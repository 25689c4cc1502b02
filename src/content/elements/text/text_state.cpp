/*
 * Converts text states between the client's 16.16 records and the doubles used inside. Rounding on
 * the way out loses digits, so the way back compares each number with the rounded present one and
 * restores the exact value if they agree.
 */
#include "content/elements/text/text_state.h"

#include "content/object.h"

namespace tovk {
namespace {

/* Returns a number with few decimals that converts to `value`: 0.1 instead of 0.100006. Five decimals
 * always suffice. */
double shortDecimal(BXFixed value) {
  const double exact = BXFixedToDouble(value);
  // Four decimals are coarser than the 16.16 step of about 0.000015, so they must be checked: the
  // smallest value rounds to 0 and needs 0.00002.
  const double fourDecimals = std::round(exact * 1e4) / 1e4;
  return BXFloatToFixed(fourDecimals) == value ? fourDecimals : std::round(exact * 1e5) / 1e5;
}

}  // namespace

ExactTextState textStateFromClient(const PDETextState* given, size_t size, const ExactTextState& present) {
  if (!given) return PDETextDefaultState;
  const PDETextState record = takeRecord(given, size);
  const auto exact = [](BXFixed value, double before, double otherwise) {
    // Comes before the test for 0, so a tiny size that was reported as 0 is kept instead of
    // becoming the default.
    if (value == BXFloatToFixed(before)) return before;
    return value != 0 ? shortDecimal(value) : otherwise;
  };
  // Masking with 3 removes clipping from the mode: 5 becomes 1, 7 becomes 3.
  return {.wasSetFlags = record.wasSetFlags,
          .renderMode = static_cast<TextRenderMode>(record.renderMode & 3),
          .charSpacing = exact(record.charSpacing, present.charSpacing, 0),
          .wordSpacing = exact(record.wordSpacing, present.wordSpacing, 0),
          .fontSize = exact(record.fontSize, present.fontSize, PDETextDefaultState.fontSize),
          .hScale = exact(record.hScale, present.hScale, PDETextDefaultState.hScale),
          .textRise = exact(record.textRise, present.textRise, 0)};
}

void giveTextState(const ExactTextState& state, PDETextState* record, size_t size) {
  const PDETextState rounded = {.wasSetFlags = state.wasSetFlags,
                                .charSpacing = BXFloatToFixed(state.charSpacing),
                                .wordSpacing = BXFloatToFixed(state.wordSpacing),
                                .renderMode = static_cast<int32_t>(state.renderMode),
                                .fontSize = BXFloatToFixed(state.fontSize),
                                .hScale = BXFloatToFixed(state.hScale),
                                .textRise = BXFloatToFixed(state.textRise)};
  giveRecord(rounded, record, size);
}

}  // namespace tovk
