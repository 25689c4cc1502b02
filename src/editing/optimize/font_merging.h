/* Merging the fonts of a document that duplicate each other.
 *
 * A pass goes over the fonts of some pages. Each is either registered, or absorbed by one that was: subsets
 * of a font come to share a descriptor whose program has the glyphs of all, CIDFonts share one dictionary,
 * and equal encodings are shared. What is registered stays with the document, so that pages inserted later
 * merge into it, until memory gets short. */
#pragma once

#include "editing/optimize/optimizing.h"

namespace tovk {

/* `count` may be kPDAllPages, for all from `first` on. Returns false when it was cancelled. */
bool PDDocMergeFontsForInsertedPages(PDDoc doc, int32_t first, int32_t count, const ProgressProcs& progress);
/* Over all pages, from a fresh start. Does nothing when memory is short. */
void PDDocMergeFontsForSave(PDDoc doc, const ProgressProcs& progress);
/* The font dictionary is about to become a default resource of the document's form. */
void PDDocNoteFormFont(PDDoc doc, KelObj font);

/* Whether the fonts of the document's pages are registered. */
bool PDDocHasMergedFontRec(PDDoc doc);
/* Forgets them; false when there were none. */
bool PDDocFreeMergedFontData(PDDoc doc);

}  // namespace tovk
