/* What a thread keeps to realize fonts. Nothing in it is filled before it is needed: a page whose fonts are
 * all embedded never looks at those of the machine. */
#pragma once

#include "fonts/matching/lookup_cache.h"
#include "fonts/realization/realized_font.h"
#include "support/thread_block.h"

namespace tovk {

/* Lets a client name installed fonts in the way of its own toolkit. */
struct PDFontClientProcs {
  /* Writes a name for the font and returns true, or returns false. May be null. */
  BXBool (*getFontName)(PDFontClientProcs* procs, const gv::Font* font, char* buffer, int32_t size);
  /* Called when the record is replaced or the thread ends. May be null. */
  void (*release)(PDFontClientProcs* procs);
};
void PDFontSetClientProcs(PDFontClientProcs* procs);
/* What the client calls the font; empty when it has no name for it. */
String clientFontName(const gv::Font& font);

struct FontRealizationState : BXAlloc {
  TemporaryFontFiles temporaryFiles;
  bool programsThroughFiles = false; /* see PDFontStateSetActive */

  Set<String> subsetNames; /* that realized fonts carry */
  Map<EmbeddedProgramKey, std::weak_ptr<PDEmbeddedFontRec>> embeddedPrograms;
  HashMap<int32_t, std::unique_ptr<PDRealizedFont>> fonts;
  int32_t lastHandle = 0;

  std::optional<FontLookupCache> index;
  bool indexRefreshed = false; /* the folders have been read a second time */
  gv::FontRef defaultTextFont;
  PDFontClientProcs* clientProcs = nullptr;
};

inline FontRealizationState& realizationState() { return *block().fontRealization; }

void PDFontRealizeInit();
void PDFontRealizeTerm();

}  // namespace tovk
