/* Merges, renames and subsets TrueType fonts. Glyphs keep their IDs. Conflicts, and data too large for the
 * format, raise badFontProgram. */
#pragma once

#include <optional>

#include "fonts/sfnt/writer.h"

namespace tovk {

/* Returns one font with the glyphs of two subsets of a font, named `newName` unless that is empty. */
Vector<uint8_t> TTFMergeFonts(const SfntReadCtx& first, const SfntReadCtx& second,
                              std::string_view newName = {});

/* Returns the font under another name. The font must have a usable Windows cmap subtable. */
Vector<uint8_t> TrueTypeRename(const SfntReadCtx& font, std::string_view newName);

/* Returns a font for embedding that has `glyphs`, their components, and glyph 0. If `newCmap` is given, it
 * replaces the cmap table; an empty `newCmap` removes that table. */
Vector<uint8_t> TrueTypeSubset(const SfntReadCtx& font, const Vector<uint16_t>& glyphs,
                               std::optional<Vector<uint8_t>> newCmap = {});

}  // namespace tovk
