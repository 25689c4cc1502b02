/* Runs the program of a glyph: a Type 2 charstring. */
#pragma once

#include <functional>

#include "fonts/cff/glyph_callbacks.h"
#include "fonts/cff/index.h"

namespace tovk {

struct T2ParseParams {
  CffIndex globalSubrs, localSubrs;
  double defaultWidth = 0, nominalWidth = 0;
  bool countersAsGiven = false; /* no three stems are special (LanguageGroup 1) */
  /* The charstring for a code of the standard encoding. With it accented glyphs are drawn, without it they
   * are reported as such. */
  std::function<ByteSpan(uint8_t code)> component;
};

/* Answers how many numbers and operators it took. A charstring that breaks the rules raises badFontProgram.
 */
uint32_t T2ParseGlyph(ByteSpan charstring, const T2ParseParams& params, GlyphCallbacks& glyph,
                      bool widthOnly = false);

}  // namespace tovk
