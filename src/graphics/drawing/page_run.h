/* Runs a page: first the contents, then the annotation appearances, each positioned and clipped. Drawing,
 * enumeration and text extraction use these functions, and printing for its first look at a page. */
#pragma once

#include "graphics/drawing/content.h"

namespace tovk {

/* An error in one annotation skips only that annotation. Returns the result of running the page contents;
 * `interrupted` is also set when a callback stopped the annotations. */
RunResult PDPageRunContentsAndAnnots(PDPage page, const RunOptions& options);

/* Both run the page on a null port and report its operators to `monitorProc`. PDPageRunContentsToPort
 * takes the annotations in page order and uses `ocContext` itself; the Layered variant takes them in layer
 * order and uses a copy. A null `ocContext` means the document's. */
void PDPageRunContentsToPort(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                             PDOCContext ocContext, AnnotationProc annotationProc = nullptr);
void PDPageRunContentsToPortLayered(PDPage page, uint32_t flags, MonitorProc monitorProc, void* monitorData,
                                    PDOCContext ocContext);

/* Measures the whole page contents. As a side effect this loads their fonts and computes a FontBBox for
 * Type 3 fonts that lack one. */
void PDPageParseContentsOCDisabled(PDPage page);

enum PageParts : uint32_t { pageContents = 0x1, pageAnnotations = 0x2, wholePage = 0x3 };

/* Runs the page for text extraction: all optional content, and the normal appearances of the annotations
 * that are not hidden. No image is decoded, no paint is made and no font is realized.
 *
 * In a callback, machine.clientMatrix maps an appearance to the page, and
 * PDOCContextGetVisCacheNode(machine.ocContext()) identifies the optional content that the current
 * operator belongs to. */
void PDPageParseContentsAndAnnotAppearances(PDPage page, const RunCallbacks& callbacks,
                                            PageParts parts = wholePage, bool reportErrors = true);

}  // namespace tovk
