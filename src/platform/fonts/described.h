/* Fonts by description, the way a window system hands them out: by face name, weight and slant, among the
 * installed fonts and those that were added for a while.
 *
 * Added fonts are kept apart from the installed set, where they would hide the font whose PostScript name
 * they carry. Names must match exactly. */
#pragma once

#include "platform/fonts/font_set.h"
#include "tovk/pd/font_description.h"

namespace tovk::gv {

/* The description of a font that lies in a file; nothing for any other. */
std::optional<LOGFONTA> GetWinLOGFONT(const Font& font);

/* Cuts the name to what the record holds. */
void setFaceName(LOGFONTA& description, std::string_view name);

class DescribedFonts {
 public:
  /* Returns the font, or an empty reference when the file holds none. The file is read whole, so that the
   * font outlives it. */
  FontRef addResource(const std::string& path);
  void removeResource(const FontRef& font);

  /* The fonts with that family or full name: the added ones, newest first, or else those of `installed`,
   * which may be null. */
  std::vector<FontRef> listFamily(std::string_view name, FontSet* installed) const;
  /* Of those the one that is nearest in slant, then in weight; empty when there is none. */
  FontRef create(const LOGFONTA& description, FontSet* installed) const;

 private:
  std::vector<FontRef> added_;
};

}  // namespace tovk::gv
