/* A printer that takes text rather than outlines needs an installed TrueType font for it. A simple font gets
 * one for as long as it stays realized: its embedded TrueType program under a new name, or else a font that
 * is built from its outlines. */
#pragma once

#include "fonts/records/font.h"
#include "fonts/temporary/font_files.h"

namespace tovk {

struct PDFontClientProcs; /* fonts/realization/state.h */

struct TemporaryFont : BXAlloc {
  /* The code of `file.font()` that shows a code of the PDFont. */
  uint8_t recode(uint8_t code) const;
  /* The glyph of `file.font()` for a code of the PDFont; 0 for none. */
  uint32_t glyphOf(uint8_t code) const;

  TemporaryFontFile file;
  gv::EncodingRef encoding; /* of the recoded text */
  bool built = false;
  uint8_t spaceCode = ' ';
};

struct TemporaryFontKinds {
  bool built = true;
  bool embeddedPrograms = true;
};

/* The font to show `text` with, made on first use. Null where the realized font has to serve: for other fonts
 * than Type 1 and TrueType, for text with control codes, and after any failure, which is final. Raises
 * nothing. */
const TemporaryFont* WinFontTempInstall(PDRealizedFont& realized, std::string_view text,
                                        TemporaryFontKinds allowed = {});

/* Writes the FontFile2 of a font under another name; false when it has none that can be installed. */
bool WriteRenamedTrueTypeFile(PDFont font, std::string_view name, const char* path);

/* A print job holds pixels or fonts of its own, so no job ever needs the files. */
constexpr bool WinTempFontMayDelete() { return true; }

struct TemporaryFontFlags {
  bool used = false;        /* a font of the document was installed */
  bool removeFiles = false; /* no print job needs them any more */
};
TemporaryFontFlags& temporaryFontFlagsOf(PDDoc doc);
extern "C" BXBool PDDocGetUsedTempFonts(PDDoc doc); /* for plug-ins */
/* Works out `removeFiles`. */
void PDDocRefreshTempFontState(PDDoc doc);

/* While it is on, embedded TrueType programs are read through installed files instead of from memory. It
 * starts off. Plug-ins reach it through a table. */
extern "C" void PDFontStateSetActive(BXBool on);

/* The client procedures that call installed fonts by the face name of their description. */
PDFontClientProcs* PDWinFontProcsInit();

}  // namespace tovk
