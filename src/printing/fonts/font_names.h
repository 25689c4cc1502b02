/* What fonts are called in the printer. Names come from the document, and a printer may look for a file by a
 * font's name, so all that are returned here have their delimiters escaped. */
#pragma once

#include "fonts/records/font.h"
#include "platform/fonts/font.h"

namespace tovk {

/* The name by which pages select a font of the document, such as "N12" or "N12Component3". */
String fontResourceName(PDFont font, size_t component = 0);

/* A font that the printer has, and the FontStyle that is to be imitated with it. */
struct ResidentName {
  String name;
  uint8_t style = 0;
};
/* The BaseFont without its subset tag and without a suffix such as ",Bold". */
ResidentName residentNameOf(PDFont font);

/* The name under which a font is downloaded if no other has it. Only some of its glyphs are sent, so it has a
 * subset tag, which also keeps it from hiding a font of the printer. */
String downloadNameOf(const gv::Font& font);
/* The same for a realized font of the document; with `fontNameOption` its BaseFont instead. */
String PSFontPostScriptName(PDFont font, bool fontNameOption);
/* Keeps such a name apart from resource names and from those of composed fonts. */
String fitForDownload(std::string_view name);

/* The name of the composite font over a CID-keyed one; `name` itself unless `cidKeyed`. */
String PDFontAppendIdentityHSuffix(bool cidKeyed, std::string_view name);

/* Courier, Helvetica and Times in their four styles, and Symbol, when not embedded. */
bool PSIsBase13Font(PDFont font);
/* Whether the font was realized as one of those 13, unchanged. */
bool PSRealizedNameIsBase13(PDFont font);

}  // namespace tovk
