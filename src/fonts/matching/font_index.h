/* An index of installed fonts by the names that documents use for them: the PostScript name, and for
 * TrueType fonts also the full name and "Family,Style", all without spaces.
 *
 * The index is built on the first look-up. It is read from a cache file that the client names at startup,
 * unless the installed fonts have changed since the file was written. In that case every font is opened. */
#pragma once

#include "fonts/matching/lookup_cache.h"
#include "platform/fonts/font.h"

namespace tovk {

/* Looks up `name` in the index; null if no font of this technology has the name. */
gv::FontRef PDFontCacheFindFont(std::string_view name, gv::Technology technology);
/* Like PDFontCacheFindFont, but tries Type 1, TrueType and CID-keyed fonts, in that order. */
gv::FontRef PDFontCacheFindFontAnyKind(std::string_view name);

/* Looks up a font by PostScript name only, without building the index; null if there is none. */
gv::FontRef findInstalledFont(std::string_view name, std::optional<gv::Technology> technology = {});

/* Records a font under its family and a style word, which may be empty. Styles other than the regular, bold
 * and italic ones are not recorded. */
void PDFontCacheRecordFamilyStyle(FontLookupCache& index, std::string_view style, const gv::Font& font,
                                  std::string_view family);

/* Rescans the font folders, at most once per thread. Returns whether the installed fonts have changed. */
bool PDFontListRefresh();

/* Returns the font of last resort; null only if no fonts are installed. */
gv::FontRef PDGetDefaultTextFont();

}  // namespace tovk
