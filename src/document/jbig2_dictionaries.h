/* Scanned pages often share the symbols of their JBIG2 images in one JBIG2Globals stream. When some of
 * these images are deleted, the others get a shorter stream with only the symbols that they use.
 *
 * Large streams are not optimized while pages are inserted or deleted: their images are marked, and a save
 * with kPDSaveOptimizeJBIG2 handles them. A stream that cannot be shortened stays unchanged. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Called by a save: optimizes the marked images. Raises only if cancelled. */
void PDDocOptimizeJBIG2Dictionaries(PDDoc doc, const BXProgressMonitorProcs* monitor, void* monitorData,
                                    BXCancelProc cancel, void* cancelData);

/* Optimizes the images of pages `first` to `last`, or of all pages with `wholeDocument`. If `only` is not
 * null, it lists the object numbers of the globals streams to handle, in ascending order. */
void PDDocOptimizeJBIG2DictionariesForPages(PDDoc doc, const Vector<int32_t>* only, int32_t first,
                                            int32_t last, bool wholeDocument);

/* Returns the object numbers of the globals streams that these pages use, to pass as `only` after deleting
 * the pages. */
Vector<int32_t> PDDocJBIG2DictionariesOnDeletePages(PDDoc doc, int32_t first, int32_t last);

}  // namespace tovk
