/* Installed fonts by the names that documents use for them: the PostScript name, and for TrueType fonts also
 * the full name and "Family,Style", all without spaces.
 *
 * The index is made on the first look-up, from the client's cache file when that describes the fonts that are
 * installed now, and otherwise by opening every font. */
#pragma once

#include "fonts/matching/lookup_cache.h"
#include "platform/fonts/font.h"

namespace tovk {

/* `kind` is a gv::Technology or anyFontKind. Empty when there is no such font. */
gv::FontRef PDFontCacheFindFont(std::string_view name, int32_t kind = anyFontKind);

/* By the PostScript name alone, which needs no index. */
gv::FontRef findInstalledFont(std::string_view name, std::optional<gv::Technology> technology = {});

/* Records a font under its family and a style word, which may be empty. Styles other than the regular, bold
 * and italic ones are not recorded. */
void PDFontCacheRecordFamilyStyle(FontLookupCache& index, std::string_view style, const gv::Font& font,
                                  std::string_view family);

/* Reads the font folders again, at most once on a thread. Returns whether the installed fonts have changed.
 */
bool PDFontListRefresh();

/* Adds folders to those of the start record. */
void PDFontSetAddDirectories(const std::vector<std::string>& folders);

/* The last resort; empty only on a machine without fonts. */
gv::FontRef PDGetDefaultTextFont();

}  // namespace tovk
