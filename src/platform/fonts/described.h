/* Looks up fonts by LOGFONTA description (face name, weight and slant), among installed fonts and
 * temporarily added ones. Names must match exactly.
 *
 * Added fonts are not put into the FontSet of installed fonts, because there they would hide an installed
 * font with the same PostScript name. */
#pragma once

#include "platform/fonts/font_set.h"
#include "tovk/pd/font_description.h"

namespace tovk::gv {

/* Returns the description of a font that was loaded from a file; nullopt for any other font. */
std::optional<LOGFONTA> GetWinLOGFONT(const Font& font);

/* Sets lfFaceName, truncating the name to fit. */
void setFaceName(LOGFONTA& description, std::string_view name);

class DescribedFonts {
 public:
  /* Adds the font in a file and returns it; null if the file is not a font. The file is read into memory,
   * so it may be deleted afterwards. */
  FontRef addResource(const std::string& path);
  void removeResource(const FontRef& font);

  /* Returns the added fonts that have `name` as family or full name, newest first. If there are none,
   * returns such fonts from `installed`, which may be null. */
  std::vector<FontRef> listFamily(std::string_view name, FontSet* installed) const;
  /* Returns the font of listFamily that is closest in slant, then in weight; null if there is none. */
  FontRef create(const LOGFONTA& description, FontSet* installed) const;

 private:
  std::vector<FontRef> added_;
};

}  // namespace tovk::gv
