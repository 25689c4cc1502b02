/* Where the glyphs of a text-showing operator go. One pass over the strings gives codes, widths and origins.
 */
#pragma once

#include "graphics/interpreter/compiled_content.h"
#include "graphics/interpreter/graphics_state.h"
#include "graphics/text/text_buffers.h"

namespace tovk {

/* From glyph space, in units of the font size, to user space, at the current text position. */
graphics::Matrix IPTextGetRenderingMatrix(const TextParameters& text);

/* Fills `out`, and returns the text position behind the last string. */
graphics::Point layOutText(const TextParameters& text, const CompiledContent& content,
                           const TextRecord& record, TextBuffers& out);

/* The box in user space that glyphs at these origins may cover, by the font's box. */
graphics::Rect IPTextStringBounds(const IEGStateRec& state, const TextBuffers& placed);

/* Turns tabs and NULs that a one-byte font lacks into spaces, and returns the length without the line ends
 * that it lacks. With `blank` these become spaces as well. */
size_t PDFontTrimLineEnds(const PDFontRec& font, std::span<char> text, bool blank);

}  // namespace tovk
