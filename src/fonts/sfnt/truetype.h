/* New TrueType fonts out of embedded ones. Glyphs keep their numbers. What does not go together, or outgrows
 * the format, raises badFontProgram. */
#pragma once

#include <optional>

#include "fonts/sfnt/writer.h"

namespace tovk {

/* One font with the glyphs of two subsets of a font, under a new name when one is given. */
Vector<uint8_t> TrueTypeMerge(const SfntRead& first, const SfntRead& second, std::string_view newName = {});

/* The same font under another name. Only fonts that Windows could use are renamed. */
Vector<uint8_t> TrueTypeRename(const SfntRead& font, std::string_view newName);

/* A font for embedding, with the listed glyphs, those that they are made of, and the one for missing
 * characters. `newCmap` replaces its cmap table; an empty one removes it. */
Vector<uint8_t> TrueTypeSubset(const SfntRead& font, const Vector<uint16_t>& glyphs,
                               std::optional<Vector<uint8_t>> newCmap = {});

}  // namespace tovk
