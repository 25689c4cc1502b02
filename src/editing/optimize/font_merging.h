/* Merges a document's duplicate fonts.
 *
 * A pass visits the fonts of a page range. Each font is merged into a font registered earlier, or else is
 * registered itself. After merging, subsets of a font share one descriptor whose program has all their
 * glyphs, CIDFonts share one dictionary, and equal encodings are shared. The registered fonts are cached
 * in the document, so that fonts of pages inserted later can be merged into them. The cache is purged when
 * memory is low. */
#pragma once

#include "editing/optimize/optimizing.h"

namespace tovk {

/* Merges the fonts of `count` pages; kPDAllPages means all from `first` on. `areNew` tells that the pages
 * were just copied from another document, so that no font of theirs can be one of the interactive form.
 * Returns false when cancelled. */
bool PDDocMergeFontsForInsertedPages(PDDoc doc, int32_t first, int32_t count, bool areNew,
                                     const ProgressProcs& progress);
/* Merges the fonts of all pages, discarding earlier registrations. Does nothing when memory is low. */
void PDDocMergeFontsForSave(PDDoc doc, const ProgressProcs& progress);
/* Marks a font dictionary that is about to be added to the default resources (DR) of the interactive form,
 * so that the font is merged only with other fonts of that form. */
void PDDocNoteFormFont(PDDoc doc, KelObj font);

/* Whether the fonts of the document's pages are registered. */
bool PDDocHasMergedFontRec(PDDoc doc);
/* Frees the registrations. Returns false when there were none. */
bool PDDocFreeMergedFontData(PDDoc doc);

}  // namespace tovk
