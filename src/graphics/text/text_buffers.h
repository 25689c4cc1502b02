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

struct PlacedString {
  uint32_t firstByte, length;
  uint32_t firstCode, codeCount;
  float adjustment;
  graphics::Point end;
};

struct TextBuffers {
  String bytes; /* the whole codes of all strings, cleaned by PDFontTrimLineEnds (layout.h) */
  Vector<PlacedCode> codes;
  Vector<PlacedString> strings;
  std::vector<graphics::Glyph> glyphs;
};

}  // namespace tovk
