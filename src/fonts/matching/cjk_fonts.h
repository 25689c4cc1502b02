/* Finds installed fonts for the CIDFonts of the four standard character collections. */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/font.h"

namespace tovk {

/* The name of an installed font that has the characters of a collection, sans serif or serif if there is a
 * choice; null when there is none. Plug-ins reach it through a table. */
extern "C" const char* PDFindCJKFallbackFont(BXAtom collection, BXBool sansSerif);

/* An installed font that has the characters of several collections; empty when there is none. */
gv::FontRef findGeneralCJKFont();

/* Whether the font has outlines, and its license lets it stand in for another and go to a printer. */
bool GVFontIsEmbeddable(const gv::Font& font);

/* A CID-keyed or TrueType font of that name that is made for one CJK script. */
gv::FontRef PDFindCJKFontByName(std::string_view name, bool embeddableOnly);
/* The known, installed and embeddable face that is closest to a style. */
gv::FontRef PDFindCJKFontByStyle(BXAtom collection, const PDFontPanose& style);

struct CIDFontMatch {
  gv::FontRef font; /* empty when there is no match */
  bool foundByName = false;
  uint8_t style = 0; /* the FontStyle that the name asks for beyond what was found */
};
/* By the CIDFont's name, then by that without its style suffix, then by its style. */
CIDFontMatch PDFindInstalledCIDFont(PDFont cidFont, bool embeddableOnly);

/* The position among the seven CJK fonts that documents may name without embedding them, or -1: two Japanese,
 * two traditional Chinese, one simplified Chinese and two Korean ones. */
int PDFontGetCJKDefaultIndex(BXAtom name);

/* The Japan1 fonts that call their supplement 4 but have the glyphs of 5. */
bool PDFontNameIsHiragino(std::string_view name);

}  // namespace tovk
