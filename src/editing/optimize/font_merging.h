/* Merging the fonts of a document that duplicate each other.
 *
 * A pass goes over the fonts of some pages. Each is either registered, or absorbed by one that was: subsets
 * of a font come to share a descriptor whose program has the glyphs of all, CIDFonts share one dictionary,
 * and equal encodings are shared. What is registered stays with the document, so that pages inserted later
 * merge into it. */
#pragma once

#include "editing/optimize/optimizing.h"

namespace tovk {

/* `count` may be kPDAllPages, for all from `first` on. Returns false when it was cancelled. */
bool PDDocMergeFontsForInsertedPages(PDDoc doc, int32_t first, int32_t count,
                                     const BXProgressMonitorProcs* monitor, void* monitorData,
                                     BXCancelProc cancel, void* cancelData);
void PDDocMergeFontsForSave(PDDoc doc, const ProgressProcs& progress);

/* Whether the fonts of the document's pages are registered. */
bool PDDocHasMergedFontRec(PDDoc doc);
/* Forgets them; false when there were none. */
bool PDDocFreeMergedFontData(PDDoc doc);

}  // namespace tovk
