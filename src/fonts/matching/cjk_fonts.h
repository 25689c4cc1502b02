/* Finds installed fonts for the CIDFonts of the four standard character collections. */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/font.h"

namespace tovk {

/* Returns the name of an installed font that covers a collection, preferring sans serif or serif as
 * requested; null if there is none. Plug-ins call this through a function table. */
extern "C" const char* PDFindCJKFallbackFont(BXAtom collection, BXBool sansSerif);

/* Returns an installed font that covers several character collections; null if there is none. */
gv::FontRef findGeneralCJKFont();

/* Whether the font has outlines, and its license allows using it as a substitute and sending it to a
 * printer. */
bool GVFontIsEmbeddable(const gv::Font& font);

/* Returns the installed CID-keyed or TrueType font of that name; null if there is none. A TrueType font
 * that covers all four CJK scripts is not accepted. */
gv::FontRef PDFindCJKFontByName(std::string_view name, bool embeddableOnly);
/* Returns the installed, embeddable font from CJKCollectionFontList that is closest to `style`; null if
 * there is none. */
gv::FontRef PDFindCJKFontByStyle(BXAtom collection, const PDFontPanose& style);

struct CIDFontMatch {
  gv::FontRef font; /* null if there is no match */
  bool foundByName = false;
  uint8_t style = 0; /* the FontStyle bits that the CIDFont's name asks for and that must be simulated */
  double verticalShift = 0; /* how far to raise the glyphs of a TrueType font, in ems */
};
/* Looks for an installed font by the CIDFont's name, then by that name without its style suffix, then by
 * PANOSE style. */
CIDFontMatch PDFindInstalledCIDFont(PDFont cidFont, bool embeddableOnly);

/* Returns the index of `name` in a fixed list of seven well-known CJK fonts (two Japanese, two traditional
 * Chinese, one simplified Chinese, two Korean); -1 for other names. */
int PDFontGetCJKDefaultIndex(BXAtom name);

/* Whether `name` is one of the Japan1 fonts that declare supplement 4 but have the glyphs of supplement 5. */
bool PDFontNameIsHiragino(std::string_view name);

}  // namespace tovk
