/* The PDF font and codes attached to a graphics::Text, for ports that output fonts and codes rather than
 * outlines. Not attached for raster ports. */
#pragma once

#include <string>

#include "graphics/text/text_args.h"

namespace tovk {

struct IETextInstance {
  PDFont font;             /* valid while its document is open */
  graphics::Matrix matrix; /* the text rendering matrix at the first code */
  std::string codes;
  std::vector<PlacedCode> placed; /* one for each code, also for those without a glyph */
  std::string actualText;         /* ActualText of the enclosing Span, as a PDF text string; empty for none */
};

/* Returns the Unicode text of each code. With an ActualText, the first code gets all of it and the others
 * get empty strings. */
std::vector<std::u16string> unicodeOfCodes(const IETextInstance& instance);

/* Attaches `instance` to `text`, which owns it from then on. */
void bindTextInstance(graphics::Text& text, IETextInstance instance);
/* Null when the text has none. */
const IETextInstance* textInstanceOf(const graphics::Text& text);

}  // namespace tovk
