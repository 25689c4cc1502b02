/* The text state of a run or a form.
 *
 * Clients see it as a PDETextState, whose numbers are 16.16. Inside they are doubles, because content
 * streams have font sizes above 32,767, and tiny sizes and spacings under matrices that enlarge them. */
#pragma once

#include "content/geometry.h"
#include "graphics/text/render_mode.h"
#include "tovk/pde/text.h"

namespace tovk {

/* The fields mean the same as those of PDETextState. A run's mode never clips: text that clips is also put
 * into the clip. */
struct ExactTextState {
  uint32_t wasSetFlags = 0;
  TextRenderMode renderMode = TextRenderMode::fill;
  double charSpacing = 0;
  double wordSpacing = 0;
  double fontSize = 1;
  double hScale = 100;
  double textRise = 0;

  bool operator==(const ExactTextState& other) const = default;
};

inline constexpr ExactTextState PDETextDefaultState = {};

inline bool strokes(const ExactTextState& state) {
  return state.renderMode == TextRenderMode::stroke || state.renderMode == TextRenderMode::fillStroke;
}

/* Returns the matrix from the em square to text space. */
inline PDEDoubleMatrix fontMatrixOf(const ExactTextState& state) {
  return {state.fontSize * state.hScale / 100, 0, 0, state.fontSize, 0, state.textRise};
}

/* Converts a client's record of `size` bytes. A null `given` means the default state; a font size or a
 * horizontal scale of 0 means the default value. Numbers that the client has not changed since it got them
 * from `present` keep their exact values. */
ExactTextState textStateFromClient(const PDETextState* given, size_t size,
                                   const ExactTextState& present = PDETextDefaultState);
/* Fills a client's record of `size` bytes. Numbers beyond the range of 16.16 are clamped. */
void giveTextState(const ExactTextState& state, PDETextState* record, size_t size);

}  // namespace tovk
