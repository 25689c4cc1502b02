/* Type 3 fonts for glyphs that are plain shapes, as those of most Type 3 fonts of documents are. The printer
 * keeps them in its cache. Glyphs that paint more are run by the interpreter where they stand. */
#pragma once

#include <optional>

#include "platform/graphics/text.h"
#include "support/memory.h"

namespace tovk {

class PDPSPrintPortImpl;

/* Sends what the printer lacks of the text's font and glyphs, and returns the font's name. The glyphs'
 * numbers are their codes. Empty when a glyph does not fit into such a font. */
std::optional<String> defineShapeFont(PDPSPrintPortImpl& port, const graphics::Text& text);

}  // namespace tovk
