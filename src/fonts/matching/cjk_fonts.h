/* Finds installed fonts for the CIDFonts of the four standard character collections. */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/font.h"

namespace tovk {

/* Returns the name of an installed font that covers a collection, preferring sans serif or serif as
 * requested; null if there is none. Plug-ins call this through a function table. */
extern "C" const char* PDFindCJKFallbackFont(BXAtom collection, BXBool sansSerif);

/* An installed font that has the characters of several collections; empty when there is none. */
gv::FontRef findGeneralCJKFont();

/* Whether the font has outlines, and its license allows using it as a substitute and sending it to a
 * printer. */
bool GVFontIsEmbeddable(const gv::Font& font);

/* A CID-keyed or TrueType font of that name that is made for one CJK script. */
gv::FontRef PDFindCJKFontByName(std::string_view name, bool embeddableOnly);
/* Returns the installed, embeddable font from the table of known faces that is closest to `style`; null if
 * there is none. */
gv::FontRef PDFindCJKFontByStyle(BXAtom collection, const PDFontPanose& style);

struct CIDFontMatch {
  gv::FontRef font; /* empty when there is no match */
  bool foundByName = false;
  uint8_t style = 0; /* FontStyle bits of the name that must be simulated */
};
/* Looks for an installed font by the CIDFont's name, then by that name without its style suffix, then by
 * PANOSE style. */
CIDFontMatch PDFindInstalledCIDFont(PDFont cidFont, bool embeddableOnly);

/* The position among the seven CJK fonts that documents may name without embedding them, or -1: two Japanese,
 * two traditional Chinese, one simplified Chinese and two Korean ones. */
int PDFontGetCJKDefaultIndex(BXAtom name);

/* Whether `name` is one of the Japan1 fonts that declare supplement 4 but have the glyphs of supplement 5. */
bool PDFontNameIsHiragino(std::string_view name);

}  // namespace tovk
