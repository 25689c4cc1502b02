/* The PostScript names of fonts. Names come from the untrusted document, and a printer may use a font name
 * as a file name, so every name returned here has its delimiters escaped. */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/font.h"

namespace tovk {

/* The name by which pages select a font of the document, such as "N12" or "N12Component3". */
String fontResourceName(PDFont font, size_t component = 0);

/* The name of a printer-resident font, and the FontStyle bits (bold, italic) that must be synthesized for
 * it. */
struct ResidentName {
  String name;
  uint8_t style = 0;
};
/* The BaseFont without its subset tag and without a suffix such as ",Bold". */
ResidentName residentNameOf(PDFont font);

/* Returns the preferred name for downloading a font. The name has a subset tag, because only some glyphs
 * are sent. The tag also keeps the font from shadowing a printer-resident one. */
String downloadNameOf(const gv::Font& font);
/* Like `downloadNameOf`, for a realized PDF font. With `fontNameOption`, returns its BaseFont instead. */
String PSFontPostScriptName(PDFont font, bool fontNameOption);
/* Adjusts a download name so that it cannot collide with a `fontResourceName` or with the name of a Type 0
 * font that wraps a CIDFont. */
String fitForDownload(std::string_view name);

/* Returns the name of the Type 0 font that wraps the CIDFont `name`, or `name` itself unless `cidKeyed`. */
String PDFontAppendIdentityHSuffix(bool cidKeyed, std::string_view name);

/* Whether the font is a non-embedded Courier, Helvetica or Times (in any of the four styles) or Symbol, and
 * its encoding names no glyphs that printers may lack in those fonts. */
bool PSIsBase13Font(PDFont font);
/* The same for a font that was realized as an unmodified standard Courier, Helvetica, Times or Symbol. */
bool PSRealizedNameIsBase13(PDFont font);

}  // namespace tovk
