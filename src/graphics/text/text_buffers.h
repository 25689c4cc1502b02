/* The glyphs of one text-showing operator after layout. A machine uses the same buffers for all its text. */
#pragma once

#include "fonts/records/widths.h"
#include "platform/graphics/text.h"

namespace tovk {

struct PlacedCode {
  ShownCode shown;
  /* Where the pen stands for it, in user space, with the text rise. In vertical writing the glyph's own
   * origin lies `shown.origin` before that. */
  graphics::Point origin;
};

struct PlacedString {
  uint32_t firstByte, length;
  uint32_t firstCode, codeCount;
  float adjustment;
  graphics::Point end;
};

struct TextBuffers {
  String bytes; /* whole codes of all strings, cleaned */
  Vector<PlacedCode> codes;
  Vector<PlacedString> strings;
  std::vector<graphics::Glyph> glyphs;
};

}  // namespace tovk
