/* Where the glyphs of a text-showing operator go. One pass over the strings finds codes, widths, origins. */
#pragma once

#include "graphics/interpreter/compiler/compiled_content.h"
#include "graphics/interpreter/graphics_state.h"
#include "graphics/text/text_args.h"

namespace tovk {

/* From glyph space, in units of the font size, to user space, at the current text position. */
graphics::Matrix IPTextGetRenderingMatrix(const TextParameters& text);

/* Lays out the strings into `out`, and returns the text position after the last one. */
graphics::Point BuildTextArgs(const TextParameters& text, const CompiledContent& content,
                              const TextRecord& record, IETextArgs& out);

/* Returns a box in user space around the glyphs of `placed`, estimated from the font's bounding box. */
graphics::Rect IPTextStringBounds(const IEGStateRec& state, const IETextArgs& placed);

/* In a simple font, replaces tabs and NULs that the font has no glyph for by spaces. Returns the length of
 * `text` without the line-end characters that the font lacks. With `blank`, those line ends are replaced
 * by spaces too. */
size_t PDFontTrimLineEnds(PDFontRec& font, std::span<char> text, bool blank);

}  // namespace tovk
