/* Temporary TrueType fonts for printing. A printer that takes text rather than outlines needs an installed
 * TrueType font, so this module can install one in place of a simple font: either the embedded TrueType
 * program under a new name, or a font built from the glyph outlines.
 *
 * The temporary font belongs to the PDRealizedFont (the loaded form of a PDFont), and is uninstalled when
 * that object is destroyed: by PDFontUnrealize, or when the document closes. */
#pragma once

#include "fonts/records/font.h"
#include "fonts/temporary/font_files.h"

namespace tovk {

struct PDFontClientProcs; /* fonts/realization/state.h */

struct TemporaryFont : BXAlloc {
  /* Converts a code of the PDFont to the corresponding code of `file.font()`. */
  uint8_t recode(uint8_t code) const;
  /* The glyph of `file.font()` for a code of the PDFont; 0 for none. */
  uint32_t glyphOf(uint8_t code) const;

  TemporaryFontFile file;
  gv::EncodingRef encoding; /* maps the results of recode() to glyphs */
  bool built = false;       /* built from the glyph outlines, not copied from the embedded program */
  uint8_t spaceCode = ' ';  /* the PDFont's code for the space glyph */
};

/* Which kinds of temporary font may be used. */
struct TemporaryFontKinds {
  bool built = true;
  bool embeddedPrograms = true;
};

/* Returns the temporary font for `text`, installing it on first use; `realized` owns it. Returns null if
 * the caller must use the realized font instead: for fonts other than Type 1 and TrueType, for text with
 * control codes, and after a failed installation, which is not retried. Never raises. */
const TemporaryFont* WinFontTempInstall(PDRealizedFont& realized, std::string_view text,
                                        TemporaryFontKinds allowed = {});

/* Writes the font's FontFile2 program to `path`, renamed to `name`. Returns false if there is none or
 * writing fails. */
bool WriteRenamedTrueTypeFile(PDFont font, std::string_view name, const char* path);

/* Whether the temporary font files may be deleted. Always true: a print job contains pixels or its own
 * copies of fonts, so it never needs the files. */
constexpr bool WinTempFontMayDelete() { return true; }

struct TemporaryFontFlags {
  bool used = false;        /* a temporary font was installed for the document */
  bool removeFiles = false; /* no print job needs the temporary font files any more */
};
TemporaryFontFlags& temporaryFontFlagsOf(PDDoc doc);
extern "C" BXBool PDDocGetUsedTempFonts(PDDoc doc); /* for plug-ins */
/* Updates the document's `removeFiles` flag. */
void PDDocRefreshTempFontState(PDDoc doc);

/* While on, embedded TrueType programs are installed as temporary files instead of being read from memory.
 * Off by default. Plug-ins call this through a function table. */
extern "C" void PDFontStateSetActive(BXBool on);

/* Returns the default PDFontClientProcs, which name an installed font by its LOGFONTA face name. */
PDFontClientProcs* PDWinFontProcsInit();

}  // namespace tovk
