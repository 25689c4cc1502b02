/* The glyphs of one text-showing operator after layout. A machine uses the same buffers for all its text. */
#pragma once

#include "fonts/records/widths.h"
#include "platform/graphics/text.h"

namespace tovk {

struct PlacedCode {
  ShownCode shown;
  /* The text position of this glyph in user space, including the text rise. In vertical writing, the glyph's
   * own origin is this point minus `shown.origin`, mapped to user space with IPTextGetRenderingMatrix. */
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
  /* The bytes of all strings, without an incomplete last character code. In simple fonts, PDFontTrimLineEnds
   * has removed or replaced tabs, NULs and line ends that have no glyph. */
  String bytes;
  Vector<PlacedCode> codes;
  Vector<PlacedString> strings;
  std::vector<graphics::Glyph> glyphs; /* the font's glyphs for `codes`; filled only for painting */
};

}  // namespace tovk
