/* The glyphs of one text-showing operator after layout. A machine uses the same buffers for all its text. */
#pragma once

#include "fonts/records/widths.h"
#include "platform/graphics/text.h"

namespace tovk {

struct PlacedCode {
  ShownCode shown;
  /* The text position of this glyph in user space, including the text rise. In vertical writing, subtract
   * `shown.origin` to get the glyph's own origin. */
  graphics::Point origin;
};

/* The string of a Tj operator, or one string of a TJ array. */
struct PlacedString {
  uint32_t firstByte, length;    /* a range of IETextArgs::bytes */
  uint32_t firstCode, codeCount; /* a range of IETextArgs::codes */
  float adjustment;              /* the number that precedes the string in a TJ array */
  graphics::Point end;           /* the origin that a further glyph would have, in user space */
};

struct IETextArgs {
  String bytes; /* the whole codes of all strings, cleaned by PDFontTrimLineEnds (layout.h) */
  Vector<PlacedCode> codes;
  Vector<PlacedString> strings;
  std::vector<graphics::Glyph> glyphs; /* the font's glyphs for `codes`; filled only for painting */
};

}  // namespace tovk
