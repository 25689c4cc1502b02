/* The PDF side of a text object: a port that writes fonts and codes rather than outlines reads it back. Texts
 * for raster ports have none. */
#pragma once

#include <string>

#include "graphics/text/text_buffers.h"

namespace tovk {

struct IETextInstance {
  PDFont font;             /* valid while its document is open */
  graphics::Matrix matrix; /* the text rendering matrix at the first code */
  std::string codes;
  std::vector<PlacedCode> placed; /* one for each code, also for those without a glyph */
  std::string actualText;         /* of the Span around it, as a PDF text string; empty for none */
};

/* The characters of each code. The first code has all of an ActualText, and the others none. */
std::vector<std::u16string> unicodeOfCodes(const IETextInstance& instance);

/* The text owns the instance from then on. */
void bindTextInstance(graphics::Text& text, IETextInstance instance);
/* Null when the text has none. */
const IETextInstance* textInstanceOf(const graphics::Text& text);

}  // namespace tovk
