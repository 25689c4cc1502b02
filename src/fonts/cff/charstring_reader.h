/* An interpreter for Type 2 charstrings. */
#pragma once

#include <functional>

#include "fonts/cff/glyph_callbacks.h"
#include "fonts/cff/index.h"

namespace tovk {

struct T2ParseParams {
  CffIndex globalSubrs, localSubrs;
  double defaultWidth = 0, nominalWidth = 0;
  /* Never read a counter mask as Type 1 hstem3 or vstem3; set for LanguageGroup 1. */
  bool countersAsGiven = false;
  /* Returns the charstring for a code of StandardEncoding. When it is set, accented glyphs are drawn from
   * their components; otherwise GlyphCallbacks::Accented is called. */
  std::function<ByteSpan(uint8_t code)> component;
};

/* Runs a charstring, and passes its width, hints and outline to `glyph`. Returns the number of operands and
 * operators run. Raises badFontProgram for a malformed charstring. */
uint32_t T2ParseGlyph(ByteSpan charstring, const T2ParseParams& params, GlyphCallbacks& glyph,
                      bool widthOnly = false);

}  // namespace tovk
