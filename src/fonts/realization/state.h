/* Per-thread state of font realization. It is filled lazily: a page whose fonts are all embedded never
 * scans the installed fonts. */
#pragma once

#include "fonts/matching/lookup_cache.h"
#include "fonts/realization/realized_font.h"
#include "support/thread_block.h"

namespace tovk {

/* Callbacks through which a client supplies its own names for installed fonts. */
struct PDFontClientProcs {
  /* Writes the font's name to `buffer` and returns true; returns false if the client has no name for the
   * font. May be null. */
  BXBool (*getFontName)(PDFontClientProcs* procs, const gv::Font* font, char* buffer, int32_t size);
  /* Called when the record is replaced or the thread ends. May be null. */
  void (*release)(PDFontClientProcs* procs);
};
void PDFontSetClientProcs(PDFontClientProcs* procs);
/* Returns the name from the client's getFontName callback; empty if there is none. */
String clientFontName(const gv::Font& font);

struct FontRealizationState : BXAlloc {
  TemporaryFontFiles temporaryFiles;
  bool programsThroughFiles = false; /* load embedded TrueType programs through temporary files */

  Set<String> subsetNames; /* the names held by UniqueFontName objects */
  Map<EmbeddedProgramKey, std::weak_ptr<PDEmbeddedFontRec>> embeddedPrograms;
  HashMap<int32_t, std::unique_ptr<PDRealizedFont>> fonts;
  int32_t lastHandle = 0;

  std::optional<FontLookupCache> index;
  bool indexRefreshed = false; /* PDFontListRefresh has already rescanned the font folders */
  gv::FontRef defaultTextFont;
  PDFontClientProcs* clientProcs = nullptr;
};

inline FontRealizationState& realizationState() { return *block().fontRealization; }

void PDFontRealizeInit();
void PDFontRealizeTerm();

}  // namespace tovk
