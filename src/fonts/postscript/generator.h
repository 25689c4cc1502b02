/* Writes a gv::Font as a PostScript font (Type 1, Type 42 or CIDFont), adding glyphs incrementally. */
#pragma once

#include "platform/fonts/postscript_generator.h"

namespace tovk {

/* Returns null if `font` or `options.stream` is null, or if the font is made of several component fonts
 * and `options.fontName` is empty. */
gv::PSFontGeneratorRef NewPSFontGenerator(const gv::FontRef& font, const gv::PSFontOptions& options);

}  // namespace tovk
