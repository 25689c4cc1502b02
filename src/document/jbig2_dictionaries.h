/* Scanned pages often share the symbols of their JBIG2 images in one stream. When some of these images are
 * gone, the others get a shorter stream that holds only what they use.
 *
 * Large streams are not worked on while pages come and go: their images are marked, and a save with
 * kPDSaveOptimizeJBIG2 handles those. Whatever cannot be shortened stays as it is. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* For saves: handles the marked images. Raises only when it is cancelled. */
void PDDocOptimizeJBIG2Dictionaries(PDDoc doc, const BXProgressMonitorProcs* monitor, void* monitorData,
                                    BXCancelProc cancel, void* cancelData);

/* Handles the images of some pages; with `only`, just those that use one of these streams, given by their
 * numbers. */
void PDDocOptimizeJBIG2DictionariesForPages(PDDoc doc, const Vector<int32_t>* only, int32_t first,
                                            int32_t last, bool wholeDocument);

/* The shared streams that these pages use, for the call above once the pages are deleted. */
Vector<int32_t> PDDocJBIG2DictionariesOnDeletePages(PDDoc doc, int32_t first, int32_t last);

}  // namespace tovk
